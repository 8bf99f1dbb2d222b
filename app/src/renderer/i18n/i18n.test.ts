import { resolve } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { chineseLeft } from '../../../test/support/chinese-left'
import { openPage } from '../../../test/support/page-window'
import { PRESET_RULES } from '../../main/skills/local-command-presets'
import '../../shared/english'
import { PHRASES } from '../../shared/english/phrases'
import { setLang, translateText } from '../../shared/english/texts'
import { t } from './translate'

const CHINESE = /[\u3000-\u303f\u4e00-\u9fff\uff00-\uffef]/

afterEach(() => setLang('zh'))

test('every phrase is Chinese on its left and free of Chinese on its right', () => {
  const wrong = PHRASES.filter(([chinese, english]) => !CHINESE.test(chinese) || CHINESE.test(english))
  expect(wrong).toEqual([])
  // Of two entries for the same phrase the second would never be seen.
  const chinese = PHRASES.map(([phrase]) => phrase)
  expect(chinese.filter((phrase, index) => chinese.indexOf(phrase) !== index)).toEqual([])
})

test('in Chinese nothing is replaced, in English the longest phrase wins', () => {
  expect(translateText('已停止回答')).toBe('已停止回答')
  setLang('en')
  expect(translateText('已停止回答')).toBe('Answer stopped')
  expect(translateText('🧠 思考过程（120 字，点击展开/收起）')).toBe('🧠 Reasoning (120  chars, click to expand)')
  // Names in a message stay as they are, even those that hold words of the table.
  expect(translateText('文件夹不存在：D:\\保存\\公共（一）')).toBe('The folder does not exist: D:\\保存\\公共（一）')
  expect(translateText('编排「公共资源」中的步骤 Agent 不存在或已被删除，请编辑编排')).toContain('"公共资源"')
  expect(translateText('添加一个名为「主力 模型」的连接后重试，再点「🔄 续接修改」')).toContain('"主力 模型"')
})

test.each([
  ['11 个节点（1 个工具、1 个分支、21 个循环）', '11 nodes (1 tool, 1 branch, 21 loops)'],
  ['扫到 1 个地址（只是列出来，不会改技能正文）。', "Found 1 address (the skill's text is not changed)."],
  ['1 个 AI 节点', '1 AI node'],
  ['第 2 个节点没选工具', 'Node 2 has no tool'],
  ['1 tools, #2 step', '1 tools, #2 step'],
  ['任务失败 ❌', 'Task failed ❌'],
  [
    '「手动模式」绑定的技能有的已不存在，本次任务会在没有它们的情况下执行',
    '"Manual" lacks skills that are gone. The task runs without them',
  ],
  [
    '技能「a」为覆盖安装：原有旧版本已备份到 D:\\备份\\a（如需还原，把该目录拷回技能目录即可），本次上传的新版本已生效。',
    'Skill "a" was overwritten. Its old version is in D:\\备份\\a (copy it back to the skills folder to restore it).',
  ],
])('English counts and numbers as English does, and paths stay: %s', (text, english) => {
  setLang('en')
  expect(translateText(text)).toBe(english)
})

test('an unknown key answers itself, an unknown language is Chinese', () => {
  expect(t('no.such.key')).toBe('no.such.key')
  setLang('fr')
  expect(t('send')).toBe('发送')
})

test('in English the window and its dialogs are English', async () => {
  const { page } = await openPage({ lang: 'en' })
  await expect.poll(() => page.innerText('#btn-send')).toBe('Send')
  await expect.poll(() => page.innerText('#current-project')).toBe('Project: none')
  await expect.poll(() => page.locator('.welcome p br').count()).toBe(1)
  await expect.poll(() => chineseLeft(page)).toEqual([])
  for (const dialog of ['project', 'agents', 'settings']) {
    await page.click(`[data-page=${dialog}]`)
    await expect.poll(() => chineseLeft(page)).toEqual([])
    await page.click('[data-close]')
  }
})

test('a dialog that is opened while the window still starts is English too', async () => {
  const { promise, resolve } = Promise.withResolvers<void>()
  const editionGet = () => promise.then(() => ({ edition: 'full', lang: 'en', label: '' }))
  const { page } = await openPage({ lang: 'en', answers: { editionGet } })
  await page.click('[data-page=tavrin]')
  await page.waitForTimeout(500)
  resolve()
  await page.locator('.dialog').waitFor()
  await expect.poll(() => chineseLeft(page)).toEqual([])
})

