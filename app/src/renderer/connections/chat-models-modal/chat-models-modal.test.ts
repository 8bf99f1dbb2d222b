/*
 * Drives the chat-model dialog as a user would, by filling fields and pressing buttons, and then
 * reads the cards, fields, toasts and focus that result. Requests go to a local model server with
 * prepared replies, or are answered by functions handed to `openPage`. Where timing matters, a
 * test holds back a promise and settles it once the page is in the state it wants to examine.
 * Checks of the page poll, because the dialog redraws only after its calls have been answered.
 */
import { expect, test, vi } from 'vitest'
import { type Reply, startModelServer } from '../../../../test/support/model-server'
import { openPage } from '../../../../test/support/page-window'
import type { Services } from '../../../main/services'
import type { ModelInput } from '../../../shared/connections/chat-models'

type Page = Awaited<ReturnType<typeof openPage>>['page']

/**
 * The keys are the `name` attributes of the form's fields. Filling waits for a field to appear, so
 * this may directly follow the click that opens the dialog.
 */
async function fillIn(page: Page, fields: Record<string, string>): Promise<void> {
  for (const [name, value] of Object.entries(fields)) await page.fill(`.dialog [name=${name}]`, value)
}

const rows = (page: Page) => page.locator('#saved-models .card').allInnerTexts()

test('a preset needs only a key: what works is saved at once, and an edit keeps the key', async () => {
  await using provider = await startModelServer(() => ['p'])
  const { page, toast } = await openPage()
  await page.click('[data-page=models]')
  await page.selectOption('[name=preset]', 'zai-paas')
  // `selectOption` presses no key, so the form takes the choice for one made by mouse and moves on
  // to the key field.
  await expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute('name'))).toBe('apiKey')
  // Must follow the preset, which writes its own address into `baseURL` and empties the key.
  await fillIn(page, { baseURL: provider.baseURL, apiKey: 'sk-typed' })
  await page.click('text=连接测试')
  await expect.poll(toast).toBe('✅ 测试成功，模型已自动保存，可在手动模式/Agent 中选用')
  await expect
    .poll(() => rows(page))
    .toEqual([expect.stringMatching(/GLM 普通按量（glm-4.5）[\s\S]*激活[\s\S]*Key: \*{6}/)])
  // An empty provider shows that the form was reset after the save.
  await expect.poll(() => page.inputValue('[name=provider]')).toBe('')
  expect(provider.requests[0]).toMatchObject({
    path: '/v1/chat/completions',
    headers: { authorization: 'Bearer sk-typed' },
    body: { model: 'glm-4.5' },
  })

  await page.click('[data-do=edit]')
  // The key is not typed again. 32768 tokens are expected on the card as 33K, that is 32.768
  // thousand rounded up.
  await fillIn(page, { name: '改名', contextWindow: '32768' })
  await page.click('text=连接测试')
  await expect.poll(() => rows(page)).toEqual([expect.stringMatching(/^改名[\s\S]*上下文 33K/)])
  // The form sent an empty key together with the id of the edited connection, and the stored key
  // was still used for the request.
  expect(provider.requests[1]!.headers.authorization).toBe('Bearer sk-typed')
  await expect.poll(() => page.content()).not.toContain('sk-typed')
})

test.each<[string, Reply, string]>([
  ['a refused key', { status: 401, error: 'no' }, 'HTTP 401 通常表示'],
  ['a web page', { body: '<html><b>Welcome</b>' }, '该地址可能不是 API 接口地址'],
])('a failed test shows why, saves nothing and leaves the form usable: %s', async (_what, reply, hint) => {
  // The replies are used in order: the first fails the test, the second lets the same form,
  // pressed again without refilling, succeed.
  await using provider = await startModelServer([reply, ['p']])
  const { page } = await openPage()
  await page.click('[data-page=models]')
  await fillIn(page, { provider: 'p', model: 'm', baseURL: provider.baseURL, apiKey: 'k' })
  await page.click('text=连接测试')
  await expect.poll(() => page.innerText('.result')).toMatch(/^连接失败：HTTP/)
  await expect.poll(() => page.innerText('.result')).toContain(hint)
  await expect.poll(() => rows(page)).toEqual([])
  await page.click('text=连接测试')
  await expect.poll(() => rows(page)).toEqual([expect.stringMatching(/^p（m）/)])
})

test('what is missing is said before anything is sent', async () => {
  const { page, toast } = await openPage()
  await page.click('[data-page=models]')
  await page.click('text=连接测试')
  await expect.poll(toast).toBe('请填写供应商与模型名称')
  await fillIn(page, { name: 'n', provider: 'p', model: 'm' })
  // Enter saves without testing. Provider and model are there now, so the check reaches the
  // address, which a standalone connection can't do without.
  await page.press('[name=model]', 'Enter')
  await expect.poll(toast).toBe('独立直连模型请填写接口地址（baseURL）')
})

