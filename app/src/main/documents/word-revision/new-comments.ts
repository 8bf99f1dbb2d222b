/**
 * Comments that a model writes: "【原文】…【此后新增】【批注】…". Each stands beside the paragraph that is quoted, and the text
 * stays as it is.
 */

import { numberAt } from '../revision/lines'
import { changeBody } from '../word-joining'
import type { NewPackage } from '../word-joining/new-package'
import { escaped } from '../word-writer'
import { wordsIn } from './paragraph-words'
import { childIn } from './word-elements'

const NEW = /【原文】((?:(?!【原文】|【改为】|【此后新增】).)*)【此后新增】\s*【批注】((?:(?!【原文】|【完】).)*)/gs
const bare = (text: string): string => text.replace(/\s/g, '')

interface Comment {
  quoted: string
  said: string
}

export class NewComments {
  /** What else the version says. */
  readonly rest: string
  private readonly _comments: Comment[] = []

  constructor(version: string) {
    this.rest = version.replace(NEW, (_all, quoted: string, said: string) => {
      this._comments.push({ quoted: quoted.trim(), said: said.trim() })
      return ''
    })
  }

  get count(): number {
    return this._comments.length
  }

  /** Answers the comments whose places the text doesn't have. Before the text changes, since it is quoted as it was. */
  async put(file: NewPackage): Promise<string[]> {
    if (this.count === 0) return []
    const { text } = await file.text('comments')
    const ids = Array.from(text.content.matchAll(/<w:comment\b[^<>]*\bw:id="(\d+)"/g), ([, id]) => Number(id))
    let id = Math.max(-1, ...ids)
    const unplaced: string[] = []
    let added = ''
    await changeBody(file, own => {
      const parts = own.split(/(?=<w:p[ >])|(?<=<\/w:p>)/)
      for (const { quoted, said } of this._comments) {
        const at = placeOf(quoted, parts)
        if (at < 0) unplaced.push(said)
        else {
          parts[at] = withComment(parts[at]!, ++id)
          added += commentXml(id, said)
        }
      }
      return parts.join('')
    })
    text.content += added
    return unplaced
  }
}

/** The paragraph that says all of it, or as much of it as any. Of a row, that is a cell. */
function placeOf(quoted: string, parts: readonly string[]): number {
  const cells = quoted.split(/[\t\n]/).flatMap(each => [bare(each), bare(each.slice(numberAt(each).label.length))])
  const wanted = cells.filter(Boolean).sort((one, other) => other.length - one.length)
  const words = parts.map(part => (/^<w:p[ >].*<\/w:p>$/s.test(part) ? bare(wordsIn(part)) : ''))
  for (const each of wanted) {
    const at = words.findIndex(said => said.includes(each))
    if (at >= 0) return at
  }
  return -1
}

function withComment(paragraph: string, id: number): string {
  const properties = childIn(paragraph, 'w:pPr')
  const start = properties ? paragraph.indexOf(properties) + properties.length : paragraph.indexOf('>') + 1
  const end = paragraph.lastIndexOf('</w:p>')
  const reference = `<w:commentRangeEnd w:id="${id}"/><w:r><w:commentReference w:id="${id}"/></w:r>`
  return `${paragraph.slice(0, start)}<w:commentRangeStart w:id="${id}"/>${paragraph.slice(start, end)}${reference}${paragraph.slice(end)}`
}

function commentXml(id: number, said: string): string {
  const date = `${new Date().toISOString().slice(0, 19)}Z`
  const lines = said.split(/\n+/).map(line => `<w:p><w:r><w:t xml:space="preserve">${escaped(line)}</w:t></w:r></w:p>`)
  return `<w:comment w:id="${id}" w:author="Oltrane" w:date="${date}" w:initials="O">${lines.join('')}</w:comment>`
}
