/** Three teams of four members that all write at once: what they cost beside twelve plain tasks, and how a chat feels. */
import { enterTeamChat, foundTeams } from '../support/team-chat'
import { planOf, startTeamModels } from '../support/team-models'
import { benchApplication } from './application'
import { pieces } from './chat-streaming'
import type { Figure } from './figures'
import { typeAndWatch } from './frames'
import { serveStreams } from './task-streams'

/**
 * The elements of the array are awaited from left to right, so the chat is measured only after the
 * cost is known, and neither disturbs the other.
 */
export const measureTeamRounds = async (): Promise<Figure[]> => [...(await measureCost()), ...(await measureChat())]

async function measureCost(): Promise<Figure[]> {
  using server = await serveStreams()
  // Both sides read 12 streams, so that the figures for a piece can be compared. With 10 µs for
  // plain tasks and 12 µs for teams the multiple is 1.2, within the limit of 1.3.
  const [tasks, teams] = await server.read(12, 'tasks', 'teams')
  return [
    { what: '12 plain tasks: processor time for a piece', value: tasks.cpuPerPiece, unit: 'µs' },
    {
      what: '3 teams of 4: as a multiple of that',
      value: teams.cpuPerPiece / tasks.cpuPerPiece,
      unit: '×',
      atMost: 1.3,
    },
    { what: '12 plain tasks: longest block of the event loop', value: tasks.longestBlock, unit: 'ms' },
    { what: '3 teams of 4: longest block of the event loop', value: teams.longestBlock, unit: 'ms', atMost: 50 },
  ]
}

async function measureChat(): Promise<Figure[]> {
  await using models = await startTeamModels({
    plan: planOf('甲 乙 丙 丁'),
    other: () => ({ pieces: pieces(false), everyMs: 5 }),
  })
  // Declared after the models and therefore disposed of before them: the application is gone by
  // the time the server it reads from stops.
  await using application = await benchApplication()
  const ids = await foundTeams(
    application,
    models.baseURL,
    { maxParallel: 4, preReview: false, autoConfirmPlan: true },
    3,
  )
  const { page } = application
  await enterTeamChat(page)
  // All three teams get work, though only one chat is open, so the frames are watched while the
  // others write too.
  for (const teamId of ids) await application.request('teamSubmit', { teamId, text: '写一份说明' })
  // Watching starts once the live text has passed 5,000 characters, so that a long text is on the
  // page while the typing goes on. An element that is not there yet counts as empty.
  await page.waitForFunction(() => (document.querySelector('.team-live > p')?.textContent ?? '').length > 5000)
  const figure = await typeAndWatch(page, '.group-input')
  return [
    { what: 'frames of the open chat', value: figure('framesPerSecond'), unit: 'a second', atLeast: 58 },
    { what: 'its longest frame', value: figure('longestFrame'), unit: 'ms', atMost: 50 },
  ]
}
