/**
 * Projects: the folders that tasks, exports and team rounds write into.
 * One list serves every scope. Forgetting a project never touches its folder.
 */
import { join, resolve } from 'node:path'
import type { ProjectList, ProjectRecord } from '../../shared/settings/projects'
import type { Common } from '../../system/common'
import { isFolder } from '../../system/lenient-files'
import { isFileName, isLocalAbsolute, samePath } from '../../system/paths'
import { type ScopedRecord, sharedRecord } from '../../system/scoped-record'
import { ensureDir, uuid } from '../../system/util'

/**
 * Each change builds a new list and saves it through `_save`; nothing edits the held list in
 * place. Callers get clones, so what they do to an answer can't reach the stored record.
 */
export class ProjectsService {
  private readonly _stored: ScopedRecord<ProjectList>

  constructor(common: Common) {
    this._stored = sharedRecord(common, 'projects', {
      // Stored fields win over the defaults, which fill in what a new or partial record lacks.
      open: stored => ({ projects: [], currentProjectId: null, ...stored }),
      stored: list => list,
    })
  }

  list(): ProjectList {
    return structuredClone(this._list)
  }

  current(): ProjectRecord | null {
    const { projects, currentProjectId } = this._list
    // An id that matches no project gives null, just as having no current project does.
    return structuredClone(projects.find(project => project.id === currentProjectId) ?? null)
  }

  create({ baseDir, name }: { baseDir?: string; name?: string } = {}): ProjectList {
    if (!baseDir || !name) throw new Error('请选择文件夹并填写项目名称')
    // Trimmed before the check, since this becomes both the name shown and the last part of the
    // path.
    const folderName = name.trim()
    if (!isFileName(folderName)) throw new Error('项目名称包含非法字符')
    // Resolving comes first, so that the checks, the stored paths and the search for duplicates
    // all work on one absolute form.
    const parent = resolve(baseDir)
    if (!isLocalAbsolute(parent)) {
      throw new Error(
        `项目不能直接建在网络共享中：脚本等程序无法在那里工作。请先把共享映射为盘符（此电脑 → 映射网络驱动器），再选择该盘中的文件夹：${parent}`,
      )
    }
    if (!isFolder(parent)) throw new Error(`文件夹不存在：${parent}`)
    const dir = join(parent, folderName)
    // A folder may be listed only once, whatever the spelling of its path, so the known record is
    // used again instead of a second id for the same place.
    const listed = this._list.projects.find(project => samePath(project.dir, dir))
    if (listed) {
      // The folder may have been deleted since it was listed; it has to be there before work is
      // written into it.
      ensureDir(dir)
      return this.switchProject(listed.id)
    }
    // The folder is made while the record is built. If that throws, nothing has been saved yet.
    const project: ProjectRecord = {
      id: uuid(),
      name: folderName,
      dir: ensureDir(dir),
      baseDir: parent,
      createdAt: Date.now(),
    }
    return this._save({ projects: [...this._list.projects, project], currentProjectId: project.id })
  }

  switchProject(id: string): ProjectList {
    // Checked before saving, so the current id can't be set to a project that isn't listed.
    if (!this._list.projects.some(project => project.id === id)) throw new Error('项目不存在')
    return this._save({ ...this._list, currentProjectId: id })
  }

  /**
   * An unknown id changes nothing in the list. Deleting the current project hands over to the
   * first one left, or to null after the last.
   */
  deleteProject(id: string): ProjectList {
    const projects = this._list.projects.filter(project => project.id !== id)
    const { currentProjectId } = this._list
    return this._save({
      projects,
      currentProjectId: currentProjectId === id ? (projects[0]?.id ?? null) : currentProjectId,
    })
  }

  reset(): ProjectList {
    return this._save({ projects: [], currentProjectId: null })
  }

  private _save(list: ProjectList): ProjectList {
    this._stored.save(list)
    return this.list()
  }

  private get _list(): ProjectList {
    return this._stored.value
  }
}
