/** Every dialog, as those meet it who can't see it or can't use a mouse. */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { quitSteps, runQuitSteps } from '../src/main/application/quit'
import type { QuorAPI } from '../src/main/requests'
import { saveManager } from '../src/main/teams/managers/records'
import { jumpsOfPresses, jumpsOfTab, unclearControls } from './support/accessibility'
import { addScript } from './support/flows'
import { startModelServer } from './support/model-server'
import { openPage, type PageWindow } from './support/page-window'
import { skillText, writeFiles } from './support/skills'
import { detailOf, summaryOf } from './support/tasks'
import { agentInput, TEAM_CONNECTION, teamInput } from './support/team-models'

/**
 * The same two strings name the records, the folders and the answered tasks, so a label that
 * leaves out its row's name turns up twice.
 */
const NAMES = ['甲', '乙']

/** Two of everything: only then do rows sound alike. */
async function furnish({ services, folder }: PageWindow): Promise<void> {
  const { agents, external, flows, kb, models, projects, skills, tavrin, teams, workflows } = services
  for (const name of NAMES) {
    await models.save({ ...TEAM_CONNECTION, baseURL: 'http://127.0.0.1:9', name, model: name })
    const modelConfigId = models.list().configs[0]!.id
    agents.save(agentInput(name, modelConfigId))
    // Read after the save, so the list already has this round's agent. The workflow and the team
    // of the second round therefore hold both agents, which gives their dialogs several rows as
    // well.
    const agentIds = agents.list().map(({ id }) => id)
    workflows.save({ name, steps: agentIds.map(agentId => ({ type: 'agent' as const, agentId })) })
    const { id: teamId } = teams.save({ ...teamInput(modelConfigId, agentIds), name })
    // Refers to the team by the id its save has just returned, so it has to come after it.
    saveManager(teams.context, {
      name,
      manager: { name, modelConfigId },
      pmTeams: [{ teamId, teamName: name, pmName: name }],
    })
    external.savePlugin({ name, command: name })
    external.saveApp({ name, path: `/${name}` })
    external.saveHttpService({ name, baseUrl: `http://${name}` })
    mkdirSync(join(folder, `文档${name}`))
    await kb.create({ name, root: join(folder, `文档${name}`) })
    projects.create({ baseDir: folder, name })
    const base = await tavrin.create({ name })
    // The two lines differ only in their first part. Relation and last part are the same, so the
    // rows of these lists are as alike as they can be.
    await tavrin.importText(base.id, { text: '张三,负责,塔吊\n李四,负责,塔吊' })
    const tool = addScript(services, name, 'return params', [{ name: 'text' }, { name: 'file' }])
    flows.save({ name, nodes: [{ id: 'n', label: name, toolId: tool.id }], edges: [] })
  }
  skills.importSystemSkills(
    NAMES.map(name => ({ name, dir: writeFiles(join(folder, name), { 'SKILL.md': skillText(name) }) })),
  )
}

