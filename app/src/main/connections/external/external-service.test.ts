import { readFileSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { parse } from 'yaml'
import { externalService } from '../../../../test/support/external'
import { freePort } from '../../../../test/support/free-port'
import { memoryCommon } from '../../../../test/support/memory-common'
import { isRunning } from '../../../../test/support/processes'
import { scratchDir } from '../../../../test/support/scratch'
import { ensureDir } from '../../../system/util'
import { profilePatchFile } from './profile'
import { parseCommandLine } from './service-processes'

test.each([
  [
    { transport: 'stdio', url: ' HTTP://127.0.0.1:4180/mcp ' },
    { name: 'mcp-127.0.0.1-4180', transport: 'streamable-http' },
  ],
  [
    { transport: 'streamable-http', command: '/usr/bin/my python' },
    { name: 'mcp-usr-bin-my-python', transport: 'stdio' },
  ],
  [
    { transport: 'streamable-http', command: 'a', url: 'https://me:secret@host/' },
    { name: 'mcp-host', transport: 'streamable-http' },
  ],
] as const)('a plug-in %j is completed', (input, saved) => {
  expect(externalService().savePlugin(input).plugins).toMatchObject([{ ...saved, enabled: true }])
})

test('a change keeps place and first time, and counts only once it is written', () => {
  const common = memoryCommon()
  const storeWrite = vi.fn(common.storeWrite)
  const external = externalService({ ...common, storeWrite })
  external.savePlugin({ command: 'a' })
  const [first, second] = external.savePlugin({ command: 'b' }).plugins
  const saved = external.savePlugin({ ...first, createdAt: 1, enabled: false })
  expect(saved.plugins).toEqual([{ ...first, enabled: false }, second])
  storeWrite.mockImplementation(() => {
    throw new Error('磁盘已满')
  })
  expect(() => external.removePlugin(second!.id)).toThrow('磁盘已满')
  expect([external.get(), externalService(common).get()]).toEqual([saved, saved])
})

test('what is incomplete is refused', async () => {
  const external = externalService()
  expect(() => external.savePlugin({})).toThrow('请填写「③ 启动命令」')
  expect(() => external.savePlugin({ transport: 'streamable-http' })).toThrow('不要带 POST/GET）')
  await expect(external.testPlugin({ url: 'post http://a' })).rejects.toThrow('不要带 POST/GET 前缀')
  expect(() => external.saveApp({ name: ' ', path: 'a' })).toThrow('软件名称与程序路径不能为空')
  expect(() => external.saveHttpService({ name: 'a' })).toThrow('服务名称与地址不能为空')
  const path = join(scratchDir(), 'letter.txt')
  // Windows copies paths in quotes.
  const { id } = external.saveApp({ name: '甲', path: `"${path}"` }).apps[0]!
  await expect(external.startApp(id)).rejects.toThrow(`程序不存在：${path}`)
  writeFileSync(path, '')
  await expect(external.startApp(id)).rejects.toThrow('启动失败：')
})

test('command lines are cut at blanks outside quotes', () => {
  expect(parseCommandLine(`python "D:\\a b\\s.py" --x='1 2' it's`)).toEqual([
    'python',
    'D:\\a b\\s.py',
    "--x='1 2",
    'it',
    's',
  ])
})

test.each([
  ['ends', 'throw new Error("Cannot reach " + process.env.DATABASE + " with " + process.env.TOKEN)'],
  [
    'ends after many lines',
    'for (let n = 0; n < 5000; n++) console.error("line", n); console.error("Cannot reach the database"); process.exitCode = 1',
  ],
  [
    'ends in GBK',
    'process.stderr.write(Buffer.from("Cannot reach b2bbcac7c4dab2bf", "latin1"), () => process.exit(1))',
  ],
])('a plug-in whose server %s says why it doesn’t start, without its keys', async (_how, script) => {
  const env = { DATABASE: 'db://me:abcd1234@h/x', TOKEN: 'efgh5678' }
  const test = externalService().testPlugin({ command: process.execPath, args: ['-e', script], env })
  const { message } = await test.then(Object, error => error)
  expect(message).toMatch(/意外退出（退出码 1）[\s\S]*Cannot reach/)
  expect(message).not.toMatch(/abcd1234|efgh5678|line 1000|\n\s+at /)
})

test('a service is started once, and its removal ends it behind its launcher', async () => {
  const port = await freePort()
  const script = join(scratchDir(), 'the service.cjs')
  writeFileSync(
    script,
    `if (process.send) require('http').createServer((_, response) => response.end(String(process.pid))).listen(${port}, '127.0.0.1')
     else require('child_process').fork(__filename)`,
  )
  const external = externalService()
  const input = { name: '甲', baseUrl: `127.0.0.1:${port}//`, startCommand: `"${process.execPath}" "${script}"` }
  const { id, baseUrl } = external.saveHttpService(input).httpServices[0]!
  expect(await external.startHttpService(id)).toMatchObject({
    started: true,
    reachable: true,
    baseUrl: `http://127.0.0.1:${port}`,
  })
  const pid = Number(await (await fetch(baseUrl)).text())
  const again = await external.startHttpService(id)
  external.removeHttpService(id)
  expect(again).toMatchObject({ started: false, alreadyRunning: true })
  await vi.waitFor(() => expect(isRunning(pid)).toBe(false))
})

test.each([
  ['no-such-command', false, '启动命令执行失败：找不到程序「no-such-command」'],
  [`"${process.execPath}" -v`, true, '已执行启动命令，但 20 秒内服务未就绪'],
])('a service that %s does not bring up', async (startCommand, started, message) => {
  const external = externalService({ serviceWaitMs: 0 })
  const { id } = external.saveHttpService({ name: '甲', baseUrl: '127.0.0.1:9', startCommand }).httpServices[0]!
  expect(await external.startHttpService(id)).toMatchObject({
    ok: false,
    started,
    message: expect.stringContaining(message),
  })
})

const START = '# === Oltrane MCP 管理区（自动生成，请勿手改）==='
const END = '# === Oltrane MCP 管理区结束 ==='
const EMPTY = `${START}\n# （无启用的 MCP 插件）\n${END}`

function profile() {
  const dshHome = scratchDir()
  return { external: externalService({ getSettings: () => ({ dshHome }) }), file: profilePatchFile(dshHome) }
}

test('the profile reads back equal, with an entry for each enabled plug-in', async () => {
  const { external, file } = profile()
  const args = ['"甲" \'乙\'', 'C:\\a\\b', 'a: #b\n', END, '\u0085\u2028']
  external.savePlugin({ name: '地图', command: 'node', args, env: { KEY: 'a"b' } })
  external.savePlugin({ name: '关掉', command: 'node', enabled: false })
  const { id } = external.savePlugin({ name: '天气', url: 'http://a/mcp' }).plugins[2]!
  await external.applyPlugins()
  expect(await external.applyPlugins()).toEqual({ written: true, rows: 2, restarted: false })
  const [patch, ...others] = parse(readFileSync(file, 'utf8'))
  expect(others).toEqual([])
  expect(patch.insert.map(({ config }: { config: object }) => config)).toEqual([
    { serverName: '__', transport: 'stdio', command: 'node', args, env: { KEY: 'a"b' } },
    { serverName: `___${id.slice(0, 8)}`, transport: 'streamable-http', url: 'http://a/mcp' },
  ])
  expect(statSync(file).mode & 0o777).toBe(0o600)
})

test.each([
  ['text without a last line feed', 'a: 1', `a: 1\n${EMPTY}\n`],
  ['an earlier block', `a\r\n${EMPTY.replaceAll('Oltrane', 'QuorvaneAgent')}\r\nb`, `a\r\n${EMPTY}\r\nb`],
  ['a start alone', `${START}\nmine\n`, `${START}\nmine\n${EMPTY}\n`],
  ['an end alone', `${END}\nmine\n`, `${END}\nmine\n${EMPTY}\n`],
])('a profile with %s keeps what is foreign', async (_what, before, after) => {
  const { external, file } = profile()
  const behindGbk = (text: string) => Buffer.concat([Buffer.from([0x23, 0xd6, 0xd0, 0x0a]), Buffer.from(text)])
  ensureDir(dirname(file))
  writeFileSync(file, behindGbk(before))
  await external.applyPlugins()
  await external.applyPlugins()
  expect(readFileSync(file)).toEqual(behindGbk(after))
})
