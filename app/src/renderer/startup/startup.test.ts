/*
 * Opens the real page against scripted answers of the main process and checks what the startup
 * leaves on screen. Each test gives `openPage` the answers it needs, changes stored settings
 * through `prepare` where they matter, and then pushes events or clicks. The expectations are
 * polled, because the page fills itself from several calls that end in no fixed order. `asked`
 * records the calls the page has made, so a test can also prove that one was not made.
 */
import { expect, test } from 'vitest'
import { openPage } from '../../../test/support/page-window'
import { toastsNow } from '../../../test/support/toasts'

/**
 * A call that never settles, neither with a value nor with an error. If the startup waited for
 * such a call, nothing after it would happen.
 */
const never = () => new Promise(() => {})
/**
 * The port is the one that the badge shows in its running text, `:3210`.
 */
const status = (status: string, error = '') => ({ status, port: 3210, error, mode: 'managed', startedAt: null })

test('the window is usable while backend, model sync and phone link give no answer', async () => {
  const { page } = await openPage({
    answers: { backendStatus: never, backendStart: never, modelSyncHarness: never, remoteStatus: never },
  })
  // The label is written by `applyEdition`, so it proves that the startup got that far. The clicks
  // below prove that the controls answer too.
  await expect.poll(() => page.textContent('#version-label')).toBe('开发版')
  await page.click('[data-page=settings]')
  await page.locator('.dialog').waitFor()
  await page.click('[data-close]')
  await page.click('[data-page=kb]')
  await page.locator('.kb-list .card', { hasText: '默认知识库' }).waitFor()
})

test.each([
  ['running', status('running'), '后台运行中 :3210', '', /good/],
  ['starting', status('starting'), '后台启动中…', '', /warn/],
  ['failed', status('error', '端口被占用'), '后台异常', '端口被占用', /bad/],
  ['gone', status('stopped'), '后台未连接', '', /bad/],
] as const)('a backend that is %s shows in the badge', async (_what, news, text, tooltip, color) => {
  // The page's own question about the backend stays open, so the badge can take its text from the
  // pushed status alone.
  const { page, push } = await openPage({ answers: { backendStatus: never } })
  await push('backendStatus', news as never)
  const badge = page.locator('#backend-badge')
  await expect.poll(() => badge.innerText()).toBe(text)
  await expect.poll(() => badge.getAttribute('title')).toBe(tooltip)
  await expect.poll(() => badge.getAttribute('class')).toMatch(color)
})

test('a press on the badge starts a backend that does not run, and tells why it cannot', async () => {
  const { page, asked, toast } = await openPage({
    answers: { backendStatus: () => status('stopped'), backendStart: () => status('error', '端口被占用') },
    // With this setting `bootstrap` passes `false` to `refreshBackend`, so the later
    // `backendStart` can come from the click alone.
    prepare: ({ settings }) => void settings.set({ autoStartBackend: false }),
  })
  const badge = page.locator('#backend-badge')
  await expect.poll(() => badge.getAttribute('title')).toBe('后台未运行时点击可重新连接')
  // Has to be checked before the click, which makes this very call.
  expect(asked.map(({ name }) => name)).not.toContain('backendStart')
  await badge.click()
  await expect.poll(toast).toBe('端口被占用')
})

test('the client edition connects directly: no backend section, no backend start, whatever is pushed', async () => {
  const { page, asked, push, services, toast } = await openPage({
    edition: 'client',
    // Two values whose fields the client's dialog leaves out. Saving that dialog must not wipe
    // them.
    prepare: ({ settings }) => void settings.set({ backendPort: 4000, skillMarketUrl: 'https://market.test' }),
  })
  const badge = page.locator('#backend-badge')
  await expect.poll(() => badge.innerText()).toBe('独立直连')
  await push('backendStatus', status('error') as never)
  await expect.poll(() => badge.innerText()).toBe('独立直连')
  await badge.click()
  await expect.poll(toast).toContain('独立直连')

  await page.click('[data-page=settings]')
  await expect.poll(() => page.locator('[name=backendPort], [name=skillMarketUrl]').count()).toBe(0)
  await page.click('text=保存设置')
  await page.locator('.dialog').waitFor({ state: 'detached' })
  expect(services.settings.getRaw()).toMatchObject({ backendPort: 4000, skillMarketUrl: 'https://market.test' })
  // The prefix covers the question for the status as well as the start, also after the click on
  // the badge.
  expect(asked.filter(({ name }) => name.startsWith('backend'))).toEqual([])
})

/**
 * `ready` follows from `state`, so a row of the table can't contradict itself.
 */
