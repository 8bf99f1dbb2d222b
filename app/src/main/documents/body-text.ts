/** How paragraphs are told apart: the first line of a Chinese one begins two characters in, others have room between them. */
import type { Run } from './emphasis'

/** Also figures alone, where Chinese marks stand among them: "A．10%". */
const CHINESE = /[\p{Script=Han}，。；：、．\u3000]/u

export const bodyStyle = (runs: readonly Run[]): string =>
  runs.some(({ text }) => CHINESE.test(text)) ? 'BodyTextFirstIndent' : 'BodyText'

/** Of a whole text. */
export const isIndented = (text: string): boolean =>
  (text.match(/\p{Script=Han}/gu)?.length ?? 0) > (text.match(/[a-z]+/gi)?.length ?? 0)
