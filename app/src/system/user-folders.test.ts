import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { scratchDir } from '../../test/support/scratch'
import { asOnWindows } from '../../test/support/windows'
import { userFolder } from './user-folders'

test('on Windows the registry tells where the folders are, also in the code page of a Chinese system', () => {
  const oneDrive = Buffer.from([0xce, 0xc4, 0xb5, 0xb5]) // 文档
  const answer = scratchDir()
  writeFileSync(
    join(answer, 'answer'),
    Buffer.concat([
      Buffer.from('\r\nHKEY_CURRENT_USER\\…\\User Shell Folders\r\n    Desktop    REG_EXPAND_SZ    D:\\My Desk\r\n'),
      Buffer.from('    My Music    REG_SZ    C:\\x\r\n    Personal    REG_EXPAND_SZ    %ONEDRIVE%\\'),
      oneDrive,
      Buffer.from('\r\n\r\n'),
    ]),
  )
  asOnWindows({ reg: `cat '${answer}/answer'` })
  vi.stubEnv('ONEDRIVE', 'C:\\Users\\li\\OneDrive')
  expect(userFolder('documents')).toBe('C:\\Users\\li\\OneDrive\\文档')
  expect(userFolder('desktop')).toBe('D:\\My Desk')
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
