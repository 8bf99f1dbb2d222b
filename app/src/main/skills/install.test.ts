import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Zippable, zipSync } from 'fflate'
import { describe, expect, test, vi } from 'vitest'
import { scratchDir } from '../../../test/support/scratch'
import { skillMachine, skillText, writeFiles } from '../../../test/support/skills'
import { NAME_CLASH } from '../../shared/skills'

const bytes = (text: string) => new TextEncoder().encode(text)
/** Each folder holds the one before it twice. */
const doubling = (levels: number): Zippable => ({
  '0/a': new Uint8Array(16 * 2 ** 20),
  ...Object.fromEntries(
    Array.from({ length: levels }, (_, level) =>
      ['a', 'b'].map(name => [`${level + 1}/${name}`, link(`../${level}`)]),
    ).flat(),
  ),
})
const link = (target: string): Zippable[string] => [bytes(target), { os: 3, attrs: 0o120777 << 16 }]
const filesIn = (dir: string) => (readdirSync(dir, { recursive: true }) as string[]).sort()

function zipFile(content: Zippable | Buffer): string {
  const file = join(scratchDir(), 'download.ZIP')
  writeFileSync(file, Buffer.isBuffer(content) ? content : zipSync(content as Zippable))
  return file
}

describe('a zip file', () => {
  test('installs the skill that lies nearest to its top, with the files that its links point to', async () => {
    const { skills, enabled, stage } = skillMachine()
    const file = zipFile({
      'repo-main/.claude/skills/deep/SKILL.md': bytes(skillText('deep')),
      'repo-main/report/SKILL.md': bytes(skillText('report')),
      'repo-main/report/scripts/run.py': bytes('print(1)'),
      'repo-main/report/also.md': link('guide.md'),
      'repo-main/report/guide.md': link('../docs/guide.md'),
      'repo-main/report/loop': link('.'),
      'repo-main/docs/guide.md': bytes('How to'),
    })
    expect(await skills.upload({ files: [file] })).toMatchObject([{ name: 'report', source: 'user', enabled: true }])
    expect(filesIn(join(enabled, 'report'))).toEqual([
      'SKILL.md',
      'also.md',
      'guide.md',
      'scripts',
      join('scripts', 'run.py'),
    ])
    expect(readFileSync(join(enabled, 'report', 'also.md'), 'utf8')).toBe('How to')
    expect(readdirSync(stage)).toEqual([])
  })

  test('names the skills that it holds beside the installed one', async () => {
    const { skills, warnings } = skillMachine()
    const file = zipFile({
      'repo-main/skills/report/SKILL.md': bytes(skillText('report')),
      'repo-main/skills/report/templates/SKILL.md': bytes('---\nname: <name>\n---\n'),
      'repo-main/more/skills/table/SKILL.md': bytes(skillText('table')),
      'repo-main/.other-tool/skills/report/SKILL.md': bytes(skillText('report')),
      'repo-main/more/skills/broken/SKILL.md': bytes('no front matter'),
    })
    const { results } = await skills.batchUpload({ files: [file] })
    const notice = expect.stringMatching(/只安装了「report」，未安装：(table、broken|broken、table)。/)
    expect(results).toEqual([{ name: 'report', ok: true, error: '', notice }])
    expect(warnings).toEqual([{ name: 'report', message: notice }])
  })

  const gbk = { 通知: [0xcd, 0xa8, 0xd6, 0xaa], 说明: [0xcb, 0xb5, 0xc3, 0xf7] }
  test.each<[string, number, number[], number[], string[]]>([
    // By itself, the first of the two names could be UTF-8.
    ['GBK', 0, gbk.通知, gbk.说明, ['SKILL.md', '说明.md']],
    ['GBK that could be UTF-8', 0, gbk.通知, gbk.通知, ['SKILL.md', '通知.md']],
    ['UTF-8', 0, [...bytes('报告')], [...bytes('说明')], ['SKILL.md', '说明.md']],
    ['UTF-8 with nothing but accents', 3, [...bytes('éé')], [...bytes('éé')], ['SKILL.md', 'éé.md']],
  ])('may name its files in %s without saying so', async (_what, os, folder, file, expected) => {
    const { skills, enabled } = skillMachine()
    // Plain letters go in, and other bytes then take their places.
    const letters = ['x'.repeat(folder.length), 'y'.repeat(file.length)] as const
    const entries = { [`${letters[0]}/SKILL.md`]: skillText('report'), [`${letters[0]}/${letters[1]}.md`]: '' }
    const archive = Buffer.from(
      zipSync(Object.fromEntries(Object.entries(entries).map(([name, text]) => [name, [bytes(text), { os }]]))),
    )
    const replace = (text: string, name: number[]) => {
      for (let at = archive.indexOf(text); at >= 0; at = archive.indexOf(text)) Buffer.from(name).copy(archive, at)
    }
    replace(letters[0], folder)
    replace(letters[1], file)
    await skills.upload({ files: [zipFile(archive)] })
    expect(filesIn(join(enabled, 'report'))).toEqual(expected)
  })

  test.each<[string, Zippable, string]>([
    ['a path that climbs out', { '../../evil.txt': bytes('x') }, '../../evil.txt'],
    ['the same with backslashes', { '..\\..\\evil.txt': bytes('x') }, '../../evil.txt'],
    ['an absolute path', { '/tmp/evil.txt': bytes('x') }, '/tmp/evil.txt'],
    ['a drive letter', { 'C:/evil.txt': bytes('x') }, 'C:/evil.txt'],
    ['a link that leads out', { way: link('../../..'), 'way/evil.txt': bytes('x') }, 'way'],
    ['a link to an absolute path', { way: link('/etc/passwd') }, '/etc/passwd'],
  ])('with %s writes nothing and says why', async (_what, entries, culprit) => {
    const { skills, root } = skillMachine()
    const file = zipFile({ 'SKILL.md': bytes(skillText('report')), ...entries })
    await expect(skills.upload({ files: [file] })).rejects.toThrow(/^压缩包解压失败：.*（请先把压缩包手动解压成文件夹/)
    await expect(skills.upload({ files: [file] })).rejects.toThrow(culprit)
    expect(filesIn(root).filter(name => /evil|SKILL/.test(name))).toEqual([])
    expect(existsSync('/tmp/evil.txt')).toBe(false)
  })

  test.each([
    ['no skill', { 'README.md': bytes('x') }, '压缩包内未找到 SKILL.md'],
    ['a small archive that would fill the disk', { a: new Uint8Array(257 * 2 ** 20) }, '解压后过大'],
    ['one whose links would copy without end', doubling(8), '解压后过大'],
    ['no archive', Buffer.from('not a zip file at all, only its name'), '压缩包解压失败'],
  ])('that is %s is refused', async (_what, content, message) => {
    await expect(skillMachine().skills.upload({ files: [zipFile(content)] })).rejects.toThrow(message)
  })
})

