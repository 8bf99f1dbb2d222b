/** The Word file that is being put together: the first one's parts, some of them changed, and those that others bring. */
import { posix } from 'node:path'
import { strToU8, Zip, ZipDeflate, type ZipInputFile } from 'fflate'
import { freeFileName } from '../../../system/free-names'
import { type Link, type OfficePackage, relationsPart } from '../office-file/package'
import { attributeOf } from '../office-file/xml'
import { PartText, usualAddresses } from './part-text'

const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006'
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const WORD_TYPE = 'application/vnd.openxmlformats-officedocument.wordprocessingml'
const TYPES = '[Content_Types].xml'
/** What a text shows by a link's id. Others, such as its styles, it needs without naming them. */
const SHOWN = /\/(?:image|chart\w*|diagram\w+|oleObject|package|control|audio|video|media)$/

/** One of the files that are joined. */
export class SourceFile {
  /** Where its parts have gone. */
  readonly copies = new Map<string, string>()

  private constructor(
    readonly file: OfficePackage,
    readonly main: string,
    readonly links: ReadonlyMap<string, Link>,
    private readonly _types: Map<string, string>,
  ) {}

  static async in(file: OfficePackage): Promise<SourceFile> {
    const main = await file.mainPart('word/document.xml')
    if (!file.has(main)) throw new Error('不是有效的 Word 文档（.docx）：缺少正文')
    const types = new Map<string, string>()
    for await (const type of file.elements(TYPES, ['Types'])) {
      // A type for a single part is kept under the part's name without its first slash, one for an
      // extension under the extension with a dot. So `/word/document.xml` becomes
      // `word/document.xml` and `PNG` becomes `.png`, and the two kinds can share one map.
      const part = attributeOf(type, 'PartName')?.replace(/^\//, '') ?? `.${attributeOf(type, 'Extension')}`
      types.set(part.toLowerCase(), attributeOf(type, 'ContentType') ?? '')
    }
    return new SourceFile(file, main, await file.links(main), types)
  }

  /**
   * The part's own entry wins over that of its extension: `word/media/image1.png` is looked up
   * whole first, then as `.png`. Case doesn't matter, as the keys are in lower case.
   */
  typeOf(part: string): string {
    return (
      this._types.get(part.toLowerCase()) ??
      this._types.get(posix.extname(part).toLowerCase()) ??
      'application/octet-stream'
    )
  }

  partOf(type: string): string | undefined {
    // Only the end of the address is compared, so both forms of the format match. The slash
    // belongs to it: without it, `notes` would also find `footnotes`.
    const link = [...this.links.values()].find(each => !each.isExternal && each.type.endsWith(`/${type}`))
    return link && this.file.has(link.target) ? link.target : undefined
  }

  async textOf(part: string): Promise<PartText> {
    return PartText.read(await this.file.bytesOf(part))
  }

  /** An empty text where the file has none. */
  async sharedText(type: string): Promise<PartText> {
    const part = this.partOf(type)
    return part ? this.textOf(part) : PartText.empty(type)
  }
}

/**
 * Only a pointer to the bytes, which are fetched when the new file is written. The source must
 * stay readable until `content` has finished.
 */
interface Copy {
  source: SourceFile
  part: string
}

/**
 * Parts wait here as pointers to their source or as texts that callers change in place. `text`,
 * `link` and `bring` add to them in any order, and `content` comes last, since it first removes
 * what can't be reached.
 */
export class NewPackage {
  private readonly _parts = new Map<string, Copy | PartText>()
  private readonly _types = new Map<string, string>()
  /**
   * By the part they belong to and then by id. The empty name stands for the links of the package
   * itself.
   */
  private readonly _links = new Map<string, Map<string, Link>>()
  /**
   * In lower case, so that two names never differ by case alone.
   */
  private readonly _taken = new Set<string>()
  /** By what they hold, so that none is there twice. */
  private readonly _pictures = new Map<string, string>()

  private constructor(readonly main: string) {}

