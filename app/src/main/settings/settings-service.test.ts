/*
 * Tests SettingsService from the outside, with an in-memory store and scratch folders for scripts
 * and the audit log. Values enter in two ways, stored before the service starts or sent through
 * `set`, and are read back from the public lists and copies. Later tests follow the two script
 * lists through saving, toggling, changed files and their limits. Services started on the same
 * store show what lasts beyond one instance.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { memoryCommon } from '../../../test/support/memory-common'
import { scratchDir } from '../../../test/support/scratch'
import type { LocalCommandRule } from '../../shared/settings'
import { SettingsService } from '.'

// Points to a folder that doesn't exist, so no brand file is found and titles stay as the settings
// have them. Tests of branding set their own folder.
beforeEach(() => void vi.stubEnv('OLTRANE_RESOURCES', join(scratchDir(), 'none')))
afterEach(() => void vi.unstubAllEnvs())

/**
 * The record has to be in the store before the first service starts, because it is shaped when
 * opened. Each call of `start` makes another service on the same store and folder, like a restart.
 */
function settingsIn(stored?: Record<string, unknown>) {
  const common = memoryCommon()
  if (stored) common.storeWrite(common.secretProtector(), 'settings', stored)
  const folder = scratchDir()
  const start = () => new SettingsService({ ...common, getUserDataDir: () => folder })
  return { common, folder, start, settings: start() }
}

function scriptIn(folder: string, name = 'clean.py', content = 'print(1)'): string {
  const path = join(folder, name)
  writeFileSync(path, content)
  return path
}

// These settings have a shape for loading as well as for sending. An amount of 0 or less falls
// back to its default, so 0 rounds become 30, while a count goes to the nearest bound, so -3
// becomes 0. An empty text and null count as the number 0, not as missing: they end at the lower
// bounds 1 and 1000. Text that is no number gives the default.
test.each([
  ['maxToolRounds', 0, 30],
  ['maxToolRounds', -5, 30],
  ['maxToolRounds', 500, 200],
  ['maxToolRounds', 2.5, 3],
  ['toolResultMaxChars', 'many', 3000],
  ['toolResultCompactAfter', -3, 0],
  ['toolResultCompactAfter', 0.4, 0],
  ['toolResultCompactAfter', 'x', 0],
  ['taskDetailKeepCount', '', 1],
  ['kbMaxVectorChunks', null, 1000],
  ['kbCacheDir', ' /mnt/cache ', '/mnt/cache'],
] as const)('%s: %j becomes %j, stored or sent', (name, value, expected) => {
  expect(settingsIn({ [name]: value }).settings.getRaw()[name]).toBe(expected)
  expect(settingsIn().settings.set({ [name]: value })[name]).toBe(expected)
})

// Shaped only when sent. 'x' gives NaN and 0 is falsy, so both become the default port, while any
// other number stays as it is. The vector mode is compared exactly, so other capitals mean
// 'local'.
test.each([
  ['backendPort', 'x', 3210],
  ['backendPort', 0, 3210],
  ['backendPort', 99_999, 99_999],
  ['vectorMode', 'OpenAI', 'local'],
  ['appTitle', '  标题 ', '标题'],
  ['kbEnabled', 0, false],
] as const)('%s: %j sent by the page is kept as %j', (name, value, expected) => {
  expect(settingsIn().settings.set({ [name]: value })[name]).toBe(expected)
})

test('secrets stay in the main process, and the mask that comes back keeps them', () => {
  const { settings, start } = settingsIn()
  // An unset secret is shown as empty and not as the mask, so the page can tell whether there is
  // one.
  expect(settings.get()).toMatchObject({ vectorApiKey: '', remoteToken: '' })
  const answer = settings.set({ vectorApiKey: ' sk-1 ', remoteToken: 'token-1' })
  expect(answer).toMatchObject({ vectorApiKey: '******', remoteToken: '******' })
  // Sends back the whole answer, masks included, as the page does. `set` must skip them, or the
  // mask would replace the real values.
  settings.set(answer)
  expect(start().getRaw()).toMatchObject({ vectorApiKey: 'sk-1', remoteToken: 'token-1' })
  // An empty text is not the mask, so this is how a secret is cleared.
  expect(settings.set({ vectorApiKey: '' }).vectorApiKey).toBe('')
})

