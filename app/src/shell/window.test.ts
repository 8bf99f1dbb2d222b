/*
 * Opens application windows in a headless browser and checks them from both ends. The helper open
 * writes a page into a scratch folder, opens a window over it and attaches Playwright to the same
 * browser. The tests then use the window object as the application would, and the Playwright page
 * as a user or the page's own script would. Requests travel from quorAPI to the answer option,
 * events from window.push to the handlers in the page. What crosses processes arrives late, so
 * many checks poll instead of reading once.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import { connect } from '../../test/support/running-application'
import { scratchDir } from '../../test/support/scratch'
import type { AppWindow, WindowOptions } from './contract'
import { openWindow } from './window'

/**
 * left gathers the addresses given to onLeave. userDataDir holds both the page's file and what the
 * browser writes.
 */
interface Opened {
  window: AppWindow
  page: Page
  left: string[]
  userDataDir: string
}

/** A window over a page of the test's own. Requests answer their own name and arguments, unless the test has another. */
async function open(body: string, options: Partial<WindowOptions> = {}): Promise<Opened> {
  const folder = scratchDir()
  // The space, the # and the Chinese characters have to be escaped in the file URL. A bare # would
  // begin a fragment and cut the path short.
  const file = join(folder, '页面 #1.html')
  writeFileSync(file, `<!doctype html><meta charset="utf-8"><title>测试</title><body>${body}</body>`)
  const left: string[] = []
  const nothing = () => {}
  // Made before the window, because the page may have loaded before openWindow answers.
  const loaded = Promise.withResolvers<void>()
  // Port 0 lets the browser pick a free one, which connect then learns from the DevToolsActivePort
  // file. onLoaded stands behind the test's own options, so no test can replace the signal that is
  // awaited below.
  const window = await openWindow({
    title: 'Oltrane',
    language: 'zh',
    userDataDir: folder,
    arguments: ['--headless', '--remote-debugging-port=0'],
    width: 1100,
    height: 700,
    minWidth: 1100,
    minHeight: 700,
    page: file,
    requestNames: ['echo', 'burst'],
    answer: async (request, args) => ({ ok: true, value: [request, ...args] }),
    onLeave: address => left.push(address),
    onUnresponsive: nothing,
    onResponsive: nothing,
    onClosed: nothing,
    ...options,
    onLoaded: loaded.resolve,
  })
  // Registered before the wait, so that a page that never loads still gets its window closed.
  // Tests that close the window themselves make this a second close.
  onTestFinished(() => window.close())
  await loaded.promise
  const browser = await connect(join(folder, 'browser', 'DevToolsActivePort'))
  return { window, page: browser.contexts()[0]!.pages()[0]!, left, userDataDir: folder }
}

interface TestAPI {
  echo(...args: unknown[]): Promise<{ ok: boolean; value: unknown }>
  burst(): Promise<unknown>
  on(event: string, handler: (payload: never) => void): () => void
}
/**
 * Only for the type checker: functions handed to page.evaluate run in the page, where the bridge
 * has set this global.
 */
declare const quorAPI: TestAPI

test('The bridge is there before the page’s first script, and frames inside the page have none', async () => {
  // The inline script notes what it finds while the page is still being parsed. The frame reports
  // through its parent, as it has the same origin.
  const { page } = await open(`
    <script>window.first = typeof quorAPI.echo</script>
    <iframe srcdoc="<script>parent.inner = [typeof quorAPI, typeof oltraneSend].join()</script>"></iframe>`)
  await page.waitForFunction('window.inner')
  await expect
    .poll(() => page.evaluate('[first, inner, typeof oltraneSend]'))
    .toEqual(['function', 'undefined,undefined', 'undefined'])
  // Falsy values, a closing script tag, a line separator and a character of two UTF-16 units are
  // what gets lost or breaks the syntax when values are pasted into script text.
  const sent = ['', 0, null, { __proto__: 'x', 名: ['</script>', '\u2028', '😀'] }]
  expect(await page.evaluate(args => quorAPI.echo(...args), sent)).toEqual({ ok: true, value: ['echo', ...sent] })
  // A handler's defaults apply only to what is missing, not to null.
  expect(await page.evaluate(() => quorAPI.echo(1, undefined))).toEqual({ ok: true, value: ['echo', 1] })
})

