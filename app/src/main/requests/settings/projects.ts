/*
 * Hands project requests to the projects service; creating one first awaits a check of its base
 * folder, whose rejection stops the creation.
 */
import { requireAnswer } from '../../../system/silent-disks'
import type { Services } from '../../services'

export const projectRequests = ({ projects }: Pick<Services, 'projects'>) => ({
  projectList: () => projects.list(),
  async projectCreate(project: { baseDir: string; name: string }) {
    await requireAnswer(project?.baseDir)
    return projects.create(project)
  },
  projectSwitch: (id: string) => projects.switchProject(id),
})