test('a team’s work is named in English where tasks are listed', async () => {
  const task = {
    id: 'k',
    status: 'done',
    mode: 'single',
    message: '拆解',
    teamId: 't',
    teamTitle: '「标书组」经理：任务预审',
  }
  const { page } = await openPage({ lang: 'en', answers: { taskList: () => [task] } })
  await expect.poll(() => page.innerText('#task-list')).toContain('"标书组" 经理: pre-review')
})

test('what the user wrote in Chinese is stored as it was, also after it was shown in English', async () => {
  const { page, services } = await openPage({
    lang: 'en',
    prepare: ({ settings }) => void settings.set({ appTitle: '系统设置', localCommands: [RULE] }),
  })
  await expect.poll(() => page.innerText('.app-title')).toBe('系统设置')
  await page.click('[data-page=settings]')
  await page.click('text=Edit in the form')
  await page.click('text=Save rule')
  await page.locator('.toast', { hasText: 'Rule updated' }).waitFor()
  await page.click('text=Save settings')
  await page.locator('.dialog').waitFor({ state: 'detached' })
  const { appTitle, localCommands } = services.settings.getRaw()
  expect(appTitle).toBe('系统设置')
  expect(localCommands).toMatchObject([{ name: RULE.name, argsTemplate: RULE.argsTemplate, note: RULE.note }])
})

test('ready-made rules read English but for their examples, and are stored in Chinese', async () => {
  const localCommands = PRESET_RULES.map((preset, index) => ({ ...RULE, ...preset, id: `preset-${index}` }))
  const { page, services } = await openPage({
    lang: 'en',
    prepare: ({ settings }) => void settings.set({ localCommands: [...localCommands, RULE] }),
  })
  await expect.poll(() => page.innerText('#btn-send')).toBe('Send')
  await page.click('[data-page=settings]')
  const cards = page.locator('#local-commands .card')
  await expect.poll(() => cards.count()).toBe(PRESET_RULES.length + 1)
  const titles = await cards.locator('strong').allInnerTexts()
  expect(titles.filter(title => CHINESE.test(title))).toEqual([RULE.name])
  await expect.poll(() => cards.locator('text=Example: "').count()).toBe(PRESET_RULES.length)
  await expect.poll(() => cards.first().innerText()).toContain('Example: "录屏 30 秒". Records for')
  await expect.poll(() => chineseLeft(page)).toEqual([])

  await page.click('text=Edit in the form')
  await page.click('text=Save rule')
  await page.locator('.toast', { hasText: 'Rule updated' }).waitFor()
  const { name, note } = PRESET_RULES[0]!
  expect(services.settings.getRaw().localCommands[0]).toMatchObject({ name, note })
})

const RULE = {
  id: 'r',
  name: '删除',
  enabled: true,
  pattern: '保存',
  script: resolve('脚本.py'),
  argsTemplate: ['取消', '确定'],
  cwd: '',
  timeoutMs: 900_000,
  note: '备注',
  sourceSkill: '',
  sha256: '',
  addedAt: '',
}

test('text areas, editable regions, paths in a message and the values of options keep their Chinese', async () => {
  const { page } = await openPage({ lang: 'en' })
  await expect.poll(() => page.innerText('#btn-send')).toBe('Send')
  const shown = await page.evaluate(async () => {
    const box = document.createElement('div')
    box.innerHTML =
      '<textarea>取消</textarea><p contenteditable>取消</p><select><option>取消</option></select><p translate="no">取消</p><p>取消</p><p>【第一步主载体生成失败（重要）】本步没有检测到内容草稿文件（/资料/保存/a.md 等），也没有生成真正的 Word 主载体。</p>'
    document.body.append(box)
    await new Promise(resolve => setTimeout(resolve))
    const select = box.querySelector('select')!
    return [...box.querySelectorAll('textarea, p')]
      .map(element => element.textContent)
      .concat(select.value, select.textContent)
  })
  expect(shown).toEqual([
    '取消',
    '取消',
    '取消',
    'Cancel',
    'The first step has written no draft (/资料/保存/a.md) and no Word file.',
    '取消',
    'Cancel',
  ])
})
