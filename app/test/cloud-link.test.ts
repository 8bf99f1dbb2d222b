/** The makers' cloud service, as a user meets it. */
import type { ServerResponse } from 'node:http'
import { expect, test } from 'vitest'
import { startApplication } from './support/application'
import { chineseLeft } from './support/chinese-left'
import { startCloudServer } from './support/cloud-server'
import { startModelServer } from './support/model-server'

/**
 * Has to appear as plain text wherever the service's words are shown.
 */
const MARKUP = '<img src=x onerror=alert(1)>'
/**
 * Its width of 60 is looked for below, which proves that the picture was loaded and drawn from its
 * data.
 */
const PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="60" height="40"><rect width="60" height="40"/></svg>'

test('address and credential bring the news and the phone’s link at once, and again after a restart', async () => {
  // Nine entries to sort out: an empty one, one with markup and a script as its link, one with a
  // picture, relative paths and an unusual level, and six promotions, more than are shown.
  const items = [
    null,
    { title: MARKUP, content: `一\n${MARKUP}`, level: 'important', link: 'javascript:alert(1)' },
    { image: '/a.svg', link: '/more', level: 'Promo' },
    ...Array.from({ length: 6 }, (_, number) => ({ title: `消息${number}`, level: 'promo' })),
  ]
  await using cloud = await startCloudServer({
    '/api/v1/app/update': { latest: '5.0', notes: MARKUP, url: 'http://127.0.0.1:9/new' },
    '/api/v1/app/notice': { items },
    '/a.svg': (response: ServerResponse) => response.setHeader('content-type', 'image/svg+xml').end(PICTURE),
  })
  // The answer tries to load a picture from the cloud server in two ways, and the last line of the
  // test checks that no such request came. Its 20 further lines make it long enough to press on
  // the layout.
  await using models = await startModelServer(() => [
    `![x](${cloud.address}/spy) <img src="${cloud.address}/spy">`,
    '\nline'.repeat(20),
  ])
  // The window runs in English, so that Chinese text left in it can be found.
  const application = await startApplication({ env: { QUOR_VANE_LANG: 'en' } })
  const { page } = application
  await application.request('modelSave', {
    name: 'M',
    provider: 'p',
    model: 'm',
    apiKey: 'k',
    baseURL: models.baseURL,
    standalone: true,
  })
  await page.click('[data-page=settings]')
  await expect.poll(() => page.locator('#news section:visible').count()).toBe(0)
  // The address ends in a slash, yet the links opened later must have just one. The credential
  // holds an ampersand and Chinese characters, which an unescaped query would garble.
  await page.fill('[name=cloudServerUrl]', `${cloud.address}/`)
  await page.fill('[name=remoteToken]', 'secret&凭证')
  await page.click('.dialog .save')
  await expect.poll(() => page.innerText('#remote-badge')).toMatch(/connected/i)
  await expect.poll(() => cloud.dataOf('client:hello')).toHaveLength(1)

  const notices = page.locator('#official-notices')
  // Five of the eight usable entries are shown. The level Promo, with its capital letter, is not
  // taken for a promotion and gets the general label.
  await expect
    .poll(() => notices.locator('.badge').allInnerTexts())
    .toEqual(['Important', 'Official news', 'Promotion', 'Promotion', 'Promotion'])
  await expect.poll(() => notices.locator('p').innerText()).toBe(`一\n${MARKUP}`)
  // The locator must match exactly one picture, so an image made from the markup would fail here
  // too.
  await expect.poll(() => notices.locator('img').evaluate((picture: HTMLImageElement) => picture.naturalWidth)).toBe(60)
  await expect.poll(() => page.innerText('#update-hint')).toContain(MARKUP)
  await page.click('#news .link-text')
  await page.click('[data-do=download]')
  // The relative link has been completed with the server's address, and the script link of the
  // first notice has opened nothing.
  await expect
    .poll(() => application.opened())
    .toEqual([{ address: `${cloud.address}/more` }, { address: 'http://127.0.0.1:9/new' }])

  cloud.send({ type: 'task:submit', data: { text: 'from the phone' } })
  await page.click('.task-open:text("from the phone")')
  // The list is empty until the first event arrives, hence the optional steps. The last event has
  // to report the end of the task.
  await expect.poll(() => cloud.dataOf('task:event').at(-1)?.taskEnd?.status).toBe('done')
  await expect.poll(() => chineseLeft(page)).toEqual([])

  await page.setViewportSize({ width: 1100, height: 700 })
  await page.click('#btn-ask')
  await page.click('[data-ask-q]')
  await expect.poll(() => page.innerText('.ask-head')).toContain('✅')
  const send = (await page.locator('#btn-send').boundingBox())!
  // In a window 700 high the send button must still lie wholly inside, with the long answer open.
  expect(send.y + send.height).toBeLessThan(700)
  await expect.poll(() => page.locator('#news section:visible').count()).toBe(0)
  await page.click('#btn-ask-close')
  // A click waits until its target is visible, so this also shows that the news came back when the
  // answer was closed.
  for (const box of ['#update-hint', '#official-notices']) await page.click(`${box} [data-do=hide]`)
  await expect.poll(() => page.locator('#news section:visible').count()).toBe(0)

  // The dialog sends the mask back, which changes nothing.
  await page.click('[data-page=settings]')
  await page.click('.dialog .save')
  // The dialog goes away once the saving is done. Stopping before that could cut it short.
  await page.locator('.dialog').waitFor({ state: 'detached' })
  await application.stop()
  await application.start()
  await expect.poll(() => cloud.dataOf('client:hello')).toHaveLength(2)
  const [first, second] = cloud.dataOf('client:hello')
  // The greeting after the restart must equal the first, so neither saving the mask nor the
  // restart may change what is sent.
  expect(second).toEqual(first)
  expect(application.log()).not.toContain('secret')
  expect(cloud.requests.map(({ url }) => url)).not.toContain('/spy')
})
