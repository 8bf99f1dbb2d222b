/*
 * Drives a whole running application from outside: requests go through its page, processes are
 * spawned, killed and stopped, and the outcome is read from exit codes, the log and the user data
 * folder. One application object can be started again after a stop or kill, and its folder and log
 * carry over, which the tests of restarts rely on. A bare `spawn()` gives only the child process,
 * for starts that are expected to end by themselves or to be watched without a page.
 */
import { once } from 'node:events'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { startApplication } from './support/application'
import { connect } from './support/running-application'
import { scratchDir } from './support/scratch'
import { secret, secretsBelow } from './support/secrets'

interface Asked {
  quorAPI: Record<string, () => Promise<unknown>>
  /**
   * Keyed by request name; a name is absent until its answer has arrived.
   */
  answers: Record<string, unknown>
}

test('every request answers, whatever it was not told, and no answer and no file holds a key', async () => {
  const application = await startApplication()
  const { page } = application
  const key = secret('key')
  // The same key goes in by two ways, settings and a model, so that the searches at the end have
  // something to find.
  await application.request('settingsSet', { vectorApiKey: key, remoteToken: key })
  await application.request('modelSave', {
    name: 'A',
    provider: 'openai',
    model: 'm',
    apiKey: key,
    baseURL: 'http://127.0.0.1:9/v1',
    standalone: true,
  })
  expect(await application.request('modelList')).toMatchObject({ value: { configs: [{ name: 'A' }] } })

  const names = await page.evaluate(() => {
    // The answers hang on the window itself, so that later `evaluate` calls can read what arrives
    // after this one has returned.
    const { quorAPI, answers } = Object.assign(window as unknown as Asked, { answers: {} })
    // One of them ends the application.
    const requests = Object.keys(quorAPI).filter(name => name !== 'on' && name !== 'appLeave')
    for (const name of requests) {
      const keep = (answer: unknown) => {
        answers[name] = answer
      }
      // Nothing is awaited here, because a request that waits for a dialog would hold up those
      // after it. A rejection is kept as a string, which has no `ok` and is not the expected
      // failure object, so it fails the check below.
      quorAPI[name]!().then(keep, error => keep(`rejected: ${error}`))
    }
    return requests
  })
  // Without this, an empty list of names would let the loop below pass without checking anything.
  expect(names.length).toBeGreaterThan(200)

  const answersByNow = () => page.evaluate(() => (window as unknown as Asked).answers)
  // Each poll presses Escape at most once, so several dialogs go one poll at a time. Returning the
  // names makes a timeout say which requests are still open.
  const unanswered = async () => {
    // Dialogs wait for their user, who dismisses them.
    if (await page.locator('dialog.browse').first().isVisible()) await page.keyboard.press('Escape')
    const answers = await answersByNow()
    return names.filter(name => !(name in answers))
  }
  await expect.poll(unanswered, { timeout: 90_000 }).toEqual([])

  const answers = await answersByNow()
  // A sentence for the user; only the network's own words are English.
  const message = expect.stringMatching(/\p{Script=Han}|^fetch failed$/u)
  const failure = { ok: false, error: { message, code: expect.any(String) } }
  for (const name of names) {
    const succeeded = (answers[name] as { ok?: boolean }).ok === true
    if (!succeeded) expect(answers[name], name).toEqual(failure)
  }
  expect(JSON.stringify(answers)).not.toContain(key)
  expect(secretsBelow(application.userDataDir)).toEqual({})
})

test('a setting outlives a kill, and a second start leaves the first one its folder', async () => {
  const application = await startApplication()
  await application.request('settingsSet', { maxToolRounds: 77 })
  await application.kill()
  // A file cut off in the middle of its JSON, as a kill during writing could leave it. The next
  // start has to remove it.
  const halfWritten = join(application.userDataDir, 'task.enc.later.tmp')
  writeFileSync(halfWritten, '{"iv":')
  await application.start()
  expect(await application.request('settingsGet')).toMatchObject({ ok: true, value: { maxToolRounds: 77 } })
  await expect.poll(() => existsSync(halfWritten)).toBe(false)

  // The first process still runs on the same folder; the second has to leave by itself with code
  // 0.
  const second = application.spawn()
  expect((await once(second, 'exit'))[0]).toBe(0)
  expect(await application.request('settingsGet')).toMatchObject({ ok: true })
  expect(await application.stop()).toBe(0)
})

