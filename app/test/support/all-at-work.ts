/** Every kind of long work at once in the running application. Only the index comes to an end by itself. */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import { answered } from './answered'
import { scriptedPlugin } from './external'
import { callTools, startModelServer } from './model-server'
import { processesOn } from './processes'
import type { RunningApplication } from './running-application'
import { scratchDir } from './scratch'
import { foundTeams } from './team-chat'
import { planOf, STALLS, startTeamModels, TEAM_CONNECTION } from './team-models'
import { scriptOf } from './tools'
import { startVendorServer } from './vendor-server'

/**
 * Sets up servers, records and a library folder through the application's own requests, then
 * returns starters in `begin` that settle once their work can be observed from outside. Model
 * replies, sleeping child processes and a picture response that is never ended hold the work open,
 * so a caller can act while it runs. The starters share the servers and two flags, one for picture
 * delivery and one for indexing. The caller disposes the result to close the three servers; the
 * application itself is not stopped here.
 */
export async function prepareAllWork(application: RunningApplication) {
  const request: typeof application.request = (name, ...args) => application.request(name, ...args)
  const script = join(scratchDir(), 'long.py')
  // The sleep lengths serve as labels: 601 marks the round's script and 602 the flow's tool, so
  // `runs` can tell them apart by command line.
  writeFileSync(script, `import subprocess\nsubprocess.run(['sleep', '601'])`)
  const models = await startTeamModels({ plan: planOf('甲 乙'), 甲: callTools(['run_script', { script }]), 乙: STALLS })
  const extractor = await startModelServer(() => STALLS)
  const vendor = await startVendorServer()
  let isDelivering = true
  // While delivery is off, a file request gets the bytes `half` and no end, so its download stays
  // partial. `|| true` keeps the result true even when `write` returns false because of a full
  // buffer.
  vendor.instead = ({ url }, response) => !isDelivering && url.includes('/files/') && (response.write('half') || true)

  // The local service for vectors is meant to outlive the application.
  answered(await request('kbSetVectors', false))
  answered(await request('projectCreate', { baseDir: application.documents, name: '项目' }))
  const teamId = (await foundTeams(application, models.baseURL))[0]!
  const connection = { ...TEAM_CONNECTION, name: '抽取', provider: 'other', baseURL: extractor.baseURL }
  const extractorId = answered(await request('modelSave', connection)).configs.find(({ name }) => name === '抽取')!.id
  const triples = answered(await request('tvCreate', { name: '工地' }))
  const painter = { ...vendor.connection('ark'), model: 'doubao-seedream-5-0-lite', kind: 'image' as const }
  const modelConfigId = answered(await request('videoModelSave', painter)).activeId!
  answered(await request('agentSave', { name: '画师', modelKind: 'image', modelConfigId }))
  const [plugin] = answered(await request('externalSavePlugin', scriptedPlugin('own').plugin)).plugins
  const code = scriptOf(`require('child_process').spawnSync('sleep', ['602'])`)
  const { id: toolId } = answered(await request('toolSave', { name: 'wait', desc: '等', code, timeoutMs: 600_000 }))
  // What follows a node that the quit has ended must not start any more.
  const nodes = ['a', 'b'].map(id => ({ id, kind: 'tool', toolId, onError: 'continue' }))
  // Both nodes use the same tool, so if `b` started after `a` had ended, it would show up as
  // another `sleep 602`.
  const flow = answered(await request('flowSave', { name: '流程', nodes, edges: [{ from: 'a', to: 'b' }] }))
  const library = scratchDir()
  const { kbs } = answered(await request('kbCreate', { name: '规范', root: library }))
  const kbId = kbs.find(({ name }) => name === '规范')!.id
  await application.page.reload()

  // Returns a function because `expect.poll` has to list the processes anew at each try.
  const runs = (part: string) => () =>
    processesOn(application.userDataDir).some(({ commandLine }) => commandLine.includes(part))
  const halfDownloads = () =>
    readdirSync(application.documents, { recursive: true, encoding: 'utf8' }).filter(path => path.endsWith('.part'))

  let isIndexing = false

  /** Each answers when its work is well under way. */
  const begin = {
    async round() {
      answered(await request('teamSubmit', { teamId, text: '写技术标', forceNew: true }))
      await expect
        .poll(() => request('teamGet', teamId))
        .toMatchObject({ value: { round: { status: 'awaiting_confirm' } } })
      // The plan can be accepted only once the round is waiting for it, hence the poll before; the
      // script's process is expected only after this.
      answered(await request('teamConfirmPlan', { teamId, accept: true }))
      await expect.poll(runs('sleep 601')).toBe(true)
    },
    async flow() {
      // Not awaited, since the answer may come only when the flow ends. The empty catch keeps a
      // request that is cut off by a quit from becoming an unhandled rejection.
      request('flowRun', { id: flow.id }).catch(() => {})
      await expect.poll(runs('sleep 602')).toBe(true)
    },
    async extraction() {
      // Counted beforehand, so that requests from an earlier extraction can't satisfy the poll.
      const asked = extractor.requests.length
      answered(
        await request('tvExtractStart', {
          kbId: triples.id,
          modelConfigId: extractorId,
          text: '塔吊由张三负责。'.repeat(9),
        }),
      )
      await expect.poll(() => extractor.requests.length).toBeGreaterThan(asked)
    },
    async picture() {
      const { page } = application
      // Has to precede the prompt, or the picture could arrive whole and leave no `.part` file to
      // wait for.
      isDelivering = false
      await page.selectOption('#tb-agent', answered(await request('agentList')).find(({ name }) => name === '画师')!.id)
      await page.fill('#chat-input', '夜景')
      await page.press('#chat-input', 'Enter')
      await expect.poll(halfDownloads).toHaveLength(1)
    },
    async servers() {
      answered(await request('toolMcpTools', plugin!.id))
      expect(answered(await request('backendStart')).status).toBe('running')
    },
    /** The last one, because it is only long. */
    async index() {
      const text = Array.from(
        { length: 8000 },
        (_, line) => `第${line}条 塔吊与脚手架的间距 ${Math.random()}。\n`,
      ).join('')
      // All sixty files hold the same text, 480,000 lines in total; the random numbers differ
      // between lines, not between files.
      for (let number = 0; number < 60; number++) writeFileSync(join(library, `${number}.md`), text)
      isIndexing = true
      const ended = () => {
        isIndexing = false
      }
      // Success and failure both clear the flag, so a rebuild that is broken off doesn't leave
      // `isIndexing` true.
      request('kbRebuild', kbId).then(ended, ended)
      // Requests are taken in their order.
      answered(await request('kbGet'))
    },
  }
  return {
    begin,
    // A function, because a plain property would keep the value from the moment of return.
    isIndexing: () => isIndexing,
    kbId,
    teamId,
    halfDownloads,
    /** From now on pictures arrive whole. */
    deliver() {
      isDelivering = true
    },
    async [Symbol.asyncDispose]() {
      for (const server of [models, extractor, vendor]) await server[Symbol.asyncDispose]()
    },
  }
}