// `tavrinDir` has no field, so `set` passes over it in the patch, yet the stored value is carried
// along each time the record is loaded and saved.
test('a setting that we do not know survives, but cannot be sent', () => {
  const { settings, start } = settingsIn({ tavrinDir: '/data/tavrin', maxToolRounds: 5 })
  settings.set({ tavrinDir: '/elsewhere', dshCommand: 'dsh2' })
  expect(start().getRaw()).toMatchObject({ tavrinDir: '/data/tavrin', maxToolRounds: 5, dshCommand: 'dsh2' })
})

test('settings that could not be written are not in force', () => {
  const common = memoryCommon()
  const settings = new SettingsService({
    ...common,
    getUserDataDir: scratchDir,
    // Fails on writing only. The error must reach the caller, and the value in memory must still
    // be the old one, here the default of 30.
    storeWrite: () => {
      throw new Error('disk full')
    },
  })
  expect(() => settings.set({ maxToolRounds: 7 })).toThrow('disk full')
  expect(settings.getRaw().maxToolRounds).toBe(30)
})

test('a branded copy brings a title for users without one', () => {
  const resources = scratchDir()
  vi.stubEnv('OLTRANE_RESOURCES', resources)
  writeFileSync(
    join(resources, 'brand.json'),
    JSON.stringify({ appTitle: ' 某某助手 ', appBrand: 'data:image/png;base64,AA' }),
  )
  expect(settingsIn().settings.get()).toMatchObject({ appTitle: '某某助手', appBrand: 'data:image/png;base64,AA' })
  // The user's own title wins; the brand only fills an empty one.
  expect(settingsIn({ appTitle: '我的' }).settings.get().appTitle).toBe('我的')
  // A brand file that can't be parsed is passed over, and the settings load without it.
  writeFileSync(join(resources, 'brand.json'), 'not json')
  expect(settingsIn().settings.get().appTitle).toBe('')
})

/**
 * The least that makes a valid rule. The script needn't exist: a rule is accepted by the form of
 * its path, and its absence shows only in the view.
 */
const complete = { pattern: '录屏\\s*(\\d+)\\s*秒', script: '/opt/record.py' }

// The last pattern has 501 characters, one over the limit. Cut to 500 it would end in `|`, and
// that empty alternative matches every text, which is why long patterns are refused and not
// shortened.
test.each([
  ['a relative script', { script: 'record.py' }],
  ['a program', { script: '/opt/record.exe' }],
  ['a pattern that does not compile', { pattern: '(' }],
  ['a blank pattern', { pattern: '  ' }],
  ['a pattern too long to keep whole', { pattern: `${'a'.repeat(499)}|b` }],
])('a rule with %s is refused with a message, also among others', (_what, fault) => {
  const { settings } = settingsIn()
  expect(settings.localCommandsSave({ ...complete, ...fault })).toMatchObject({
    ok: false,
    message: expect.any(String),
  })
  expect(settings.localCommandsSaveMany([{ ...complete, ...fault }])).toMatchObject({ ok: false })
  // Among several rules the faulty one is left out and the rest are saved. Only a call with no
  // usable rule at all is refused.
  expect(settings.localCommandsSaveMany([{ ...complete, ...fault }, complete])).toMatchObject({ ok: true, added: 1 })
  expect(settings.localCommandsList()).toHaveLength(1)
})

