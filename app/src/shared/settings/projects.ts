/**
 * Describes stored projects and which is current, null meaning none.
 */
export interface ProjectRecord {
  id: string
  name: string
  dir: string
  baseDir: string
  createdAt: number
}

export interface ProjectList {
  projects: ProjectRecord[]
  currentProjectId: string | null
}
