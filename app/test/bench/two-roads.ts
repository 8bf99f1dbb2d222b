/**
 * The same work on both roads to a model: over a standalone connection, and over one that stands in the agent backend.
 * What the provider is sent is counted there, so that nobody's own books matter.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { StartTaskParams } from '../../src/shared/tasks'
import { estimateTokens } from '../../src/system/util'
import { answered } from '../support/answered'
import { callTools, startModelServer } from '../support/model-server'
import type { RunningApplication } from '../support/running-application'
import { skillText, writeFiles } from '../support/skills'
import { benchApplication } from './application'
import { type Figure, median } from './figures'

const TURNS = 9
const AT_ONCE = 8
const SKILLS = 12
/**
 * The list gives the type its two values and the loops their order.
 */
const ROADS = ['standalone', 'routed'] as const
type Road = (typeof ROADS)[number]

const ANSWER = Array.from({ length: 40 }, (_, index) => `第 ${index + 1} 句。`)

export async function measureTwoRoads(): Promise<Figure[]> {
  // Shared by the server's callback, which adds to it, and the loop below, which sets it to zero
  // before each run. This works because one run has ended before the next begins.
  const sent = { tokens: 0 }
  await using provider = await startModelServer(({ body: { messages, tools = [] } }) => {
    // Added up, since one run can take several requests: a step that saves a file asks again after
    // the tool call.
    sent.tokens += estimateTokens(JSON.stringify([messages, tools]))
    const { role, content } = messages.at(-1)!
    // Only a request that ends with the user's wish for a file is answered with the tool call. The
    // next one ends with the tool's result, gets the plain answer and so lets the step finish.
    // Without the look at the role, a result that quoted the wish would call the tool again.
    const saves = role === 'user' && content.includes('存成文件')
    return { pieces: saves ? callTools(['save_file', { path: 'a.md', content: '甲' }]) : ANSWER, everyMs: 2 }
  })
  await using application = await benchApplication({ settings: { autoStartBackend: true } })
  // The skills are written before the work is prepared, since that looks up the first of them by
  // name.
  for (let index = 0; index < SKILLS; index++) {
    writeFiles(application.home, {
      [`.dsh/skills/skill-${index}/SKILL.md`]: skillText(`skill-${index}`, '写一种报告'.repeat(15)),
    })
  }
  const work = new Work(application, provider.baseURL)
  await work.prepare(application.folder)
  const figures: Figure[] = []
  for (const [what, run] of Object.entries(work.kinds)) {
    const [times, tokens] = [
      { standalone: [] as number[], routed: [] as number[] },
      { standalone: 0, routed: 0 },
    ]
    for (let turn = 0; turn < TURNS; turn++) {
      // Each begins as often as the other: what a turn leaves behind burdens the next.
      for (const road of turn % 2 === 0 ? ROADS : ROADS.toReversed()) {
        sent.tokens = 0
        const begin = performance.now()
        await run(road)
        times[road].push(performance.now() - begin)
        // Replaced in each turn and not added up, so the ratio compares the last run on either
        // road. The times are kept from all nine turns, and their median is the fifth in size.
        tokens[road] = sent.tokens
      }
    }
    // With medians of 200 ms standalone and 240 ms routed, the second figure is 1.2, within its
    // limit of 1.3.
    figures.push(
      { what: `${what}, standalone`, value: median(times.standalone), unit: 'ms' },
      {
        what: `${what}, routed`,
        value: median(times.routed) / median(times.standalone),
        unit: '× the time',
        atMost: 1.3,
      },
      { what: `${what}, routed`, value: tokens.routed / tokens.standalone, unit: '× the tokens', atMost: 1.1 },
    )
  }
  return figures
}

/**
 * Holds the ids that the application gives out and runs each kind of work with them. They are
 * empty until prepare has finished, so no kind may run before that.
 */
class Work {
  private readonly _models = { standalone: '', routed: '' }
  private _skillId = ''
  private _document = ''
  private readonly _chains = { standalone: [] as string[], routed: [] as string[] }

  constructor(
    private readonly _application: RunningApplication,
    private readonly _baseURL: string,
  ) {}

  /**
   * The keys become the names of the figures. Each function reads the ids when it is called and
   * not when the object is made, so it sees what prepare has filled in.
   */
  readonly kinds: Record<string, (road: Road) => Promise<unknown>> = {
    'question about a document': road =>
      this._finish(road, { message: '工期多少天？', attachments: [{ name: '合同.txt', path: this._document }] }),
    'step with a skill': road => this._finish(road, { message: '写一段，存成文件', skillIds: [this._skillId] }),
    'chain of 3 agents': road => this._finish(road, { mode: 'multi', agentIds: this._chains[road], message: '写一段' }),
    // All eight start together, and the time is that of the slowest. One failure rejects the
    // whole.
    [`${AT_ONCE} steps at once`]: road =>
      Promise.all(
        Array.from({ length: AT_ONCE }, () =>
          this._finish(road, { message: '写一段，存成文件', skillIds: [this._skillId] }),
        ),
      ),
  }

  async prepare(folder: string): Promise<void> {
    const app = this._application
    // The routed connection stands in the backend, so nothing is set up until the badge says that
    // it runs.
    await app.page.waitForFunction(() =>
      document.querySelector('#backend-badge')?.textContent?.startsWith('后台运行中'),
    )
    this._document = join(folder, '合同.txt')
    writeFileSync(this._document, '本工程总工期为 180 日历天，自开工令下达之日起算。\n'.repeat(20))
    // Both roads lead to the same provider with the same model and key. They differ only in the
    // names and the standalone flag, so a difference in the figures comes from the road.
    for (const road of ROADS) {
      const connection = { name: road, provider: road, model: 'm', apiKey: 'key', baseURL: this._baseURL }
      const saved = answered(await app.request('modelSave', { ...connection, standalone: road === 'standalone' }))
      this._models[road] = saved.configs.find(({ name }) => name === road)!.id
      // The last one set, routed, stays active. That does not decide the road, because each task
      // names its model.
      answered(await app.request('modelSetActive', this._models[road]))
      for (const name of ['甲', '乙', '丙']) {
        // The road is part of the name, such as 甲routed, so that the saved agent can be found
        // again among those of both roads.
        const agent = { name: name + road, description: '写手', modelConfigId: this._models[road], skillIds: [] }
        const agents = answered(await app.request('agentSave', agent))
        this._chains[road].push(agents.find(saved => saved.name === agent.name)!.id)
      }
    }
    this._skillId = answered(await app.request('skillList')).find(({ name }) => name === 'skill-0')!.id
  }

  private async _finish(road: Road, params: Partial<StartTaskParams>): Promise<void> {
    // The given parameters come last and win: a chain replaces the manual mode with multi, while
    // the model of the road stays.
    const task = { mode: 'manual' as const, message: '', modelConfigId: this._models[road], ...params }
    const { id } = answered(await this._application.request('taskStart', task))
    // Asks again as soon as the last answer is in, without a pause that would be added to the
    // time. Every status but running and done throws, so a failed task never counts as a fast one.
    for (;;) {
      const { status, error } = answered(await this._application.request('taskGet', id))
      if (status === 'done') return
      if (status !== 'running') throw new Error(`${status}: ${error}`)
    }
  }
}
