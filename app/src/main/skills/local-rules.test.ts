/*
 * Checks the local commands a skill offers, from its manifest on disk to the finished list, and
 * then the preset patterns themselves. The first tests write one skill into a scratch home and ask
 * the services for its rules; the later ones call presetRules directly, for both path styles and
 * languages.
 */
import { join, posix, win32 } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { bareServices } from '../../../test/support/bare-services'
import { scratchDir } from '../../../test/support/scratch'
import { skillText, writeFiles } from '../../../test/support/skills'
import { presetRules } from './local-command-presets'

/**
 * The skill is written below the stubbed home, and rules() lists anew on each call, so it also
 * shows where a toggle moved the script. '../outside.py' lands beside the skill's folder: it
 * exists, but isn't the skill's.
 */
function listed(files: Record<string, string>) {
  const home = scratchDir()
  vi.stubEnv('DSH_HOME', home)
  onTestFinished(() => void vi.unstubAllEnvs())
  const { skills, settings } = bareServices(join(home, 'data'))
  const folder = join(home, 'skills/office')
  writeFiles(folder, { 'SKILL.md': skillText('office'), 'scripts/pdf_tools.py': '', '../outside.py': '', ...files })
  return { skills, settings, folder, rules: () => skills.list().find(({ name }) => name === 'office')!.localRules }
}

test('a skill offers its manifest’s rules, then the presets, and only scripts of its own; nothing is enabled', () => {
  // Just the last one leads to a usable file: its two backslashes become one separator, giving
  // scripts/pdf_tools.py. a.sh exists but isn't accepted as a script, and folder.py is a folder.
  const scripts = [
    '../outside.py',
    '/usr/bin/x.py',
    'C:\\x.py',
    'a.sh',
    'folder.py',
    'missing.py',
    'scripts\\\\pdf_tools.py',
  ]
  // One of these survives. The null is filtered out, 又一次 repeats a script and pattern already
  // kept, and an object that can't be made into text costs its own rule, not the list.
  const rules = [
    null,
    ...scripts.map(script => ({ script, pattern: '甲', timeoutMs: 5 })),
    { script: 'scripts/pdf_tools.py', pattern: '甲', name: '又一次' },
    { script: 'scripts/pdf_tools.py', pattern: '(' },
    { script: 'scripts/pdf_tools.py', pattern: 'a'.repeat(501) },
    { script: 'scripts/pdf_tools.py', pattern: { toString: 1 } },
  ]
  const skill = listed({ 'local-commands.json': `\uFEFF${JSON.stringify({ rules })}`, 'a.sh': '', 'folder.py/x': '' })
  expect(skill.rules().map(({ origin }) => origin)).toEqual(['manifest', 'preset', 'preset', 'preset'])
  const script = join(skill.folder, 'scripts/pdf_tools.py')
  expect(skill.rules()[0]).toMatchObject({ name: '推荐规则', script, timeoutMs: 10_000, sourceSkill: 'office' })
  expect(skill.settings.getRaw().localCommands).toEqual([])

  skill.skills.toggle(skill.skills.list().find(({ name }) => name === 'office')!.id)
  expect(skill.rules()[0]!.script).toContain(skill.skills.disabledDir())
})

/**
 * The patterns differ, so none counts as a repeat: the limit of 20 cuts the 25 and leaves the
 * presets no room.
 */
const many = Array.from({ length: 25 }, (_, number) => ({ script: 'scripts/pdf_tools.py', pattern: `${number}` }))

// 7 and null parse, but reading their rules throws; manifestRules then gives none, and the three
// presets remain.
test.each([
  ['{ broken', 3],
  ['7', 3],
  ['null', 3],
  [JSON.stringify(many), 20],
])('manifest %#: so many rules are left', (manifest, count) => {
  expect(listed({ 'local-commands.json': manifest }).rules()).toHaveLength(count)
})

test.each([
  ['Windows', win32, 'zh', 'D:\\资料\\'],
  ['elsewhere', posix, 'zh', '/资料/'],
  ['Windows', win32, 'en', 'D:\\files\\'],
  ['elsewhere', posix, 'en', '/files/'],
])('on %s each preset takes its own example, and nothing that only mentions a file', (_system, path, lang, folder) => {
  const rows = presetRules(path, lang)
  const matching = (text: string) => rows.filter(({ pattern }) => new RegExp(pattern, 'i').test(text))
  expect(rows).toHaveLength(11)
  for (const row of rows) {
    const [, example = ''] = /「(.+?)」/.exec(row.note)!
    expect(matching(example), example).toEqual([row])
    expect(row.pattern.length).toBeLessThanOrEqual(500)
    const captured = new RegExp(row.pattern, 'i').exec(example)![1]
    // The added spaces let a capture at either end of the example count as whole, while one cut
    // off inside a path fails.
    if (captured) expect(` ${example} `).toContain(` ${captured} `)
  }
  for (const mention of [
    ...['方案.docx', '招标文件.pdf', '清单.xlsx', '现场照片'].flatMap(name => [
      `请参考 ${folder}${name} 里的图片、文字和表格写一份总结`,
      `Write a summary of the pictures, text and tables in ${folder}${name}`,
      `Extract the text from ${folder}${name} and translate it`,
    ]),
    '请总结 https://example.com/news 的要点',
    '写一篇介绍录屏 30 秒和停止录屏的文章',
    'Sum up https://example.com/news as a Word document',
    'Record the screen for 30 seconds of each test in the log',
    'Stop recording absences in the timesheet',
  ]) {
    expect(matching(mention), mention).toEqual([])
  }
})

test('either mode knows the sentences of both languages', () => {
  const patterns = (lang: string) => presetRules(posix, lang).map(({ pattern }) => pattern)
  expect(patterns('zh')).toEqual(patterns('en'))
})
