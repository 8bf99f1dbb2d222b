/**
 * One side of the measurement in `task-streams.ts`: the model server, tasks that read from it, teams whose members do,
 * or a bare loop that reads the same streams. Each piece of text is the time at which the server sent it.
 */
import fs from 'node:fs'
import { homedir } from 'node:os'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import type { TaskEvent } from '../../src/shared/tasks'
import { bareServices } from '../support/bare-services'
import {
  type Asked,
  agentInput,
  marked,
  planOf,
  startTeamModels,
  TEAM_CONNECTION,
  teamInput,
} from '../support/team-models'

export interface StreamFigures {
  /** Microseconds of processor time. */
  cpuPerPiece: number
  /** In milliseconds, like all that follow. */
  longestBlock: number
  medianDelay: number
}

const now = () => performance.timeOrigin + performance.now()

function* timedPieces(count: number) {
  for (let piece = 0; piece < count; piece++) yield `${now().toFixed(2)} `
}

/** Between marks where these are asked for, as models do that do as they are told. */
function* handedIn(request: string, count: number) {
  const [begin, end] = request.includes('【交付') ? marked(request, '\n').split('\n\n') : []
  if (begin) yield `${begin}\n`
  yield* timedPieces(count)
  if (end) yield end
}

async function serve(pieces: number): Promise<void> {
  const stream = ({ text }: Asked) => ({ pieces: handedIn(text, pieces), everyMs: 1 })
  const { baseURL } = await startTeamModels({ plan: planOf('甲 乙 丙 丁'), other: stream })
  console.log(baseURL)
}

type Read = (baseURL: string, streams: number, saw: (text: string) => void) => Promise<() => Promise<unknown>>

/** As little as reading a stream can take. */
const readBare: Read = async (baseURL, streams, saw) => {
  const readOne = async () => {
    const response = await fetch(`${baseURL}/chat/completions`, {
      method: 'POST',
      body: JSON.stringify({ model: 'm', messages: [], stream: true }),
    })
    const decoder = new TextDecoder()
    let rest = ''
    for await (const chunk of response.body!) {
      const lines = (rest + decoder.decode(chunk, { stream: true })).split('\n')
      rest = lines.pop() ?? ''
      for (const line of lines.filter(text => text.startsWith('data: {'))) {
        saw(JSON.parse(line.slice('data: '.length)).choices[0].delta.content ?? '')
      }
    }
  }
  return () => Promise.all(Array.from({ length: streams }, readOne))
}

const readInTasks: Read = async (baseURL, streams, saw) => {
  // A temporary one, see `startProgram`.
  const userDataDir = homedir()
  let running = streams
  const { promise, resolve } = Promise.withResolvers<void>()
  const { models, projects, run } = bareServices(userDataDir, (_name, payload) => {
    const { event, taskEnd } = payload as TaskEvent
    if (event?.data.chunk?.type === 'text-delta') saw(event.data.chunk.text)
    if (taskEnd && --running === 0) resolve()
  })
  projects.create({ baseDir: userDataDir, name: '输出' })
  await models.save({ name: 't', provider: 't', model: 'm', baseURL, apiKey: 'k', standalone: true })
  return () => {
    for (let task = 0; task < streams; task++) run.startTask({ mode: 'manual', message: `任务${task}` })
    return promise
  }
}

/** Four members to a team. Planning and merging count as what the members' pieces cost. */
const readInTeams: Read = async (baseURL, streams, saw) => {
  const userDataDir = homedir()
  const { promise, resolve } = Promise.withResolvers<void>()
  const { models, projects, agents, teams } = bareServices(userDataDir, (name, payload) => {
    const chunk = (payload as TaskEvent).event?.data.chunk
    if (chunk?.type === 'text-delta' && !chunk.text.startsWith('{')) saw(chunk.text)
    if (name === 'teamState' && teams.list().every(({ lastRound }) => lastRound)) resolve()
  })
  projects.create({ baseDir: userDataDir, name: '输出' })
  await models.save({ ...TEAM_CONNECTION, baseURL })
  const modelId = models.list().configs[0]!.id
  for (const name of '甲乙丙丁') agents.save(agentInput(name, modelId))
  const policy = { maxParallel: 4, preReview: false, autoConfirmPlan: true }
  const input = teamInput(
    modelId,
    agents.list().map(({ id }) => id),
    policy,
  )
  const ids = Array.from({ length: streams / 4 }, () => teams.save(input).id)
  return () => Promise.all([promise, ...ids.map(id => teams.submit(id, { text: '写一份说明' }))])
}

async function measure(read: Read, baseURL: string, streams: number): Promise<StreamFigures> {
  const delays: number[] = []
  const start = await read(baseURL, streams, text => {
    for (const time of text.split(' ')) if (time) delays.push(now() - Number(time))
  })
  // The first request of a process loads the HTTP client.
  await fetch(baseURL, { method: 'POST', body: '{}' }).then(response => response.body?.cancel())
  const loop = monitorEventLoopDelay({ resolution: 1 })
  loop.enable()
  const before = process.cpuUsage()
  await start()
  const { user, system } = process.cpuUsage(before)
  loop.disable()
  delays.sort((a, b) => a - b)
  return {
    cpuPerPiece: (user + system) / delays.length,
    longestBlock: loop.max / 1e6,
    medianDelay: delays[delays.length >> 1] ?? Number.NaN,
  }
}

/** As on a hard disk, or under a virus scanner. */
function slowDownFlushes(ms: number): void {
  const { writeFileSync, promises } = fs
  const { writeFile } = promises
  const flushes = (options: unknown) => Object(options).flush === true
  fs.writeFileSync = (file, data, options) => {
    if (flushes(options)) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
    writeFileSync(file, data, options)
  }
  promises.writeFile = async (file, data, options) => {
    if (flushes(options)) await new Promise(resolve => setTimeout(resolve, ms))
    await writeFile(file, data, options)
  }
}

const [side, ...args] = process.argv.slice(2)
if (side === 'slow-disk') slowDownFlushes(60)
if (side === 'serve') void serve(Number(args[0]))
else {
  void measure(
    side === 'bare' ? readBare : side === 'teams' ? readInTeams : readInTasks,
    args[0] ?? '',
    Number(args[1]),
  ).then(figures => {
    console.log(JSON.stringify(figures))
    process.exit()
  })
}
