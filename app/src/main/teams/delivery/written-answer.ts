/** What somebody has answered becomes files, on which others build and which the user keeps. */
import { basename, join } from 'node:path'
import { freeFilePath } from '../../../system/free-names'
import { writeWholeFile } from '../../../system/whole-files'
import { isDocx, isPlainText } from '../../documents/file-kinds'
import type { TeamFile } from '../round'
import type { AnsweredText } from './answered-texts'
import { cleanContractFileName, fileOf, isNamedLike, stemOf } from './file-names'
import { renderDocxBuffer } from './texts'

interface Wanted {
  folder: string
  /** The files that were promised, in their order. */
  promised: readonly string[]
  fallback: string
  /** Written for earlier answers, whose place a new one takes. */
  earlier?: readonly string[]
}

export async function writeAnswers(texts: readonly AnsweredText[], wanted: Wanted): Promise<TeamFile[]> {
  const { folder, earlier = [] } = wanted
  const files: TeamFile[] = []
  for (const [name, parts] of Map.groupBy(texts, text => nameOf(text, texts, wanted))) {
    const path = earlier.find(file => basename(file) === name) ?? (await freeFilePath(join(folder, name)))
    const text = parts.map(part => part.text).join('\n\n')
    await writeWholeFile(path, isDocx(path) ? await renderDocxBuffer(text) : `${text}\n`)
    files.push(fileOf(path))
  }
  return files
}

/** As its author says, or else as was promised. Of one file, several texts are parts. */
function nameOf(text: AnsweredText, texts: readonly AnsweredText[], { promised, fallback }: Wanted): string {
  const isNamed = (name: string) => texts.some(({ file }) => file !== '' && isNamedLike([name], file))
  const unnamed = texts.filter(({ file }) => file === '')
  const left = promised.filter(name => !isNamed(name))
  const own = text.file
    ? (promised.find(name => isNamedLike([name], text.file)) ?? text.file)
    : left[unnamed.length === left.length ? unnamed.indexOf(text) : 0]
  const name = cleanContractFileName(own, fallback)
  // A text can't pass for a workbook or a picture.
  return isDocx(name) || isPlainText(name) ? name : `${stemOf(name)}.md`
}