/** In each subject, what is pressed one after the other, from the window on. */
const ROADS: Record<string, string[][]> = {
  knowledge: [
    ['[data-page=kb]', '[data-do=edit]'],
    ['[data-page=tavrin]', '[data-tvtab=entity]', '[data-do=detail]', '[data-do=new]', '[data-do=merge]'],
    ['[data-page=tavrin]', '[data-tvtab=triple]', '[data-do=new]'],
    ['[data-page=tavrin]', '[data-tvtab=graph]', '[data-do=path]'],
    ['[data-page=tavrin]', '[data-tvtab=extract]', '[data-tvtab=io]'],
  ],
  skills: [
    ['[data-page=skills]', '[data-do=develop]'],
    ['[data-page=skills]', '[data-do=market]'],
    ['[data-page=skills]', '[data-do=promote]'],
    ['[data-page=skills]', '[data-do=nodes]', '[data-do=add]', '[data-do=add]'],
  ],
  tools: [
    ['[data-page=skills]', '[data-do=tools]', '[data-do=edit]', '[data-do=add]', '[data-do=test]'],
    ['[data-page=skills]', '[data-do=tools]', '[data-do=import]', '[data-shows=document]', '[data-shows=definition]'],
    ['[data-page=skills]', '[data-do=tools]', '[data-shows=flows]', '[data-do=test]'],
  ],
  flows: [
    [
      ...['[data-page=skills]', '[data-do=tools]', '[data-shows=flows]', '[data-do=edit]', '.flow-card'],
      ...['[data-do=add-row]', '[data-do=add-row]', '[data-do=vars]', '[data-do=add-row]', '[data-do=add-row]'],
      ...['[data-do=branch]', '[data-do=loop]', '[data-do=llm]'],
    ],
  ],
  agents: [
    ['[data-page=agents]', '[data-shows=agents]', '[data-shows=system]'],
    ['[data-page=agents]', '[data-shows=workflows]', '[data-do=edit]', '.add-step'],
    ['[data-page=agents]', '.promote'],
    ['[data-page=models]', '[data-do=edit]'],
    ['[data-page=videomodels]'],
    ['[data-page=external]'],
  ],
  teams: [
    ['[data-page=teams]', '[data-do=edit]'],
    ['[data-page=teams]', '[data-do=editPm]'],
    ['[data-page=teams]', '[data-do=editGroup]'],
    ['[data-page=teams]', '[data-shows=preset]', '[data-do=preset]', '[data-preset]'],
    ['[data-page=teams]', '[data-do=enter]', '#team-view [data-do=add]'],
  ],
  window: [
    ['[data-page=project]'],
    ['[data-page=export]'],
    ['[data-page=sysmgmt]'],
    ['[data-page=settings]'],
    ['[data-mode=multi]', '#tb-mainfile'],
    ['[data-mode=manual]', '#tb-skills'],
    ['#tb-kb-toggle'],
    ['#btn-ask', '[data-do=manage]', '.task-open'],
  ],
}

// One test for each subject, with a window and records of its own: what one road changes can't
// reach another subject, and a failure names the area.
test.each(Object.keys(ROADS))('no control lacks a name, sounds like another, or comes out of order: %s', async area => {
  const window = await openPage({
    size: { width: 1100, height: 6000 },
    answers: { taskList: () => NAMES.map(name => summaryOf(name)), taskGet: (id: string) => detailOf(id) },
  })
  await furnish(window)
  const { page } = window
  for (const road of ROADS[area]!) {
    // The records were saved through the services, without the page. Loading it again shows them,
    // and also closes whatever dialogs the road before has left open.
    await page.reload()
    await page.locator('.task').first().waitFor()
    for (const [index, selector] of road.entries()) {
      // Dialogs lie on top of each other, and those beneath are inert. This is asked before each
      // press, because the last one may have opened or closed a dialog: a road's first selector is
      // looked up in the whole window, a later one only in the dialog in front, if there is one.
      const isAmongDialogs = (await page.locator('#modal-root > .mask').count()) > 0
      const front = isAmongDialogs ? '#modal-root > .mask:not([inert]) ' : ''
      // Every kind of record is there twice and hidden panels may match too, so the first visible
      // match is pressed.
      await page.locator(`${front}${selector}:visible`).first().click()
      await settled(page)
      const obstacles = [...(await unclearControls(page)), ...(await jumpsOfTab(page))]
      // Soft, so that one run tells the obstacles of all later steps as well. The message is the
      // road up to here: after the second press of the first knowledge road it reads
      // "[data-page=kb] [data-do=edit]".
      expect.soft(obstacles, road.slice(0, index + 1).join(' ')).toEqual([])
    }
  }
})

test.each([
  [1366, 768],
  [1100, 700],
])('in the console of a window of %d × %d, Tab follows the eye in every mode', async (width, height) => {
  const { page } = await openPage({ size: { width, height } })
  for (const mode of ['single', 'multi', 'workflow', 'manual', 'skdev']) {
    await page.click(`[data-mode=${mode}]`)
    // A mode that fails is named and doesn't keep the modes after it from being tried in the same
    // window.
    expect.soft(await jumpsOfPresses(page, '#chat-input', '.ask-box'), mode).toEqual([])
  }
})

/** What the last press has asked for is there and painted. */
const settled = (page: Page) =>
  page.evaluate(async () => {
    const { quorAPI } = window as unknown as { quorAPI: QuorAPI }
    // The answer to settingsGet is thrown away; what counts is the trip there and back, which
    // gives requests sent earlier time to be answered. There are several rounds because an answer
    // may itself lead to another request or another drawing.
    for (let round = 0; round < 3; round++) {
      await quorAPI.settingsGet()
      await new Promise(requestAnimationFrame)
    }
  })

