import type { ModelInput } from '../../../shared/connections/chat-models'
import type { Services } from '../../services'

export const chatModelRequests = ({ models }: Pick<Services, 'models'>) => ({
  modelList: () => models.list(),
  modelSyncHarness: () => models.syncFromHarness(),
  modelSave: (input: ModelInput = {}) => models.save(input),
  modelOtherKey: (input: ModelInput = {}) => models.otherKeyOf(input),
  modelRemove: (id: string) => models.remove(id),
  modelSetActive: (id: string) => models.setActive(id),
  modelTest: (input: ModelInput = {}) => models.test(input),
  modelAvailable: () => models.availableModels(),
})
