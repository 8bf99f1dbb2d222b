/**
 * A new version of a file in which a line stands for what its model hasn't written again. What stood there is put back
 * where that is plain. Otherwise nobody may write the version in the place of the whole. `left-out-code.ts` does the same
 * for scripts.
 */
import { fencesIn } from './fences'
import { changedText } from './revision'
import { isLeftOutCode, isPlaceholder, maybePlaceholder, speaksOfOldParts } from './revision/placeholders'

/** Nothing where the place of what is missing isn't plain. `wish` is what was to be changed. */
export function wholeText(version: string, old: string, wish: string): string | undefined {
  if (!old.trim()) return version
  const shortened = withDots(version, old)
  if (shortened === version && !isPart(version, old, wish)) return version
  const { content, unplaced } = changedText(old, shortened, wish)
  return unplaced.length > 0 || withDots(content, old) !== content ? undefined : content
}

/** "- [ ] 金额一致" is an item to tick. */
const IN_BRACKETS =
  /^[\s*#-]*(?:…|\.{3}|<!--|[（(【[](?:[^（()）【】[\]]|[（(][^（()）]*[）)])*[）)】\]][^\p{L}\p{N}]*$)/u
/** As an item of a list it is a rule for the work. */
const OTHERS =
  /^(?!\s*(?:[-*+]|\d+[.、)）])\s).*(?:其余|其[他它]|余下|剩[余下]|以下|后[面续]|\b(?:rest|remaining|others?|everything)\b)/i

/** With dots in the place of each line that stands for others. */
function withDots(version: string, old: string): string {
  const known = new Set(trimmedLines(old))
  const lines = linesOf(version)
  const { marks, code } = fencesIn(lines)
  const isShorter = version.length < old.length
  // Who shortens a text copies the rest. In one that is written anew, "原文保持不变" is a rule for the work.
  const isCopied = isShorter && shareOf(version, old) >= 0.5
  const lacksText = isShorter || shareOf(old, version) < 0.5
  const isLeftOut = (line: string): boolean =>
    (isPlaceholder(line) && /\p{L}/u.test(line)) ||
    ((IN_BRACKETS.test(line) ? lacksText : isCopied && OTHERS.test(line)) && speaksOfOldParts(line)) ||
    (isShorter && maybePlaceholder(line) && (isCopied || OTHERS.test(line)))
  return lines
    .map((line, at) => {
      const isText = line.trim() && !marks.has(at) && !code.has(at) && !known.has(line.trim())
      return isText && isLeftOut(line) ? '……' : line
    })
    .join('\n')
}

/** Of what was to be changed, most may be meant to go. */
const LESS =
  /删|去掉|[去移]除|[拿砍]掉|不要了|不用了|取消|合并|[只仅](?:保留|留|要|剩)|精简|压缩|缩短|[重改]写|remove|delete|\b(?:drop|cut)\b|merge|only keep|keep only|short|condense|rewrite/i

/** Some write the changed part alone. */
function isPart(version: string, old: string, wish: string): boolean {
  const share = shareOf(version, old)
  return (
    trimmedLines(version).length * 2 < trimmedLines(old).length &&
    share >= 0.5 &&
    // Whoever changes nothing else wants the other lines gone.
    share < 1 &&
    !LESS.test(wish)
  )
}

/** How much of a text the other has too. */
function shareOf(text: string, other: string): number {
  const known = new Set(trimmedLines(other))
  const lines = trimmedLines(text)
  return lines.filter(line => known.has(line)).length / lines.length
}

/** Of a text that goes on after a cut: what it leaves out at its beginning is there. */
export function withoutLeftOut(more: string): string {
  const [first = '', ...rest] = more.trimStart().split('\n')
  return isLeftOutCode(first) || isPlaceholder(first) ? rest.join('\n') : more
}

const linesOf = (text: string): string[] => text.split(/\r?\n/)
const trimmedLines = (text: string): string[] => linesOf(text).flatMap(line => line.trim() || [])
