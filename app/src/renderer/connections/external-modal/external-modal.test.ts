/*
 * Drives the dialog of external resources in a real page and checks it from the user's side. The
 * first test types hostile-looking text into the forms and follows it through saving, storage and
 * the redrawn lists. The second seeds resources and replaces some backend answers with failures,
 * then checks that each is reported as one and that a removal goes through. The last checks which
 * buttons the client edition offers.
 */
import { expect, test } from 'vitest'
import { chineseLeft } from '../../../../test/support/chinese-left'
import { openPage } from '../../../../test/support/page-window'

/**
 * Each piece tries something else: a tag that would become an element, both kinds of quote that
 * would end an attribute, a word that is also a button label and so open to translation, and 120
 * letters without a break that would widen the dialog.
 */
const MARKUP = `<img src=x>"'启动${'w'.repeat(120)}`

test.each(['zh', 'en'] as const)('markup in every field stays text, and the dialog holds (%s)', async lang => {
  const { page, services } = await openPage({ lang })
  await page.click('[data-page=external]')
  const sections = ['plugins', 'apps', 'services'].map(id => page.locator(`#external-${id}`))
  await sections[0]!.waitFor()
  // Each save leaves what was typed for the others.
  for (const input of await page.locator('.dialog form input:visible').all()) await input.fill(MARKUP)
  // Each section is saved from its own form. The text must come back on the card exactly as typed,
  // in English too.
  for (const section of sections) {
    await section.locator('.main').click()
    await expect.poll(() => section.locator('.card .clamp').textContent()).toBe(MARKUP)
  }
  expect(services.external.get().httpServices).toMatchObject([{ endpoints: MARKUP, startCommand: MARKUP }])
  await expect.poll(() => page.locator('.dialog img').count()).toBe(0)
  // Zero means that nothing sticks out sideways, despite the unbroken run of letters.
  await expect.poll(() => page.locator('.dialog-body').evaluate(body => body.scrollWidth - body.clientWidth)).toBe(0)
  // What follows looks for Chinese left in the English dialog, which would make no sense in
  // Chinese.
  if (lang === 'zh') return
  await expect.poll(() => chineseLeft(page)).toEqual([])
  const examples = await page
    .locator('.dialog input')
    .evaluateAll(inputs => inputs.map(input => input.getAttribute('placeholder')))
  expect(examples.join()).not.toMatch(/\p{Script=Han}/u)
})

test('failures are not shown as successes', async () => {
  // The agent is bound to the service, so that the removal further down has a user to name. Calls
  // without an entry in answers, such as the removal, do their real work.
  const { page, services } = await openPage({
    prepare({ external, agents }) {
      external.savePlugin({ command: 'python' })
      const [service] = external.saveHttpService({ name: '图库', baseUrl: 'a' }).httpServices
      agents.save({ name: '配图员', modelConfigId: 'm', pluginIds: [service!.id] })
    },
    answers: {
      externalSavePlugin: () => Promise.reject(new Error('磁盘已满')),
      externalApplyPlugins: () => ({ written: true, rows: 1, restarted: false }),
      externalHttpStart: () => ({ reachable: false, message: '未就绪', baseUrl: 'http://a' }),
    },
  })
  // Waits for a toast of this kind with this text, so a failure shown as a success runs into the
  // timeout.
  const toast = (kind: string, hasText: string) => page.locator(`.toast.${kind}`, { hasText }).innerText()
  await page.click('[data-page=external]')
  // One plug-in was seeded, so the suggested name counts on to mcp-2.
  await expect.poll(() => page.inputValue('#external-plugins [name=name]')).toBe('mcp-2')
  await page.getByRole('switch').click()
  await toast('error', '磁盘已满')
  // The click turned the switch off, but saving was refused, so the redrawn list shows it on
  // again.
  await expect.poll(() => page.getByRole('switch').isChecked()).toBe(true)
  await page.click('.apply')
  await toast('warn', '后台未重启')
  await page.click('[data-do=start]')
  await expect.poll(() => toast('error', '未就绪')).toBe('未就绪（http://a）')

  await page.click('#external-services [data-do=remove]')
  await page.locator('.users', { hasText: 'Agent：配图员' }).waitFor()
  await page.getByRole('button', { name: '确定' }).click()
  await page.getByText('暂无连接的服务').waitFor()
  expect(services.external.get().httpServices).toEqual([])
})

test('the client edition has no backend to write to', async () => {
  const { page } = await openPage({ edition: 'client' })
  await page.click('[data-page=external]')
  await page.locator('#external-plugins').waitFor()
  await expect
    .poll(() => page.locator('#external-plugins form button').allInnerTexts())
    .toEqual(['🔍 测试连接', '保存插件'])
})
