/** Rendering a long draft against the bare library, and the check after a step on a large document. */
import { randomBytes } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Document, Packer, Paragraph, Table, TableCell, TableRow } from 'docx'
import { renderDocxFromMd } from '../../src/main/documents/markdown-to-word'
import { startModelServer } from '../support/model-server'
import type { Figure } from './figures'
import { benchServices, timeAndBlock, timeOf } from './measuring'

/**
 * Calls the factory anew for each element, so a builder such as `chapter` yields separate docx
 * objects for every place in the document.
 */
const times = <Item>(length: number, item: () => Item): Item[] => Array.from({ length }, item)

/** Fifty of these make 200,000 characters. */
const TITLE = '施工方案'
/**
 * Each line is 10 characters five times over, so 66 lines give 3,300. With the heading, the
 * table's bars and the line breaks, a Markdown chapter has 4,045 characters, and fifty have
 * 202,250.
 */
const LINES = times(66, () => '施工组织设计的正文。'.repeat(5))
const ROWS = times(16, () => times(5, () => '钢筋混凝土'))

function bareDocument(): Promise<unknown> {
  const margins = { top: 40, bottom: 40, left: 80, right: 80 }
  const cellOf = (text: string) => new TableCell({ margins, children: [new Paragraph(text)] })
  const chapter = () => [
    new Paragraph({ text: TITLE, heading: 'Heading1' }),
    ...LINES.map(text => new Paragraph(text)),
    new Table({ rows: ROWS.map(cells => new TableRow({ children: cells.map(cellOf) })) }),
  ]
  return Packer.toBuffer(new Document({ sections: [{ children: times(50, chapter).flat() }] }))
}

export async function measureMainDocument(): Promise<Figure[]> {
  // The empty last item ends the chapter with a line break. Without it, `repeat` would put the
  // next heading on the same line as the last table row.
  const chapter = [`# ${TITLE}`, ...LINES, ...ROWS.map(cells => `| ${cells.join(' | ')} |`), ''].join('\n')
  const rendering = await timeAndBlock(() => renderDocxFromMd(chapter.repeat(50)))
  const bare = await timeOf(bareDocument)

  // Two gates hold the model's reply back: `asked` opens when the request arrives, and `answer`
  // stays shut until the clock is running.
  const answer = Promise.withResolvers<string>()
  const asked = Promise.withResolvers<void>()
  await using server = await startModelServer(() => {
    asked.resolve()
    return answer.promise
  })
  await using services = await benchServices(server.baseURL)
  const path = join(services.folder, '大.docx')
  // Only the first two bytes look like a zip file. Random bytes make up the other 25 MiB, so that
  // compression can't shrink them.
  writeFileSync(path, Buffer.concat([Buffer.from('PK'), randomBytes(25 * 2 ** 20)]))
  // Not awaited here, since the task can't end before `answer` is resolved. `finish` already
  // listens for the end when it returns its promise.
  const ended = services.finish({ message: '看看', attachments: [{ name: '大.docx', path }] })
  await asked.promise
  // The user is asked about a changed document only, but this one is looked at all the same.
  const check = await timeAndBlock(() => {
    // Answering inside the timed work keeps the task's start and its first request out of the
    // figure.
    answer.resolve('好')
    return ended
  })
  return [
    { what: 'rendering 200,000 characters with 50 tables', value: rendering.time, unit: 'ms' },
    { what: 'the same against bare docx', value: rendering.time / bare, unit: '×', atMost: 1.5 },
    { what: 'its longest block of the event loop', value: rendering.block, unit: 'ms', atMost: 50 },
    { what: 'from a step’s last word to its task’s end, with a look at 25 MB', value: check.time, unit: 'ms' },
    { what: 'its longest block of the event loop', value: check.block, unit: 'ms', atMost: 50 },
  ]
}