test('a page that hangs brings a box of its own, from which it is loaded again', async () => {
  const application = await startApplication()
  await application.page.evaluate(() => {
    // The timer lets `evaluate` return before the endless loop blocks the page; run directly, the
    // loop would keep the call from ever ending.
    setTimeout(() => {
      for (;;);
    }, 0)
  })
  const portFile = join(application.userDataDir, 'browser-message', 'DevToolsActivePort')
  await expect.poll(() => existsSync(portFile)).toBe(true)
  const box = await connect(portFile)
  // Listening begins before the click, as the load could otherwise be over before anybody waits
  // for it.
  const loaded = application.page.waitForEvent('load')
  const reload = box.contexts()[0]!.pages()[0]!.getByRole('button', { name: '重新加载界面' })
  await reload.waitFor()
  // The box may be gone before the click is confirmed.
  reload.click().catch(() => {})
  await loaded
  expect(await application.request('editionGet')).toMatchObject({ ok: true })
  expect(application.log()).toContain('[main] 用户选择重新加载界面')
})

test("what fails in the page's own scripts is told and logged with its words and its place; no file can be read", async () => {
  const { page, userDataDir } = await startApplication()
  // The browser may keep errors of scripts from files to itself, which it never does with those of a test's own code.
  await page.evaluate(`setTimeout(openModal, 0, null, { onMount: 5 })`)
  await page.getByText('界面内部异常（已记录日志）：onMount is not a function').waitFor()
  // Without its input the send fails inside an asynchronous function, a different road from the
  // timer's error above.
  await page.evaluate(`document.querySelector('#chat-input').remove(); document.querySelector('#btn-send').click()`)
  const log = join(userDataDir, 'ui-error.log')
  await expect.poll(() => readFileSync(log, 'utf8')).toMatch(/界面异常（异步操作）：.*at sendTask/s)

  // The log was read a moment ago, so the rejection cannot come from a missing file.
  await expect(page.evaluate(async file => (await fetch(file)).text(), pathToFileURL(log).href)).rejects.toThrow()
})

test('it works on when the terminal that started it is gone', async () => {
  const application = await startApplication()
  await application.stop()
  // The log keeps the lines of the earlier run, so only what follows this length belongs to the
  // new process.
  const logged = application.log().length
  const newLines = () => application.log().slice(logged)
  const orphan = application.spawn()
  // Closing the reading end makes later writes to stdout fail, as they do when a terminal has
  // gone.
  orphan.stdout!.destroy()
  await expect.poll(newLines).toContain('[main] window created')
  orphan.kill('SIGTERM')
  // A process that simply died of the signal would give null here, so 0 proves an orderly end.
  expect((await once(orphan, 'exit'))[0]).toBe(0)
  expect(newLines()).not.toContain('uncaughtException')
})

test('a service that cannot be built ends the start with its error, and the next start works', async () => {
  // Node loads this file before the application's code at each start. The path stays the same
  // while the content changes, which lets one application start well, fail, and start well again.
  const hook = join(scratchDir(), 'hook.cjs')
  writeFileSync(hook, '')
  const application = await startApplication({ env: { NODE_OPTIONS: `--require=${hook}` } })
  await application.stop()

  writeFileSync(
    hook,
    `const fs = require('node:fs')
    const { mkdirSync } = fs
    fs.mkdirSync = (...args) => {
      if (new Error().stack.includes('createServices')) throw new Error('the disk is broken')
      return mkdirSync(...args)
    }`,
  )
  const failing = application.spawn()
  // Reading starts before the exit is awaited, so that no output is lost and a full pipe cannot
  // hold up the process.
  const output = text(failing.stdout!)
  expect((await once(failing, 'exit'))[0]).toBe(1)
  expect(await output).toContain('[main] init services FAILED: Error: the disk is broken')

  writeFileSync(hook, '')
  await application.start()
  expect(await application.request('editionGet')).toMatchObject({ ok: true })
})