test('a rule is brought into shape, and a later save keeps its first date', () => {
  const { settings } = settingsIn()
  // The template splits into 'start', two blank lines and '--long '. Blank lines are dropped, but
  // the space at the end of an argument is kept.
  const answer = settings.localCommandsSave({
    ...complete,
    argsTemplate: 'start\r\n\n  \n--long ',
    timeoutMs: 5000,
    name: 'n'.repeat(80),
    addedAt: 'then',
  })
  const rule = settings.localCommandsList()[0]!
  expect(answer).toEqual({ ok: true, list: [rule] })
  expect(rule).toMatchObject({ argsTemplate: ['start', '--long '], timeoutMs: 10_000, enabled: true, exists: false })
  expect(rule.name).toHaveLength(60)

  // The same id replaces the stored rule whole: the missing timeout returns to its default of
  // 900_000, and only the first date is carried over.
  settings.localCommandsSave({ ...complete, id: rule.id, timeoutMs: undefined, enabled: false })
  expect(settings.localCommandsList()).toMatchObject([
    { id: rule.id, addedAt: 'then', timeoutMs: 900_000, enabled: false },
  ])
  settings.localCommandsToggle(rule.id, true)
  expect(settings.localCommandsList()[0]!.enabled).toBe(true)
  settings.localCommandsRemove(rule.id)
  expect(settings.localCommandsList()).toEqual([])
})

test("a skill's rules are enabled once, with the script's fingerprint, which tells a change", () => {
  const { settings, folder } = settingsIn()
  const script = scriptIn(folder)
  const rule = { ...complete, script, sourceSkill: 'recorder' }
  // Neither copy brings an id, so each gets a new one. The second is recognized by its script and
  // pattern and counts as an update of the first.
  expect(settings.localCommandsSaveMany([rule, rule])).toMatchObject({ ok: true, added: 1, updated: 1 })
  settings.localCommandsToggle(settings.localCommandsList()[0]!.id, false)
  // Saving a skill's rules again switches on a rule that was turned off, under the id it already
  // had.
  expect(settings.localCommandsSaveMany([rule])).toMatchObject({ added: 0, updated: 1 })
  expect(settings.localCommandsList()).toMatchObject([{ enabled: true, exists: true, changed: false }])
  // The rule names a source skill, so the script was hashed on saving; new content no longer fits
  // that fingerprint.
  writeFileSync(script, 'print(2)')
  expect(settings.localCommandsList()).toMatchObject([{ changed: true }])
})

test('what would pass a hundred rules is refused whole', () => {
  const { settings } = settingsIn()
  // All share one script, so the pattern alone makes each a rule of its own.
  const rules = (count: number) =>
    Array.from({ length: count }, (_none, index) => ({ ...complete, pattern: `p${index}` }))
  settings.localCommandsSaveMany(rules(99))
  // Ids hold the time and the position in the list. Rules made in the same millisecond differ by
  // position only.
  expect(new Set(settings.localCommandsList().map(({ id }) => id)).size).toBe(99)
  // 99 and 2 would make 101. Nothing is saved, not even the one that would still fit, which the
  // next call then adds as the hundredth.
  expect(
    settings.localCommandsSaveMany([
      { ...complete, pattern: 'x' },
      { ...complete, pattern: 'y' },
    ]),
  ).toMatchObject({
    ok: false,
    message: expect.stringContaining('100'),
  })
  expect(settings.localCommandsSave({ ...complete, pattern: 'x' })).toMatchObject({ ok: true })
  expect(settings.localCommandsSave({ ...complete, pattern: 'y' })).toMatchObject({ ok: false })
  // p0 to p98 are stored already and would be updates, but p99 is new and would be number 101, so
  // the updates are refused along with it.
  expect(settings.localCommandsSaveMany(rules(100))).toMatchObject({ ok: false })
  expect(settings.localCommandsList()).toHaveLength(100)
})

test('the whitelist follows a script through its changes, and the audit log tells the story', () => {
  const { settings, folder } = settingsIn()
  const script = scriptIn(folder)
  expect(settings.scriptWhitelistAdd({ path: ` ${script} `, note: '录屏' })).toMatchObject({
    ok: true,
    list: [{ path: script, note: '录屏', enabled: true, fingerprintOk: true }],
  })
  writeFileSync(script, 'changed')
  expect(settings.scriptWhitelistList()).toMatchObject([{ exists: true, fingerprintOk: false }])
  // Switching off works although the content has changed; switching on again does not.
  expect(settings.scriptWhitelistToggle(script, false)).toMatchObject({ ok: true })
  expect(settings.scriptWhitelistToggle(script, true)).toEqual({
    ok: false,
    message: '脚本内容已改动，指纹不一致：请先「重新确认」再启用',
  })
  // Confirming makes the fingerprint fit but leaves the script switched off.
  expect(settings.scriptWhitelistReconfirm(script)).toMatchObject({ list: [{ fingerprintOk: true, enabled: false }] })
  expect(settings.scriptWhitelistToggle(script, true)).toMatchObject({ list: [{ enabled: true }] })
  expect(settings.scriptWhitelistRemove(`${script}/`)).toEqual({ ok: true, list: [] })

  const lines = readFileSync(join(folder, 'script-guard-audit.log'), 'utf8').trim().split('\n')
  // Five lines for six attempts: the refused enabling changed nothing and left no line.
  expect(lines.map(line => JSON.parse(line).action)).toEqual(['add', 'disable', 'reconfirm', 'enable', 'remove'])
  // The third line is the reconfirmation, the one action that records both the old and the new
  // fingerprint.
  expect(Object.keys(JSON.parse(lines[2]!))).toEqual(['time', 'kind', 'action', 'path', 'oldSha256', 'sha256'])
})

