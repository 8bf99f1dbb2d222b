/** A team of 甲, 乙, 丙 and 丁 on the real services, with the scripted server as every model. */
import { cpSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished } from 'vitest'
import { quitSteps, runQuitSteps } from '../../src/main/application/quit'
import type { TeamHistoryEntry, TeamLiveEvent, TeamPolicy } from '../../src/shared/teams'
import { bareServices } from './bare-services'
import type { Habit } from './model-habits'
import { scratchDir } from './scratch'
import { type Answer, agentInput, startTeamModels, TEAM_CONNECTION, teamInput } from './team-models'

/** Unless the policy says otherwise, nothing is pre-reviewed by a model and plans run unasked. */
export async function teamAtWork(
  answers: Record<string, Answer> = {},
  policy: Partial<TeamPolicy> = {},
  habits: readonly Habit[] = [],
) {
  const folder = scratchDir()
  const models = await startTeamModels(answers, habits)
  const live: TeamLiveEvent[] = []
  const start = () =>
    bareServices(join(folder, 'data'), (name, event) => name === 'teamLive' && live.push(event as TeamLiveEvent))
  let services = start()
  const quit = () => runQuitSteps(quitSteps(services), console.error)
  onTestFinished(async () => {
    await quit()
    await models.close()
  })
  services.settings.set({ dshHome: join(folder, 'dsh') })
  services.projects.create({ baseDir: folder, name: '输出' })
  await services.models.save({ ...TEAM_CONNECTION, baseURL: models.baseURL })
  const modelId = services.models.list().configs[0]!.id
  for (const name of '甲乙丙丁') services.agents.save(agentInput(name, modelId))
  const agentIds = [...'甲乙丙丁'].map(name => services.agents.list().find(agent => agent.name === name)!.id)
  const input = teamInput(modelId, agentIds, { preReview: false, autoConfirmPlan: true, ...policy })
  const { id, members } = services.teams.save(input)

  const get = () => services.teams.get(id)
  const say = (text: string, more: object = {}) => services.teams.submit(id, { text, ...more })
  /** Waits until the task list has so many rows, and answers the newest. */
  const ended = async (rows = 1): Promise<TeamHistoryEntry> => {
    await expect.poll(() => get().history.length).toBe(rows)
    return get().history[0]!
  }
  const hasAsked = (who: string, times = 1) => expect.poll(() => models.askedOf(who).length).toBe(times)
  const restart = async () => {
    await quit()
    services = start()
  }
  const awaiting = () => expect.poll(() => get().round?.status).toBe('awaiting_confirm')
  return {
    ...models,
    id,
    input,
    folder,
    live,
    get,
    say,
    ended,
    awaiting,
    services: () => services,
    memberId: (name: string) => members.find(member => member.name === name)!.id,
    chat: () =>
      services.teams
        .history(id)
        .map(({ text }) => text)
        .join('\n'),
    hasAsked,
    /** Until somebody works on it, who is `who`. */
    async sayUntil(who: string, text: string): Promise<void> {
      await say(text)
      await hasAsked(who)
    },
    /** The application is closed while somebody works on it. */
    async interruptAt(who: string, text: string): Promise<void> {
      await say(text)
      await hasAsked(who)
      await restart()
    },
    async run(text: string, more?: object): Promise<TeamHistoryEntry> {
      const rows = get().history.length
      await say(text, more)
      return ended(rows + 1)
    },
    async decide(accept: boolean, feedback = ''): Promise<void> {
      await awaiting()
      services.teams.confirmPlan(id, { accept, feedback })
      await new Promise(resolve => setImmediate(resolve))
    },
    /** The teams that a start would find, were the application killed now. */
    afterKill() {
      const copy = scratchDir()
      cpSync(join(folder, 'data'), copy, { recursive: true, filter: path => !path.endsWith('.tmp') })
      return bareServices(copy).teams
    },
    restart,
  }
}
