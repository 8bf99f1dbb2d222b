/**
 * The few tags that models write where Markdown has no sign: a signature at the right, a centred title, a blank to fill
 * in, a raised or lowered index, a new page. Whatever else stands in angle brackets is text, and so is all code.
 */
import { beginsNewPage, isOfPages, NEW_PAGE_MARK, WIDE_PAGES_MARK } from '../../shared/new-page'
import { fencesIn } from './fences'

export type Alignment = 'left' | 'center' | 'right'

/** For models: a picture is as wide as the text otherwise. */
export const HOW_TO_SHOW =
  '图片单独占一行，写成 ![说明](图片的完整路径){width=50%}，宽度按版心的百分比，竖幅的照片不超过 40%；不写宽度时与被它替换的或旁边的图片一样大；下一行的图名写成 <p align="center">图名</p>；并排的图片写在表格的一行里，图名写在下一行'

/** For models: an attachment begins a page of its own, and a wide table may need wide pages. */
export const HOW_TO_BREAK = `要另起一页的内容（例如附件），前面单独一行写 ${NEW_PAGE_MARK}；用户要横向的纸时，文件第一行前面单独一行写 ${WIDE_PAGES_MARK}`

/** For models, which know no other way to place a line. */
export const HOW_TO_PLACE = `信函里顶格的称呼写成 <p align="left">称呼</p>，靠右的落款和日期各写成 <p align="right">…</p>；${HOW_TO_BREAK}；${HOW_TO_SHOW}`

export interface MarkedLine {
  text: string
  alignment?: Alignment | undefined
  isCode?: true
  /** A paragraph without words, where somebody is to write by hand. */
  isRoom?: true
  /** Nothing but that the next one begins a page. */
  isNewPage?: true
}

interface Tag {
  name: string
  line: number
  start: number
  end: number
  isClosing: boolean
  alignment: Alignment | undefined
  /** Of a pair. */
  isPaired: boolean
}

/** Code between backticks is passed over. */
const CODE = '(?<!`)(`+)(?!`).*?(?<!`)\\1(?!`)'
const BLOCK = new RegExp(`${CODE}|<(/?)(p|div|center)(?:\\s[^<>]*)?>`, 'gi')
const ALIGNMENT = /align\s*[:=]\W*(left|center|right)/i
const LETTERS = /[\p{L}\p{N}]/u

const ROOM = /^\s*<p\b[^<>]*>(?:\s|<br ?\/?>|&(?:nbsp|ensp|emsp);)*<\/p>\s*$/i
/** Alone in a line between two paragraphs, as before a signature. */
const BREAKS = /^[ \t]*(?:(?:<br ?\/?>|&(?:nbsp|ensp|emsp);|\u00a0)[ \t]*)+$/i

/** Three free lines and more leave as much room, too. */
function isLeftFree(lines: readonly string[], at: number): boolean {
  const isFree = (line: number) => /^[ \t]*$/.test(lines[line] ?? 'none')
  const isRoom = (first: number) => isFree(first) && isFree(first + 1) && isFree(first + 2)
  return [at - 2, at - 1, at].some(first => lines[first - 1]?.trim() && isRoom(first))
}

/**
 * The lines without such tags around them. `code` has the places of those that are code. One line may hold several
 * paragraphs, and one tag several lines.
 */
export function markedLines(lines: readonly string[], code: ReadonlySet<number>): MarkedLine[] {
  const found = Map.groupBy(tagsIn(lines, code), ({ line }) => line)
  const last = lines.findLastIndex(line => line.trim() && !BREAKS.test(line))
  let open: Tag[] = []
  const alignment = () => open.findLast(tag => tag.alignment)?.alignment
  return lines.flatMap((line, at): MarkedLine[] => {
    if (code.has(at)) return [{ text: line, isCode: true }]
    if (beginsNewPage(line)) return [{ text: '', isNewPage: true }]
    if (isOfPages(line)) return [{ text: '' }]
    if (ROOM.test(line)) return [{ text: '', isRoom: true }]
    // What nothing closes ends with its paragraph.
    if (!line.trim()) open = open.filter(({ isPaired }) => isPaired)
    if (at < last && (BREAKS.test(line) || isLeftFree(lines, at))) return [{ text: '', isRoom: true }]
    const parts: MarkedLine[] = [{ text: '' }]
    // Cells have places of their own.
    const isRow = line.trimStart().startsWith('|') || line.includes('\t')
    const add = (text: string, isBehind = false) => {
      const isSaid = LETTERS.test(text)
      // Marks of a heading or of bold words may stand outside.
      if (isBehind && isSaid && !isRow && LETTERS.test(parts.at(-1)!.text)) parts.push({ text: '' })
      const part = parts.at(-1)!
      part.text += text
      if (!isRow && (isSaid || (part.alignment === undefined && text.trim()))) part.alignment = alignment()
    }
    let [done, isBehind] = [0, false]
    for (const tag of found.get(at) ?? []) {
      add(line.slice(done, tag.start), isBehind)
      isBehind ||= tag.isClosing
      done = tag.end
      if (!tag.isClosing) open.push(tag)
      else
        open = open.slice(
          0,
          open.findLastIndex(({ name }) => name === tag.name),
        )
    }
    add(line.slice(done), isBehind)
    return parts.map(part => ({ ...part, text: withoutSpace(part.text) }))
  })
}

