/** A large triple knowledge base: its queries against bare reading of its file, and its graph in the window. */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { TavrinService } from '../../src/main/knowledge/triples'
import { RunningApplication } from '../support/running-application'
import { type Figure, FRAME_MS, median } from './figures'
import { timeOf } from './measuring'

const ENTITIES = 20_000
const TRIPLES = 50_000

/** Low numbers are hubs, as in real bases. */
const lines = (): string =>
  Array.from({ length: TRIPLES }, (_, index) => {
    // The cube pulls the fractions towards zero: a fraction of one half gives entity 2,500 and not
    // 10,000, so half of the range lands in the first eighth of the entities. Index 1 gives 7919 /
    // 50021, about 0.158, whose cube times 20,000 is 79. The factor shares no divisor with 50,021,
    // so no fraction comes twice within the 50,000 lines.
    const object = Math.floor(ENTITIES * (((index * 7919) % 50_021) / 50_021) ** 3)
    // Subjects go round evenly: entities 0 to 9,999 occur three times, the others twice.
    return `构件${index % ENTITIES},关系${index % 37},构件${object}`
  }).join('\n')

/** In turns with the yardstick, so that a busy moment slows both. */
async function against(yardstick: () => unknown, what: string, atMost: number, work: () => unknown): Promise<Figure> {
  const ratios: number[] = []
  // Each ratio comes from two runs right after one another. Work of 60 ms against a yardstick of
  // 40 ms gives 1.5, and one disturbed round of five cannot move the median far.
  for (let round = 0; round < 5; round++) ratios.push((await timeOf(work)) / (await timeOf(yardstick)))
  return { what, value: median(ratios), unit: '× bare', atMost }
}

/**
 * The store is measured first and leaves its base in the folder. The application is started on the
 * same folder only then, so its window finds that base.
 */
export async function measureTriples(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'oltrane-bench-'))
  let application: RunningApplication | undefined
  try {
    const figures = await measureStore(folder)
    application = await RunningApplication.start(folder)
    return [...figures, ...(await measureGraph(application.page))]
  } finally {
    // The application is undefined if the store has already failed. It has to stop before the
    // folder is removed, because it works in it, and the removal is retried for files that are
    // released late.
    await application?.stop()
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
  }
}

async function measureStore(folder: string): Promise<Figure[]> {
  const places = {
    getUserDataDir: () => join(folder, 'data'),
    getDshHome: () => join(folder, 'dsh'),
    getDisabledSkillsDir: () => join(folder, 'disabled'),
  }
  const tavrin = new TavrinService({ ...places, getSettings: () => ({}), log: () => {} })
  const text = lines()
  // One counter gives each base its name and each added triple its object, so that no run repeats
  // a name or a triple that is already there.
  let count = 0
  const fill = async () => (await tavrin.importText((await tavrin.create({ name: ++count })).id, { text })).kb
  const { id, file } = await fill()
  // Reads the file anew each time, so the yardstick grows with the triples that are added to the
  // base.
  const read = () => JSON.parse(readFileSync(file, 'utf8'))
  // The bare counterpart of a change: read, parse, serialise and write everything. It goes to a
  // file of its own and leaves the base as it is.
  const rewrite = () => writeFileSync(join(folder, 'bare.json'), JSON.stringify(read(), null, 2))
  const figures = [
    { what: 'bare read and parse of 50,000 triples', value: await timeOf(read), unit: 'ms' },
    await against(read, 'search of entities', 2, () => tavrin.entities(id, { q: '构件1', limit: 200 })),
    await against(read, 'list of entities', 2, () => tavrin.entities(id, { limit: 200 })),
    await against(read, 'search of triples', 2, () => tavrin.triples(id, { q: '构件1', limit: 300 })),
    await against(read, 'neighbours at depth 4', 2, () => tavrin.neighbors(id, '构件19000', { depth: 4, limit: 2000 })),
    await against(read, 'path', 2, () => tavrin.path(id, '构件19000', '构件18001', { maxDepth: 6 })),
    await against(read, 'graph', 2, () => tavrin.graph(id, { limit: 300 })),
    await against(read, 'statistics', 2, () => tavrin.stats(id)),
    await against(rewrite, 'adding one triple', 1.5, () => tavrin.addTriple(id, { s: '构件1', p: '有', o: ++count })),
    await against(rewrite, 'import of 50,000 lines', 3, fill),
    {
      what: 'bound bases, none changed',
      value: await timeOf(() => tavrin.boundKbs([id])),
      unit: 'ms',
      atMost: FRAME_MS,
    },
  ]
  // Each timed import has created another base. Only the first in the list stays for the window.
  for (const other of (await tavrin.list()).kbs.slice(1)) await tavrin.remove(other.id)
  return figures
}

async function measureGraph(page: Page): Promise<Figure[]> {
  await page.click('[data-page=tavrin]')
  await page.locator('[data-panel=triple] .card').first().waitFor({ state: 'attached' })
  const { longest, frames } = await page.evaluate(async () => {
    const frame = () => new Promise(requestAnimationFrame)
    // Waiting for a frame first puts the click right after the start of one, so the first gap
    // measured is a whole one.
    await frame()
    // The layout is done in one go, so it is the longest time between two frames.
    document.querySelector<HTMLElement>('[data-shows=graph]')!.click()
    let longest = 0
    // The legend names 300 once the graph stands. Until then each gap between two frames is timed
    // and the longest kept.
    while (!document.querySelector('.tv-legend')!.textContent.includes('300')) {
      const start = performance.now()
      await frame()
      longest = Math.max(longest, performance.now() - start)
    }
    document.querySelector('.tv-graph canvas')!.dispatchEvent(new MouseEvent('mousedown'))
    await frame()
    const start = performance.now()
    for (let step = 1; step <= 120; step++) {
      // The button went down on the canvas, but the moves are sent to the window. One move for
      // each frame means that a slow redraw shows as fewer frames.
      window.dispatchEvent(new MouseEvent('mousemove', { clientX: step }))
      await frame()
    }
    // 120 frames times 1,000 ms: if they take 2,000 ms, the result is 60 a second.
    return { longest, frames: Math.round(120_000 / (performance.now() - start)) }
  })
  return [
    { what: 'laying out and drawing 300 nodes', value: longest, unit: 'ms', atMost: 200 },
    { what: 'dragging them', value: frames, unit: 'frames/s', atLeast: 60 },
  ]
}
