/*
 * Runs the Windows ways of opening a folder and starting a browser against shell scripts in place
 * of the system's programs, and judges by what these leave behind.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { asOnWindows } from '../../test/support/windows'
import { startBrowser } from './browser'
import { openPath } from './open-outside'

test('a folder is opened by a PowerShell that isn’t detached, which would do nothing', async () => {
  // Detached, it leads a session of its own.
  const folder = asOnWindows({
    'powershell.exe': '[ "$(cut -d" " -f6 /proc/$$/stat)" = $$ ] || printf %s "$OLTRANE_OPEN" > "$0.opened"',
  })
  vi.stubEnv('OLTRANE_NOTE_OPENED', '')
  // The script ends with 0 either way, so only the file below shows that it ran outside a session
  // of its own.
  expect(await openPath(folder)).toBe('')
  await expect.poll(() => readFileSync(join(folder, 'powershell.exe.opened'), 'utf8')).toBe(folder)
})

test('a browser that would start itself anew keeps the pipe, and its end waits for that of its tree', async () => {
  // Ends without a word unless both switches are given; otherwise announces its page on descriptor
  // 4 and stays until Browser.close arrives on 3.
  const folder = asOnWindows({
    edge: `for wanted in --do-not-de-elevate --edge-skip-compat-layer-relaunch; do
        case " $* " in *" $wanted "*) ;; *) exit ;; esac
      done
      printf '{"method":"Target.attachedToTarget","params":{"sessionId":"s","targetInfo":{"targetId":"page"}}}\\0' >&4
      grep -qz Browser.close <&3`,
    taskkill: 'sleep 0.3; printf done > "$0.done"',
  })
  vi.stubEnv('OLTRANE_BROWSER', join(folder, 'edge'))
  const browser = await startBrowser({
    profileDir: join(folder, 'profile'),
    title: '',
    width: 800,
    height: 600,
    language: 'zh',
    arguments: [],
  })
  expect(browser.pageId).toBe('page')
  await browser.close()
  // Read at once, not polled: had close not waited out taskkill's 0.3 seconds, there would be no
  // file yet.
  expect(readFileSync(join(folder, 'taskkill.done'), 'utf8')).toBe('done')
})
