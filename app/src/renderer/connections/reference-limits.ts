/** Which references an agent's model takes. */
import type { AgentRecord } from '../../shared/agents'
import type { ReferenceLimits } from '../../shared/connections/media'
import { API } from '../common'

/** The picture matters to the user: without it the result would be paid for in vain. */
export const TAKES_NO_PICTURE = '未提交：该模型只接收文字。请移除参考图，或换用能图生视频的模型'

/** Nothing for an agent whose connection is gone: the submission says so. */
export async function limitsOf({ modelConfigId }: AgentRecord): Promise<ReferenceLimits | undefined> {
  const answer = await API.videoModelList()
  if (!answer.ok) return undefined
  const { configs, activeId } = answer.value
  return configs.find(({ id }) => id === (modelConfigId || activeId))?.takes
}