  static async of(first: SourceFile): Promise<NewPackage> {
    const package_ = new NewPackage(first.main)
    for (const part of first.file.partNames()) {
      // A signature of the first file says nothing of the new one.
      if (part === TYPES || /(^|\/)_rels\/[^/]*\.rels$|^_xmlsignatures\//.test(part)) continue
      package_._put(part, { source: first, part }, first.typeOf(part))
      // The first file's links keep their ids, so its texts need no change to go on using them.
      package_._links.set(part, await first.file.links(part))
    }
    const links = [...(await first.file.links())].filter(([, { type }]) => !type.endsWith('/digital-signature/origin'))
    package_._links.set('', new Map(links))
    return package_
  }

  /** To be changed in place. A file that has no such part gets an empty one. */
  async text(type: string): Promise<{ part: string; text: PartText }> {
    const link = [...this._links.get(this.main)!.values()].find(each => each.type.endsWith(`/${type}`))
    const part = type === 'document' ? this.main : link?.target
    // This is the stored text itself, not a copy of it, so what a caller changes ends up in the
    // file.
    const known = part && (await this._textAt(part))
    if (known) return { part, text: known }
    // For `footnotes` beside `word/document.xml` this asks for `word/footnotes.xml`, and takes
    // another name if that is in use.
    const made = this._freeName(posix.join(posix.dirname(this.main), `${type}.xml`))
    const text = PartText.empty(type)
    this._put(made, text, `${WORD_TYPE}.${type}+xml`)
    this.link(this.main, { type: `${OFFICE}/${type}`, target: made, isExternal: false })
    return { part: made, text }
  }

  /** All that the document has of this kind. */
  async texts(kind: string): Promise<PartText[]> {
    const links = [...this._links.get(this.main)!.values()].filter(({ type }) => posix.basename(type) === kind)
    const texts = await Promise.all(links.map(({ target }) => this._textAt(target)))
    return texts.flatMap(text => text ?? [])
  }

  private async _textAt(part: string): Promise<PartText | undefined> {
    const known = this._parts.get(part)
    const text = known && !(known instanceof PartText) ? await known.source.textOf(known.part) : known
    // From now on the text stands in place of the pointer. Later calls get the same object, and
    // `content` writes it instead of the source's bytes.
    if (text) this._parts.set(part, text)
    return text
  }

  /** Answers the link's id. */
  link(part: string, link: Link): string {
    const links = this._links.get(part) ?? new Map<string, Link>()
    this._links.set(part, links)
    // A target that is already linked with the same type keeps its id, so a picture shown ten
    // times needs one link.
    const [known] =
      [...links].find(([, { type, target }]) => target === link.target && type === usualAddresses(link.type)) ?? []
    if (known) return known
    // Counting from the size alone isn't enough where ids have gaps: with `rId1` and `rId3` it
    // starts at 3, finds that taken and gives `rId4`.
    let number = links.size + 1
    while (links.has(`rId${number}`)) number++
    links.set(`rId${number}`, { ...link, type: usualAddresses(link.type) })
    return `rId${number}`
  }

  /** With all that it refers to. Answers the link as it is to stand in this file. */
  async bring(source: SourceFile, link: Link): Promise<Link> {
    const { target: part, isExternal } = link
    if (isExternal || !source.file.has(part)) return link
    // A part comes once from each source, however many links lead to it. Pictures are also matched
    // by content, so a logo that several files share is stored once.
    const known =
      source.copies.get(part) ?? (link.type.endsWith('/image') && this._pictures.get(source.file.signOf(part)))
    if (known) return { ...link, target: known }
    const name = this._freeName(part)
    // Known first, since parts refer to each other in circles.
    source.copies.set(part, name)
    this._put(name, { source, part }, source.typeOf(part))
    const links = new Map<string, Link>()
    // Inner links keep their ids and change only their targets. The part names its links by id, so
    // its bytes can be copied as they are.
    for (const [id, inner] of await source.file.links(part)) links.set(id, await this.bring(source, inner))
    this._links.set(name, links)
    return { ...link, target: name }
  }

  /** What no part shows any more would still be found by whoever unpacks the file. */
  private _leaveUnshown(): void {
    // Only texts are searched for ids, as the others go in unread. A picture's link goes when its
    // id no longer stands in the text, while one to the styles stays, because no text names it.
    for (const [name, part] of this._parts) {
      if (!(part instanceof PartText)) continue
      const links = this._links.get(name) ?? new Map<string, Link>()
      for (const [id, { type }] of links) if (SHOWN.test(type) && !part.names(id)) links.delete(id)
    }
    // The set grows while it is walked, and the loop also visits what was added, so this follows
    // links to any depth and ends despite circles.
    const reached = new Set([''])
    for (const part of reached) for (const { target } of this._links.get(part)?.values() ?? []) reached.add(target)
    for (const known of [this._parts, this._types, this._links])
      for (const name of known.keys()) if (!reached.has(name)) known.delete(name)
  }

  /**
   * Writes part by part and hands on the pieces before it loads the next, so the whole file
   * needn't be in memory at once.
   */
  async *content(): AsyncGenerator<Uint8Array> {
    this._leaveUnshown()
    const pieces: Uint8Array[] = []
    const zip = new Zip((error, piece) => {
      if (error) throw error
      pieces.push(piece)
    })
    const addText = (name: string, text: string) => {
      const file = new ZipDeflate(name)
      zip.add(file)
      file.push(strToU8(text), true)
    }
    // This has to follow the removal above, or the list would name parts that aren't written.
    addText(TYPES, this._typesXml())
    for (const [part, links] of this._links) if (links.size > 0) addText(relationsPart(part), linksXml(links))
    for (const [name, part] of this._parts) {
      if (part instanceof PartText) addText(name, part.toString())
      else {
        // The bytes stay compressed as they were in the source, with the details that describe
        // them passed along, so nothing is unpacked and packed again.
        const { bytes, ...packed } = await part.source.file.packed(part.part)
        const file: ZipInputFile = { filename: name, ...packed }
        zip.add(file)
        // `zip.add` is what sets `ondata`, so it has to come before this call.
        file.ondata!(null, bytes as Uint8Array<ArrayBuffer>, true)
      }
      yield* pieces.splice(0)
    }
    // Writes the archive's directory, whose pieces are still to be handed on after the loop.
    zip.end()
    yield* pieces
  }

  /**
   * Keeps the part, its type and its taken name in step. Links are set by the callers.
   */
  private _put(name: string, part: Copy | PartText, type: string): void {
    this._parts.set(name, part)
    if (type.startsWith('image/') && !(part instanceof PartText))
      this._pictures.set(part.source.file.signOf(part.part), name)
    this._types.set(name, type)
    this._taken.add(name.toLowerCase())
  }

  private _freeName(wanted: string): string {
    return freeFileName(wanted, name => this._taken.has(name.toLowerCase()))
  }

  /**
   * Each part gets an entry of its own, so the extensions that the sources declared needn't be
   * merged, even where they disagree.
   */
  private _typesXml(): string {
    const types = Array.from(
      this._types,
      ([part, type]) => `<Override PartName="/${escaped(part)}" ContentType="${escaped(type)}"/>`,
    )
    return (
      `${HEAD}<Types xmlns="${PACKAGE}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>` +
      `<Default Extension="xml" ContentType="application/xml"/>${types.join('')}</Types>`
    )
  }
}

/**
 * Targets are full part names, so a leading slash makes them count from the package's root,
 * wherever the part that links to them lies. External ones stay as they are.
 */
const linksXml = (links: ReadonlyMap<string, Link>): string => {
  const list = Array.from(
    links,
    ([id, { type, target, isExternal }]) =>
      `<Relationship Id="${escaped(id)}" Type="${escaped(type)}" Target="${isExternal ? '' : '/'}${escaped(target)}"` +
      `${isExternal ? ' TargetMode="External"' : ''}/>`,
  )
  return `${HEAD}<Relationships xmlns="${PACKAGE}/relationships">${list.join('')}</Relationships>`
}

/**
 * The ampersand must come first. Otherwise those that the later steps insert would be escaped
 * again.
 */
const escaped = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('"', '&quot;')