/** Those that are meant as such: in pairs, or where a paragraph begins or ends. */
function tagsIn(lines: readonly string[], code: ReadonlySet<number>): Tag[] {
  const tags = lines.flatMap((text, line) =>
    code.has(line) || !text.includes('<')
      ? []
      : Array.from(text.matchAll(BLOCK), ({ 0: tag, 2: slash, 3: name, index: start }): Tag | undefined =>
          name === undefined
            ? undefined
            : {
                name: name.toLowerCase(),
                line,
                start,
                end: start + tag.length,
                isClosing: slash === '/',
                alignment: /center/i.test(name) ? 'center' : (ALIGNMENT.exec(tag)?.[1]?.toLowerCase() as Alignment),
                isPaired: false,
              },
        ).filter(tag => tag !== undefined),
  )
  const open: Tag[] = []
  for (const tag of tags) {
    if (!tag.isClosing) open.push(tag)
    const opening = tag.isClosing ? open.findLastIndex(({ name }) => name === tag.name) : -1
    if (opening < 0) continue
    tag.isPaired = open[opening]!.isPaired = true
    open.splice(opening)
  }
  return tags.filter(({ isPaired, isClosing, line, start, end }) => {
    const beside = isClosing ? lines[line]!.slice(end) : lines[line]!.slice(0, start)
    return isPaired || !beside.trim()
  })
}

const BLANK = '&(?:nbsp|ensp|emsp);'
/** Of a paragraph's first line, which has its room from the style. A signature may have been pushed to the right with more. */
const INDENT = new RegExp(`^\\s*(?:${BLANK}){1,8}(?!&|\\s*${BLANK})`, 'i')
const SPACE = `<br ?/?>|${BLANK}|\\s`
/** Breaks and blanks at a paragraph's end, or alone. Looks only where a run of them begins. */
const REST = new RegExp(`(?<!${SPACE})(?:${SPACE})+$`, 'i')

function withoutSpace(text: string): string {
  if (!/[<&]/.test(text)) return text
  return text.replace(INDENT, '').replace(REST, '')
}

export interface Look {
  isUnderlined?: true
  /** Above 0 for raised text, below for lowered. */
  raised?: number
}

/** The look of what stands between two of such a sign. No text has them. */
const LOOKS = new Map<string, Look>([
  ['\ufdd0', { isUnderlined: true }],
  ['\ufdd1', { raised: 1 }],
  ['\ufdd2', { raised: -1 }],
])
const SIGN_OF: Record<string, string> = { u: '\ufdd0', sup: '\ufdd1', sub: '\ufdd2' }
const inlineTags = (names: string) => new RegExp(`${CODE}|<(/?)(${names})>|<br\\s*/?>|${BLANK}`, 'gi')
const INLINE = inlineTags('u|su[bp]')
const WITHOUT_INDICES = inlineTags('u')
const SIGNS: Record<string, string> = { '&nbsp;': '\u00a0', '&ensp;': '\u2002', '&emsp;': '\u2003' }

/** Letters get no colours or sizes from tags. */
const COLOURED = new RegExp(`${CODE}|</?(?:span|font)(?:\\s[^<>]*)?>`, 'gi')
const withoutColours = (text: string): string =>
  /<(?:span|font)\s/i.test(text) ? text.replace(COLOURED, (mark: string, ticks?: string) => (ticks ? mark : '')) : text

/** With breaks, blanks and the looks of words as signs of their own. */
export function withSigns(written: string, tags = INLINE): string {
  if (!/[<&]/.test(written)) return written
  const text = withoutColours(written)
  const open = new Set<string>()
  const lower = text.toLowerCase()
  const last = (name: string) => lower.lastIndexOf(`</${name}>`)
  const ends: Record<string, number> = { u: last('u'), sup: last('sup'), sub: last('sub') }
  return text.replace(tags, (mark: string, ticks?: string, slash?: string, tag?: string, at = 0) => {
    if (ticks) return mark
    const name = tag?.toLowerCase()
    if (!name) return SIGNS[mark.toLowerCase()] ?? '\n'
    const isMeant = slash ? open.delete(name) : !open.has(name) && at < ends[name]!
    if (isMeant && !slash) open.add(name)
    return isMeant ? SIGN_OF[name]! : mark
  })
}

/** Takes a text with such signs piece by piece: bold words may begin or end within underlined ones. */
export function looksInText(): (text: string) => (Look & { text: string })[] {
  const open = new Map<string, Look>()
  return written =>
    written.split(/([\ufdd0-\ufdd2])/).flatMap(text => {
      const look = LOOKS.get(text)
      if (look && !open.delete(text)) open.set(text, look)
      return look || !text ? [] : Object.assign({ text }, ...open.values())
    })
}

const BREAK = new RegExp(`${CODE}|<br\\s*/?>`, 'gi')

export const withBreaks = (text: string): string =>
  text.includes('<') ? text.replace(BREAK, (mark: string, ticks?: string) => (ticks ? mark : '\n')) : text

/** For a document whose paragraphs have their looks already. It may hold indices and formulas as they are written here. */
export function withoutTags(markdown: string): string {
  if (!/[<&]/.test(markdown)) return markdown
  const lines = markdown.split(/\r?\n/)
  const plain = (text: string) =>
    looksInText()(withSigns(text, WITHOUT_INDICES))
      .map(piece => piece.text)
      .join('')
  return markedLines(lines, fencesIn(lines).code)
    .map(({ text, isCode }) => {
      if (isCode) return text
      return text.trimStart().startsWith('|') ? plain(text).replaceAll('\n', '<br>') : plain(text)
    })
    .join('\n')
}
