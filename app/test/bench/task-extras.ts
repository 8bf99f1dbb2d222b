/** Local commands, a stop, and the export of a long result, each against the least that it could take. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { Document, Packer, Paragraph, TextRun } from 'docx'
import { runProcess } from '../../src/system/processes'
import { startModelServer } from '../support/model-server'
import type { Figure } from './figures'
import { benchServices, compared, timeAndBlock, timeOf } from './measuring'

/**
 * The number makes each line different. Cutting at 49 characters leaves room for the line break:
 * 4,000 times 50 gives the 200,000.
 */
const LINES = Array.from({ length: 4000 }, (_, number) => `${number}${'施工组织设计的正文。'.repeat(5)}`.slice(0, 49))

export async function measureTaskExtras(): Promise<Figure[]> {
  // Its author says which lines of its answer are the text.
  const lines = `1-${LINES.length}`
  // The answers are handed out in the order of the requests: the text and its line range `1-4000`
  // go to the first task, and the third request stalls. Another task started in between would take
  // the wrong answer.
  await using server = await startModelServer([[LINES.join('\n')], lines, ['一', { stall: true }]])
  await using services = await benchServices(server.baseURL)
  const { folder, settings, finish, run, exportService } = services

  const id = await finish({})
  const exported = await timeAndBlock(() => exportService.exportTask(id))
  // Builds one paragraph per line with explicit font and spacing, so that the library alone also
  // has formatting to write.
  const bareExport = await timeOf(() => {
    const format = { size: 24, font: { ascii: 'Calibri', hAnsi: 'Calibri', eastAsia: '宋体' } }
    const spacing = { before: 0, after: 60, line: 300 }
    const children = LINES.map(text => new Paragraph({ spacing, children: [new TextRun({ text, ...format })] }))
    return Packer.toBuffer(new Document({ sections: [{ children }] }))
  })

  // Started directly rather than through `finish`, which would wait for an end that comes only
  // with the stop.
  const stalling = run.startTask({ mode: 'manual', message: '写方案' })
  // The stop is timed from a state in which the model's request is already open. Each `nextTurn`
  // lets the event loop handle input and output between two looks.
  while (server.requests.length < 3) await nextTurn()
  const stop = await timeOf(async () => {
    void run.stopTask(stalling.id)
    // The clock runs until the server sees its connection closed, not until `stopTask` resolves.
    while (!server.requests[2]!.closedAt) await nextTurn()
  })

  const script = join(folder, 'job.js')
  writeFileSync(script, 'console.log(1)')
  // The patterns run from `^任务0$` to `^任务99$`. The anchors make each match one message exactly;
  // without them `任务9` would also match `任务99`, the message sent below, which belongs to the last
  // rule.
  settings.localCommandsSaveMany(Array.from({ length: 100 }, (_, number) => ({ pattern: `^任务${number}$`, script })))
  const [local, bare] = await compared(
    15,
    () => finish({ message: '任务99' }),
    () => runProcess(process.execPath, [script]),
  )
  // The first figure is a difference, not a ratio: if a task takes 180 ms and the bare script 120,
  // the application adds 60, however long a process needs to start.
  return [
    { what: 'a local command among 100 rules, beyond its bare script', value: local - bare, unit: 'ms', atMost: 100 },
    { what: 'from a stop until the model’s request is closed', value: stop, unit: 'ms', atMost: 1000 },
    {
      what: 'export of 200,000 characters, against bare docx',
      value: exported.time / bareExport,
      unit: '×',
      atMost: 1.5,
    },
    { what: 'its longest block of the event loop', value: exported.block, unit: 'ms', atMost: 50 },
  ]
}
