/** From a fresh installation to a model that works, in the real window. */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApplication } from './support/application'
import { type Script, startModelServer } from './support/model-server'

/**
 * Fills the fields one after the other, found by their name attribute in the open dialog. What a
 * field held before is replaced.
 */
async function fillIn(page: Page, fields: Record<string, string>): Promise<void> {
  for (const [name, value] of Object.entries(fields)) await page.fill(`.dialog [name=${name}]`, value)
}

test('a connection made from a preset is tested, saved and active, also after a restart, and keeps its key', async () => {
  await using provider = await startModelServer(() => ['p'])
  const application = await startApplication()
  // A function and not a fixed locator, so that after the restart it looks in the page the
  // application has then.
  const row = () => application.page.locator('#saved-models .card.on')
  await application.page.getByRole('button', { name: '大模型设置' }).click()
  // The preset supplies the model and the display name. The test types neither, yet expects both
  // in the saved row and the model in the request.
  await application.page.selectOption('[name=preset]', 'deepseek')
  await fillIn(application.page, { baseURL: provider.baseURL, apiKey: 'sk-typed' })
  // Nothing but the connection test is pressed here: passing it is what saves the connection and
  // makes it active.
  await application.page.getByRole('button', { name: '连接测试' }).click()
  await expect.poll(() => row().innerText()).toMatch(/^DeepSeek 官方（deepseek-chat）/)
  expect(provider.requests).toMatchObject([
    { path: '/v1/chat/completions', headers: { authorization: 'Bearer sk-typed' }, body: { model: 'deepseek-chat' } },
  ])

  await application.stop()
  await application.start()
  await application.page.getByRole('button', { name: '大模型设置' }).click()
  await row().getByRole('button', { name: '编辑' }).click()
  // Only the name is changed. The key is not typed again, so the request further down shows
  // whether saving has kept it.
  await fillIn(application.page, { name: '我的模型' })
  await application.page.getByRole('button', { name: '保存配置' }).click()
  await expect.poll(() => row().innerText()).toMatch(/^我的模型/)
  await row().getByRole('button', { name: '编辑' }).click()
  await application.page.getByRole('button', { name: '连接测试' }).click()
  // One request came before the restart and one comes now. The second must carry the key that was
  // typed in the first run.
  await expect.poll(() => provider.requests.length).toBe(2)
  expect(provider.requests[1]!.headers.authorization).toBe('Bearer sk-typed')
  // The window may not get the key back in the list of models.
  expect(JSON.stringify(await application.request('modelList'))).not.toContain('sk-typed')
})

test('whatever a provider answers, the dialog says what it means and stays usable', async () => {
  // One answer for each press, in this order: two refusals, a stream that is cut off, a web page
  // with status 200, and at last a good one.
  const script: Script = [
    { status: 403, error: 'forbidden' },
    { status: 429, error: 'slow down' },
    [{ cut: true }],
    { body: '<html><title>Welcome</title>' },
    ['p'],
  ]
  await using provider = await startModelServer(script)
  const { page } = await startApplication()
  await page.getByRole('button', { name: '大模型设置' }).click()
  await fillIn(page, { provider: 'p', model: 'm', baseURL: provider.baseURL, apiKey: 'k' })
  const test = page.getByRole('button', { name: '连接测试' })
  // The refusal with 403 and the web page must also hint that the address may not be that of an
  // API. The 429 must stay on one line with the provider's own words. For the cut stream the text
  // may begin neither with a status nor with the bare words of a failed fetch.
  for (const answer of [
    /^连接失败：HTTP 403：[\s\S]*该地址可能不是 API 接口地址/,
    /^连接失败：HTTP 429：.*slow down.*$/,
    /^连接失败：(?!HTTP|fetch failed)/,
    /^连接失败：HTTP 200：<html>[\s\S]*该地址可能不是 API 接口地址/,
  ]) {
    await test.click()
    await expect.poll(() => page.locator('.result').innerText()).toMatch(answer)
    // A failed test must leave nothing among the saved models.
    await expect.poll(() => page.locator('#saved-models .card').count()).toBe(0)
  }
  // The same dialog, with nothing typed again, now gets the good answer and saves the connection.
  await test.click()
  await expect.poll(() => page.locator('#saved-models .card').count()).toBe(1)
})
