import type { Services } from '../../services'

export const projectRequests = ({ projects }: Pick<Services, 'projects'>) => ({
  projectList: () => projects.list(),
  projectCreate: (project: { baseDir: string; name: string }) => projects.create(project),
  projectSwitch: (id: string) => projects.switchProject(id),
})
