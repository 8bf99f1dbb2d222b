/*
 * Sends packages between sets of services that each live in a scratch folder and stand for one
 * machine: one exports, another imports, and the tests compare the stores, skill folders and log
 * lines that result. Repeated and changed imports show what is updated, what is left alone and
 * what stays deleted. On Linux, further tests build an installer from a small application, run it
 * with `sh` in a bare environment and look at what it installed. They also check that failed or
 * aborted builds leave no files in the temporary and output folders.
 */
import { spawnSync } from 'node:child_process'
import {
  chmodSync,
  cpSync,
  existsSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { bareServices } from '../../../../test/support/bare-services'
import { isRunning, pidIn } from '../../../../test/support/processes'
import { scratchDir } from '../../../../test/support/scratch'
import { skillText, writeFiles } from '../../../../test/support/skills'
import { smallApplication } from '../../../../test/support/small-application'
import { staff } from '../../../../test/support/teams'
import type { PackageProgress, PackageSelection } from '../../../shared/distribution'
import { setupPs1Content, setupShContent } from './setup-scripts'

/**
 * Written out again here, so that a changed type in the code, which would shut out packages made
 * before, fails these tests.
 */
const TYPE = 'oltrane-platform-package'

/**
 * Two of these in one test share no data and no skills. Call it inside a test, since it registers
 * the clean-up of stubbed environment variables.
 */
function machine() {
  const folder = scratchDir()
  const services = bareServices(join(folder, 'data'))
  services.settings.set({ dshHome: join(folder, 'dsh') })
  onTestFinished(() => void vi.unstubAllEnvs())
  return { ...services, folder }
}

/** With a system team whose one member has the skill "report". */
async function maker() {
  const here = machine()
  const files = { 'SKILL.md': skillText('report'), 'setup.py': 'print(1)', '模板.txt': '' }
  const skill = (await here.skills.installFromDir(writeFiles(join(here.folder, 'report'), files))).find(
    ({ name }) => name === 'report',
  )!
  // Added once the skill is installed, as if it had been set up there. An export has to leave
  // `node_modules` out.
  writeFiles(join(here.skills.dshSkillsDir(), 'report'), { 'lib/node_modules/big.js': '' })
  const { input } = staff(here, 1)
  // No skill has the id `gone`, so it shows what becomes of a reference that can't be resolved.
  here.agents.save({ ...here.agents.list()[0]!, skillIds: [skill.id, 'gone'] })
  const { id } = here.teams.save(input)
  here.teams.promoteToSystemTeam({ id, newName: '投标组' })
  // One team twice, an unknown one and a skill name that is a path: only a single team may come of
  // it.
  return { ...here, selection: { teamIds: [id, id, 'unknown'], skillNames: ['../dsh'] } }
}

test('a team travels with its members and their skills, and a second import doubles nothing', async () => {
  const { packageService, folder, selection } = await maker()
  const order = { outDir: folder, name: '包', selection }
  // `counts` keeps `ok` as well, so the same object can be compared with what an import answers.
  const { dir, ...counts } = await packageService.exportSystemPackage(order)
  expect(counts).toEqual({ ok: true, skills: 1, agents: 1, teams: 1 })
  // `lib` remains as an empty folder, because only the `node_modules` in it was filtered out.
  expect(readdirSync(join(dir, 'skills/report'), { recursive: true }).sort()).toEqual([
    'SKILL.md',
    'lib',
    'setup.py',
    '模板.txt',
  ])
  // The folder of the first export is still there, and an export never writes into an existing
  // one.
  await expect(packageService.exportSystemPackage(order)).rejects.toThrow('「包」目录已存在')

  const there = machine()
  for (const _again of [1, 2])
    expect(await there.packageService.importSystemPackage(join(dir, '封装清单.json'))).toEqual(counts)
  // The known skill is referred to by its id on this machine, while `gone` is kept as it came.
  const skillIds = [there.skills.list().find(({ name }) => name === 'report')!.id, 'gone']
  // An array in toMatchObject must also match in length, so a second agent from the second import
  // would fail this.
  expect(there.agents.list()).toMatchObject([{ system: true, skillIds }])
  expect(there.teams.getSystemTeamsForExport()).toMatchObject([
    { members: [{ agentId: there.agents.list()[0]!.id, skillIds }] },
  ])
})

test('the active connection answers for a team from a package until another is chosen, whenever it was connected', async () => {
  const { packageService, folder, selection } = await maker()
  const { dir } = await packageService.exportSystemPackage({ outDir: folder, name: '包', selection })
  const there = machine()
  await there.packageService.importSystemPackage(join(dir, '封装清单.json'))
  const [{ id }, agent] = [there.teams.list()[0]!, there.agents.list()[0]!]
  // Reads everything afresh: the connection of the agent, of the team's `pm` and of its first
  // member, in this order.
  const chosen = () => {
    const { pm, members } = there.teams.get(id)
    return [there.agents.get(agent.id)!, pm, members[0]!].map(({ modelConfigId }) => modelConfigId)
  }
  const connect = async (model: string) => {
    const connection = {
      name: model,
      provider: 'p',
      model,
      apiKey: 'k',
      baseURL: 'http://127.0.0.1:9',
      standalone: true,
    }
    // Saving answers with all connections, so the new one is picked out by its name.
    return (await there.models.save(connection)).configs.find(({ name }) => name === model)!.id
  }
  const first = await connect('一')
  // The import came before there was any connection, and still all three get the first one.
  expect(chosen()).toEqual([first, first, first])
  const second = await connect('二')
  there.agents.save({ ...there.agents.get(agent.id)!, modelConfigId: second })
  // The choice was made for the agent. The member follows it, while `pm` stays with the active
  // connection.
  expect(chosen()).toEqual([second, first, second])
  // Nobody else gets what was meant for a connection that is gone.
  await there.models.remove(second)
  // The id of the removed connection stays, rather than falling back to the first one.
  expect(chosen()).toEqual([second, first, second])
})

test('what the colleague has made or chosen since outlives a newer package, whatever its name', async () => {
  const from = await maker()
  // Each pack needs a name of its own, since an export refuses an existing folder.
  const pack = async (name: string) => {
    const { dir } = await from.packageService.exportSystemPackage({
      outDir: from.folder,
      name,
      selection: from.selection,
    })
    return join(dir, '封装清单.json')
  }
  const [agent] = from.agents.list()
  const there = machine()
  // Before anything arrives, this machine gets a skill, an agent and a team of its own with the
  // names that the package uses.
  const ownSkill = writeFiles(join(there.folder, 'own'), { 'SKILL.md': skillText('report', '自己的') })
  await there.skills.installFromDir(ownSkill)
  const { input } = staff(there, 1)
  const own = there.agents.save({ ...there.agents.list()[0]!, name: agent!.name, memoryRules: '自己的规则' })[0]!
  const ownTeam = there.teams.save({ ...input, name: '投标组', memory: ['自己的记忆'] })
  await there.packageService.importSystemPackage(await pack('一'))

  // Both are functions because the import in between changes the records.
  const arrived = () => there.agents.list().find(({ system }) => system)!
  const team = () => there.teams.get(there.teams.list().find(({ system }) => system)!.id)
  // Changes to what has arrived: another connection for the agent and for `pm`, a memory, and one
  // more member.
  there.agents.save({ ...arrived(), modelConfigId: own.modelConfigId })
  there.teams.updatePm(team().id, { ...team().pm, modelConfigId: own.modelConfigId, memory: '甲方要蓝色封面' })
  there.teams.addMember(team().id, { agentId: own.id, duty: '校对', tasks: '校对' })

  // The newer package differs in the agent's rules, which is how the test sees that the update
  // arrives.
  from.agents.save({ ...agent!, memoryRules: '第二版规则' })
  await there.packageService.importSystemPackage(await pack('二'))
  expect(there.agents.get(own.id)).toEqual(own)
  expect(there.teams.get(ownTeam.id)).toMatchObject({ name: '投标组', memory: ['自己的记忆'] })
  // The user's own agent and the one that arrived. The second package updated the latter instead
  // of adding a third.
  expect(there.agents.list()).toHaveLength(2)
  // The rules come from the package, the connection from the user.
  expect(arrived()).toMatchObject({ memoryRules: '第二版规则', modelConfigId: own.modelConfigId })
  // The name `report` was taken by the user's own skill, so the package's skill is `report-2`
  // here.
  const skillId = there.skills.list().find(({ name }) => name === 'report-2')!.id
  // The names got `_2` beside the user's own. The added member, the chosen connection and the
  // memory have outlived the second import.
  expect(team()).toMatchObject({
    name: '投标组_2',
    pm: { modelConfigId: own.modelConfigId },
    members: [
      { agentId: arrived().id, agentName: `${agent!.name}_2`, skillIds: [skillId, 'gone'] },
      { agentId: own.id },
    ],
    memory: ['甲方要蓝色封面'],
  })

  // Its maker's own agents and teams stay too.
  await from.packageService.importSystemPackage(await pack('三'))
  await from.packageService.importSystemPackage(await pack('四'))
  expect(from.agents.get(agent!.id)).toMatchObject({ name: agent!.name, memoryRules: '第二版规则' })
  // The import lands beside the maker's own team, and the second import adds no further copy.
  expect(from.teams.list().map(({ name }) => name)).toEqual(['投标组', '投标组_2'])
})

test('of a hostile manifest only the sound entries are installed, and counted', async () => {
  const { packageService, folder, skills, teams } = machine()
  // The first three aren't plain folder names, `missing` has no folder in the package, and null
  // and 7 are no names. Only `good` is left.
  const systemSkills = ['../x', 'C:x', '..', 'missing', null, 7, 'good']
  const manifest = {
    type: TYPE,
    systemSkills,
    agents: [null, 3, { name: {} }, { name: 'a', modelConfigId: 'm' }],
    teams: [null, 1, { id: 7, name: 't', members: [null, 2], memory: [null, '记住'], pm: 5 }],
  }
  // `x` lies beside `skills`, exactly where `../x` leads. It is a real skill, so only the check of
  // the name keeps it out.
  const files = Object.fromEntries(
    ['x', 'skills/good'].map(path => [`${path}/SKILL.md`, skillText(path.split('/').at(-1)!)]),
  )
  // The manifest starts with a byte order mark, as some editors write it. The decoder drops it,
  // and the JSON can still be parsed.
  writeFiles(join(folder, 'in'), {
    ...files,
    'm.json': `\uFEFF${JSON.stringify(manifest)}`,
    'other.json': '[]',
    'broken.json': '{',
  })
  const importing = (name: string) => packageService.importSystemPackage(join(folder, 'in', name))
  // Of the agents only the last has both a name that is text and a `modelConfigId`. Of the teams
  // only the third is a record with a name.
  expect(await importing('m.json')).toEqual({ ok: true, skills: 1, agents: 1, teams: 1 })
  // Lists the parent folder too, so a skill written outside `skills` would show.
  expect([readdirSync(join(folder, 'dsh')), readdirSync(skills.dshSkillsDir())]).toEqual([
    ['skills'],
    ['.owners.json', 'good'],
  ])
  // The number 7 has become the text id `7`, and the unusable members and the null in the memory
  // are gone.
  expect(teams.get('7')).toMatchObject({ members: [], memory: ['记住'] })
  // `[]` is sound JSON without the type, while `{` can't be parsed at all. The two get different
  // messages.
  await expect(importing('other.json')).rejects.toThrow('不是有效的封装清单文件')
  await expect(importing('broken.json')).rejects.toThrow('封装清单文件格式错误')
  // Written as the single bytes D7 and E9, which are not valid UTF-8. The strict decoder throws,
  // where a lenient one would let a garbled name in.
  writeFileSync(join(folder, 'in/gbk.json'), `{"type":"${TYPE}","teams":[{"name":"\xd7\xe9"}]}`, 'latin1')
  await expect(importing('gbk.json')).rejects.toThrow('封装清单文件格式错误')
})

test('the package that came along is imported once for each content, and a broken one is tried again', () => {
  const { packageService, folder, teams, store } = machine()
  const logged: string[] = []
  // Plays one start of the application with this manifest in its resources, and answers how many
  // teams there are then. `product` stands for another installation with the same data.
  const startWith = (manifest: string, product = '甲') => {
    const resources = join(folder, product, 'resources')
    vi.stubEnv('OLTRANE_RESOURCES', resources)
    writeFiles(resources, { 'system-package/封装清单.json': manifest })
    packageService.autoImportSystemPackage(line => logged.push(line))
    return teams.list().length
  }
  const sound = JSON.stringify({ type: TYPE, teams: [{ name: 't' }] })
  // The elements run in order. The broken manifest fails before anything is recorded, so the next
  // start tries again and brings one team. After the reset the same content is known and brings
  // nothing.
  expect([startWith('{'), startWith(sound), teams.reset().length, startWith(sound)]).toEqual([0, 1, 0, 0])
  // Two lines for three starts: where there is nothing new, nothing is logged.
  expect(logged).toEqual([
    expect.stringContaining('auto import system-package error: '),
    '[main] system-package imported: skills=0 agents=0 teams=1',
  ])
  const more = JSON.stringify({ type: TYPE, teams: [{ name: 't' }, { name: 'u' }] })
  // The other installation brings known content, so nothing happens. The larger manifest is new,
  // but `t` was brought before and deleted, so only `u` arrives. The last start finds that content
  // known too.
  expect([startWith(sound, '乙'), startWith(more, '乙'), startWith(more)]).toEqual([0, 1, 1])
  const protector = { seal: (text: string) => Buffer.from(text), unseal: (sealed: Buffer) => sealed.toString() }
  // A record that says something was imported but not what, which is how a reset can be told from
  // a machine still in use.
  const asOlderVersionsLeftIt = () => store.write(protector, 'system-package-imported', { imported: true })
  asOlderVersionsLeftIt()
  // The team `u` is still there, so this doesn't count as a reset, and `v` is installed beside it.
  expect(startWith(JSON.stringify({ type: TYPE, teams: [{ name: 'v' }] }))).toBe(2)
  teams.reset()
  asOlderVersionsLeftIt()
  // Now nothing imported is left, so the first start only notes `t` without installing it. The
  // second has new content, but `t` and `u` are both noted as brought before.
  expect([startWith(sound), startWith(more)]).toEqual([0, 0])
})

test('a corrected installer brings what is new or changed, and nothing that the user has deleted', async () => {
  const from = await maker()
  const there = machine()
  const resources = join(there.folder, '班级/resources')
  vi.stubEnv('OLTRANE_RESOURCES', resources)
  const logged: string[] = []
  /** As the setup script does it, over what is there. */
  const install = async (selection: PackageSelection) => {
    // A fresh folder each time, so the same name can be used again.
    const { dir } = await from.packageService.exportSystemPackage({ outDir: scratchDir(), name: '包', selection })
    cpSync(dir, join(resources, 'system-package'), { recursive: true })
    there.packageService.autoImportSystemPackage(line => logged.push(line))
  }
  await install(from.selection)
  // The second export has another packageId but the same agents, teams and skills. The content
  // decides, so one line is logged for both.
  await install(from.selection)
  expect(logged).toEqual(['[main] system-package imported: skills=1 agents=1 teams=1'])
  // Deletes the team that arrived. No later install may bring it back.
  there.teams.reset()

  // Changes the skill at its maker, which gives it another digest and makes the content new.
  writeFiles(join(from.skills.dshSkillsDir(), 'report'), { 'SKILL.md': skillText('report', '改正后的月报') })
  await install(from.selection)
  // The user's own change of it stands until the package has another version.
  writeFiles(join(there.skills.dshSkillsDir(), 'report'), { '模板.txt': '自己的' })
  const [member] = from.agents.list()
  // This time the agents change and the skill doesn't, so the skill must not be written over the
  // user's file.
  from.agents.save({ ...member!, memoryRules: '改正后的规则' })
  from.agents.save({ name: '新来的', modelConfigId: member!.modelConfigId })
  const added = from.agents.list().at(-1)!
  // Promoted so that it can be selected as a system agent.
  from.agents.promoteToSystemAgent({ id: added.id, newName: '新来的' })
  await install({ ...from.selection, agentIds: [added.id] })

  expect(there.skills.list()).toMatchObject([{ name: 'report', description: '改正后的月报' }])
  // The package's skill has the digest that was noted at the last arrival, so it was skipped and
  // the user's text stands.
  expect(readFileSync(join(there.skills.dshSkillsDir(), 'report/模板.txt'), 'utf8')).toBe('自己的')
  expect(there.agents.list()).toMatchObject([{ memoryRules: '改正后的规则' }, { name: '新来的' }])
  // Three of the four installs brought something. The team was part of each, and stays deleted.
  expect([logged.length, there.teams.list()]).toEqual([3, []])
})

test('every quote that ends a literal of PowerShell is doubled', () => {
  // PowerShell takes typographic single quotes for plain ones, so each is doubled in its own form.
  // `$(x)` needs nothing, as single quotes don't expand it.
  expect(setupPs1Content("a'b’c‚$(x)", 'Oltrane.exe')).toContain("$name = 'a''b’’c‚‚$(x)'\r\n")
})

describe.runIf(process.platform === 'linux')('an installer of a small application', () => {
  // `archiverScript` takes the place of the archiver's work, so that a test can make it fail or
  // hang.
  async function builder(archiverScript?: string) {
    const here = await maker()
    const [temporary, outDir] = [scratchDir(), scratchDir()]
    // `old.txt` has to give way to the new package, and the `.bak` file is never copied. `.keep`
    // checks that hidden files travel.
    const application = writeFiles(smallApplication(archiverScript), {
      '.keep': '',
      'resources/system-package/old.txt': '',
      'resources/tools/x.bak.1': '',
    })
    // With this set, no application is laid out by the script.
    vi.stubEnv('OLTRANE_APP_DIR', application)
    vi.stubEnv('TMPDIR', temporary)
    const progress: PackageProgress[] = []
    const build = (name = '平台') =>
      here.packageService.buildPackage({ outDir, name, selection: here.selection }, record => progress.push(record))
    // Temporary and output folder together, so whatever a build forgets in either shows up.
    const leftBehind = () => [temporary, outDir].flatMap(folder => readdirSync(folder))
    return { ...here, application, progress, build, leftBehind }
  }

  test('installs under exactly its name, and says when it is cut', async () => {
    const { build, progress, folder, settings, leftBehind } = await builder()
    // The upper-case ending must still count as a picture. The file itself stays behind, so the
    // logo has to travel inside `brand.json`.
    settings.set({ appBrand: join(writeFiles(folder, { 'logo.JPG': 'x' }), 'logo.JPG') })
    // Characters that mean something to a shell, to a desktop entry or to both.
    const name = "张三’s 平台 & $(x) 'y' `z` 100%"
    const { file, size } = await build(name)
    // Six files share 80 percent, 13.3 each and rounded: 13, 27, 40 and so on. Then come
    // compressing, finalizing and done.
    expect(progress.map(({ percent }) => percent)).toEqual([0, 13, 27, 40, 53, 67, 80, 85, 95, 100])
    const install = () =>
      spawnSync('sh', [file, '--one', 'two'], {
        env: { HOME: folder, PATH: '/usr/bin:/bin', TMPDIR: process.env.TMPDIR },
        encoding: 'utf8',
      })
    expect(install()).toMatchObject({ status: 0, stdout: `${name} 安装程序\n`, stderr: '' })
    const installed = join(folder, '.local/share/Programs', name)
    expect(readdirSync(installed).sort()).toEqual(['.keep', 'oltrane', 'resources', '封装说明.txt'])
    expect(readdirSync(join(installed, 'resources/tools'))).toHaveLength(2)
    expect(readdirSync(join(installed, 'resources/system-package')).sort()).toEqual(['skills', '封装清单.json'])
    expect(existsSync(join(installed, 'resources/system-package/skills/report/setup.py'))).toBe(true)
    expect(JSON.parse(readFileSync(join(installed, 'resources/brand.json'), 'utf8')).appBrand).toBe(
      'data:image/jpeg;base64,eA==',
    )
    // Within the quotes of a desktop entry, `$` and the backtick need escaping, and a percent sign
    // is doubled because a single one starts a field code.
    expect(readFileSync(join(folder, 'Desktop', `${name}.desktop`), 'utf8')).toContain(
      "& \\\\$(x) 'y' \\\\`z\\\\` 100%%/oltrane\"",
    )
    // The installed application is started with the installer's arguments. It may write its file
    // after the installer has ended, hence the polling.
    await expect.poll(() => readFileSync(join(folder, 'started'), 'utf8')).toBe('--one two\n')

    await expect(build(name)).rejects.toThrow('输出文件已存在')
    await expect(build('..')).rejects.toThrow('软件名称包含非法字符')
    // Cutting 100 bytes off the end damages the archive and leaves the extractor in front intact,
    // so it can still report the damage.
    truncateSync(file, size - 100)
    expect(install()).toMatchObject({ status: 1, stderr: expect.stringContaining('安装包已损坏') })
    // The installer itself used the same temporary folder, so this covers what it unpacked as
    // well.
    expect(leftBehind()).toEqual([`${name}.exe`])
  })

  test('in English mode installs an English application of the same edition', async () => {
    vi.stubEnv('QUOR_VANE_LANG', 'en')
    vi.stubEnv('QUOR_VANE_EDITION', 'client')
    const { build, folder, application } = await builder()
    // Leftovers of a Chinese installer in the source: the readme has to go, and `edition.json` has
    // to be replaced.
    writeFiles(application, { '封装说明.txt': '', 'resources/edition.json': '{"lang":"zh"}' })
    const { file } = await build('Site office')
    // Leaves out the two stubbed variables, so the language can only come from the installer's
    // files.
    const env = { HOME: folder, PATH: '/usr/bin:/bin', TMPDIR: process.env.TMPDIR }
    expect(spawnSync('sh', [file], { env, encoding: 'utf8' }).stdout).toBe('Site office Setup\n')
    const installed = join(folder, '.local/share/Programs/Site office')
    expect(readdirSync(installed).sort()).toEqual(['.keep', 'About this package.txt', 'oltrane', 'resources'])
    expect(readFileSync(join(installed, 'About this package.txt'), 'utf8')).not.toMatch(/[\u3000-\u9fff\uff00-\uffef]/)
    const edition = JSON.parse(readFileSync(join(installed, 'resources/edition.json'), 'utf8'))
    expect(edition).toEqual({ edition: 'client', lang: 'en' })
  })

  test.each([
    ['a browser', ['chromium'], ''],
    ['no browser to open it in', [], '没有找到用来显示界面的浏览器'],
  ])('on a Chinese desktop with %s', (_what, browsers, said) => {
    const folder = scratchDir()
    // The only folder on the script's PATH. A browser is found only if the test puts one there,
    // whatever this machine has.
    const bin = writeFiles(join(folder, 'bin'), {
      '.keep': '',
      ...Object.fromEntries(browsers.map(name => [name, ''])),
    })
    for (const name of browsers) chmodSync(join(bin, name), 0o755)
    for (const name of ['dirname', 'mkdir', 'chmod', 'rm', 'cp', 'sed', 'nohup'])
      symlinkSync(`/usr/bin/${name}`, join(bin, name))
    // The desktop folder has a translated name, which the script has to take from this file.
    writeFiles(join(folder, '.config'), { 'user-dirs.dirs': 'XDG_DESKTOP_DIR="$HOME/桌面"\n' })
    const script = join(
      writeFiles(join(folder, 'files'), { oltrane: '', 'setup.sh': setupShContent('甲', 'oltrane') }),
      'setup.sh',
    )
    // `sh` is called by its full path because the PATH given here doesn't contain it.
    const { status, stdout } = spawnSync('/bin/sh', [script], { env: { HOME: folder, PATH: bin }, encoding: 'utf8' })
    // A missing browser is only mentioned: the installation still succeeds and the entry is still
    // made.
    expect({ status, stdout }).toEqual({ status: 0, stdout: said ? expect.stringContaining(said) : '' })
    expect(readdirSync(join(folder, '桌面'))).toEqual(['甲.desktop'])
  })

  test('a file that can’t be copied and a failing archiver leave nothing', async () => {
    const { build, application, leftBehind } = await builder('echo "No space left" >&2; exit 2')
    // runTool recognizes the words on stderr and gives the error the code of a full disk, which
    // buildInstaller turns into the message for the user.
    await expect(build()).rejects.toThrow('未能保存：磁盘空间不足')
    // A link to nothing is listed as a file, but copying it fails on each try. The build then ends
    // before the archiver is reached.
    symlinkSync('nowhere', join(application, 'link'))
    await expect(build()).rejects.toThrow(`复制程序文件失败：${join(application, 'link')}（找不到`)
    expect(leftBehind()).toEqual([])
  })

  test('nor does a quit in the middle', async () => {
    const pidFile = join(scratchDir(), 'pid')
    // `exec` keeps the process id, so the number in the file is that of the process that has to
    // end.
    const { build, packageService, leftBehind } = await builder(`printf $$ > ${pidFile}; exec sleep 600`)
    // Caught at once, since the build already fails while dispose is being awaited.
    const failure = build().catch(error => error.message)
    const pid = await pidIn(pidFile)
    await packageService.dispose()
    // The reason given to the abort is what the build fails with. dispose waits for the tidying
    // up, so the folders can be checked without polling.
    expect([await failure, leftBehind()]).toEqual(['软件正在退出', []])
    await expect.poll(() => isRunning(pid)).toBe(false)
  })
})
