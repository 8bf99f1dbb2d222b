/**
 * Whoever writes no file itself hands its text in between two marks. What stands outside of them is talk: a courtesy, a
 * question, a refusal, a letter that quotes a contract. The marks bear a sign of the step's own, which no quoted text can
 * know, and may name the file that the text is for. They are an inner matter of the platform: nobody is shown them.
 */
import { withoutBlankEnd } from './row-end'

/** The same for the same id, also after a restart. */
export function signFor(id: string): string {
  let hash = 0
  for (const letter of id) hash = (hash * 31 + letter.codePointAt(0)!) % 9000
  return String(1000 + hash)
}

/** In the place of a new file's name, where a model is shown the marks. */
export const NAME_HERE = '文件名.docx'

export const beginMark = (sign: string, file = ''): string => `【交付${sign}${file && `：${file}`}】`
export const endMark = (sign: string): string => `【完${sign}】`

export interface HandedIn {
  /** As the model has named it; empty where it names none. */
  file: string
  text: string
  /** Its end was marked, too. */
  isWhole: boolean
}

/** Models set marks in bold, write other brackets, or put a blank between. */
const AROUND = '[ \\t*`#>]*'
const markOf = (word: string, sign: string): string =>
  `${AROUND}[【\\[［]\\s*${word}\\s*${sign}(?!\\d)\\s*(?:[：:]\\s*([^】\\]］\\n]*))?[】\\]］]${AROUND}`

/**
 * Some models translate the words of the marks: "[Deliver1234]". The sign says that they are marks, where they begin a
 * line: a text may hold "[Smith 2019]".
 */
export function withOurMarks(answer: string, sign: string): string {
  if (!answer.includes(sign) || new RegExp(markOf('(?:交付|完)', sign)).test(answer)) return answer
  let isOpen = false
  return answer.replace(new RegExp(`^${markOf('[A-Za-z][A-Za-z ]{0,30}', sign)}`, 'gm'), (_mark, file = '') => {
    isOpen = file !== '' || !isOpen
    return isOpen ? beginMark(sign, file.trim()) : endMark(sign)
  })
}

/**
 * In their order. Of several versions of one text, the last is meant. Whoever thinks aloud repeats what it was told about
 * the marks, so those that begin a line come before all others.
 */
export function handedIn(answered: string, sign: string): HandedIn[] {
  if (!answered.includes(sign)) return []
  const answer = withOurMarks(answered, sign)
  const begin = markOf('交付', sign)
  const beginsLine = new RegExp(`^${begin}`, 'm')
  const [, ...parts] = answer.split(beginsLine.test(answer) ? beginsLine : new RegExp(begin))
  const end = new RegExp(markOf('完', sign))
  return parts.flatMap((file, index) => {
    if (index % 2 > 0) return []
    const [text = '', ...behind] = parts[index + 1]!.split(end)
    return { file: (file ?? '').trim(), text: withoutBlankEnd(text.trimStart()), isWhole: behind.length > 0 }
  })
}

