/**
 * Word files joined to one, whole: with pictures, tables, lists, charts, notes and comments. The first one is the
 * document, with its styles, headers and footers; the others follow in it, each on a new page. This runs in workers only.
 *
 * What a file's text refers to comes along under names that are free in the document: `new-package.ts` brings whole
 * parts, `styles-and-lists.ts` and `references.ts` what stands in parts that all files share.
 */
import { OfficePackage } from '../office-file/package'
import { NewPackage, SourceFile } from './new-package'
import { bringReferences, numberDrawings } from './references'
import { appendBody, bodyIn } from './sections'
import { adoptLooks, withLooks } from './styles-and-lists'

const BODY = /^((?:[^<]|<(?!w:body\b))*<w:body\b[^<>]*>)(.*)(<\/w:body>.*)$/s

/** By its path, or its content. */
export type WordFile = string | Uint8Array

export async function* joinedWordFile(files: readonly WordFile[]): AsyncGenerator<Uint8Array> {
  const opened: OfficePackage[] = []
  const open = async (file: WordFile) => {
    opened.push(await OfficePackage.open(file))
    return SourceFile.in(opened.at(-1)!)
  }
  try {
    const [first, ...others] = files
    const joined = await NewPackage.of(await open(first!))
    for (const file of others) {
      await bring(joined, await open(file), (own, other) => {
        const { content, lastSection } = appendBody(bodyIn(own), bodyIn(other))
        return numberDrawings(content + lastSection)
      })
    }
    yield* joined.content()
  } finally {
    for (const file of opened) file.close()
  }
}

/**
 * Brings in what a file says, with all that it refers to. `merge` puts the contents of the two bodies together. It gets the
 * other one also with the names that its own file has for styles and lists.
 */
export async function bring(
  joined: NewPackage,
  source: SourceFile,
  merge: (own: string, other: string, inItsFile: string) => string,
): Promise<void> {
  const { text } = await joined.text('document')
  const { text: styles } = await joined.text('styles')
  const looks = adoptLooks(
    { styles, lists: (await joined.text('numbering')).text },
    { styles: await source.sharedText('styles'), lists: await source.sharedText('numbering') },
  )
  const dressed = (content: string) => withLooks(looks.withNumbers(content), looks)
  const document = text.adopt(await source.textOf(source.main))
  const [, , other = ''] = BODY.exec(document) ?? []
  const brought = await bringReferences(joined, source, dressed(other), dressed)
  await changeBody(joined, own => merge(own, numberDrawings(brought, own), other))
}

export async function changeBody(joined: NewPackage, change: (own: string) => string): Promise<void> {
  const { text } = await joined.text('document')
  const [, head = '', own = '', end = ''] = BODY.exec(text.content) ?? []
  text.content = head + change(own) + end
}
