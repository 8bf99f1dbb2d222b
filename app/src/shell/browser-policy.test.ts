/** Browsers that company policy keeps from being driven, played by programs that behave as the real ones do. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { scratchDir } from '../../test/support/scratch'
import { startBrowser } from './browser'

/** Answers commands with what the behaviour has for them. */
const program = (behaviour: string) => `#!${process.execPath}
const { createReadStream, createWriteStream } = require('node:fs')
const output = createWriteStream('', { fd: 4 })
const send = message => output.write(JSON.stringify(message) + '\\0')
const attach = () => send({ method: 'Target.attachedToTarget', params: { sessionId: 's', targetInfo: { targetId: 'page' } } })
const windows = targetInfos => ({ id, method }) => method === 'Target.getTargets' && send({ id, result: { targetInfos } })
let answer = () => {}
${behaviour}
let text = ''
createReadStream('', { fd: 3 }).on('data', chunk => {
  const messages = (text + chunk).split('\\0')
  text = messages.pop()
  for (const message of messages.map(JSON.parse)) {
    if (message.method === 'Browser.close') process.exit()
    answer(message)
  }
})`

/**
 * `listen` looks for these words on stderr. The program prints them and goes on running, so the
 * text alone has to settle the start.
 */
const FORBIDDEN = "console.error('DevTools remote debugging is disallowed by the system admin.')"

let folder: string

beforeEach(() => {
  folder = scratchDir()
  // The programs' first line names Node by its full path, so they run although PATH leads nowhere
  // else.
  vi.stubEnv('PATH', folder)
  vi.stubEnv('OLTRANE_BROWSER', undefined)
})

/**
 * Without the executable bits the file couldn't be spawned as a program.
 */
const install = (name: string, behaviour: string) =>
  writeFileSync(join(folder, name), program(behaviour), { mode: 0o755 })

const start = () =>
  startBrowser({
    profileDir: join(folder, 'profile'),
    title: '',
    width: 800,
    height: 600,
    language: 'zh',
    arguments: [],
  })

// The two window signs count only when two looks in a row meet them, at about 1 and 1.5 seconds,
// so these rows take longer than the printed one.
test.each([
  ['RemoteDebuggingAllowed', FORBIDDEN],
  ['DeveloperToolsAvailability', "answer = windows([{ type: 'page', url: 'file:///empty.html', attached: false }])"],
  ['BrowserSignin', "answer = windows([{ type: 'browser_ui', url: 'chrome://profile-picker/', attached: false }])"],
])('where %s keeps every browser from being driven, the failure names it', async (policy, behaviour) => {
  install('google-chrome', behaviour)
  install('chromium', behaviour)
  // A dot matches no line break, so the message must give each browser a line of its own, chrome's
  // before chromium's.
  await expect(start()).rejects.toThrow(new RegExp(`chrome \\(${policy}\\)\n.*chromium \\(${policy}\\)`))
})

test('the next installed browser takes over, and one that only takes long to open its window is waited for', async () => {
  install('google-chrome', FORBIDDEN)
  // Looks begin after one second and follow every half second, so about six of them find no window
  // before `attach` reports one at four seconds. None may take the empty list for a policy.
  install('chromium', 'answer = windows([]); setTimeout(attach, 4000)')
  const browser = await start()
  expect(browser.pageId).toBe('page')
  await browser.close()
})
