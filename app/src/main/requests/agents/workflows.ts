import type { WorkflowInput } from '../../../shared/agents/workflows'
import type { Services } from '../../services'

export const workflowRequests = ({ workflows }: Pick<Services, 'workflows'>) => ({
  workflowList: () => workflows.list(),
  workflowSave: (workflow: WorkflowInput = {}) => workflows.save(workflow),
  workflowRemove: (id: string) => workflows.remove(id),
})
