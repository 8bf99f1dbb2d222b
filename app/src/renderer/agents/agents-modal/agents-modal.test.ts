/*
 * Drives the agents dialog in a real page and checks what the user sees against what the services
 * have stored. The openPage helper starts each case: prepare fills the services beforehand, and
 * answers replaces single calls of the page with lists that are empty, fail or come late. Most
 * steps go through withAgent for the stored agent and editFirst for the way to its form. The page
 * works asynchronously, so its texts are polled or waited for, and the stored agents are often
 * read only after the toast that reports the save.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage } from '../../../../test/support/page-window'
import { skillText, writeFiles } from '../../../../test/support/skills'
import type { Services } from '../../../main/services'
import type { AgentInput } from '../../../shared/agents'

const connection = { provider: 'p', baseURL: 'http://127.0.0.1:1/v1', standalone: true }

/** A model, and an agent that uses it. */
const withAgent =
  (agent: AgentInput = {}) =>
  (services: Services) => {
    // The promise isn't awaited and the next line reads the list at once, so the model has to be
    // listed before the promise settles.
    void services.models.save({ ...connection, name: '主力', model: 'm' })
    const [model] = services.models.list().configs
    // What a test passes comes last and so may replace the name and the model too.
    services.agents.save({ name: '甲', modelConfigId: model!.id, ...agent })
  }

/**
 * Without exact, Playwright would also take buttons that merely contain the name.
 */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

/**
 * A role locator refuses to click when several elements match, so this needs a list with a single
 * edit button, as withAgent leaves it.
 */
async function editFirst(page: Page): Promise<void> {
  await page.click('[data-page=agents]')
  await page.click('text=已建Agent')
  await press(page, '编辑')
}

const open = (page: Page, group: string) => page.click(`summary:has-text("${group}")`)

test('an agent is made from the keyboard alone', async () => {
  const { page, services, toast } = await openPage({
    prepare: ({ models }) => void models.save({ ...connection, name: '主力', model: 'm' }),
  })
  await page.focus('[data-page=agents]')
  await page.keyboard.press('Enter')
  // The first Enter opens the dialog. This one submits the form with its name still empty, which
  // has to be refused before anything is typed.
  await page.keyboard.press('Enter')
  await expect.poll(toast).toBe('Agent 名称不能为空')
  // Nothing is clicked after the refusal, so the text arrives in the name field only if the focus
  // is there. One Tab then has to lead to the icon.
  await page.keyboard.type('投标写手')
  await page.keyboard.press('Tab')
  await page.keyboard.type('写')
  await page.keyboard.press('Enter')
  await page.locator('.toast', { hasText: 'Agent 已保存' }).waitFor()
  const [model] = services.models.list().configs
  // The model was never chosen by hand: the only one there is has to be preselected. The typed 写
  // is stored as the icon.
  expect(services.agents.list()).toMatchObject([
    { name: '投标写手', icon: '写', modelConfigId: model!.id, modelKind: 'chat', pluginPath: '无', skillIds: [] },
  ])
  await expect.poll(() => page.inputValue('.agent-form [name=name]')).toBe('')
  await expect.poll(() => page.innerText('[data-shows=agents]')).toBe('🤖 已建Agent 1')
})

/**
 * The text of this error is what the form shows later as the reason why a list can't be had.
 */
const refuse = () => {
  throw new Error('磁盘读取失败')
}
/**
 * The same five calls as in EMPTY: here they fail, there they succeed with nothing in them. The
 * form must tell the two apart.
 */
const UNREADABLE = { skillList: refuse, kbGet: refuse, tvList: refuse, externalGet: refuse, toolList: refuse }
const EMPTY = {
  skillList: () => [],
  kbGet: () => ({ kbs: [] }),
  tvList: () => ({ kbs: [] }),
  externalGet: () => ({ httpServices: [], apps: [], plugins: [] }),
  toolList: () => [],
}
/**
 * One id or more for each kind of binding. The single pluginId is the first of pluginIds, as the
 * form stores it.
 */
const BOUND = { skillIds: ['s'], kbIds: ['k'], tvKbIds: ['t'], pluginIds: ['p', 'q'], pluginId: 'p', toolIds: ['f'] }