describe('a folder or a file', () => {
  const text = `${skillText('notice', '说明')}说明`
  const inGbk = Buffer.from(text.replaceAll('说明', '\xcb\xb5\xc3\xf7'), 'latin1')
  test.each([
    ['GBK', inGbk],
    ['UTF-16', Buffer.from(`\uFEFF${text}`, 'utf16le')],
  ])('written in %s is read as it is meant, and loses nothing when it is promoted', async (_what, content) => {
    const { skills, reports } = skillMachine()
    const file = join(scratchDir(), 'SKILL.md')
    writeFileSync(file, content)
    expect(await skills.upload({ files: [file] })).toMatchObject([{ description: '说明' }])
    await vi.waitFor(() => expect(reports).toMatchObject([{ ok: true }]))
    expect(skills.readSkillContent('notice')).toBe(text)
    skills.promoteToSystemSkill({ name: 'notice', newName: 'notice' })
    expect(skills.readSkillContent('notice')).toBe(text)
  })

  test('keeps what its links lead to, inside it and beside it', async () => {
    const { skills, enabled } = skillMachine()
    const dir = writeFiles(scratchDir(), { 'a/SKILL.md': skillText('a'), 'shared/run.py': 'print(1)' })
    symlinkSync(join('..', 'shared'), join(dir, 'a', 'scripts'))
    symlinkSync('SKILL.md', join(dir, 'a', 'README.md'))
    await skills.upload({ files: [join(dir, 'a')] })
    rmSync(join(dir, 'a'), { recursive: true })
    const texts = ['scripts/run.py', 'README.md'].map(file => readFileSync(join(enabled, 'a', file), 'utf8'))
    expect(texts).toEqual(['print(1)', skillText('a')])
  })

  test('each that cannot be installed says why, and the others are', async () => {
    const { skills, enabled } = skillMachine()
    const dir = writeFiles(scratchDir(), {
      'good/SKILL.md': skillText('good'),
      'bare/README.md': '',
      'Upper.md': skillText('Upper'),
      'nameless.md': '---\ndescription: x\n---\n',
      'picture.png': '',
      'single.md': `${skillText('single')}Run scripts/make.py, then ./scripts/check.js`,
    })
    writeFiles(enabled, { 'taken/SKILL.md': skillText('taken') })
    writeFiles(dir, { 'taken/SKILL.md': skillText('taken') })
    const files = ['good', 'bare', 'Upper.md', 'nameless.md', 'picture.png', 'missing', 'no.zip', 'taken', 'single.md']
    const { results, installed, failed, registry } = await skills.batchUpload({
      files: files.map(file => join(dir, file)),
    })
    expect([installed, failed]).toEqual([2, 7])
    expect(registry.map(({ name }) => name).sort()).toEqual(['good', 'single', 'taken'])
    expect(results.map(({ name, error }) => [name, error])).toEqual([
      ['good', ''],
      ['bare', expect.stringMatching(/^所选目录「bare」内未找到 SKILL\.md。/)],
      ['Upper.md', expect.stringContaining('当前检测到的 name 是「Upper」，不符合规则')],
      ['nameless.md', expect.stringContaining('当前未检测到 name 字段')],
      ['picture.png', '技能文件需为 Markdown（.md）格式'],
      ['missing', `文件不存在：${join(dir, 'missing')}`],
      ['no.zip', `压缩包不存在：${join(dir, 'no.zip')}`],
      ['taken', '技能「taken」已存在（同名冲突），可勾选「覆盖安装」后重新上传'],
      ['single', ''],
    ])
    expect(results.filter(({ code }) => code === NAME_CLASH)).toMatchObject([{ name: 'taken' }])
  })

  test('the installed folder itself is no source, but a folder inside it is', async () => {
    const { skills, enabled, named } = skillMachine()
    writeFiles(enabled, {
      'a/SKILL.md': skillText('a', 'old'),
      'a/nested/SKILL.md': skillText('a', 'new'),
      'a/nested/x.txt': '',
    })
    const upload = (file: string) => skills.upload({ files: [join(enabled, file)], overwrite: true })
    await expect(upload('a')).rejects.toThrow('技能「a」的来源就是本机技能目录，无需再次上传')
    await expect(upload('a/SKILL.md')).rejects.toThrow('无需再次上传')
    expect(filesIn(join(enabled, 'a'))).toHaveLength(4)
    await upload('a/nested')
    expect(named('a').description).toBe('new')
    expect(filesIn(join(enabled, 'a'))).toEqual(['SKILL.md', 'x.txt'])
  })
})

