/** From a press to the painted result, in the whole application: the list of many teams, and a group's full chat. */
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { GUEST_SCOPE } from '../../src/system/common'
import { benchApplication } from './application'
import { type Figure, median } from './figures'
import { writeSkills } from './page-start'

const TEAMS = 50
const MEMBERS = 20
const MESSAGES = 800
const RUNS = 5

/**
 * The teams, the group and its messages are placed as records before the application starts, so
 * the presses below measure showing them and not creating them.
 */
export async function measureTeamDialogs(): Promise<Figure[]> {
  await using application = await benchApplication({
    records: { [`teams:${GUEST_SCOPE}`]: { teams, managers }, [`teamlog:${GUEST_SCOPE}:mgr:g`]: messages },
  })
  writeSkills(join(application.home, '.dsh', 'skills'))
  await application.request('skillList')
  const { page } = application
  const dialog: number[] = []
  const chat: number[] = []
  // Each round adds one time to both lists, so five rounds leave five of each, and the median is
  // the third in size. The first time is reported on its own too, since nothing has been opened
  // before it.
  while (chat.length < RUNS) {
    // The group has a row of its own: 50 teams and 1 group make 51 rows.
    dialog.push(await untilPainted(page, '[data-page=teams]', '.team-row', TEAMS + managers.length))
    chat.push(await untilPainted(page, '[data-do=enterGroup]', '.group-message', MESSAGES))
    // Closed again, so that the next round starts without the rows and messages it waits for.
    await page.click('#manager-view [data-do=close]')
  }
  return [
    { what: `until the dialog stands with ${TEAMS} teams`, value: median(dialog), unit: 'ms' },
    { what: 'the first time', value: dialog[0]!, unit: 'ms' },
    { what: `until a group’s chat of ${MESSAGES} messages stands`, value: median(chat), unit: 'ms' },
    { what: 'the first time', value: chat[0]!, unit: 'ms' },
  ]
}

/**
 * Runs inside the page, so that the clock starts right at the click and leaves out the way between
 * the test process and the browser. The function is sent there as text, which is why the selectors
 * and the count travel as arguments.
 */
const untilPainted = (page: Page, button: string, items: string, count: number): Promise<number> =>
  page.evaluate(
    async ([button, items, count]) => {
      const start = performance.now()
      document.querySelector<HTMLElement>(button)!.click()
      // At least one frame passes before the first count. The count has to match exactly: with one
      // item too many the loop goes on until the minute is over and then throws.
      do {
        if (performance.now() - start > 60_000) throw new Error(`There are never ${count} of ${items}.`)
        await new Promise(requestAnimationFrame)
      } while (document.querySelectorAll(items).length !== count)
      // The frame that holds them is laid out and painted before this.
      await new Promise(resolve => setTimeout(resolve))
      return performance.now() - start
    },
    [button, items, count] as const,
  )

/**
 * The role rules are 6 characters repeated 200 times, 1,200 for each team. Member ids start again
 * at u0 in every team, so they are unique only within one.
 */
const teams = Array.from({ length: TEAMS }, (_, team) => ({
  id: `t${team}`,
  name: `投标组 ${team}`,
  pm: { name: '项目经理', roleRules: '按契约验收。'.repeat(200) },
  members: Array.from({ length: MEMBERS }, (_, member) => ({ id: `u${member}`, duty: '写一章', tasks: '按分工写' })),
}))

const pmTeams = teams.map(({ id, name, pm }) => ({ teamId: id, teamName: name, pmName: pm.name }))
const managers = [{ id: 'g', name: '总部', manager: { name: '总监' }, pmTeams }]

/**
 * The sequence starts at 1 and the ids at 0: the first message is m0 with seq 1, the last m799
 * with seq 800.
 */
const messages = Array.from({ length: MESSAGES }, (_, index) => ({
  id: `m${index}`,
  seq: index + 1,
  teamId: 'mgr:g',
  ts: Date.now(),
  from: { role: 'pm', id: 'manager', name: '总监' },
  to: 'group',
  kind: 'plan',
  text: `第 ${index} 项：项目经理须具有一级注册建造师证书，并且近五年内至少主持过一项同类工程。\n`.repeat(8),
  meta: { files: [] },
}))
