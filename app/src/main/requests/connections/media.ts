import type { AwaitedResult, VideoModelInput, VideoSubmitInput } from '../../../shared/connections/media'
import type { WantedFile } from '../../connections/media'
import type { Services } from '../../services'

export const mediaRequests = ({ videoModels }: Pick<Services, 'videoModels'>) => ({
  videoModelList: () => videoModels.list(),
  videoModelSave: (input: VideoModelInput = {}) => videoModels.save(input),
  videoModelRemove: (id: string) => videoModels.remove(id),
  videoModelSetActive: (id?: string) => videoModels.setActive(id),
  videoModelTest: (input: VideoModelInput = {}) => videoModels.test(input),
  videoModelListRemote: (input: VideoModelInput = {}) => videoModels.listRemoteModels(input),
  videoModelSubmit: (input: VideoSubmitInput = {}) => videoModels.submit(input),
  videoModelQuery: (asked: { modelConfigId?: string; taskId?: string } = {}) => videoModels.query(asked),
  videoModelDownload: (wanted: WantedFile = {}) => videoModels.downloadToLocal(wanted),
  videoModelKeptResults: () => videoModels.keptResults(),
  videoModelForgetResult: (awaited: AwaitedResult) => videoModels.forgetResult(awaited),
})