// The two cases take different ways through BindingList. After a failure the ids have no boxes and
// are carried along unseen; after an empty answer they get ticked boxes marked as deleted. Saving
// must give the same ids both times, and the new description proves that a save took place.
test.each([
  ['the lists can’t be read', UNREADABLE],
  ['it is gone from the lists', EMPTY],
])('saving an agent keeps what is bound when %s', async (_what, answers) => {
  const { page, services, toast } = await openPage({ answers, prepare: withAgent(BOUND) })
  await editFirst(page)
  await page.fill('.agent-form [name=description]', '新职责')
  await press(page, '保存 Agent')
  await expect.poll(toast).toBe('Agent 已保存')
  expect(services.agents.list()).toMatchObject([{ ...BOUND, description: '新职责' }])
})

test('a service that is gone stays bound until its box is cleared', async () => {
  const { page, services, toast } = await openPage({ answers: EMPTY, prepare: withAgent({ pluginIds: ['p', 'q'] }) })
  await editFirst(page)
  // Waiting for both marks makes sure that the empty list has arrived, since boxes for deleted
  // entries are drawn only then.
  await expect.poll(() => page.innerText('[data-group=access] .chosen')).toBe('（已删除）、（已删除）')
  await open(page, '接口、软件与工具')
  await page.uncheck('[data-binding=pluginIds] [value=p]')
  await press(page, '保存 Agent')
  await expect.poll(toast).toBe('Agent 已保存')
  // With p gone, the single pluginId has to move on to q, the first that is left.
  expect(services.agents.list()).toMatchObject([{ pluginIds: ['q'], pluginId: 'q' }])
})

test('an agent that waits for a skill says so, keeps it when its form is saved, and has it when it comes', async () => {
  const { page, services, toast } = await openPage({
    // The id is taken for a skill that isn't installed yet, so the agent is bound before there is
    // anything to find.
    prepare: services => withAgent({ skillIds: [services.skills.idOf('monthly-report')] })(services),
  })
  await page.click('[data-page=agents]')
  await page.click('text=已建Agent')
  await expect.poll(() => page.innerText('[data-panel=agents] .card')).toContain('技能：monthly-report（本机未安装）')
  await press(page, '编辑')
  // The closing bracket is left out on purpose: the form's mark goes on after 本机未安装, while the one
  // in the list ends there.
  await expect.poll(() => page.innerText('[data-group=skills] .chosen')).toContain('monthly-report（本机未安装')
  await open(page, '技能')
  await expect
    .poll(() => page.innerText('[data-binding=skillIds] .options'))
    .toMatch(/monthly-report\s*（本机未安装，装上后自动使用）/)
  await page.fill('.agent-form [name=description]', '新职责')
  await press(page, '保存 Agent')
  await expect.poll(toast).toBe('Agent 已保存')

  // Putting the folder in place is the whole installation. The agent isn't saved again, yet its
  // binding must match the id under which the skill is now listed.
  writeFiles(join(services.skills.dshSkillsDir(), 'monthly-report'), { 'SKILL.md': skillText('monthly-report') })
  const { id } = services.skills.list().find(({ name }) => name === 'monthly-report')!
  expect(services.agents.list()).toMatchObject([{ description: '新职责', skillIds: [id] }])
})

test('a list that can’t be read is named in its group, with the bindings that stay', async () => {
  const { page } = await openPage({ answers: { kbGet: refuse }, prepare: withAgent({ kbIds: ['k1', 'k2'] }) })
  await editFirst(page)
  // Without the list there are no names, so the summary can give only the number.
  await expect.poll(() => page.innerText('[data-group=knowledge] .chosen')).toBe('已绑定 2 项')
  await open(page, '知识库')
  await expect.poll(() => page.innerText('[data-binding=kbIds] .options')).toBe('磁盘读取失败，已有的 2 项绑定保持不变')
  // Resetting the form drops both bindings. The reason stays, but the part about kept bindings has
  // to go.
  await page.click('.agent-form .reset')
  await expect.poll(() => page.innerText('[data-binding=kbIds] .options')).toBe('磁盘读取失败')
})

