/**
 * Whose each picture is. Whoever collects pictures puts the number of its mark into each one's name, users what the picture
 * shows, and then nobody is asked. Where names leave it open, the step's model says it once, by all that earlier steps have
 * told of them. What stays open even then belongs to no mark.
 */
import type { AskModel } from '../../../system/choices'
import { truncate } from '../../../system/util'
import type { PictureMark } from './marks'

const NUMBER_IN_NAME = /^(?:图|Picture)?(\d{1,3}(?:-\d{1,3})*)[_.]/i
const MOST_TOLD = 6000

/** The number of its mark for each picture, by its name; empty for none. Names of which nothing is known are left out. */
export async function numbersOfPictures(
  marks: readonly PictureMark[],
  names: readonly string[],
  reports: readonly string[],
  ask: AskModel,
): Promise<Record<string, string>> {
  const numbered = names.flatMap(name => {
    const byNumber = marks.find(({ number }) => number === NUMBER_IN_NAME.exec(name)?.[1])
    const mark = byNumber && !isOfOther(name, byNumber, marks) ? byNumber : (shownIn(name, marks) ?? byNumber)
    return mark ? { name, mark } : []
  })
  // Some number what they have found in a row, and leave out what they haven't.
  const clear = numbered.filter(({ name, mark }) => !isOfOther(name, mark, marks))
  const taken = new Set(clear.map(({ mark }) => mark))
  const isOpen = taken.size < Math.min(marks.length, names.length)
  const told = isOpen ? numbersIn(await ask(questionOn(marks, names, reports)), marks, names) : {}
  // What an earlier round has collected for another mark of this number is still there.
  const isMeant = (one: (typeof clear)[0]) => clear.includes(one) || !taken.has(one.mark)
  return { ...Object.fromEntries(numbered.map(one => [one.name, isMeant(one) ? one.mark.number : ''])), ...told }
}

/** "基坑支护详图.png" shows no mere "基坑". */
function shownIn(name: string, marks: readonly PictureMark[]): PictureMark | undefined {
  const shown = marks.filter(({ wish }) => wish !== '' && name.includes(wish))
  const [mark, other] = shown.toSorted((one, another) => another.wish.length - one.wish.length)
  return mark?.wish.length === other?.wish.length ? undefined : mark
}

const isOfOther = (name: string, mark: PictureMark, marks: readonly PictureMark[]): boolean =>
  !name.includes(mark.wish) && marks.some(({ wish }) => wish !== '' && name.includes(wish))

const questionOn = (marks: readonly PictureMark[], names: readonly string[], reports: readonly string[]): string =>
  [
    '文档中要插图的位置：',
    ...marks.map(({ wish }, at) => `${at + 1}. ${wish || '（未写明内容）'}`),
    '图片文件：',
    ...names.map((name, at) => `${at + 1}. ${name}`),
    ...reports.filter(report => names.some(name => report.includes(name))).slice(-3),
  ]
    .map(text => truncate(text, MOST_TOLD))
    .join('\n') +
  '\n\n每张图片应该插在哪个位置？每行写一张：图片的序号=位置的序号。哪里都不该插，或者分不清的，写 0。' +
  '文件名看不出内容、但只是连号，而且张数与位置数相同时，按顺序对应。不要写别的。'

const PAIR = /(\d{1,3})[^\d\n]{0,9}[=＝:：→][^\d\n]{0,9}(\d{1,3})/g

const numbersIn = (reply: string, marks: readonly PictureMark[], names: readonly string[]): Record<string, string> =>
  Object.fromEntries(
    Array.from(reply.matchAll(PAIR), ([, picture, mark]) => [
      names[Number(picture) - 1] ?? '',
      marks[Number(mark) - 1]?.number ?? '',
    ]),
  )