test('scripts that cannot be trusted are refused with the reason', () => {
  const { settings, folder } = settingsIn()
  // A folder with a script's ending gets past the checks of type and existence, and fails only
  // when its content is to be hashed.
  mkdirSync(join(folder, 'folder.py'))
  const refusal = (path: string) => {
    const answer = settings.scriptWhitelistAdd({ path })
    return answer.ok ? 'accepted' : answer.message
  }
  expect(refusal(' ')).toBe('请选择要放行的脚本文件')
  expect(refusal('clean.py')).toBe('脚本路径必须是绝对路径')
  expect(refusal(scriptIn(folder, 'tool'))).toBe(
    '只支持脚本文件（.py / .ps1 / .bat / .cmd / .js / .mjs），当前是 未知类型',
  )
  // The message is about the missing file, so the ending in capitals was accepted as a script.
  expect(refusal('/none/x.PY')).toBe('文件不存在：/none/x.PY')
  expect(refusal(join(folder, 'folder.py'))).toContain('无法读取脚本内容')
  expect(settings.scriptWhitelistToggle('/none/x.py', true)).toEqual({ ok: false, message: '该脚本不在白名单中' })
})

test('a full whitelist takes a listed script again, but no new one', () => {
  const folder = scratchDir()
  const scripts = Array.from({ length: 201 }, (_none, index) => scriptIn(folder, `${index}.py`))
  // The fingerprints have the right form but don't belong to the files. Loading checks the form
  // only, so the entries are kept.
  const scriptWhitelist = scripts.map(path => ({ path, sha256: 'a'.repeat(64), enabled: false }))
  // The entry with the short fingerprint is dropped and takes no place. The first 200 scripts fill
  // the list, and the last one, index 200, is cut off.
  const { settings } = settingsIn({ scriptWhitelist: [{ path: 'x', sha256: 'short' }, ...scriptWhitelist] })
  expect(settings.scriptWhitelistList()).toHaveLength(200)
  expect(settings.scriptWhitelistAdd({ path: scripts[200] })).toMatchObject({ ok: false })
  expect(settings.scriptWhitelistAdd({ path: scripts[0] })).toMatchObject({ ok: true })
  // Adding it again moved it from the front to the end, with its real fingerprint and switched on.
  expect(settings.scriptWhitelistList().at(-1)).toMatchObject({ path: scripts[0], enabled: true, fingerprintOk: true })
  rmSync(scripts[0]!)
  expect(settings.scriptWhitelistList().at(-1)).toMatchObject({
    exists: false,
    currentSha256: '',
    fingerprintOk: false,
  })
})

test('stored lists that make no sense are left out', () => {
  const rule = { ...complete, id: 'a' } as unknown as LocalCommandRule
  // Null is skipped before it is looked at, the text 'x' has no pattern, and an empty script is no
  // absolute path, so one rule remains. A whitelist that is no array becomes an empty list.
  const { settings } = settingsIn({ localCommands: [null, 'x', rule, { ...rule, script: '' }], scriptWhitelist: 'x' })
  expect(settings.getRaw().localCommands).toMatchObject([{ id: 'a', name: '本地命令' }])
  expect(settings.getRaw().scriptWhitelist).toEqual([])
})