test('a model that makes pictures gives its kind, and stays when its list is not there', async () => {
  const configs = [{ id: 'v', name: '海报', kind: 'image', model: 'cog', providerLabel: '智谱（官方）' }]
  // A variable, because the answer changes halfway. The arrow function in answers looks it up at
  // each call, so the reload meets the failing one.
  let videoModelList: () => unknown = () => ({ configs, activeId: null })
  const { page, services, toast } = await openPage({
    answers: { videoModelList: () => videoModelList() },
    prepare: withAgent(),
  })
  await editFirst(page)
  await page.selectOption('#agent-model', { label: '🖼️ 生图 海报（智谱·cog）' })
  await press(page, '保存 Agent')
  await expect.poll(toast).toBe('Agent 已保存')
  const [saved] = services.agents.list()
  expect(saved).toMatchObject({ modelConfigId: 'v', modelKind: 'image' })

  videoModelList = refuse
  await page.reload()
  await editFirst(page)
  await page.fill('.agent-form [name=description]', '新职责')
  await press(page, '保存 Agent')
  // All fields must be as they were saved before, the image kind and its model id included, though
  // the form couldn't list that model. Only updatedAt may differ.
  await expect
    .poll(() => services.agents.list())
    .toMatchObject([{ ...saved, description: '新职责', updatedAt: expect.anything() }])
})

test('a late list takes nothing away, and a late answer leaves the dialog that is open now alone', async () => {
  // Both answers are held back by hand, so the test decides what the page does before each
  // arrives.
  const list = Promise.withResolvers<unknown>()
  const saved = Promise.withResolvers<unknown>()
  const { page, toast } = await openPage({
    answers: { toolList: () => list.promise, agentSave: () => saved.promise },
    prepare: withAgent({ toolIds: ['b', 'tol_0123456789ab', '查库存'] }),
  })
  await editFirst(page)
  await open(page, '接口、软件与工具')
  const tool = { desc: '', params: [{ name: '地区', required: true }], enabled: true }
  // Four boxes come of this: a, b and the two bound ids that the list lacks. The switched-off c
  // isn't bound and so gets none.
  list.resolve([
    { ...tool, id: 'a', name: '查价' },
    { ...tool, id: 'b', name: '读清单' },
    { ...tool, id: 'c', name: '停用的', enabled: false },
  ])
  const boxes = page.locator('[data-binding=toolIds] input')
  await expect.poll(() => boxes.count()).toBe(4)
  await expect.poll(() => boxes.nth(1).isChecked()).toBe(true)
  // One was deleted here, the other has stayed on the machine that its agent comes from.
  const chosen = '读清单、（已删除）、查库存（本机未安装）'
  await expect.poll(() => page.innerText('[data-group=access] .chosen')).toBe(chosen)

  await press(page, '保存 Agent')
  await page.click('[data-close]')
  await page.click('[data-page=settings]')
  await page.fill('[name=appTitle]', '半个')
  // The answer to the save arrives when the settings are open and half filled in. Drawing the
  // dialog again now would lose the typed text.
  saved.resolve([])
  await expect.poll(toast).toBe('Agent 已保存')
  await expect.poll(() => page.inputValue('[name=appTitle]')).toBe('半个')
})

test('names are shown and kept as they are, whatever they hold', async () => {
  // Holds a tag, both quotes and an entity. Unescaped, the tag would become an image; decoded once
  // too often, the entity would come back as a bare ampersand. The padding to 10,000 characters
  // tests the clamping.
  const name = '<img src=x onerror="document.title=1">\'"&amp;'.padEnd(10_000, '长')
  const { page, services } = await openPage({ prepare: withAgent({ name, description: name }) })
  await editFirst(page)
  await expect.poll(() => page.inputValue('.agent-form [name=name]')).toBe(name)
  await press(page, '保存 Agent')
  await page.locator('.toast', { hasText: 'Agent 已保存' }).waitFor()
  expect(services.agents.list()).toMatchObject([{ name, description: name }])
  await page.click('text=已建Agent')
  await expect.poll(() => page.textContent('[data-panel=agents] .card-title')).toContain(name)
  await expect.poll(() => page.locator('.dialog img').count()).toBe(0)
  // The name and the description are both that long, so the card keeps this size only if its texts
  // are cut off.
  const { width, height } = (await page.locator('[data-panel=agents] .card').boundingBox())!
  expect(width).toBeLessThan(700)
  expect(height).toBeLessThan(200)
})

