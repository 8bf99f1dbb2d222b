/** What a presentation says on its slides and in the notes below them, a line for each paragraph. */
import { OfficePackage } from './office-file/package'
import { descendants, textOf } from './office-file/xml'

const PAGES = /^ppt\/(?:slides|notesSlides)\/[^/]+\.xml$/i

export async function readSlidesText(path: string): Promise<string> {
  await using file = await OfficePackage.open(path)
  const pages = file.partNames().filter(name => PAGES.test(name))
  const lines: string[] = []
  for (const page of pages.sort((one, other) => one.localeCompare(other, 'en', { numeric: true }))) {
    for (const paragraph of descendants(await file.root(page), 'a:p')) {
      lines.push(descendants(paragraph, 'a:t').map(textOf).join(''))
    }
  }
  return lines.join('\n')
}
