/**
 * Company policies that keep a browser from being driven. Its window opens all the same, but nobody gets hold of it. A
 * browser that is merely slow shows none of these signs, however long it takes.
 */
import type { Readable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { runProcess } from '../system/processes'
import type { Connection } from './connection'

interface StartingBrowser {
  program: string
  connection: Connection
  /** What it prints. */
  output: Readable
  /** Once it has a window for us, or has ended. */
  signal: AbortSignal
}

type Tell = (policy: string) => void

/** Most browsers have a window for us before the first look. */
const UNTIL_LOOK_MS = 1000
const BETWEEN_MS = 500
const UNTIL_LOOKED_UP_MS = 3000

/** Settles with the policy's name as soon as one shows. */
export const hinderingPolicy = (browser: StartingBrowser): Promise<string> =>
  new Promise(tell => {
    listen(browser, tell)
    watchWindows(browser, tell).catch(() => {})
    if (process.platform === 'win32') lookUp(browser, tell).catch(() => {})
  })

function listen({ output }: StartingBrowser, tell: Tell): void {
  let said = ''
  output.on('data', (chunk: Buffer) => {
    said = (said + chunk).slice(-4000)
    if (/remote debugging is disallowed/i.test(said)) tell('RemoteDebuggingAllowed')
  })
}

async function watchWindows({ connection, signal }: StartingBrowser, tell: Tell): Promise<void> {
  await wait(UNTIL_LOOK_MS, undefined, { ref: false, signal })
  for (let before: string | undefined; ; await wait(BETWEEN_MS, undefined, { ref: false, signal })) {
    const { targetInfos } = await connection.send<{ targetInfos: Target[] }>('Target.getTargets', { filter: [{}] })
    const now = targetInfos.map(policyBehind).find(policy => policy !== undefined)
    // We hold a page from the moment at which it appears, so two looks never both meet it in between.
    if (now && now === before) tell(now)
    before = now
  }
}

interface Target {
  type: string
  url: string
  attached: boolean
}

function policyBehind({ type, url, attached }: Target): string | undefined {
  if (type === 'page' && url.startsWith('file:') && !attached) return 'DeveloperToolsAvailability'
  // Where everybody has to sign in first, this stands in the place of our page.
  return /^[a-z-]+:\/\/(profile-picker|[a-z-]*sign-?in)\b/i.test(url) ? 'BrowserSignin' : undefined
}

/** A browser that may not listen to us doesn't always say so. */
async function lookUp({ program, signal }: StartingBrowser, tell: Tell): Promise<void> {
  const [product] = /(Microsoft\\Edge|Google\\Chrome|Chromium)(?=\\)/i.exec(program) ?? []
  if (!product) return
  await wait(UNTIL_LOOKED_UP_MS, undefined, { ref: false, signal })
  for (const root of ['HKLM', 'HKCU']) {
    const { stdout } = await runProcess('reg', ['query', `${root}\\SOFTWARE\\Policies\\${product}`])
    const [, policy] =
      /(RemoteDebuggingAllowed(?=\s+REG_DWORD\s+0x0\b)|DeveloperToolsAvailability(?=\s+REG_DWORD\s+0x2\b))/i.exec(
        String(stdout),
      ) ?? []
    if (policy && !signal.aborted) tell(policy)
  }
}
