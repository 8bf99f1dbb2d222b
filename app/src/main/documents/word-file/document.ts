/** One Word document with all that its text refers to: styles, lists, notes, comments, joined files and drawings. */
import { readBeginning } from '../../../system/util'
import { OfficePackage, type Relation } from '../office-file/package'
import { attributeOf, elementsOf, type XmlElement } from '../office-file/xml'
import { isTooLarge } from '../too-large'
import type { Block } from './blocks'
import { BoundControls } from './bound-controls'
import { chartBlocks, diagramBlocks } from './drawings'
import { joinedText } from './joined-files'
import { Numbering } from './numbering'
import { BlockReader, type Resources } from './reader'
import { isOn, Styles, switchOf } from './styles'
import { lineOf } from './text'

/** Files joined to joined files: nobody goes deeper than this. */
const MOST_JOINS = 3
const OLD_OFFICE_FILE = 'd0cf11e0'
const BODY = ['w:document', 'w:body', 'w:sdt', 'w:sdtContent', 'w:customXml']

export class WordDocument {
  /** Which of the body's elements the last block has come from, from 0. */
  element = -1

  private constructor(
    private readonly _package: OfficePackage,
    private readonly _main: string,
    private readonly _relations: Map<string, Relation>,
    private readonly _reader: BlockReader,
    private readonly _controls: BoundControls,
    /** What they say, by id. Those that somebody has settled are left out. */
    readonly comments: Map<string, string>,
  ) {}

  static async open(path: string): Promise<WordDocument> {
    const file = await OfficePackage.open(path).catch(error => refuse(error, path))
    try {
      return await WordDocument._in(file)
    } catch (error) {
      file.close()
      throw error
    }
  }

  async [Symbol.asyncDispose](): Promise<void> {
    this._package.close()
  }

  /**
   * Reads elements of a file's text that somebody else takes apart, in their order, since lists and notes count on. Without
   * one, what still waits for the next paragraph. Each call of what is answered here begins the text again.
   */
  static async readerOf(file: OfficePackage): Promise<() => (element?: XmlElement) => Block[]> {
    const { _controls, _reader } = await WordDocument._in(file)
    return () => {
      _reader.beginAnew()
      return element => {
        if (!element) return _reader.rest()
        _controls.fill(element)
        return _reader.blocks([element])
      }
    }
  }

  private static async _in(file: OfficePackage, joins = 0): Promise<WordDocument> {
    const main = await file.mainPart('word/document.xml')
    if (!file.has(main)) throw new Error('不是有效的 Word 文档（.docx）：缺少正文')
    const relations = await file.relations(main)
    const partOf = (type: string) => [...relations.values()].find(relation => relation.type === type)?.part
    const styles = new Styles(await file.root(partOf('styles')))
    const resources: Resources = {
      styles,
      numbering: new Numbering(await file.root(partOf('numbering')), styles),
      footnotes: await notesIn(file, partOf('footnotes'), 'w:footnotes'),
      endnotes: await notesIn(file, partOf('endnotes'), 'w:endnotes'),
      inserts: await WordDocument._inserts(file, relations, joins),
      hasEvenPages: switchOf(await file.root(partOf('settings')), 'w:evenAndOddHeaders') ?? false,
    }
    const reader = new BlockReader(resources)
    const settled = await settledComments(file, partOf('commentsExtended'))
    const comments = new Map<string, string>()
    for await (const comment of file.elements(partOf('comments'), ['w:comments'])) {
      const isSettled = elementsOf(comment).some(paragraph => settled.has(attributeOf(paragraph, 'paraId') ?? ''))
      if (!isSettled) comments.set(attributeOf(comment, 'id') ?? '', lineOf(reader.whole(elementsOf(comment))))
    }
    return new WordDocument(file, main, relations, reader, await BoundControls.in(file, relations), comments)
  }

  /** Whoever wants to know more of the elements sees each of them, too. */
  async *blocks(see?: (element: XmlElement) => void): AsyncGenerator<Block> {
    for await (const element of this._package.elements(this._main, BODY)) {
      this.element++
      see?.(element)
      this._controls.fill(element)
      yield* this._reader.blocks([element])
    }
    yield* this._reader.rest()
  }

  /** Known once all blocks are read. A text that stands on several kinds of pages comes once, a mere page number never. */
  async pageTexts(): Promise<string[]> {
    const texts = new Set<string>()
    for (const id of this._reader.pageTexts) {
      const { type = '', part } = this._relations.get(id) ?? {}
      const root = await this._package.root(part)
      if (!root) continue
      this._controls.fill(root)
      const text = lineOf(this._reader.whole(elementsOf(root)))
      if (/\p{L}/u.test(text.replace(/[第共页]|page|of/gi, '')))
        texts.add(`【${type === 'footer' ? '页脚' : '页眉'}】${text}`)
    }
    return [...texts]
  }

  /** What stands in parts of its own, by the id under which the text refers to it. */
  private static async _inserts(
    file: OfficePackage,
    relations: Map<string, Relation>,
    joins: number,
  ): Promise<Map<string, Block[]>> {
    const inserts = new Map<string, Block[]>()
    for (const [id, { type, part }] of relations) {
      if (type === 'chart') inserts.set(id, chartBlocks(await file.root(part)))
      else if (type === 'diagramData') inserts.set(id, diagramBlocks(await file.root(part)))
      else if (type === 'aFChunk') inserts.set(id, await WordDocument._joined(file, part, joins + 1))
    }
    return inserts
  }

  private static async _joined(file: OfficePackage, part: string, joins: number): Promise<Block[]> {
    const bytes = await file.bytesOf(part)
    if (joins > MOST_JOINS || bytes.toString('latin1', 0, 2) !== 'PK') return joinedText(part, bytes)
    try {
      const document = await WordDocument._in(await file.inner(bytes), joins)
      const blocks: Block[] = []
      for await (const block of document.blocks()) blocks.push(block)
      return blocks
    } catch (error) {
      if (isTooLarge(error)) throw error
      // One broken chapter doesn't cost the others.
      return joinedText(part, bytes)
    }
  }
}

/** Those that somebody has ticked off, by the ids of their paragraphs. An answer goes with its comment. */
async function settledComments(file: OfficePackage, part: string | undefined): Promise<Set<string>> {
  const settled = new Set<string>()
  for (const comment of elementsOf(await file.root(part))) {
    const isSettled = isOn(attributeOf(comment, 'done')) || settled.has(attributeOf(comment, 'paraIdParent') ?? '')
    if (isSettled) settled.add(attributeOf(comment, 'paraId') ?? '')
  }
  return settled
}

async function notesIn(file: OfficePackage, part: string | undefined, list: string): Promise<Map<string, XmlElement>> {
  const notes = new Map<string, XmlElement>()
  for await (const note of file.elements(part, [list])) notes.set(attributeOf(note, 'id') ?? '', note)
  return notes
}

function refuse(error: NodeJS.ErrnoException, path: string): never {
  if (error.code) throw error
  throw new Error(
    readBeginning(path, 4).toString('hex') === OLD_OFFICE_FILE
      ? '文档设有打开密码，或是旧版 .doc 文件，请在 Word 中另存为不加密的 .docx 后再试'
      : '不是有效的 Word 文档（.docx），文件可能已损坏或未写完',
    { cause: error },
  )
}