test('Ten thousand events pushed at once arrive in order, and requests are answered meanwhile', async () => {
  const { window, page } = await open('', {
    answer: async request => {
      // The loop never awaits, so all the events are pushed before burst itself is answered.
      if (request === 'burst') for (let number = 0; number < 10_000; number++) window.push('count', { number })
      return { ok: true, value: request }
    },
  })
  const inOrder = await page.evaluate(async () => {
    const numbers: number[] = []
    const answers: Promise<unknown>[] = []
    await new Promise<void>(resolve => {
      quorAPI.on('count', ({ number }: { number: number }) => {
        numbers.push(number)
        // Numbers 0, 1000 and so on up to 9000 each send a request, which makes ten answers to
        // wait for amid the stream.
        if (number % 1000 === 0) answers.push(quorAPI.echo())
        if (numbers.length === 10_000) resolve()
      })
      // Asked only after the handler is in place, or the first events would find nobody listening.
      void quorAPI.burst()
    })
    await Promise.all(answers)
    // Ten thousand numbers that each equal their index leave no room for a lost, doubled or
    // swapped event.
    return numbers.every((number, index) => number === index)
  })
  expect(inOrder).toBe(true)
})

test('An answer of more than 100 MB arrives whole', async () => {
  // 36 million characters of three UTF-8 bytes each make 108 MB. The emoji, quote and backslash in
  // the middle need care in escaping and where text is cut into pieces.
  const text = `${'字'.repeat(18_000_000)}😀"\\${'字'.repeat(18_000_000)}`
  const { page } = await open('', { answer: async () => ({ ok: true, value: text }) })
  const [length, end] = await page.evaluate(async () => {
    const { value } = (await quorAPI.echo()) as { value: string }
    // Five units from the middle: two for the emoji, then the quote, the backslash and the first
    // character of the second half. The page returns only these and the length, so the long text
    // needn't travel again.
    return [value.length, value.slice(18_000_000, 18_000_005)]
  })
  expect([length, end]).toEqual([text.length, '😀"\\字'])
})

test('What the page has heard doesn’t stay in its memory', async () => {
  // Replaced in each round. The page answers every event with a request, and answering that calls
  // hear, which ends the round.
  let hear = () => {}
  const { window, page, userDataDir } = await open(`<script>quorAPI.on('text', () => quorAPI.echo())</script>`, {
    answer: async () => ({ ok: true, value: hear() }),
  })
  // Whoever looks on keeps more of it in memory.
  await page.context().browser()!.close()
  const text = '字'.repeat(100_000)
  for (let round = 0; round < 400; round++) {
    // Pushing before hear is set is fine: the page's request can only come in on a later turn,
    // when the promise's function has already run.
    window.push('text', round + text)
    await new Promise<void>(resolve => {
      hear = resolve
    })
  }

  const again = (await connect(join(userDataDir, 'browser', 'DevToolsActivePort'))).contexts()[0]!.pages()[0]!
  // Makes the browser clean up as it does by itself. When it is told to, it throws away much more.
  await again.evaluate(() => {
    for (let count = 0; count < 200; count++) new Array(1_000_000).fill(count)
  })
  const session = await again.context().newCDPSession(again)
  // usedSize is in bytes, so the limit is 100 MB.
  expect((await session.send('Runtime.getHeapUsage')).usedSize / 1e6).toBeLessThan(100)
})

test('Subscriptions end one by one, and a handler that fails stops no other', async () => {
  const { window, page } = await open('')
  await page.evaluate(() => {
    const heard: string[] = []
    const hear = (text: string) => heard.push(text)
    Object.assign(globalThis, { heard })
    // The error of the failing handler lands in the same list as the events. That handler
    // subscribed first, so its message is expected before the greeting.
    globalThis.addEventListener('error', event => hear(event.message))
    quorAPI.on('event', () => {
      throw new Error('broken')
    })
    // The same function is subscribed twice, and stop may end only its own subscription. The
    // second call of stop must not take the other one along, so one greeting remains.
    const stop = quorAPI.on('event', hear)
    quorAPI.on('event', hear)
    stop()
    stop()
  })
  window.push('event', 'hello')
  window.push('unheard', 'nobody')
  await expect.poll(() => page.evaluate('heard')).toEqual(['Uncaught Error: broken', 'hello'])
})

