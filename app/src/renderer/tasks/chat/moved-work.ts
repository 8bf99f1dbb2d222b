/** A task is continued whose folder or document isn't where it was: the user says where it is now, or begins anew. */
import { MISSING_DOCUMENT, MISSING_FOLDER, type StartTaskParams } from '../../../shared/tasks'
import { API, apiPickFile, apiPickFolder, choiceBox } from '../../common'

const WHERE = '选择它现在的位置'
const ANEW = '重新开始'

export async function startOrAsk(params: StartTaskParams): ReturnType<typeof API.taskStart> {
  const answer = await API.taskStart(params)
  const code = answer.ok ? undefined : answer.error.code
  if (answer.ok || (code !== MISSING_FOLDER && code !== MISSING_DOCUMENT)) return answer
  const choice = await choiceBox(answer.error.message, [ANEW, WHERE])
  if (choice === ANEW) return API.taskStart({ ...params, beginsAnew: true })
  const movedTo =
    choice === WHERE &&
    (code === MISSING_FOLDER
      ? await apiPickFolder(WHERE)
      : await apiPickFile(WHERE, [{ name: 'Word', extensions: ['docx'] }]))
  // The document may have got another name too.
  return movedTo ? startOrAsk({ ...params, movedTo }) : answer
}
