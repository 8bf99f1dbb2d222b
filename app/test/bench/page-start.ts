/** How soon the window can be used when its user has collected a lot, and how long it ever stands still on the way. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { GUEST_SCOPE } from '../../src/system/common'
import type { RunningApplication } from '../support/running-application'
import { benchApplication } from './application'
import { type Figure, median } from './figures'

/**
 * These counts both generate the records and serve as the expected numbers in
 * `checkThatAllIsThere`, so changing one keeps the two in step.
 */
const CONNECTIONS = 50
const SKILLS = 200
const TASKS = 100
const STARTS = 7

/**
 * Fills the application's home with connections, tasks and skills, restarts it several times and
 * takes the middle start. The blocks are reported by their maximum instead, since a single long
 * standstill is what a user would notice.
 */
export async function measurePageStart(): Promise<Figure[]> {
  await using application = await benchApplication({
    records: { models, [`tasks:${GUEST_SCOPE}`]: { tasks } },
  })
  // Written once, before the first measured start. `startAgain` stops the application first, so
  // each measured run begins with the skills already on disk.
  writeSkills(join(application.home, '.dsh', 'skills'))
  const starts: Awaited<ReturnType<typeof startAgain>>[] = []
  // One after another, because all starts share one application and one home.
  while (starts.length < STARTS) starts.push(await startAgain(application))
  await checkThatAllIsThere(application)
  const what = `${CONNECTIONS} connections, ${SKILLS} skills and ${TASKS} tasks`
  return [
    { what: `start with ${what}`, value: median(starts.map(({ untilUsable }) => untilUsable)), unit: 'ms' },
    { what: 'the part of it that the page takes', value: median(starts.map(({ ofPage }) => ofPage)), unit: 'ms' },
    {
      what: 'longest block of the page meanwhile; 0 is below 50',
      value: Math.max(...starts.map(({ longestBlock }) => longestBlock)),
      unit: 'ms',
    },
  ]
}

async function startAgain(application: RunningApplication) {
  await application.stop()
  // Taken after the stop, so that shutting down isn't counted. It is wall-clock time because the
  // page's `timeOrigin` is too; `performance.now()` counts from a different origin in each
  // process.
  const begin = Date.now()
  await application.start()
  // A window nobody sees may paint no frames, which is what Playwright waits for otherwise.
  const isUsable = () => performance.getEntriesByName('usable').length > 0
  // Polling doesn't blur the result: the time comes from the page's own mark, not from the moment
  // this wait returns.
  await application.page.waitForFunction(isUsable, undefined, { polling: 20 })
  const { timeOrigin, usable, longestBlock } = await application.page.evaluate(async () => {
    // `buffered` also delivers long tasks from before the observer existed. If there were none,
    // the observer stays silent, and the timer ends the wait with an empty list after 200 ms.
    const blocks = await new Promise<PerformanceEntry[]>(resolve => {
      new PerformanceObserver(list => resolve(list.getEntries())).observe({ type: 'longtask', buffered: true })
      setTimeout(() => resolve([]), 200)
    })
    return {
      timeOrigin: performance.timeOrigin,
      usable: performance.getEntriesByName('usable')[0]!.startTime,
      longestBlock: Math.max(0, ...blocks.map(({ duration }) => duration)),
    }
  })
  // If the start begins at 1,000,000, the page's origin is 1,000,900 and its mark is at 400, the
  // user waited 1,300 ms, of which the page took 400.
  return { untilUsable: timeOrigin + usable - begin, ofPage: usable, longestBlock }
}

/** Counted where the page gets them, so that a record it can't read doesn't pass for a quick start. */
async function checkThatAllIsThere(application: RunningApplication): Promise<void> {
  const [models, skills, tasks] = await Promise.all([
    application.request('modelList'),
    application.request('skillList'),
    application.request('taskList'),
  ])
  // A failed request puts `false` in place of its count, so the comparison below fails for it as
  // well.
  const counts = [
    models.ok && models.value.configs.length,
    // Those that come with the application are listed too.
    skills.ok && skills.value.filter(({ name }) => name.startsWith('skill-')).length,
    tasks.ok && tasks.value.length,
  ]
  // Joining turns both lists into text such as `50,200,100`, which compares values and order at
  // once.
  if (counts.join() !== [CONNECTIONS, SKILLS, TASKS].join()) throw new Error(`The page was given only ${counts}.`)
}

const each = <T>(count: number, make: (number: number) => T): T[] =>
  Array.from({ length: count }, (_, index) => make(index))

const models = {
  activeId: 'm0',
  configs: each(CONNECTIONS, number => ({
    id: `m${number}`,
    name: `连接 ${number}`,
    provider: 'openai',
    model: `model-${number}`,
    baseURL: 'http://127.0.0.1:9/v1',
    apiKey: 'sk-bench',
    api: 'openai-compatible',
    standalone: true,
    contextWindow: 128_000,
    updatedAt: number,
  })),
}

/**
 * Creation times lie a minute apart and go backwards: task 0 is the newest, and task 99 is 99
 * minutes older.
 */
const tasks = each(TASKS, number => ({
  id: `task-${number}`,
  username: GUEST_SCOPE,
  status: 'done',
  mode: 'single',
  workflowName: null,
  message: '解析这份招标文件的资质要求，列成清单，并指出我们缺哪几项。'.repeat(10),
  attachments: [],
  kbEnabled: false,
  mainFile: null,
  round: 1,
  terminated: false,
  createdAt: Date.now() - number * 60_000,
  endedAt: Date.now(),
  totalTokens: { input: 900, output: 100, total: 1000, estimated: false },
  error: '',
  projectDir: '',
  stepsCount: 3,
  summary: '资质要求共 9 项，已具备 7 项。'.repeat(10),
}))

/**
 * The `skill-` prefix of the names is what `checkThatAllIsThere` counts by. The front matter comes
 * first, followed by 400 short lines, so that each file has a body of some size to read.
 */
export function writeSkills(root: string): void {
  for (let number = 0; number < SKILLS; number++) {
    const folder = join(root, `skill-${number}`)
    mkdirSync(folder, { recursive: true })
    const head = `---\nname: skill-${number}\ndescription: 按要求处理第 ${number} 类文件\n---\n`
    writeFileSync(join(folder, 'SKILL.md'), head + '逐步说明。\n'.repeat(400))
  }
}
