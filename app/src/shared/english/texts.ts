/** Turns the platform's Chinese texts into English ones: all those of the page, and those that leave the computer. */
import { withGrammar } from './grammar'
import type { Phrase } from './phrase'

export type Lang = 'zh' | 'en'

/** With their punctuation, which may stand alone between two values. */
export const CHINESE = /[\u3000-\u303f\u4e00-\u9fff\uff00-\uffef]/

let lang: Lang = 'zh'

export const getLang = (): Lang => lang

export function setLang(wanted: string): void {
  lang = wanted === 'en' ? 'en' : 'zh'
}

/** What English mode knows, which is loaded apart. Nothing in Chinese mode. */
export const english = (): typeof globalThis.ENGLISH => (lang === 'en' ? globalThis.ENGLISH : undefined)

export function translateText(text: string): string {
  const known = english()
  if (!known || !text) return text
  const { phrases, words } = known
  if (Object.hasOwn(words, text)) return words[text]!
  const names: string[] = []
  const isLabel = (quoted: string) =>
    !CHINESE.test(phrases.reduce(replace, quoted)) || phrases.some(([chinese]) => chinese.includes(`「${quoted}」`))
  return text
    .replace(QUOTED, quoted => {
      if (isLabel(quoted)) return quoted
      names.push(quoted)
      return NAME
    })
    .split(PATH)
    .map((part, index) => (index % 2 || !CHINESE.test(part) ? part : withGrammar(phrases.reduce(replace, part))))
    .join('')
    .replaceAll(NAME, () => names.shift()!)
}

/** A label of the platform's, or a name that somebody has given: that one stays, also where it holds words of the table. */
const QUOTED = /(?<=「)[^「」]+(?=」)/g
/** Stands for a name while the text around it is translated. */
const NAME = '\ue000'

/** A message may name a file, which keeps its name. */
const PATH =
  /((?<=^|[\s：「"（])(?:[a-z]:[\\/]|\\\\|\/)(?=[^\s/])(?:(?!（请|（而非|（如需还原| 等）|）[。；])[^\n，；。」"])*)/i

/** Short words stand inside longer ones as well, which may be anything: 共 is no total in 公共. */
const SHORT = /^[\u4e00-\u9fff]{1,4}$/

function replace(text: string, [chinese, english]: Phrase): string {
  if (!text.includes(chinese)) return text
  const wanted = SHORT.test(chinese)
    ? new RegExp(`(?<![\\u4e00-\\u9fff])${chinese}(?![\\u4e00-\\u9fff])`, 'g')
    : chinese
  return text.replaceAll(wanted, () => english)
}
