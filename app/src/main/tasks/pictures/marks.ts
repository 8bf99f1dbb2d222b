/**
 * The places of a document that want a picture, in one list for all: who collects pictures names them by its numbers, who
 * inserts them reads these there, and its user sees how many there are.
 */

import type { AskModel } from '../../../system/choices'
import { cutWhole, truncate } from '../../../system/util'
import { readMarkedText } from '../../documents/document-text'
import { nameIn, wishIn } from '../../documents/picture-places'
import type { PicturePlace } from '../../documents/word-file'
import { styleOf } from '../../documents/word-marks'
import type { LiveTask } from '../records'

export interface PictureMark extends Pick<PicturePlace, 'element' | 'isInside'> {
  /** Its place in the list, or the user's own number where each mark has one. */
  number: string
  /** What it wants to see; empty when it says nothing. */
  wish: string
  /** As it stands in its paragraph, and what is to stand there once it has its picture. */
  said: string
  named: string
  /** What its picture shows, for those who can't see it. */
  shows: string
  /** Its paragraph says nothing else, and becomes the picture's name. */
  isLine: boolean
  /** Its picture is there. */
  isDone: boolean
  /** The file that this has come from. */
  file: string
}

const answers = new WeakMap<LiveTask, Map<string, Promise<string>>>()

/** A round's steps, and its user between them, look at one document: what a model has said of it holds for all. */
export const askedOnce =
  (task: LiveTask, ask: AskModel): AskModel =>
  question => {
    const known = answers.get(task) ?? new Map<string, Promise<string>>()
    answers.set(task, known)
    const key = `${task.round} ${question}`
    const answer = known.get(key) ?? ask(question)
    known.set(key, answer)
    // Whoever couldn't be reached may be asked again.
    void answer.then(text => !text && known.delete(key))
    return answer
  }

/** "3：塔吊", "图三" and "1-1、剖面", but not "1-1 剖面" or "1.5米围挡". */
const NUMBER = /^\s*(?:图\s*)?(\d{1,3}(?:-\d{1,3})*|[一二三四五六七八九十]{1,3})\s*(?:[:：、]|[.．](?!\d)|$)\s*/

/** However large the document is with its pictures. */
export async function picturesWantedIn(document: string, ask: AskModel): Promise<PictureMark[]> {
  const { pictures } = await readMarkedText(document)
  const isSaid = pictures.some(({ kind }) => kind === 'asked')
  const marked = pictures.filter(({ kind }) => kind === 'marked')
  const meant = isSaid || marked.length === 0 ? [] : await placesAmong(marked, ask)
  return numbered(
    pictures.filter(place =>
      place.kind === 'marked'
        ? meant.includes(place)
        : place.kind === 'asked' || place.placed || !place.look || !isSaid,
    ),
  )
}

const MOST_ASKED = 100
const MOST_SHOWN = 60

/** Most bold words are words of the text, and only who knows what is wanted can tell a mark from them. */
async function placesAmong(marked: readonly PicturePlace[], ask: AskModel): Promise<PicturePlace[]> {
  const asked = marked.slice(0, MOST_ASKED)
  const reply = await ask(
    [
      '文档里没有写明“在此插入图片”的地方。这些文字加粗或标了颜色：',
      ...asked.map(
        ({ text, look = '' }, at) => `${at + 1}. ${truncate(text, MOST_SHOWN)}（${styleOf(look.split(','))}）`,
      ),
      '',
      '其中有没有用户特意标出、要在那里插入图片的？标题、术语、重点和条款号不是。只写它们的序号，用逗号隔开；没有就写 0。不要写别的。',
    ].join('\n'),
  )
  const numbers = new Set((reply.match(/\d+/g) ?? []).map(Number))
  return asked.filter((_place, at) => numbers.has(at + 1))
}

function numbered(places: readonly PicturePlace[]): PictureMark[] {
  const marks = places.map(({ kind, text, isComment, element, isInside, isLine = false, placed }): PictureMark => {
    const said = wishIn(text)
    const [label = '', number = ''] = (said !== text && NUMBER.exec(said)) || []
    return {
      number: placed?.number ?? number,
      wish: keywordOf(said.slice(label.length)),
      said: isComment || placed ? '' : text,
      named: nameIn(text, isLine),
      shows: nameIn(text, true),
      isLine,
      isDone: kind === 'there',
      file: placed?.file ?? '',
      element,
      isInside,
    }
  })
  const isNumbered = !marks.some(({ number }, at) => !number || marks.findIndex(mark => mark.number === number) < at)
  if (isNumbered) return marks
  // Those that have their pictures keep their numbers, and so do the others as long as no new ones stand before them.
  const taken = new Set(marks.flatMap(({ number, file }) => (file ? number : [])))
  const free = Array.from({ length: marks.length + taken.size }, (_, at) => String(at + 1)).filter(
    each => !taken.has(each),
  )
  return marks.map(mark => (mark.file ? mark : { ...mark, number: free.shift()! }))
}

/** What to search for: the wish without remarks on it. */
export function keywordOf(wish: string): string {
  const subject = wish
    .replace(/[（(【[][^）)】\]]{0,200}[）)】\]]/g, '')
    .replace(/(?<![:：。，,、;；.\s])[:：。，,、;；.\s]+$/, '')
    .trim()
  // A word of other languages takes several letters.
  return cutWhole(subject || wish.trim(), /\p{Script=Han}/u.test(subject) ? 30 : 90)
}