test('long names that begin alike are told apart in the list', async () => {
  // Eleven characters nine times make 99, so the two names differ only in their last two
  // characters.
  const beginning = '施工组织设计编制与审核'.repeat(9)
  const { page } = await openPage({
    prepare(services) {
      withAgent({ name: `${beginning}土建` })(services)
      const [{ modelConfigId }] = services.agents.list() as [AgentInput]
      services.agents.save({ name: `${beginning}机电`, modelConfigId })
    },
  })
  await page.click('[data-page=agents]')
  await page.click('text=已建Agent')
  const names = page.locator('[data-panel=agents] .card-title > .clamp')
  await expect.poll(() => names.count()).toBe(2)
  for (const name of await names.all()) {
    // Zero means that no line is hidden by the clamp, so the differing end can be seen.
    await expect.poll(() => name.evaluate(element => element.scrollHeight - element.clientHeight)).toBe(0)
  }
})

test('rule files are read once each, and a late one doesn’t reach another agent', async () => {
  const { page, services, folder, toast } = await openPage({
    answers: { pickFiles: () => paths },
    prepare: withAgent({ memoryFiles: [{ name: '旧.md', text: '旧' }] }),
  })
  // The answer above names this variable before it is declared. That works because it is read only
  // when the button is pressed.
  let paths = ['规则.md', '旧.md', '图.png'].map(name => join(folder, name))
  for (const path of paths) writeFileSync(path, '宋体小四')
  await editFirst(page)
  await open(page, '记忆')
  await press(page, '📄 上传记忆文件')
  await page.locator('.toast', { hasText: '读取失败：记忆规则文件仅支持' }).waitFor()
  // The picture is refused and the other two are read. 旧.md was there already, so the list ends
  // with two files and not three.
  await expect.poll(toast).toBe('已读取 2 个记忆文件')
  await expect
    .poll(() => page.locator('.memory-files .file').allInnerTexts())
    .toEqual([expect.stringContaining('旧.md'), expect.stringContaining('规则.md')])

  // The reading is held back until the form has been reset for another agent. The late file must
  // then not appear in 乙.
  const read = Promise.withResolvers<{ name: string; text: string }>()
  services.agents.readMemoryFile = () => read.promise
  paths = [join(folder, '慢.docx')]
  await press(page, '📄 上传记忆文件')
  await page.click('.agent-form .reset')
  await page.fill('.agent-form [name=name]', '乙')
  await page.selectOption('#agent-model', { label: '主力（m）' })
  read.resolve({ name: '慢.docx', text: '慢' })
  await press(page, '保存 Agent')
  await expect.poll(() => services.agents.list()).toMatchObject([{}, { name: '乙', memoryFiles: [] }])
})

test('an agent becomes a system agent under a free name, and is then listed as one', async () => {
  const { page, services, toast } = await openPage({ prepare: withAgent() })
  // A copy without its id is stored as a new agent; with the id it would update the first. The
  // page learns of it through the reload.
  services.agents.save({ ...services.agents.list()[0], id: undefined, name: '乙' })
  await page.reload()
  await page.click('[data-page=agents]')
  await page.click('text=自定义系统Agent')
  await page.selectOption('[name=chosen]', { label: '乙' })
  await page.fill('.dialog [name=name]', '甲')
  await page.keyboard.press('Enter')
  await expect.poll(toast).toBe('Agent 名称「甲」已存在，请更换')
  await page.fill('.dialog [name=name]', '会议纪要')
  await page.keyboard.press('Enter')
  await expect.poll(toast).toBe('✅ 已保存为系统Agent')
  await page.click('text=⭐ 系统Agent')
  // The blank behind the icon is a no-break space, which \s matches too. The model stands without
  // its bracketed part, as systemDetails writes the plain name.
  await expect
    .poll(() => page.innerText('[data-panel=system] .card'))
    .toMatch(/⭐\s会议纪要\s+系统Agent[\s\S]*模型：主力｜技能：无/)
  // Still two agents: 乙 itself has been renamed and marked, not copied.
  expect(services.agents.list()).toMatchObject([{ name: '甲' }, { name: '会议纪要', system: true }])

  await page.click('text=已建Agent')
  await press(page, '删除')
  await page.keyboard.press('Enter')
  await expect.poll(() => services.agents.list().length).toBe(1)
  // The system agent is still stored, but the created list leaves it out and has to say that it is
  // empty. For the same reason there is nothing left to choose from below.
  await page.locator('[data-panel=agents] >> text=尚未创建 Agent').waitFor()
  await page.click('text=➕ 创建Agent')
  await page.click('text=自定义系统Agent')
  await expect.poll(toast).toMatch(/^暂无可设为系统Agent的 Agent/)
})
