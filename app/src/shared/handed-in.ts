/**
 * Whoever writes no file itself hands its text in between two marks. What stands outside of them is talk: a courtesy, a
 * question, a refusal, a letter that quotes a contract. The marks bear a sign of the step's own, which no quoted text can
 * know, and may name the file that the text is for. They are an inner matter of the platform: nobody is shown them.
 */

/** The same for the same id, also after a restart. */
export function signFor(id: string): string {
  let hash = 0
  for (const letter of id) hash = (hash * 31 + letter.codePointAt(0)!) % 9000
  return String(1000 + hash)
}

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
const AROUND = '[ \\t*_`#>]*'
const markOf = (word: string, sign: string): string =>
  `${AROUND}[【\\[［]\\s*${word}\\s*${sign}(?!\\d)\\s*(?:[：:]\\s*([^】\\]］\\n]*))?[】\\]］]${AROUND}`

/** In their order. Of several versions of one text, the last is meant. */
export function handedIn(answer: string, sign: string): HandedIn[] {
  const [, ...parts] = answer.split(new RegExp(markOf('交付', sign)))
  const end = new RegExp(markOf('完', sign))
  return parts.flatMap((file, index) => {
    if (index % 2 > 0) return []
    const [text = '', ...behind] = parts[index + 1]!.split(end)
    return { file: (file ?? '').trim(), text: text.trim(), isWhole: behind.length > 0 }
  })
}

const ANY_MARK = new RegExp(`${markOf('(?:交付|完)', '\\d{4}')}\\n?`, 'g')
/** While a text grows, its last mark may be there in part. */
const HALF_MARK = /^【(?:交|完|$)/

/** As people read it. */
export function withoutMarks(text: string): string {
  const shown = text.replace(ANY_MARK, '')
  const last = shown.lastIndexOf('【')
  const tail = last < 0 ? '' : shown.slice(last)
  return HALF_MARK.test(tail) && !/[】\n]/.test(tail) ? shown.slice(0, last) : shown
}
