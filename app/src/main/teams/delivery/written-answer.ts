/** What somebody has answered becomes files, on which others build and which the user keeps. */
import { join } from 'node:path'
import { freeFilePath } from '../../../system/free-names'
import { writeWholeFile } from '../../../system/whole-files'
import { csvText, isForExcel } from '../../documents/csv-file'
import { isChangeable, isCsv, isDocx, isPlainText } from '../../documents/file-kinds'
import { passagesIn } from '../../documents/revision/passage-forms'
import type { AskAside } from '../../tasks/files/what-is-meant'
import type { TeamFile } from '../round'
import type { AnsweredText } from './answered-texts'
import { asText, cleanContractFileName, fileOf, isNamedLike, promisedFiles, stemOf } from './file-names'
import { bringIn } from './one-change'
import { readArtifactText, renderDocxBuffer } from './texts'

interface Wanted {
  folder: string
  /** The files that were promised, in their order. */
  promised: readonly string[]
  fallback: string
  /** Its author's from an earlier run, which a redo changes. */
  earlier?: readonly TeamFile[]
  /** Those of them that were answered: they have no looks of their own. */
  answered?: readonly string[]
  /** What its author has written in this run, and now only speaks of. */
  saved?: readonly TeamFile[]
  /** What a redo is to change. */
  wish?: string
  /** For what isn't clear about that. */
  ask?: AskAside
}

/** Answers the files that are new. */
export async function writeAnswers(texts: readonly AnsweredText[], wanted: Wanted): Promise<TeamFile[]> {
  const { folder, promised, earlier = [], saved = [] } = wanted
  const files: TeamFile[] = []
  for (const [name, parts] of Map.groupBy(texts, text => nameOf(text, texts, wanted))) {
    const text = parts.map(part => part.text).join('\n\n')
    if (placeOf(name, saved) || isAll(saved, promised)) continue
    const place = placeOf(name, earlier) ?? (earlier.length === 1 && isAll(earlier, promised) ? earlier[0] : undefined)
    if (place && (await hasChanged(place.path, text, wanted))) continue
    const path = await freeFilePath(join(folder, name))
    await writeText(path, text)
    files.push(fileOf(path))
  }
  return files
}

/** Whatever their names are. */
const isAll = (files: readonly TeamFile[], promised: readonly string[]): boolean =>
  files.length >= Math.max(1, promisedFiles(promised).length)

const placeOf = (name: string, files: readonly TeamFile[]): TeamFile | undefined =>
  files.find(file => isNamedLike([name], file.name) || isNamedLike([stemOf(name)], file.name))

const writeText = async (path: string, text: string): Promise<void> =>
  writeWholeFile(path, isDocx(path) ? await renderDocxBuffer(text) : isCsv(path) ? csvText(text) : `${text}\n`)

/** Whoever does a text again may hand in all of it, or only what is new. */
async function hasChanged(path: string, text: string, { answered = [], wish = '', ask }: Wanted): Promise<boolean> {
  if (!isChangeable(path)) return false
  const isPart = passagesIn(text).length > 0 || text.length * 2 < (await readArtifactText(path)).length
  if (!isPart && (isPlainText(path) || answered.includes(path))) {
    await writeText(path, text)
    return true
  }
  const document = { author: '', text, isWord: false, pictures: 0 }
  const { changes } = await bringIn(path, document, { words: wish }, path, ask)
  return changes > 0
}

/** As its author says, or else as was promised: first what isn't there yet. Of one file, several texts are parts. */
function nameOf(text: AnsweredText, texts: readonly AnsweredText[], wanted: Wanted): string {
  const { promised, fallback, earlier = [], saved = [], wish = '' } = wanted
  const unnamed = texts.filter(({ file }) => file === '')
  const left = promised.filter(name => !texts.some(({ file }) => isNamedLike([name], file)))
  const missing = left.filter(name => !placeOf(name, [...earlier, ...saved]))
  const names = missing.length > 0 ? missing : left
  const own = text.file
    ? (promised.find(name => isNamedLike([name], text.file)) ?? text.file)
    : names[unnamed.length === names.length ? unnamed.indexOf(text) : 0]
  const name = cleanContractFileName(own, fallback)
  return isForExcel(own ?? '', wish, text.text) ? `${stemOf(name)}.csv` : asText(name)
}
