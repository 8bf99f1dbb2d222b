/** Work goes on whose folder or document isn't where it was: the user says where it is now, or begins anew. */

import { MISSING_DOCUMENT, MISSING_FOLDER, type MovedWork } from '../../shared/tasks'
import type { DialogFilter } from '../../shell/contract'
import { choiceBox } from './modal'
import { apiPickFile, apiPickFolder } from './pickers'

const WHERE = '选择它现在的位置'
const ANEW = '重新开始'

type Refusable = { ok: true } | { ok: false; error: { message: string; code?: string } }

export async function startOrAsk<Answer extends Refusable>(
  start: (known: MovedWork) => Promise<Answer>,
  documents: DialogFilter[] = [],
  known: MovedWork = {},
): Promise<Answer> {
  const answer = await start(known)
  const code = answer.ok ? undefined : answer.error.code
  if (answer.ok || (code !== MISSING_FOLDER && code !== MISSING_DOCUMENT)) return answer
  const choice = await choiceBox(answer.error.message, [ANEW, WHERE])
  if (choice === ANEW) return start({ beginsAnew: true })
  const movedTo =
    choice === WHERE && (code === MISSING_FOLDER ? await apiPickFolder(WHERE) : await apiPickFile(WHERE, documents))
  // The document may have got another name too.
  return movedTo ? startOrAsk(start, documents, { movedTo }) : answer
}