test('Nothing but the page ever loads in the window', async () => {
  // Whatever reaches the server is noted here. The list has to stay empty, though nearly all the
  // ways below point at it.
  const hits: string[] = []
  const server = createServer(({ url }, response) => {
    hits.push(url!)
    response.end('<h1>outside</h1>')
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await new Promise(resolve => server.once('listening', resolve))
  const outside = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  const { page, left } = await open(`
    <a id="link" href="${outside}/link">a</a> <a id="blank" target="_blank" href="${outside}/blank">b</a>
    <form id="form" action="${outside}/form" target="_blank"></form>`)
  const address = page.url()
  // Each script tries to leave the page, and the address is what onLeave must report. A GET form
  // without fields adds an empty query, hence the question mark. Going back has no address, since
  // the history was reset after loading.
  const ways: [script: string, address?: string][] = [
    [`location.href = '${outside}/script'`, `${outside}/script`],
    [`location.href = 'file:///a%2Fb'`, 'file:///a%2Fb'],
    ['link.click()', `${outside}/link`],
    ['blank.click()', `${outside}/blank`],
    ['form.submit()', `${outside}/form?`],
    [`window.open('${outside}/window')`, `${outside}/window`],
    [`location.href = 'file:///etc/passwd'`, 'file:///etc/passwd'],
    ['history.back()'],
  ]
  for (const [script, reported] of ways) {
    // The closing 0 gives evaluate a plain number to return instead of whatever the script yields,
    // such as a window.
    await page.evaluate(`{${script}; 0}`)
    if (reported) await expect.poll(() => left).toContain(reported)
    expect(await page.evaluate('[location.href, typeof quorAPI]'), script).toEqual([address, 'object'])
  }
  // These load without a request; the page is back at once.
  for (const script of ["location.href = 'about:blank'", "location.href = URL.createObjectURL(new Blob(['x']))"]) {
    // The mark lives in the document's global object, so its absence later proves that the page
    // was loaded anew. The address alone couldn't tell.
    await page.evaluate(`window.marked = true; ${script}; 0`)
    await expect
      .poll(() => page.evaluate('[location.href, typeof marked]').catch(() => 0))
      .toEqual([address, 'undefined'])
  }
  expect(hits).toEqual([])
  // The attempts with _blank and window.open must leave no second page behind.
  await expect.poll(() => page.context().pages().length).toBe(1)
})

test('A page that hangs is noticed, and freed by reloading', async () => {
  const onUnresponsive = vi.fn()
  const onResponsive = vi.fn()
  const { window, page } = await open('', { onUnresponsive, onResponsive })
  // Not awaited, since the loop never ends by itself. The catch takes the rejection that comes
  // once the script is stopped.
  page.evaluate('window.marked = true; for (;;);').catch(() => {})
  await expect.poll(() => onUnresponsive.mock.calls.length).toBe(1)
  expect(onResponsive).not.toHaveBeenCalled()
  // Ends the running script before it asks for the reload.
  await window.reload()
  await expect.poll(() => onResponsive.mock.calls.length).toBe(1)
  await expect
    .poll(() => page.evaluate('[typeof marked, typeof quorAPI]').catch(() => 0))
    .toEqual(['undefined', 'object'])
})

test('What is typed never reaches the disk', async () => {
  // The handler returns false, so the form is submitted without leaving the page. Submitting is
  // when browsers tend to remember what was typed.
  const { window, page, userDataDir } = await open(
    '<form onsubmit="return false"><input id="key"><textarea></textarea><button>',
  )
  await page.locator('#key').fill('TYPED-SECRET')
  await page.locator('textarea').fill('TYPED-SECRET')
  await page.locator('button').click()
  // Closed first, so that what the browser writes on its way out is searched too.
  await window.close()
  const files = readdirSync(userDataDir, { recursive: true, withFileTypes: true }).filter(entry => entry.isFile())
  const found = files.filter(({ parentPath, name }) => {
    const bytes = readFileSync(join(parentPath, name))
    // Text may be stored with one byte or with two bytes per character, so both forms are looked
    // for.
    return bytes.includes('TYPED-SECRET') || bytes.includes(Buffer.from('TYPED-SECRET', 'utf16le'))
  })
  expect(found).toEqual([])
})

test('The file dialog finds files by mouse, keys and pasted paths', async () => {
  const { window, page, userDataDir: folder } = await open('')
  mkdirSync(join(folder, '资料', '图'), { recursive: true })
  // Only two of these may show under the md filter: the archive has another ending, and the name
  // with the leading dot is hidden.
  for (const name of ['甲.md', '乙.md', '丙.zip', '.hidden.md']) writeFileSync(join(folder, '资料', name), '')
  const inFolder = (...names: string[]) => names.map(name => join(folder, '资料', name))
  const filters = [{ name: '文档', extensions: ['md'] }]
  // A locator is looked up anew at each use, so this one serves all the dialogs below in turn.
  const dialog = page.getByRole('dialog')
  const go = async (path: string) => {
    await dialog.getByRole('textbox', { name: '路径' }).fill(path)
    await page.keyboard.press('Enter')
  }

  const clicked = window.openDialog({ title: '选择文件', choose: 'file', several: true, filters })
  await go(folder)
  await dialog.getByRole('option', { name: '资料' }).dblclick()
  await dialog.getByRole('option', { name: '甲.md' }).click()
  await dialog.getByRole('option', { name: '乙.md' }).click({ modifiers: ['Control'] })
  // The folder comes first although the filter names only md. The files follow in pinyin order,
  // jiǎ before yǐ; by code point they would be the other way round.
  await expect
    .poll(() => dialog.getByRole('option').locator('.file-name').allInnerTexts())
    .toEqual(['图', '甲.md', '乙.md'])
  await dialog.getByRole('button', { name: '打开' }).click()
  expect(await clicked).toEqual(inFolder('甲.md', '乙.md'))

  // The next dialog begins where the last one ended.
  const byKeys = window.openDialog({ title: '选择', choose: 'either' })
  await dialog.getByRole('option', { name: '图' }).waitFor()
  // The first key reaches the folder, the second opens it. It is empty, hence the text awaited
  // next, and Backspace leads back up.
  for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key)
  await dialog.getByText('这里没有可以选择的内容').waitFor()
  await page.keyboard.press('Backspace')
  await dialog.getByRole('option', { name: '图' }).waitFor()
  // The last entry is 乙.md, even with the archive listed, as no filter is set here.
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  expect(await byKeys).toEqual(inFolder('乙.md'))

  const pasted = window.openDialog({ title: '选择', choose: 'file', several: true })
  // A path that leads nowhere shows a message and leaves the dialog open for another try.
  await go('不存在')
  await dialog.getByText('不存在：').waitFor()
  // Two quoted paths in one line: the first is absolute, the second counts from the folder shown.
  await go(`"${inFolder('甲.md')[0]}" "乙.md"`)
  expect(await pasted).toEqual(inFolder('甲.md', '乙.md'))

  const current = window.openDialog({ title: '选择文件夹', choose: 'folder' })
  await dialog.getByRole('button', { name: '新建文件夹' }).click()
  await page.keyboard.type('新的')
  await page.keyboard.press('Enter')
  // The new folder is entered as soon as it has its name, so choosing the current folder answers
  // the new one.
  await dialog.getByText('这里没有可以选择的内容').waitFor()
  await dialog.getByRole('button', { name: '选择当前文件夹' }).click()
  expect(await current).toEqual(inFolder('新的'))

  const cancelled = window.openDialog({ title: '选择', choose: 'file' })
  // Pressed any earlier, Escape would go to the page and the dialog would stay.
  await dialog.waitFor()
  await page.keyboard.press('Escape')
  expect(await cancelled).toEqual([])
})

test('Saving adds the missing ending and asks before it replaces a file', async () => {
  const { window, page, userDataDir: folder } = await open('')
  writeFileSync(join(folder, '写手.agent.json'), '{}')
  const save = () =>
    window.saveDialog({
      title: '导出',
      defaultName: '写手.agent.json',
      filters: [{ name: 'Agent 迁移包', extensions: ['agent.json', 'json'] }],
    })
  const name = page.getByRole('textbox', { name: '文件名' })
  const button = page.getByRole('button', { name: '保存' })

  const replaced = save()
  // Typed without an ending, the name gets the first one of the filter and so meets the file
  // written above.
  await name.fill(join(folder, '写手'))
  await button.click()
  // Two cancel buttons are there at this moment, and the last belongs to the question. It leads
  // back to the dialog, not out of it.
  await page.getByRole('button', { name: '取消' }).last().click()
  await button.click()
  await page.getByRole('button', { name: '替换' }).click()
  expect(await replaced).toBe(join(folder, '写手.agent.json'))

  const refused = save()
  await name.fill('a?.json')
  await button.click()
  await page.getByText('名称不能为空').waitFor()
  // This already ends in one of the listed extensions, so nothing is added. The bare name lands in
  // the same folder as the save before.
  await name.fill('新.json')
  await button.click()
  expect(await refused).toBe(join(folder, '新.json'))
})

test('The menu works on the page’s field, from the keyboard too', async () => {
  const run = vi.fn()
  const { window, page } = await open('<input value="文字">')
  window.setMenu([
    {
      label: 'Edit',
      items: [
        { label: '全选', role: 'selectAll' },
        { label: '剪切', role: 'cut' },
        { separator: true },
        { label: '粘贴', role: 'paste' },
      ],
    },
    { label: 'Help', items: [{ label: '产品介绍', run }] },
    { label: 'V1.0' },
  ])
  const field = page.locator('input')
  const choose = async (name: string) => {
    await page.getByRole('menuitem', { name: 'Edit' }).click()
    await page.getByRole('menuitem', { name }).click()
  }
  await field.focus()
  await choose('全选')
  await choose('剪切')
  await expect.poll(() => field.inputValue()).toBe('')
  await choose('粘贴')
  await choose('粘贴')
  // Doubled text shows that the field had its focus and caret back after each use of the menu.
  await expect.poll(() => field.inputValue()).toBe('文字文字')

  // F10 enters the bar at Edit, the right arrow moves on to Help, and the other two keys open it
  // and run its only item.
  for (const key of ['F10', 'ArrowRight', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
  await expect.poll(() => run.mock.calls.length).toBe(1)
  await page.keyboard.type('!')
  await expect.poll(() => field.inputValue()).toBe('文字文字!')

  // The menu has to return without another setMenu, since a reload throws away everything in the
  // document.
  await page.reload()
  await page.getByRole('menuitem', { name: 'Help' }).waitFor()
})

test('A message box answers its button, a dismissed one what was agreed, and the keys go on where they were', async () => {
  const { window, page } = await open('<input>')
  await page.focus('input')
  const ask = () =>
    window.messageBox({
      kind: 'warning',
      title: '标题',
      message: '<b>问题</b>',
      buttons: ['甲', '乙', '丙'],
      cancelButton: 1,
    })
  // Enter presses the first button, and Escape answers cancelButton. The message is looked up with
  // its tags, as it must appear as text and not as markup.
  for (const [answer, key] of [
    [0, 'Enter'],
    [1, 'Escape'],
  ] as const) {
    const question = ask()
    await page.getByText('<b>问题</b>').waitFor()
    await page.keyboard.press(key)
    expect(await question).toBe(answer)
    await expect.poll(() => page.evaluate(() => document.activeElement?.localName)).toBe('input')
  }
  const third = ask()
  await page.getByRole('button', { name: '丙' }).click()
  expect(await third).toBe(2)
  const closed = ask()
  // The box has to be open before the window closes, for this is about a question that is still
  // waiting.
  await page.getByText('<b>问题</b>').waitFor()
  await window.close()
  expect(await closed).toBe(1)
})

test('The window keeps its minimum size and comes back when it was minimised', async () => {
  const { window, page } = await open('')
  const session = await page.context().newCDPSession(page)
  const { windowId } = await session.send('Browser.getWindowForTarget')
  const state = async () => (await session.send('Browser.getWindowForTarget')).bounds
  // Only the width is below its minimum: 600 becomes 1100, while 900 is above 700 and stays.
  await session.send('Browser.setWindowBounds', { windowId, bounds: { width: 600, height: 900 } })
  await expect.poll(state).toMatchObject({ width: 1100, height: 900 })
  await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } })
  await window.focus()
  await expect.poll(state).toMatchObject({ windowState: 'normal' })
})
