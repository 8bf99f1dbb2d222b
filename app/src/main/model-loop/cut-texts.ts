/** Texts that are too long for a model, without what it can do without most easily. Each says that something is missing. */
import { estimateTokens } from '../../system/util'

/** In characters. */
const SHORTEST_CUT = 400

/** The beginning of the text that fits the budget, with a note that something is missing. Short texts stay readable. */
export function truncateToBudget(
  text: string | null | undefined,
  budgetTokens: number,
  note = '…（内容过长已截断）',
): string {
  if (!text) return ''
  if (estimateTokens(text) <= budgetTokens) return text
  // No character weighs less than a quarter of a token.
  let cut = text.slice(0, Math.max(SHORTEST_CUT, Math.floor(4 * budgetTokens)))
  for (let size = estimateTokens(cut); size > budgetTokens && cut.length > SHORTEST_CUT; size = estimateTokens(cut)) {
    cut = cut.slice(0, Math.max(SHORTEST_CUT, Math.floor((cut.length * budgetTokens) / size)))
  }
  return `${cut}\n${note}`
}

/** For texts whose end matters as much as their beginning. */
export function withoutMiddle(text: string, budget: number): string {
  let kept = text
  // No character weighs less than a quarter of a token.
  for (let chars = Math.min(text.length, 4 * budget); estimateTokens(kept) > budget && chars > 500; ) {
    chars = Math.floor(0.95 * chars)
    const head = Math.floor(0.6 * chars)
    kept = `${text.slice(0, head)}\n…（内容过长，中间部分已省略）…\n${text.slice(head - chars)}`.toWellFormed()
  }
  return kept
}

const omissionNote = (omitted: number): string =>
  `\n…（工具结果过长：中间 ${omitted} 字符已省略，尾部报错/结果原文已保留。` +
  '如需完整内容请定向获取（先用 save_file 存一个只输出所需部分的 .py 脚本，再用 run_script 运行），' +
  '不要重复执行会产生副作用的同一个脚本）…\n'

/** Keeps both ends of a long tool result: errors and confirmations stand at its end. */
export function clipToolResult(result: string, maxChars: number): string {
  const cap = Math.round(maxChars)
  if (result.length <= cap) return result
  const share = (room: number): [head: number, tail: number] => {
    const head = Math.max(1, Math.floor(0.6 * room))
    return [head, Math.max(1, room - head)]
  }
  let [head, tail] = share(cap)
  // The note counts too, and its length depends on the number that it names.
  for (let pass = 0; pass < 4; pass++) {
    const room = cap - omissionNote(Math.max(0, result.length - head - tail)).length
    if (room < 2) break
    const [nextHead, nextTail] = share(room)
    if (nextHead === head && nextTail === tail) break
    ;[head, tail] = [nextHead, nextTail]
  }
  return result.slice(0, head) + omissionNote(result.length - head - tail) + result.slice(-tail)
}
