/*
 * Runs a tool registry over real files and compares what callers get with what lies on the disk.
 * Each test makes its own registry, installs or imports tools, and then often changes their files
 * directly, as a user with an editor would. A restart gives a second registry over the same data,
 * which shows what was really stored and not just remembered. Several tests depend on the order of
 * their steps, because the time of a file, a frozen clock or a failing write decides the result.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { serve } from '../../../test/support/external'
import { scriptOf, toolRegistry } from '../../../test/support/tools'
import type { ToolDefinition, ToolRecord } from '../../shared/tools'

// Each row replaces part of a definition that is otherwise valid, and names a piece of the message
// expected.
test.each<[ToolDefinition, string]>([
  [{ name: ' ' }, '请填写工具名称'],
  [{ name: '长'.repeat(41) }, '工具名称最多 40 个字'],
  [{ name: '甲\n乙' }, '非法控制字符'],
  [{ desc: '' }, '请填写工具说明'],
  [{ params: [{ name: 'a' }, {}] }, '第 2 个参数没填参数名'],
  [{ params: [{ name: '1a' }] }, '参数名「1a」不合法'],
  [{ params: [{ name: 'a'.repeat(41) }] }, '不合法'],
  [{ params: [{ name: 'a' }, { name: ' a' }] }, '参数名「a」重复'],
  [{ code: '' }, '请填写业务函数代码'],
  [{ code: 'run' }, '代码太短'],
  [{ code: scriptOf('if (') }, '语法错误：Unexpected'],
  [{ code: 'module.exports = { runner() {} }' }, '必须导出一个 run 函数'],
  [{ entry: '../main.js' }, '入口文件名'],
  [{ runtime: 'http', http: { baseUrl: 'ftp://a' } }, '开头的基地址'],
  [{ runtime: 'mcp', mcp: { pluginId: 'p' } }, 'MCP 工具需要指定'],
])('refused, and nothing is written: %j', (definition, message) => {
  const { addScript, tools, folder } = toolRegistry()
  expect(() => addScript('', definition)).toThrow(message)
  // Both list and folder stay empty, so a definition has to be checked before anything is written.
  expect([tools.list(), readdirSync(folder)]).toEqual([[], []])
})

test('a tool keeps its function name, its code and three backups through its changes', () => {
  const { addScript, tools } = toolRegistry()
  // One path begins with a slash and must land inside the tool's folder; the other leads out of it
  // and must not be written.
  const files = [
    { path: '/lib/a.js', content: '1' },
    { path: '../out.js', content: '2' },
  ]
  const { id } = addScript('return 0', { name: 'Weather Query', files, timeoutMs: 900_000 })
  // Another spelling, but the same slug as "Weather Query", so the second tool gets a number.
  expect(addScript('', { name: 'weather-query' }).fnName).toBe('tool_weather_query_2')
  const chinese = addScript('')
  expect(chinese.fnName).toBe(`tool_t${chinese.id.slice(-4)}`)
  expect(['lib/a.js', '../out.js'].map(file => existsSync(join(tools.toolDir(id), file)))).toEqual([true, false])
  // The 900,000 that were asked for are cut to the limit.
  expect(tools.get(id)?.timeoutMs).toBe(600_000)
  // Neither a function name nor code is given here, and both have to survive the new name.
  expect(tools.install({ name: '改名', desc: '新' }, { id }).fnName).toBe('tool_weather_query')
  expect(tools.readCode(id)).toBe(scriptOf('return 0'))

  // Only the date is faked; timers go on running as usual.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  // Each save puts away the code before it: at second 1 "return 0", at second 4 "return 3". The
  // last save comes in the same second with the same code and must not replace that backup. Of the
  // four, the three newest remain.
  for (const second of [1, 2, 3, 4, 4]) {
    vi.setSystemTime(new Date(2030, 0, 2, 3, 4, second))
    tools.install({ name: '改名', desc: '新', code: scriptOf(`return ${second}`) }, { id })
  }
  const backups = readdirSync(tools.toolDir(id)).filter(name => name.includes('.bak-'))
  expect(backups).toEqual([2, 3, 4].map(second => `main.js.bak-20300102-03040${second}`))
  expect(readFileSync(join(tools.toolDir(id), backups[2]!), 'utf8')).toBe(scriptOf('return 3'))

  tools.remove(id)
  // Removing only renames the folder. The clock still stands, so the time in its name can be
  // compared exactly.
  expect(readdirSync(tools.toolsRoot()).filter(name => name.startsWith(id))).toEqual([`${id}.trash-${Date.now()}`])
  expect(() => tools.remove(id)).toThrow('工具不存在')
  // Even a tail of 0 gives one entry, the latest.
  expect(tools.auditTail(0)).toMatchObject([{ kind: 'remove', toolId: id, name: '改名' }])
})

test('a token that is written into tool.json holds from the next call on, whatever the window does with the tool', async () => {
  const { add, tools, restart } = toolRegistry()
  const seen: unknown[] = []
  const baseUrl = await serve((request, response) => {
    seen.push(`${request.headers.token} ${request.url}`)
    response.end()
  })
  // What a window holds after opening the tool. It grows stale with every edit below.
  const opened = add({
    runtime: 'http',
    params: [{ name: 'a' }, { name: 'b' }],
    http: { baseUrl, headers: { token: '1' }, path: '/x' },
  })
  const { id } = opened
  const file = join(tools.toolDir(id), 'tool.json')
  // Changes the file without telling the registry, which has to notice by itself.
  const edit = (change: (tool: ToolRecord) => void) => {
    const tool = JSON.parse(readFileSync(file, 'utf8'))
    change(tool)
    writeFileSync(file, JSON.stringify(tool))
  }
  await tools.invoke(id)
  edit(({ http }) => (http!.headers = { token: '22' }))
  await tools.invoke(id)
  edit(({ http, params }) => {
    http!.headers = { token: '333' }
    params[1]!.default = '新值'
  })
  // Flipping the switch after an edit must not bring back the token that the registry knew before.
  tools.setEnabled(id, true)
  await tools.invoke(id)
  edit(({ http }) => (http!.headers = { token: '4444' }))
  // Built on the stale copy, so it still holds token 1. Only the description, the path and the
  // first parameter's description were changed in the window.
  const typed = {
    ...opened,
    desc: '新',
    http: { ...opened.http!, path: '/y' },
    params: opened.params.with(0, { ...opened.params[0]!, desc: '甲' }),
  }
  // With the opened state beside the typed one, the window's own changes can be told from values
  // that are merely old. So the path /y comes from the window and the token 4444 from the file.
  await tools.test(id, {}, { ...typed, opened })
  const saved = tools.install({ ...typed, opened }, { id })
  await restart().invoke(id)
  expect(seen).toEqual(['1 /x', '22 /x', '333 /x', '4444 /y', '4444 /y'])
  // The first parameter has the window's description, the second the default written into the
  // file: both edits are kept.
  expect(saved).toMatchObject({ desc: '新', params: [{ desc: '甲' }, { default: '新值' }] })

  // The comma at the end makes this invalid JSON. The switch may write the file anew, but what
  // stood there must be kept beside it.
  writeFileSync(file, '{"http": 5,}')
  tools.setEnabled(id, false)
  expect(readFileSync(`${file}.bak`, 'utf8')).toBe('{"http": 5,}')
})

test('hand edits, the switch and the counts hold after a restart; nonsense in a file harms nobody', async () => {
  const { addScript, tools, restart, common } = toolRegistry()
  const ids = ['edited', 'off', 'broken', 'odd'].map(name => addScript('return 1', { name }).id)
  const [edited, off, broken, odd] = ids as [string, string, string, string]
  const write = (id: string, text: string) => writeFileSync(join(tools.toolDir(id), 'tool.json'), text)
  await tools.invoke(edited)
  tools.setEnabled(off, false)
  await tools.invoke(broken)
  // The registry is closed before its files are changed by hand and a second one reads them.
  await tools.dispose()
  // Begins with a byte order mark and has an empty entry among the parameters; both are tolerated.
  // The 99 calls are not believed: the count stays at the one real call.
  write(edited, `\uFEFF${JSON.stringify({ params: [null, { name: 'city' }], calls: 99 })}`)
  write(broken, '{')
  // Valid JSON with the wrong type nearly everywhere. The tool stays usable, with no parameters.
  write(odd, JSON.stringify({ params: 'none', entry: null, name: 5, fnName: null, http: 3 }))

  const again = restart()
  expect(ids.map(id => again.get(id))).toMatchObject([
    { params: [{ name: 'city', type: 'string' }], calls: 1 },
    { enabled: false, usable: false },
    { name: 'broken', calls: 1 },
    { paramCount: 0, usable: true },
  ])
  // The disabled tool and the unknown id drop out without an error, and the rest keep their order.
  const bound = again.resolveBound([...ids, 'gone'])
  expect(bound.map(tool => again.buildSchema(tool).function.name)).toEqual([
    'tool_edited',
    'tool_broken',
    `tool_5_${odd.slice(-4)}`,
  ])
  expect(again.describeForAgent(bound)).toContain('1) 工具名 tool_edited｜「edited」：说明｜参数：city:string\n')
  expect(await again.test(off)).toMatchObject({ ok: false, error: '工具「off」已禁用' })
  // A refused run isn't counted.
  expect(again.get(off)?.calls).toBe(0)
  common.scope = 'other'
  expect(again.list()).toEqual([])
})

test('what was saved by hand in GBK is neither garbled nor lost', () => {
  const { addScript, tools, restart } = toolRegistry()
  const { id, entryPath } = addScript('')
  const folder = tools.toolDir(id)
  // Latin-1 writes each of the four characters as one byte, which yields the GBK form of the word
  // without an encoder. The rest of both texts is ASCII and the same in either encoding.
  const inGbk = (text: string) => Buffer.from(text.replace('钢筋', '\xb8\xd6\xbd\xee'), 'latin1')
  writeFileSync(join(folder, 'tool.json'), inGbk('{ "name": "钢筋" }'))
  writeFileSync(entryPath, inGbk('// 钢筋'))
  expect(restart().get(id)?.name).toBe('钢筋')
  tools.install({ name: '甲', desc: '乙', code: scriptOf('') }, { id })
  const backup = readdirSync(folder).find(name => name.includes('.bak-'))!
  // Compared as bytes: the backup has to be the file as it was, not its text written again in
  // another encoding.
  expect(readFileSync(join(folder, backup))).toEqual(inGbk('// 钢筋'))
})

test('a full audit log makes room', () => {
  const { tools } = toolRegistry()
  // Two mebibytes and a line break, so the next entry finds the log full.
  writeFileSync(tools.auditPath(), `${'x'.repeat(2 * 1024 * 1024)}\n`)
  tools.audit({ kind: 'flow-run' })
  // The pattern covers the whole file: the new entry stands alone, and the old text has moved to
  // the file ending in ".1".
  expect(readFileSync(tools.auditPath(), 'utf8')).toMatch(/^\{"at":\d+,"kind":"flow-run"\}\n$/)
  expect(existsSync(`${tools.auditPath()}.1`)).toBe(true)
})

test('a declaration waits for its code, and is described as it was declared', async () => {
  const { tools } = toolRegistry()
  // Exactly as long as a parameter's name may be, so the two names below differ only in what is
  // cut off.
  const long = 'a'.repeat(40)
  const properties = {
    'user-id': { type: ['integer', 'null'], enum: [1, 2], description: '用户' },
    user_id: {},
    [`${long}1`]: {},
    [`${long}2`]: {},
  }
  // U+2028 ends a line in JavaScript. Copied as it is into a line comment of the generated code,
  // this name would leave "throw 1" to run.
  const declared = {
    name: 'price\u2028throw 1',
    description: '查价',
    parameters: { properties, required: ['user-id'] },
  }
  const tool = tools.importFromJson(JSON.stringify({ type: 'function', function: declared }))
  // "user-id" becomes user_id, so the real user_id has to take _2. The last name is already 40
  // long, so it gives up two letters for its suffix and stays within the limit.
  expect(tool.params.map(({ name }) => name)).toEqual(['user_id', 'user_id_2', long, `${long.slice(2)}_2`])
  expect(tools.buildSchema(tool).function.parameters).toMatchObject({
    properties: { user_id: { type: 'number', description: '用户', enum: [1, 2] } },
    required: ['user_id'],
  })
  const save = (code: string) => tools.install({ name: 'price', desc: '查价', code }, { id: tool.id })
  // Saving the placeholder unchanged doesn't make it an implementation, and the tool stays off.
  expect(save(tools.readCode(tool.id))).toMatchObject({ needsImpl: true, enabled: false, source: 'import-json' })
  expect((await tools.invoke(tool.id)).error).toContain('只导入了声明')
  expect(save(tools.template()).needsImpl).toBe(false)
  // Real code alone doesn't switch the tool on; that takes a step of its own.
  tools.setEnabled(tool.id, true)
  expect((await tools.test(tool.id, { keyword: ' 钢 ' })).result).toMatchObject({ ok: true, echo: '钢' })
})

test('in English the code that a user is to go on with is English', () => {
  vi.stubEnv('QUOR_VANE_LANG', 'en')
  onTestFinished(() => void vi.unstubAllEnvs())
  const { tools } = toolRegistry()
  const { id, name, desc } = tools.importFromJson(JSON.stringify({ name: 'price', description: 'Looks up a price' }))
  const code = tools.readCode(id)
  // Covers the placeholder of the import as well as the template for new tools.
  expect(code + tools.template()).not.toMatch(/\p{Script=Han}/u)
  // The English mark has to be recognized in saved code just like the Chinese one.
  expect(tools.install({ name, desc, code }, { id }).needsImpl).toBe(true)
})

test("a switch holds though tool.json can't be replaced, and an edit by hand counts again", () => {
  const { addScript, tools, restart } = toolRegistry()
  const { id } = addScript('')
  const manifest = join(tools.toolDir(id), 'tool.json')
  const old = readFileSync(manifest, 'utf8')
  // Makes the file far older than the switch that follows, so the switch is the later word.
  utimesSync(manifest, 1, 1)
  // A folder in the place of the temporary file makes writing the new tool.json fail.
  mkdirSync(`${manifest}.tmp`)
  tools.setEnabled(id, false)
  expect(readFileSync(manifest, 'utf8')).toBe(old)
  expect(restart().get(id)?.enabled).toBe(false)
  // The same text as before, and only its time is newer. That alone makes the file count again
  // over the stored switch.
  writeFileSync(manifest, old)
  // A file's time may lie some milliseconds behind the clock.
  utimesSync(manifest, new Date(), new Date(Date.now() + 1000))
  expect(restart().get(id)?.enabled).toBe(true)
})

test("when a tool's record can't be saved, its code stays too", () => {
  const { addScript, tools, common } = toolRegistry()
  const { id } = addScript('return 1')
  // Fails once only, so later writes to the records work normally.
  vi.spyOn(common.records, 'set').mockImplementationOnce(() => {
    throw new Error('ENOSPC')
  })
  expect(() => tools.install({ name: '甲', desc: '乙', code: scriptOf('return 2') }, { id })).toThrow('ENOSPC')
  // Code and record change together or not at all; otherwise new code would run under the old
  // declaration.
  expect(tools.readCode(id)).toBe(scriptOf('return 1'))
})
