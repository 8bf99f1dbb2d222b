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

const BODY = /^(.*?<w:body\b[^>]*>)(.*)(<\/w:body>.*)$/s

/** The files by their paths or contents. */
export async function* joinedWordFile(files: readonly (string | Uint8Array)[]): AsyncGenerator<Uint8Array> {
  const opened: OfficePackage[] = []
  try {
    const sources: SourceFile[] = []
    for (const file of files) {
      opened.push(await OfficePackage.open(file))
      sources.push(await SourceFile.in(opened.at(-1)!))
    }
    const joined = await NewPackage.of(sources[0]!)
    for (const source of sources.slice(1)) await append(joined, source)
    yield* joined.content()
  } finally {
    for (const file of opened) file.close()
  }
}

async function append(joined: NewPackage, source: SourceFile): Promise<void> {
  const { text } = await joined.text('document')
  const [, head = '', own = '', end = ''] = BODY.exec(text.content) ?? []
  const looks = adoptLooks(
    { styles: (await joined.text('styles')).text, lists: (await joined.text('numbering')).text },
    { styles: await source.sharedText('styles'), lists: await source.sharedText('numbering') },
  )
  const dressed = (content: string) => withLooks(looks.withNumbers(content), looks)
  const document = text.adopt(await source.textOf(source.main))
  const [, , other = ''] = BODY.exec(document) ?? []
  const brought = await bringReferences(joined, source, dressed(other), dressed)
  const body = appendBody(bodyIn(own), bodyIn(brought))
  text.content = numberDrawings(head + body.content + body.lastSection + end)
}
