/** What a member adds behind a document takes the place of nothing, and a letter begins on a page of its own. */
import { createReadStream } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { replaceFileLater } from '../../../system/whole-files'
import { isDocx } from '../../documents/file-kinds'
import { joinWordFiles } from '../../documents/joined-word-file'
import { passagesIn } from '../../documents/revision/passage-forms'
import { shareOfLines } from '../../documents/revision/shared-lines'
import { type AskAside, hasOwnPage } from '../../tasks/files/what-is-meant'
import { wordFileOf } from './document'
import type { Chapter } from './works'

/** Whoever adds less than this adds a clause or a sentence. */
const LINES = 3

const linesIn = (text: string): string[] => text.split('\n').filter(line => /[\p{L}\p{N}]/u.test(line))
const bare = (text = ''): string => text.replace(/[^\p{L}\p{N}]/gu, '')

/** The new text alone, where it is one that stands in no line of the document; empty where it changes or repeats some. */
export function newPartIn({ text }: Pick<Chapter, 'text'>, document: string): string {
  const [passage, ...others] = passagesIn(text)
  const isBehindAll = passage?.isMore && bare(passage.old).endsWith(bare(linesIn(document).at(-1)))
  const added = passage ? (isBehindAll && others.length === 0 ? passage.now : '') : text
  return linesIn(added).length >= LINES && shareOfLines(added, document) === 0 ? added : ''
}

/** Answers whether it is there now, and begins a page. */
export async function addOnOwnPage(path: string, document: Chapter, added: string, ask: AskAside): Promise<boolean> {
  if (!isDocx(path) || !(await hasOwnPage(ask, basename(path), added))) return false
  const folder = await mkdtemp(join(tmpdir(), 'oltrane-joined-'))
  try {
    const file = join(folder, basename(path))
    const chapter = document.isWord ? document : { ...document, text: added }
    await joinWordFiles([path, await wordFileOf(path, chapter)], file)
    await replaceFileLater(path, createReadStream(file))
    return true
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
