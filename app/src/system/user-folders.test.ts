/*
 * Checks the folder lookup against a faked registry export and against a home folder made for the
 * test. The registry's text is kept once read, so the Windows lookups share one export; the list
 * is read anew at each call.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { scratchDir } from '../../test/support/scratch'
import { asOnWindows } from '../../test/support/windows'
import { userFolder } from './user-folders'

test('on Windows the registry tells where the folders are, with letters that the system’s code page lacks', () => {
  const bytes = [...Buffer.from('%ONEDRIVE%\\文档 – 한국\0', 'utf16le')].map(byte => byte.toString(16).padStart(2, '0'))
  const answer = join(scratchDir(), 'answer')
  // The first 20 bytes are the ten UTF-16 units of `%ONEDRIVE%`, so the value goes on in the next
  // line right behind the variable.
  const lines = [
    'Windows Registry Editor Version 5.00',
    '',
    '[HKEY_CURRENT_USER\\…\\User Shell Folders]',
    '"Desktop"="D:\\\\My Desk"',
    `"Personal"=hex(2):${bytes.slice(0, 20)},\\\r\n  ${bytes.slice(20)}`,
  ]
  writeFileSync(answer, `\ufeff${lines.join('\r\n')}\r\n`, 'utf16le')
  // The third argument of `reg export` is the file to write.
  asOnWindows({ reg: `cp '${answer}' "$3"` })
  vi.stubEnv('ONEDRIVE', 'C:\\Users\\li\\OneDrive')
  expect(userFolder('documents')).toBe('C:\\Users\\li\\OneDrive\\文档 – 한국')
  expect(userFolder('desktop')).toBe('D:\\My Desk')
  // The export has no value for downloads, which leaves the usual name.
  vi.stubEnv('HOME', '/home/li')
  expect(userFolder('downloads')).toBe('/home/li/Downloads')
})

test('elsewhere the desktop’s own list does, and without one the usual names', () => {
  const home = scratchDir()
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_CONFIG_HOME', undefined)
  expect(userFolder('desktop')).toBe(join(home, 'Desktop'))
  mkdirSync(join(home, '.config'))
  writeFileSync(
    join(home, '.config/user-dirs.dirs'),
    '# XDG_DESKTOP_DIR="$HOME/no"\nXDG_DESKTOP_DIR="$HOME/桌面"\nXDG_DOCUMENTS_DIR="/data/li \\"x\\""\n',
  )
  expect(userFolder('desktop')).toBe(join(home, '桌面'))
  expect(userFolder('documents')).toBe('/data/li "x"')
})