/** Stand for marks until it is known what is around them. */
const [MARK, ARROW, PLUS] = ['\ue000', '\ue001', '\ue002']
/** What goes on behind it in its line holds that word itself. Until that is known, it is held back. */
const CLOSING = /(?<=(?:^|\n)[ \t*`]{0,9})【完】|【完】(?=[\s*`]{0,9}[\n【])/g
const MAYBE_CLOSING = /【完】[\s*`]*$/
const ANY_MARK = /[【[［]\s*(?:交付|完)\s*\d{4}\s*(?:[：:]([^【】[\]［］\n]*))?[】\]］]/g
/** A passage as it stands in a document, and as it shall read or what comes behind it. It may hold such brackets itself. */
const PAIR = /【原文】((?:(?!【原文】)[\s\S])*?)【(改为|此后新增)】/g
/** Underscores may be a line to sign on. */
const IN_BOLD = /(?<=^|\s)[*`#>]+(?=\ue000)/g
const MARKED_LINE = /(?<=^|\n)[ \t]*\ue000[ \t*`]*(?:\n|(?=[^ \t*`\n]))/g
const MARKED_WORDS = /\ue000[ \t*`]*(?=[^ \t*`])/g
/** What may become a mark isn't what the passage has become. */
const ARROWED =
  /(?<![\s*])[\s*]*([\ue001\ue002])[\s*：:]*(?=[^\s*：:])(?!【原文】|[【[［]\s*(?:交(?:付[^【】[\]［］\n]*)?|完\s*\d{0,4}】?|原文?)?$)/g
/** A row without entries, or a line that goes. */
const EMPTIED = /\ue001[\s*`：:]*(?=\ue000)/g
/** What ends a line of a table's cell in such a passage, and what may become that. */
const BREAK = /<br ?\/?>/gi
const MAYBE_BREAK = /<(?:b(?:r ?\/?)?)?$/i
/** What models write in a cell that is to go with the one above it. */
export const JOINS_ABOVE = '〔并入上格〕'
const MAYBE_JOIN = /〔(?:并(?:入(?:上格?)?)?)?$/
const BEGUN = /^.\s*(?:$|交(?:$|付)|完(?:$|[\s\d])|原文?$|此(?:$|后(?:$|新(?:$|增$))))/
/** No passage that is quoted is as long. */
const LONGEST_PASSAGE = 4000

/**
 * A text that grows, as people read it: without marks, and with the pairs of passages among them as "old → new", and
 * what is added below the line that it comes behind ("old ↓"). Where somebody else has asked for such pairs, they are the text itself.
 */
export class ShownText {
  private _last = ''
  private _held = ''
  /** What the text is for that it is in. */
  private _file = ''
  /** Whether it has changed passages of a document. */
  hasPairs = false

  /** `isMarked` where pairs are marks although nothing stands around them. */
  constructor(private _isMarked = false) {}

  /** What can be shown by now. Whatever may become a mark, or stand around one, is held back. */
  add(piece: string): string {
    const text = this._readable(this._last + this._held + piece)
    const end = Math.max(this._last.length, beginOfMark(text, this._isMarked))
    const shown = text.slice(this._last.length, end)
    this._held = text.slice(end)
    this._last = text.slice(Math.max(0, end - 1), end)
    return shown
  }

  /** What was held back and was no mark. */
  end(): string {
    const held = this.hasPairs ? this._held.replace(MAYBE_CLOSING, '') : this._held
    const last = held.lastIndexOf('【')
    const rest = last >= 0 && BEGUN.test(held.slice(last)) ? held.slice(0, last) : held
    this._held = ''
    return rest.replace(/(?<!\s)\s*[\ue000-\ue002][\s*`]*/g, '')
  }

  private _readable(text: string): string {
    const unmarked = text.replace(ANY_MARK, (_mark, name = '') => MARK + this._nextFile(name.trim()))
    this._isMarked ||= unmarked !== text
    const paired = this._isMarked ? this._withArrows(unmarked) : unmarked
    return (this.hasPairs ? paired.replace(BREAK, ' ').replaceAll(JOINS_ABOVE, '') : paired)
      .replace(IN_BOLD, '')
      .replace(MARKED_LINE, '')
      .replace(MARKED_WORDS, '')
      .replace(ARROWED, (marks: string, sign: string) => {
        // Those behind a label that isn't in bold belong to the words.
        const [bold = ''] = (!/\*[\ue001\ue002]/.test(marks) && /\*\*$/.exec(marks)) || []
        return (sign === PLUS ? ' ↓\n\n' : ' → ') + bold
      })
  }

  /** Where another one begins, its reader must know. Names without an ending are rather those of chapters. */
  private _nextFile(name: string): string {
    const isFile = /\.\w{2,5}$/.test(name)
    const isNext = isFile && this._file !== '' && name !== this._file
    if (isFile) this._file = name
    return isNext ? `\n**${name}**\n` : ''
  }

  private _withArrows(text: string): string {
    const paired = text.replace(
      PAIR,
      (_pair, passage: string, label: string) => MARK + withoutLabel(passage) + (label === '改为' ? ARROW : PLUS),
    )
    this.hasPairs ||= paired !== text
    if (!this.hasPairs) return paired
    return paired
      .replace(CLOSING, MARK)
      .replace(EMPTIED, `${ARROW}${isEnglish(paired) ? '(empty)' : '（空）'}\n\n`)
      .replaceAll('【此后新增】', PLUS)
  }
}

const isEnglish = (text: string): boolean => /[a-z]{3}/i.test(text) && !/\p{Script=Han}/u.test(text)

/** Without what ends the label of a passage. Stars that are closed in its first line are its own. */
function withoutLabel(passage: string): string {
  const [label = ''] = /^[\s*：:]+/.exec(passage) ?? []
  const [stars, said] = [label.split(/[^*]/).at(-1)!, passage.slice(label.length)]
  return stars && said.split('\n')[0]!.includes(stars) ? `\n${stars}${said}` : said
}

export function withoutMarks(text: string, isMarked = false): string {
  const shown = new ShownText(isMarked)
  return shown.add(text) + shown.end()
}

function beginOfMark(text: string, isMarked: boolean): number {
  const passage = text.lastIndexOf('【原文】')
  const isOpen = isMarked && passage >= 0 && text.length - passage < LONGEST_PASSAGE
  const last = Math.max(...['【', '[', '［'].map(bracket => text.lastIndexOf(bracket)))
  const tail = last < 0 ? '' : text.slice(last)
  const isBegun = (BEGUN.test(tail) && !/[】\]］\n]/.test(tail)) || (isMarked && MAYBE_CLOSING.test(tail))
  const waiting = [/[\ue000-\ue002]/, ...(isMarked ? [MAYBE_BREAK, MAYBE_JOIN] : [])].map(sign => text.search(sign))
  let at = Math.min(
    isOpen ? passage : text.length,
    isBegun ? last : text.length,
    ...waiting.filter(place => place >= 0),
  )
  while (/[\s*`#>]/.test(text[at - 1] ?? '')) at--
  return at
}