const base = (name: string, state: string) => ({
  id: name,
  name,
  root: `/${name}`,
  vector: { state, ready: state === 'ready' },
})

// Follows `vectorState`: with one base ready and one warming, not every base is ready but some are
// being made, so the chip says so. A failed base is neither, and only the count remains. Without
// any base the count is 0 and `vectorState` isn't asked.
test.each([
  ['all ready', [base('a', 'ready'), base('b', 'ready')], true, '知识库：2 个 · 向量'],
  ['one warming', [base('a', 'ready'), base('b', 'warming')], true, '知识库：2 个 · 向量预热中'],
  ['vectors off', [base('a', 'ready')], false, '知识库：1 个 · 关键词'],
  ['one failed', [base('a', 'failed')], true, '知识库：1 个'],
  ['none', [], true, '知识库：未配置'],
])('the knowledge-base chip: %s', async (_what, kbs, vectorEnabled, text) => {
  const { page } = await openPage({ answers: { kbGet: () => ({ kbs, vectorEnabled, defaultRoot: '' }) } })
  await expect.poll(() => page.innerText('#kb-chip')).toBe(text)
})

test('the knowledge-base chip stops telling of vectors once they have failed', async () => {
  // The answer reads this variable at each call, so a later assignment changes what the page hears
  // next.
  let kbs = [base('a', 'warming')]
  const { page } = await openPage({ answers: { kbGet: () => ({ kbs, vectorEnabled: true, defaultRoot: '' }) } })
  await expect.poll(() => page.innerText('#kb-chip')).toContain('向量预热中')
  kbs = [base('a', 'failed')]
  // Nothing is pushed here. The page asks again after `VECTORS_MS`, 5000 ms, so this poll has to
  // last longer than that.
  await expect.poll(() => page.innerText('#kb-chip')).toBe('知识库：1 个')
})

/**
 * Holds a tag, both kinds of quotes, an entity that must stay spelled out, and 10,000 characters
 * to strain the layout.
 */
const HOSTILE = `<img src=x onerror="document.title='hacked'">'"&amp;${'长'.repeat(10_000)}`

test('names, paths and messages of any content show as text and stay in their place', async () => {
  // The id would close an attribute and open a `b` element if it went into the markup as it is,
  // which is why `b` is counted below.
  const project = { id: '"><b>', name: HOSTILE, dir: HOSTILE, baseDir: '', createdAt: 0 }
  const { page, push, toast } = await openPage({
    answers: {
      projectList: () => ({ projects: [project], currentProjectId: project.id }),
      projectSwitch: () => Promise.reject(new Error(HOSTILE)),
    },
    prepare: ({ settings }) => void settings.set({ appTitle: HOSTILE }),
  })
  await expect.poll(() => page.innerText('#current-project')).toBe(`项目：${HOSTILE}`)
  await expect.poll(() => page.innerText('.app-title')).toBe(HOSTILE)
  await page.click('[data-page=project]')
  await expect.poll(() => page.innerText('.projects .card-title')).toContain(HOSTILE)
  await page.click('.projects .card')
  await expect.poll(toast).toBe(HOSTILE)
  // This warning is given 60 ms for each character, here over 600 seconds, so its toast is still
  // there when the widths are measured.
  await push('skillWarning', { name: 'x', message: HOSTILE })

  await expect.poll(() => page.locator('img, b').count()).toBe(0)
  // An element wider inside than outside has overflowed sideways. Its class name is returned so
  // that a failure tells which one it was.
  const overflowing = await page.evaluate(() =>
    [document.documentElement, ...document.querySelectorAll('.top-bar, .columns, .dialog, .dialog-body, .toast')]
      .filter(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth)
      .map(element => element.className),
  )
  expect(overflowing).toEqual([])
})

test('an error of the page is told once, and logged', async () => {
  const { page, asked } = await openPage()
  await page.evaluate(() => {
    // Each error is thrown from its own timer, so it goes uncaught to the window and doesn't end
    // the loop or `evaluate`.
    for (let count = 0; count < 60; count++)
      setTimeout(() => {
        throw new Error('坏了')
      })
  })
  // Of 60 errors 50 are logged, and a single toast tells of them.
  await expect.poll(() => asked.filter(({ name }) => name === 'uiLog').length).toBe(50)
  expect(await toastsNow(page)).toEqual(['界面内部异常（已记录日志）：坏了'])
  expect(asked.find(({ name }) => name === 'uiLog')?.args[0]).toMatchObject({ msg: '界面异常（运行时错误）：坏了' })
})