test('connections are chosen and removed from the keyboard', async () => {
  const { page, services } = await openPage()
  const connection = { provider: 'p', baseURL: 'http://127.0.0.1:1/v1', standalone: true }
  await services.models.save({ ...connection, name: '甲', model: 'a' })
  // The name looks like markup and is 8000 characters long. It has to appear as plain text, which
  // the focus check below confirms by finding the tag in `textContent`.
  await services.models.save({ ...connection, name: '<i>乙</i>'.repeat(1000), model: 'b' })
  await page.click('[data-page=models]')
  await page.locator('#saved-models .cover').nth(1).press('Enter')
  await expect.poll(() => services.models.getActive()?.model).toBe('b')
  await expect.poll(() => page.locator('.card.on .cover').getAttribute('aria-pressed')).toBe('true')
  // Choosing redraws the rows, yet the focus has to be on the chosen one afterwards.
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toMatch(/^<i>乙/)

  await page.locator('#saved-models [data-do=remove]').nth(1).press('Enter')
  // Whoever touches the question with the mouse can still answer it by key.
  await page.click('#question')
  await page.keyboard.press('Escape')
  // Works only if Escape has removed nothing, since it needs the second row again. This time Enter
  // agrees.
  await page.locator('#saved-models [data-do=remove]').nth(1).press('Enter')
  await page.keyboard.press('Enter')
  // The removed connection was the active one, so the remaining one takes over both the active
  // mark and the focus.
  await expect.poll(() => rows(page)).toEqual([expect.stringMatching(/^甲[\s\S]*激活/)])
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe('甲')
})

test('the list of the backend arrives while somebody types, and takes nothing away', async () => {
  // Each sync waits for this one promise, so the list can't arrive before the name is half typed.
  const { promise: late, resolve: answer } = Promise.withResolvers<unknown>()
  const { page } = await openPage({ answers: { modelSyncHarness: () => late } })
  await page.click('[data-page=models]')
  await fillIn(page, { name: '半个' })
  answer({ configs: [{ id: 'x', name: '后台的', provider: 'p', model: 'm', baseURL: '', apiKey: '' }], activeId: 'x' })
  await expect.poll(() => rows(page)).toEqual([expect.stringMatching(/^后台的/)])
  await expect.poll(() => page.inputValue('[name=name]')).toBe('半个')
})

test('a connection is listed though the page, still starting, has heard of it from elsewhere', async () => {
  const { promise: late, resolve: answerStart } = Promise.withResolvers<unknown>()
  // `window` is the opened page declared below, not the browser's global. It is set by the time
  // anybody saves.
  const modelSave = async (input: ModelInput) => {
    const saved = await window.services.models.save(input)
    // The list that the page waits for is answered with the new connection in it, 200 ms before
    // the save itself is answered. The card must be drawn all the same.
    answerStart(saved)
    await new Promise(resolve => setTimeout(resolve, 200))
    return saved
  }
  const window = await openPage({ answers: { modelList: () => late, modelSave } })
  await window.page.click('[data-page=models]')
  await fillIn(window.page, { name: '甲', provider: 'p', model: 'm', baseURL: 'http://127.0.0.1:1/v1' })
  await window.page.press('[name=model]', 'Enter')
  await expect.poll(() => rows(window.page)).toEqual([expect.stringMatching(/^甲/)])
})

test('a choice shows at once, while the backend takes its time, and takes nothing that is typed meanwhile', async () => {
  const connection = { provider: 'p', baseURL: 'http://127.0.0.1:1/v1', standalone: true }
  const prepare = ({ models }: Services) => {
    void models.save({ ...connection, name: '甲', model: 'a' })
    void models.save({ ...connection, name: '乙', model: 'b', standalone: false })
  }
  const { page, services } = await openPage({ prepare })
  const { promise: applied, resolve: apply } = Promise.withResolvers<never>()
  // Replaced only after the page has opened, so its start isn't held up. From here on a call to
  // the backend stays pending until `apply`.
  vi.spyOn(services.dsh, 'rpc').mockReturnValue(applied)
  await page.click('[data-page=models]')
  await page.click('.cover >> text=乙')
  // Still before `apply`: the mark comes from the stored list, not from the answer to the choice.
  await expect.poll(() => page.innerText('.card.on .cover')).toBe('乙')
  await fillIn(page, { name: '新的' })
  // The late answer would reset an untouched form. The typed name has to prevent that.
  apply({} as never)
  await page.locator('.toast', { hasText: '已切换激活模型' }).waitFor()
  await expect.poll(() => page.inputValue('[name=name]')).toBe('新的')
})

test('a test that ends after its dialog was closed leaves the next dialog alone', async () => {
  const { promise: late, resolve: answer } = Promise.withResolvers<unknown>()
  const { page, toast } = await openPage({ answers: { modelTest: () => late } })
  await page.click('[data-page=models]')
  await fillIn(page, { provider: 'p', model: 'm', baseURL: 'http://127.0.0.1:1/v1', apiKey: 'k' })
  await page.click('text=连接测试')
  await page.click('[data-close]')
  // Closing a form with entries raises a question above the dialog, which has to be agreed to
  // before the dialog goes.
  await page.click('.mask.above .main')
  await page.click('[data-page=models]')
  await fillIn(page, { name: '新的' })
  // The answer belongs to the form of the closed dialog. Its toast still appears, but only that
  // old form may be emptied.
  answer({ ok: true, models: ['m'] })
  await expect.poll(toast).toMatch(/^✅ 测试成功/)
  await expect.poll(() => page.inputValue('[name=name]')).toBe('新的')
})

test('a preset chosen by mouse hands the keyboard to the key field; one chosen by keys keeps it', async () => {
  const { page } = await openPage()
  await page.click('[data-page=models]')
  const focused = () => page.evaluate(() => document.activeElement?.getAttribute('name'))
  await page.locator('[name=preset]').press('ArrowDown')
  await expect.poll(focused).toBe('preset')
  // `selectOption` sends no pointer event. Without this one the form would still go by the
  // ArrowDown before and leave the focus on the preset.
  await page.dispatchEvent('[name=preset]', 'pointerdown')
  await page.selectOption('[name=preset]', { index: 2 })
  await expect.poll(focused).toBe('apiKey')
})
