/** Who has no tools can only answer. What it has written becomes a file, on which others build and which the user keeps. */
import { join } from 'node:path'
import { NO_MODEL_TEXT } from '../../../shared/connections/chat-models'
import { freeFilePath } from '../../../system/free-names'
import { writeWholeFile } from '../../../system/whole-files'
import { documentIn } from '../../documents/answered-text'
import { isDocx, isPlainText } from '../../documents/file-kinds'
import { isReport, LONGEST_REPORT } from '../../documents/reports'
import type { TeamFile } from '../round'
import { cleanContractFileName, fileOf, stemOf } from './file-names'
import { renderDocxBuffer } from './texts'

/** Whether an answer is the work itself, and no report about it. */
export function isWork(answer: string, isTextOnly: boolean): boolean {
  const text = answer.trim()
  if (!text || text === NO_MODEL_TEXT) return false
  return isTextOnly ? !isReport(text) : text.length > LONGEST_REPORT
}

/** Under the name that was promised, or in the place of an earlier answer. */
export async function writeAnswer(
  folder: string,
  answer: string,
  promised: string | undefined,
  fallback: string,
  earlier?: string,
): Promise<TeamFile> {
  const path = earlier ?? (await freeFilePath(join(folder, nameFor(cleanContractFileName(promised, fallback)))))
  const text = documentIn(answer)
  await writeWholeFile(path, isDocx(path) ? await renderDocxBuffer(text) : `${text.trim()}\n`)
  return fileOf(path)
}

/** A text can't pass for a workbook or a picture. */
const nameFor = (name: string): string => (isDocx(name) || isPlainText(name) ? name : `${stemOf(name)}.md`)