test('a link to a folder serves as well, and what a cut-off install has left is gone', async () => {
  const { skills, enabled, stage } = skillMachine()
  writeFiles(stage, { 'unzip-1-abcdef/half.txt': '' })
  const source = writeFiles(scratchDir(), { 'real/SKILL.md': skillText('a') })
  symlinkSync('real', join(source, 'link'))
  await skills.installFromDir(join(source, 'link'))
  expect(filesIn(join(enabled, 'a'))).toEqual(['SKILL.md'])
  expect(readdirSync(stage)).toEqual([])
})

describe('overwriting', () => {
  const withOldSkill = () => {
    const machine = skillMachine()
    writeFiles(machine.enabled, { 'a/SKILL.md': skillText('a', 'old'), 'a/work.txt': 'hours of work' })
    writeFiles(machine.disabled, { 'a/SKILL.md': skillText('a', 'older') })
    machine.skills.updateRemark(machine.named('a').id, 'mine')
    const source = writeFiles(scratchDir(), { 'SKILL.md': skillText('a', 'new') })
    return { ...machine, source }
  }

  test('backs up every old copy, keeps the id, and tells where the backup lies', async () => {
    const { skills, source, named, backups, warnings, enabled, disabled } = withOldSkill()
    const { id } = named('a')
    vi.useFakeTimers({ now: Date.UTC(2026, 0, 2, 3, 4, 5), toFake: ['Date'] })
    try {
      await skills.installFromDir(source)
      await skills.installFromDir(source)
    } finally {
      vi.useRealTimers()
    }
    expect(named('a')).toMatchObject({ id, remark: 'mine', description: 'new', enabled: true })
    expect(readdirSync(backups).sort()).toEqual([
      'a-20260102-030405',
      'a-20260102-030405-1',
      'a-20260102-030405-disabled',
    ])
    expect(readFileSync(join(backups, 'a-20260102-030405', 'work.txt'), 'utf8')).toBe('hours of work')
    expect(warnings[0]!.message).toContain(`原有旧版本已备份到 ${join(backups, 'a-20260102-030405')}（`)
    expect(filesIn(enabled)).toEqual(['.owners.json', 'a', join('a', 'SKILL.md')])
    expect(readdirSync(disabled)).toEqual([])
  })

  test.each<[string, (machine: ReturnType<typeof withOldSkill>) => void]>([
    // A pipe can't be copied, also not by root.
    ['a file cannot be copied', ({ source }) => execFileSync('mkfifo', [join(source, 'pipe')])],
    ['there is no place for the backup', ({ backups }) => writeFileSync(backups, '')],
    [
      'the registry cannot be saved',
      ({ common }) =>
        vi.spyOn(common, 'storeWrite').mockImplementationOnce(() => {
          throw new Error('disk full')
        }),
    ],
  ])('leaves the old skill as it was when %s', async (_what, breakIt) => {
    const machine = withOldSkill()
    const { skills, source, enabled, disabled, warnings, stage } = machine
    const before = [skills.list(), filesIn(enabled), filesIn(disabled)]
    breakIt(machine)
    await expect(skills.upload({ files: [source], overwrite: true })).rejects.toThrow()
    expect([skills.list(), filesIn(enabled), filesIn(disabled)]).toEqual(before)
    expect(readFileSync(join(enabled, 'a', 'work.txt'), 'utf8')).toBe('hours of work')
    expect(readdirSync(stage)).toEqual([])
    expect(warnings).toEqual([])
  })

  test("a shipped skill by the user's own keeps the shipped one away", async () => {
    const { skills, shipped, source, named } = skillMachineWithShipped()
    skills.syncSystemSkills()
    await expect(skills.upload({ files: [source] })).rejects.toThrow('技能「a」与系统内置技能同名')
    await skills.upload({ files: [source], overwrite: true })
    writeFiles(shipped, { 'a/SKILL.md': skillText('a', 'shipped again') })
    expect(skills.syncSystemSkills()).toMatchObject({ synced: 0, updated: 0 })
    expect(named('a')).toMatchObject({ description: 'mine', source: 'system' })
  })

  function skillMachineWithShipped() {
    const machine = skillMachine({ protectedSkills: ['a'] })
    writeFiles(machine.shipped, { 'a/SKILL.md': skillText('a', 'shipped') })
    return { ...machine, source: writeFiles(scratchDir(), { 'SKILL.md': skillText('a', 'mine') }) }
  }
})

test('a skill can be disabled although the folder for disabled ones was deleted', () => {
  const { skills, enabled, disabled, named } = skillMachine()
  writeFiles(enabled, { 'a/SKILL.md': skillText('a') })
  const { id } = named('a')
  rmSync(disabled, { recursive: true })
  expect(skills.toggle(id)[0]!.enabled).toBe(false)
  mkdirSync(join(enabled, 'a'))
  expect(() => skills.toggle(id)).toThrow('目标位置已有同名文件夹')
  expect(named('a').enabled).toBe(false)
})
