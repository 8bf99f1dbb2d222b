/** What it costs to read answers that are dense with Markdown signs: opening a long one, and watching one grow. */
import type { Page } from 'playwright-core'
import { startModelServer } from '../support/model-server'
import { benchApplication, connectModel } from './application'
import { EVERY_MS, figuresWhileTyping, SHOWN_CHARACTERS, send } from './chat-streaming'
import { type Figure, median } from './figures'

/**
 * An odd number, so that the median is one of the measured values: the fourth of seven when
 * sorted.
 */
const OPENINGS = 7
const WATCHED_MS = 4000

const SECTION = `## 3.2 资质与**业绩**要求

投标人须具有\`建筑工程施工总承包\`一级及以上资质，**近五年**内至少完成过 2 项同类工程，见 **附表 A** 与 \`附件三\`。

| 序号 | 要求 | 现状 | 结论 |
|---|---|---|---|
| 1 | 一级注册**建造师** | 具备，证书编号 \`京1112020\` | **满足** |
| 2 | 安全生产许可证 | 有效期至 2027-03-01 | **满足** |
| 3 | 同类业绩 2 项 | 仅 1 项，另一项缺验收证明 | **不满足** |

1. **先补材料**：向业主索取 \`竣工验收备案表\`。
   - 联系人 **王工**，周三前回复
   - 若无法取得，改用 *中标通知书* 与合同
2. **再核对**：逐条对照第 3.2.1 款。

> 注意：**原件**须在开标当日携带。

\`\`\`python
total = sum(item["score"] for item in items)  # 汇总得分
\`\`\`

`

/**
 * One section more than needed, so the text is longer than SHOWN_CHARACTERS whatever the length of
 * a section.
 */
const LONG = SECTION.repeat(Math.ceil(SHOWN_CHARACTERS / SECTION.length) + 1)

/**
 * First 101 pieces of 1000 characters, from place 0 to 100,000, which at 5 ms each are out in
 * about half a second; then three characters at a time without end, until the task is stopped.
 */
function* growing() {
  for (let place = 0; place < SHOWN_CHARACTERS + 1000; place += 1000) yield LONG.slice(place, place + 1000)
  for (let place = 0; ; place = (place + 3) % SECTION.length) yield SECTION.slice(place, place + 3)
}

const rowsFrom = (first: number, count: number) =>
  Array.from({ length: count }, (_, index) => `| ${first + index} | 镀锌钢管 | ${first + index} 米 |\n`).join('')

/**
 * The head and 90 pieces of 50 rows make the 4,500 rows quickly; after that each piece adds a
 * single row, endlessly.
 */
function* table() {
  yield '| 序号 | 名称 | 数量 |\n|---|---|---|\n'
  for (let row = 0; row < 4500; row += 50) yield rowsFrom(row, 50)
  for (let row = 4500; ; row++) yield rowsFrom(row, 1)
}

export async function measureDenseAnswers(): Promise<Figure[]> {
  await using server = await startModelServer(({ body }) => {
    // The words are looked for in the whole conversation and the first match wins, so the order of
    // these conditions counts.
    const asked = JSON.stringify(body.messages)
    if (asked.includes('续写')) return { pieces: growing(), everyMs: EVERY_MS }
    if (asked.includes('钢管清单')) return { pieces: table(), everyMs: EVERY_MS }
    if (asked.includes('引号')) return ['“'.repeat(SHOWN_CHARACTERS)]
    return [asked.includes('长文') ? LONG : '好的。']
  })
  await using application = await benchApplication({ env: { DSH_MAX_STEP_EVENTS: '1000000' } })
  const page = await connectModel(application, server.baseURL)
  await page.click('[data-mode=manual]')
  const processorTime = await clockOf(page)
  // All three answers have to be complete before anything is timed, or their writing would weigh
  // on the openings.
  for (const request of ['短文', '长文', '引号']) {
    await send(page, request)
    await page.locator('.task:not(.running)', { hasText: request }).waitFor({ state: 'attached' })
  }
  // The short task is opened before each measurement, so that the long one has to be shown anew
  // each time. Only the second opening lies between the two readings of the clock.
  const timeToOpen = async (request: string) => {
    const openings: number[] = []
    while (openings.length < OPENINGS) {
      await open(page, '短文')
      const begin = await processorTime()
      await open(page, request)
      openings.push((await processorTime()) - begin)
    }
    return median(openings)
  }
  const [markdown, marks] = [await timeToOpen('长文'), await timeToOpen('引号')]
  await send(page, '续写')
  const figures = await figuresWhileTyping(page, 'dense Markdown is written')
  // Taken while the answer still grows: 1000 ms of work within the 4000 ms watched would give 25
  // %.
  const begin = await processorTime()
  await page.waitForTimeout(WATCHED_MS)
  const busy = (await processorTime()) - begin
  // This answer never ends by itself and would go on loading the page while the table is measured.
  await page.click('#btn-stop')
  await send(page, '钢管清单')
  const ofTable = await figuresWhileTyping(page, 'a table of 4,500 rows grows')
  return [
    {
      what: `processor time to open ${SHOWN_CHARACTERS} characters of Markdown`,
      value: markdown,
      unit: 'ms',
    },
    { what: `the same for ${SHOWN_CHARACTERS} quotation marks, of that`, value: marks / markdown, unit: 'times' },
    ...figures,
    { what: 'processor time while dense Markdown is written', value: (busy / WATCHED_MS) * 100, unit: '%' },
    ...ofTable,
  ]
}

/** What the page's thread has worked by now, in milliseconds: whatever else the machine does hardly weighs on that. */
async function clockOf(page: Page): Promise<() => Promise<number>> {
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  return async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    // The metric is a running total in seconds, so only the difference between two readings means
    // anything.
    return 1000 * metrics.find(({ name }) => name === 'TaskDuration')!.value
  }
}

async function open(page: Page, request: string): Promise<void> {
  await page.click('[data-tab=tasks]')
  await page.locator('.task', { hasText: request }).locator('.task-open').click()
  await page.locator('.message.user', { hasText: request }).waitFor()
  // Rendering that goes on after the request has appeared still falls into the measurement; the
  // idle part of the wait costs hardly any processor time.
  await page.waitForTimeout(700)
}
