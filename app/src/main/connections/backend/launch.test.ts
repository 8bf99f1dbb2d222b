/*
 * Checks resolveLaunch against invented machines, so both systems are covered wherever the tests
 * run. Each case gives a command and the files that exist, and machine turns them into the lookups
 * that resolveLaunch makes. The expected launch is compared with toMatchObject, so a case may
 * leave out fields that it isn't about.
 */
import { posix, win32 } from 'node:path'
import { expect, test } from 'vitest'
import { type Launch, type Machine, resolveLaunch } from './launch'

const builtIn: Launch = { kind: 'built-in', command: 'node', args: ['ours.js'] }

/**
 * The empty LOCALAPPDATA must be skipped and not joined into a relative path. PATHEXT is unset, so
 * the default endings apply. The other system has APPDATA as well, to show that it is ignored
 * there.
 */
function machine(isWindows: boolean, files: Record<string, string>): Machine {
  return {
    isWindows,
    path: isWindows ? win32 : posix,
    env: isWindows
      ? { APPDATA: 'C:\\Roaming', LOCALAPPDATA: '', PATH: 'C:\\bin;D:\\tools' }
      : { APPDATA: '/roaming', PATH: '/bin:/usr/local/bin' },
    home: isWindows ? 'C:\\Users\\u' : '/home/u',
    isFile: path => path in files,
    // An empty file yields an empty string, in which no script is found.
    read: path => files[path]!,
    builtIn,
  }
}

const NPM = 'C:\\Roaming\\npm'
/**
 * The pattern matches from node_modules on, without the %dp0% before it, and whatever the case of
 * BIN.js. Resolved against the launcher's folder, the match gives ENTRY.
 */
const LAUNCHER = '"%_prog%"  "%dp0%\\node_modules\\dsh\\lib\\BIN.js" %*'
const ENTRY = `${NPM}\\node_modules\\dsh\\lib\\BIN.js`

test.each<[string, string, Record<string, string>, Partial<Launch>]>([
  [
    'its script',
    'dsh',
    { [`${NPM}\\dsh.cmd`]: LAUNCHER, [ENTRY]: '' },
    { kind: 'node', command: 'node', args: [ENTRY] },
  ],
  [
    'the Node beside it',
    'dsh.bat',
    { [`${NPM}\\dsh.cmd`]: LAUNCHER, [ENTRY]: '', [`${NPM}\\node.exe`]: '' },
    { kind: 'node', command: `${NPM}\\node.exe` },
  ],
  ['a launcher without a script', 'dsh', { [`${NPM}\\dsh.cmd`]: 'rem' }, { kind: 'shell', command: `${NPM}\\dsh.cmd` }],
  [
    'a launcher whose script is gone',
    'dsh',
    { [`${NPM}\\dsh.cmd`]: LAUNCHER },
    { kind: 'shell', command: `${NPM}\\dsh.cmd` },
  ],
  ['one in the home folder', 'x', { 'C:\\Users\\u\\npm\\x.cmd': '' }, { command: 'C:\\Users\\u\\npm\\x.cmd' }],
  ['one that only PowerShell reads', 'dsh', { [`${NPM}\\dsh.ps1`]: '' }, { kind: 'shell', command: 'powershell.exe' }],
  ['a full path', 'D:\\a b\\x.CMD', { 'D:\\a b\\x.CMD': '' }, { kind: 'shell', command: 'D:\\a b\\x.CMD' }],
  ['a program on the search path', 'dsh', { 'D:\\tools\\dsh.EXE': '' }, { kind: 'shell', command: 'dsh' }],
  ['none', 'dsh', {}, builtIn],
  ['none of another name', 'other', {}, { kind: 'shell', command: 'other' }],
])('on Windows the command is started through %s', (_what, command, files, launch) => {
  expect(resolveLaunch(command, machine(true, files))).toMatchObject(launch)
})

test.each<[string, string, Record<string, string>, Partial<Launch>]>([
  ['found', 'dsh', { '/usr/local/bin/dsh': '' }, { kind: 'plain', command: 'dsh', args: [] }],
  ['missing', 'dsh', { '/roaming/npm/dsh.cmd': '' }, builtIn],
  ['of another name', '/opt/dsh', {}, { kind: 'plain', command: '/opt/dsh' }],
])('elsewhere the command is started as it stands, or ours in its place: %s', (_what, command, files, launch) => {
  // The missing case does have a dsh.cmd under APPDATA, but npm's launchers are looked for on
  // Windows only.
  expect(resolveLaunch(command, machine(false, files))).toMatchObject(launch)
})
