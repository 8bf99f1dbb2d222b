/**
 * Word files joined to one, whole: with pictures, tables, lists, charts, notes and comments. The first one is the
 * document, with its styles, headers and footers; the others follow in it, each on a new page. This runs in workers only.
 *
 * What a file's text refers to comes along under names that are free in the document: `new-package.ts` brings whole
 * parts, `styles-and-lists.ts` and `references.ts` what stands in parts that all files share.
 */
import { OfficePackage } from '../office-file/package'
import { revised } from '../revision'
import type { Styles } from '../word-file/styles'
import { blocksIn } from './blocks'
import { NewPackage, SourceFile } from './new-package'
import { bringReferences, numberDrawings } from './references'
import { appendBody, type Body, bodyIn, withoutSections } from './sections'
import { adoptLooks, stylesIn, withLooks } from './styles-and-lists'

const BODY = /^(.*?<w:body\b[^>]*>)(.*)(<\/w:body>.*)$/s

/** By its path, or its content. */
export type WordFile = string | Uint8Array

export interface Joining {
  files: readonly WordFile[]
  /** Changed versions of what the files hold. Where they hold nothing like it, it is added. */
  versions?: readonly WordFile[]
  /** What the user wants changed. */
  wish?: string
}

export async function* joinedWordFile({ files, versions = [], wish = '' }: Joining): AsyncGenerator<Uint8Array> {
  const opened: OfficePackage[] = []
  const open = async (file: WordFile) => {
    opened.push(await OfficePackage.open(file))
    return SourceFile.in(opened.at(-1)!)
  }
  try {
    const [first, ...others] = files
    const joined = await NewPackage.of(await open(first!))
    for (const file of others) await bring(joined, await open(file), appendBody)
    for (const file of versions) {
      const source = await open(file)
      await bring(joined, source, (own, other, styles) => reviseBody(own, other, styles, wish))
    }
    yield* joined.content()
  } finally {
    for (const file of opened) file.close()
  }
}

type Merge = (own: Body, other: Body, styles: Styles) => Body

async function bring(joined: NewPackage, source: SourceFile, merge: Merge): Promise<void> {
  const { text } = await joined.text('document')
  const [, head = '', own = '', end = ''] = BODY.exec(text.content) ?? []
  const { text: styles } = await joined.text('styles')
  const looks = adoptLooks(
    { styles, lists: (await joined.text('numbering')).text },
    { styles: await source.sharedText('styles'), lists: await source.sharedText('numbering') },
  )
  const dressed = (content: string) => withLooks(looks.withNumbers(content), looks)
  const document = text.adopt(await source.textOf(source.main))
  const [, , other = ''] = BODY.exec(document) ?? []
  const brought = await bringReferences(joined, source, dressed(other), dressed)
  const body = merge(bodyIn(own), bodyIn(brought), stylesIn(styles))
  text.content = numberDrawings(head + body.content + body.lastSection + end)
}

function reviseBody(own: Body, other: Body, styles: Styles, wish: string): Body {
  const version = blocksIn(withoutSections(other.content), styles)
  const blocks = revised(blocksIn(own.content, styles), version, wish)
  return blocks ? { ...own, content: blocks.map(({ source }) => source).join('') } : appendBody(own, other)
}
