/** Files in a model's reply: each between a line "###FILE: path" and "###END". The reply may be cut anywhere. */

export interface FileBlock {
  rel: string
  content: string
  /** The reply has ended in the middle of it. */
  isCut: boolean
}

const BLOCK = /###FILE:\s*(?!\s)((?:(?!###FILE:)[^\r\n])*)[\r\n]+([\s\S]*?)(?=###FILE:|###END|$)/g
const FENCED = /^```[^\n]*\n([\s\S]*)\n[ \t]*```$/
const DONE = '全部完成'
/** The words are everyday ones in a skill's text, so inside a block they count only as a last line of their own. */
const DONE_LINE = /(?<=^|\n)[ \t]*(?:\*\*)?【?全部完成】?(?:\*\*)?。?\s*$/

export function parseFileBlocks(reply: string): { blocks: FileBlock[]; isDone: boolean } {
  const marked = inOwnMarks(reply)
  const text = marked.replace(DONE_LINE, '')
  const endsDone = text !== marked
  const blocks = [...text.matchAll(BLOCK)].map(({ 0: whole, 1: path = '', 2: content = '', index }) => ({
    rel: path
      .trim()
      .replace(/^[`'"*]+|(?<![`'"*])[`'"*]+$/g, '')
      .replace(/^\/+/, ''),
    content: withoutFence(content, path).replaceAll('\r\n', '\n'),
    isCut: !endsDone && index + whole.length === text.length,
  }))
  return {
    blocks: blocks.filter(({ rel }) => rel && !rel.includes('..')),
    isDone: endsDone || text.replace(BLOCK, '').includes(DONE),
  }
}

const OTHER_FILE = /^[ \t*`]*#{2,4}[ \t]*FILE[ \t]*[:：](.*)$/gim
const OTHER_END = /^[ \t*`]*#{2,4}[ \t]*END[ \t*`]*$/gim

/** Some set the marks in bold, or with a blank or a sign of their own. In a skill's text, "### End" may be a heading. */
function inOwnMarks(reply: string): string {
  if (/^###FILE:/m.test(reply) || !OTHER_FILE.test(reply)) return reply
  return reply.replace(OTHER_FILE, '###FILE:$1').replace(OTHER_END, '###END')
}

/** Of a block that was cut, or goes on with one, only one end of the fence is there. */
function withoutFence(content: string, path: string): string {
  const [, inner] = FENCED.exec(content.trim()) ?? []
  if (inner !== undefined) return inner.trimEnd()
  const isOdd = (content.match(/^[ \t]*```/gm) ?? []).length % 2 === 1
  if (!isOdd) return content
  // In a Markdown file, the last one may belong to the text.
  return content.replace(/^\s*```[^\n]*\n/, '').replace(/\.md\W*$/i.test(path) ? /$^/ : /\n[ \t]*```\s*$/, '\n')
}