test.each(['zh', 'en'] as const)(
  'by keyboard alone, on a small screen at twice its size: from an agent to its answer (%s)',
  async lang => {
    // A heading and 60 lines, far more than fits a window 384 pixels high, so the chat has to
    // scroll and its height can be judged below.
    await using server = await startModelServer(() => `# 答复\n${'第一章\n'.repeat(60)}`)
    // A screen of 1366 × 768 at twice its size leaves half of each side: 683 × 384.
    const { page, services } = await openPage({
      lang,
      live: true,
      size: { width: 683, height: 384 },
      prepare: ({ models }) => void models.save({ ...TEAM_CONNECTION, baseURL: server.baseURL }),
    })
    onTestFinished(() => runQuitSteps(quitSteps(services), console.error))
    const isFocused = (selector: string) => page.evaluate(wanted => document.activeElement!.matches(wanted), selector)
    /** Goes on with Tab until the control has the focus, and is where it can be seen. */
    const reach = async (selector: string, key = 'Tab') => {
      // The focus is looked at before a key is pressed, so a control that already has it costs no
      // press. The 90th press is the last: with 90 counted, the expectation fails, and a Tab order
      // that goes round without the control can't loop forever.
      for (let presses = 0; !(await isFocused(selector)); presses++) {
        expect(presses, selector).toBeLessThan(90)
        await page.keyboard.press(key)
      }
      // Polled, because scrolling to the focused control may still be under way.
      await expect.poll(() => page.locator(selector).first().evaluate(isInSight), { message: selector }).toBe(true)
    }
    const press = async (selector: string, key?: string) => {
      await reach(selector, key)
      await page.keyboard.press('Enter')
    }
    // The save in `prepare` isn't awaited, so the test goes on only once a second model can be
    // chosen. Options of a closed list don't count as visible, hence `attached`.
    await page.locator('#tb-model option').nth(1).waitFor({ state: 'attached' })

    await press('[data-page=agents]')
    await page.locator('.agent-form').waitFor()
    // Typed without any Tab before it: the dialog itself must have put the focus into the name
    // field, or the agent would not be saved.
    await page.keyboard.type('写手')
    await press('.agent-form .main')
    await expect.poll(() => services.agents.list()).toHaveLength(1)
    await press('[data-close]', 'Shift+Tab')
    // A closed dialog has to give the focus back to the button that opened it. Otherwise the next
    // Tab would start from somewhere else.
    await expect.poll(() => isFocused('[data-page=agents]')).toBe(true)

    await reach('#chat-input')
    await page.keyboard.type('写一章')
    await reach('#tb-agent')
    await page.keyboard.press('ArrowDown')
    await press('#btn-send')
    const chat = page.locator('#chat-messages')
    await chat.getByText('答复').waitFor()
    await page.locator('#result-body .said').last().waitFor()
    const { height } = (await chat.boundingBox())!
    // However long the answer, the chat must keep more than a third of the window, here 128 of 384
    // pixels.
    expect(height).toBeGreaterThan(384 / 3)

    await press('[data-tab=tasks]')
    await press('.task-open')
    // Opening a task moves the focus on to its process, which is why the way back to the task list
    // is Shift+Tab.
    await expect.poll(() => isFocused('[data-tab=process]')).toBe(true)
    await press('[data-tab=tasks]', 'Shift+Tab')
    await press('[data-do=manage]')
    await expect.poll(() => isFocused('[data-do=all]')).toBe(true)
    await page.keyboard.press('Space')
    await press('#task-manage-bar [data-do=delete]')
    await page.keyboard.press('Enter')
    await page.locator('.task').waitFor({ state: 'detached' })
    // The browser drops the focus to the body when the focused element disappears. After a
    // deletion it must have been put on some control, so that the keyboard goes on from there.
    await expect.poll(() => isFocused('body')).toBe(false)
  },
)

/**
 * Runs inside the page, so it can use nothing from this module. The topmost element at the
 * control's centre must be the control or something within it. A centre at a height of 400 in a
 * window of 384 finds null, and `contains(null)` is false; so is the answer when something else
 * covers the centre.
 */
const isInSight = (element: Element) => {
  const { left, right, top, bottom } = element.getBoundingClientRect()
  const seen = document.elementFromPoint((left + right) / 2, (top + bottom) / 2)
  return element.contains(seen)
}
