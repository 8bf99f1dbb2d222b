/*
 * Drives the skills service against real folders in scratch space, and checks both what it answers
 * and what it leaves on disk and in the store. A test gets its own machine, writes skill folders
 * by hand or through the service, and lists them again, since listing is what brings the registry
 * in line with the folders. `start()` gives a further service over the same folders and records,
 * so whatever must outlast a restart is asked of that one. Ids matter most here: agents refer to a
 * skill by its id, so it has to survive disabling, renaming, updates and folders that go missing
 * for a while.
 */
import { once } from 'node:events'
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { scratchDir } from '../../../test/support/scratch'
import { skillMachine, skillText, writeFiles } from '../../../test/support/skills'
import { GUEST_SCOPE } from '../../system/common'

const names = (skills: { name: string }[]) => skills.map(({ name }) => name)

describe('the registry follows the folders', () => {
  test('a folder copied in by hand is in the next list, whatever else lies there', () => {
    const { skills, enabled, disabled } = skillMachine()
    expect(skills.list()).toEqual([])
    // Of these only `report` is a skill: `empty` holds no `SKILL.md`, and the loose `SKILL.md` has
    // no folder to give it a name.
    writeFiles(enabled, { 'report/SKILL.md': skillText('report'), 'empty/notes.md': '', 'SKILL.md': '' })
    // `report` lies in both folders and counts once, with the enabled copy winning, so `old copy`
    // must not show. `quiet` has no front matter, so it keeps the empty description that a new
    // record starts with.
    writeFiles(disabled, { 'quiet/SKILL.md': 'no front matter', 'report/SKILL.md': skillText('report', 'old copy') })
    // A link to a skill's folder must not become a second skill called `link`.
    symlinkSync(join(enabled, 'report'), join(enabled, 'link'))
    expect(skills.list()).toMatchObject([
      { name: 'report', description: 'Does report', enabled: true, source: 'user', owner: GUEST_SCOPE },
      { name: 'quiet', description: '', enabled: false },
    ])
  })

  test('a skill disabled and enabled again keeps its id, remark and place, also over a restart', () => {
    const { skills, start, enabled, disabled } = skillMachine()
    writeFiles(enabled, { 'a/SKILL.md': skillText('a'), 'b/SKILL.md': skillText('b') })
    const [first] = skills.list()
    skills.updateRemark(first!.id, 'mine')
    expect(skills.toggle(first!.id)[0]).toMatchObject({ id: first!.id, enabled: false })
    expect(readdirSync(disabled)).toEqual([first!.name])
    // The second service does the enabling, so the id and the remark have to come from the saved
    // record. Index 0 shows that the skill is still listed before the other one.
    expect(start().toggle(first!.id)[0]).toEqual({ ...first, remark: 'mine' })
    expect(readdirSync(disabled)).toEqual([])
  })

  test('a folder that comes back has its old id, unless it was deleted here; a changed text is read again', async () => {
    const { skills, start, settings, enabled, root } = skillMachine()
    const file = join(writeFiles(enabled, { 'a/SKILL.md': skillText('a') }), 'a', 'SKILL.md')
    const [before] = skills.list()
    writeFileSync(file, skillText('a', 'Does b'))
    // `Does a` and `Does b` are equally long, so the size can't tell the texts apart. The set time
    // makes the file differ from the one listed before, however fast the test runs; with an equal
    // stamp the remembered description would be used.
    utimesSync(file, 1, 1)
    expect(skills.list()).toEqual([{ ...before, description: 'Does b' }])
    writeFileSync(file, 'broken')
    // A text without front matter yields no description, and the rebuild then falls back on the
    // one that the record already has.
    expect(skills.list()).toEqual([{ ...before, description: 'Does b' }])
    // Another program replaces the file.
    rmSync(file)
    // The skill leaves the list but its record stays in the registry, which is why the same id is
    // back once the file is.
    expect(skills.list()).toEqual([])
    writeFileSync(file, skillText('a'))
    expect(skills.list()).toEqual([before])
    renameSync(join(enabled, 'a'), join(enabled, '..', 'away'))
    expect(skills.list()).toEqual([])
    // Under another home none of the known folders is there. The rebuild marks such records as
    // gone and saves them, rather than dropping them, so going back to the first home finds the
    // old id.
    settings.dshHome = join(root, 'other backend')
    expect(start().list()).toEqual([])
    settings.dshHome = join(enabled, '..')
    renameSync(join(enabled, '..', 'away'), join(enabled, 'a'))
    expect(start().list()).toEqual([before])
    // Removing differs from a folder that vanishes: the record goes too, so a skill installed
    // later under the same name is a new one with a new id.
    skills.remove(before!.id)
    await skills.installFromDir(writeFiles(scratchDir(), { 'SKILL.md': skillText('a') }))
    expect(skills.list()[0]!.id).not.toBe(before!.id)
  })

  test('a skill that an agent names before it is here has the same id when it comes', () => {
    const { skills, start, enabled } = skillMachine()
    // Asking for the id of an unknown name also saves it, or the service started next would make
    // up another. The list leaves the name out until its folder exists.
    const id = skills.idOf('later')
    expect(start().list()).toEqual([])
    writeFiles(enabled, { 'later/SKILL.md': skillText('later') })
    expect(start().list()).toMatchObject([{ id, name: 'later' }])
    expect(skills.idOf('later')).toBe(id)
  })

  test('folders that cannot be listed cost no skill its id', () => {
    const { skills, enabled, common } = skillMachine()
    writeFiles(enabled, { 'a/SKILL.md': skillText('a'), 'gone/SKILL.md': skillText('gone') })
    skills.list()
    // Leaves a record in the registry that the list doesn't show. It would be easy to lose if a
    // failed listing were taken for an empty one.
    rmSync(join(enabled, 'gone'), { recursive: true })
    const before = skills.list()
    const records = new Map(common.records)
    renameSync(enabled, `${enabled}-away`)
    // Reading a file as a folder fails with ENOTDIR. The registry then learns nothing about the
    // folders and stays as it is, so the list still answers from the records.
    writeFileSync(enabled, 'a file where the folder should be')
    expect(skills.list()).toEqual(before)
    // Changes must fail loudly here, and before anything is written: the records are compared with
    // the copy taken above.
    expect(() => skills.toggle(before[0]!.id)).toThrow('ENOTDIR')
    expect(() => skills.remove(before[0]!.id)).toThrow('ENOTDIR')
    expect(common.records).toEqual(records)
    rmSync(enabled)
    renameSync(`${enabled}-away`, enabled)
    expect(skills.list()).toEqual(before)
  })

  test('an unchanged list writes nothing', () => {
    const { skills, enabled, common } = skillMachine()
    writeFiles(enabled, { 'a/SKILL.md': skillText('a') })
    skills.list()
    // Watched only from here on, because the first listing has to save the new record and its
    // owner.
    const write = vi.spyOn(common, 'storeWrite')
    const owners = join(enabled, '.owners.json')
    // One second after the epoch is 1000 in `mtimeMs`, so any rewrite of the owners, even with the
    // same content, would show as a later time.
    utimesSync(owners, 1, 1)
    skills.list()
    expect(write).not.toHaveBeenCalled()
    expect(statSync(owners).mtimeMs).toBe(1000)
    expect(readFileSync(owners, 'utf8')).toBe(`{\n  "a": "${GUEST_SCOPE}"\n}`)
    // Nothing else may be left beside the owners and the skill, such as a half-written file.
    expect(readdirSync(enabled).sort()).toEqual(['.owners.json', 'a'])
  })
})

describe('scopes', () => {
  const twoScopes = (singleUser: boolean) => {
    const machine = skillMachine({ singleUser })
    // Three cases of ownership: `a` belongs to another scope, `gone` has an owner but no folder,
    // and `constructor` has no owner. That last name exists on every plain object, so a careless
    // lookup would find an owner for it.
    writeFiles(machine.enabled, {
      'a/SKILL.md': skillText('a'),
      'constructor/SKILL.md': skillText('constructor'),
      '.owners.json': '{"a": "ada", "gone": "ada"}',
    })
    return machine
  }

  test('a single user gets the skills of every scope', () => {
    const { skills, enabled } = twoScopes(true)
    expect(names(skills.list()).sort()).toEqual(['a', 'constructor'])
    // `a` is taken over because its folder is there, `gone` is dropped because it has none, and
    // `constructor` goes to the current scope as a skill without an owner.
    expect(JSON.parse(readFileSync(join(enabled, '.owners.json'), 'utf8'))).toEqual({
      a: GUEST_SCOPE,
      constructor: GUEST_SCOPE,
    })
  })

  test('otherwise each scope sees its own', () => {
    const { skills, common } = twoScopes(false)
    // The order of the two lists matters: the guest lists first and so becomes the owner of
    // `constructor`, which `ada` then no longer sees.
    expect(names(skills.list())).toEqual(['constructor'])
    common.scope = 'ada'
    expect(names(skills.list())).toEqual(['a'])
  })

  test("the guest's skills move into a scope that has none, with their ids", () => {
    const { skills, common, enabled } = skillMachine({ singleUser: false })
    writeFiles(enabled, { 'a/SKILL.md': skillText('a') })
    const [before] = skills.list()
    // The guest has nobody to take over from. For `ada` it works once; after that the scope has a
    // registry of its own, which a second call must not overwrite.
    expect(skills.mergeFromGuest()).toBe(false)
    common.scope = 'ada'
    expect(skills.mergeFromGuest()).toBe(true)
    expect(skills.list()).toEqual([{ ...before, owner: 'ada' }])
    expect(skills.mergeFromGuest()).toBe(false)
  })

  test('a registry of the time before scopes belongs to the guest', () => {
    const { common, enabled, start } = skillMachine()
    writeFiles(enabled, { 'a/SKILL.md': skillText('a') })
    // Then one record held both the registry and the removed names. The entry lacks most fields,
    // and the rebuild fills in the description and the enabled state from the folder while keeping
    // id and remark.
    const old = { registry: [{ id: 'old', name: 'a', remark: 'kept' }], deletedSystem: ['b'] }
    common.storeWrite(common.secretProtector(), 'skills', old)
    expect(start().list()).toMatchObject([{ id: 'old', remark: 'kept', description: 'Does a' }])
  })
})

test('a name that holds a path is refused everywhere', async () => {
  const { skills, root } = skillMachine()
  // A real skill lies where the path leads, so a refusal can't be confused with a folder that
  // isn't there. The check at the end shows that it wasn't overwritten.
  writeFiles(root, { 'backend/secret/SKILL.md': skillText('secret'), 'package/SKILL.md': skillText('x') })
  const name = '../secret'
  expect(skills.readSkillContent(name)).toBeNull()
  expect(skills.getSkillDirsForNames([name, '.', '..'])).toEqual([])
  expect(await skills.listPrograms(name)).toMatchObject({
    ok: false,
    error: '技能名不合法',
    found: false,
    programs: [],
  })
  expect(() => skills.promoteToSystemSkill({ name, newName: 'a' })).toThrow('技能不存在或已被删除')
  expect(() => skills.promoteToSystemSkill({ name: 'a', newName: name })).toThrow('技能名称仅允许')
  // Windows can make a folder called CON but can't delete it.
  const entries = [name, 'CON', 'a.'].map(name => ({ name, dir: join(root, 'package') }))
  // All three entries point to a proper skill folder, so their names alone are the reason for
  // skipping them. Windows drops a dot at the end of a name, which makes `a.` the same folder as
  // `a`.
  expect(skills.importSystemSkills(entries)).toEqual([])
  expect(readFileSync(join(root, 'backend/secret/SKILL.md'), 'utf8')).toBe(skillText('secret'))
})

describe('shipped skills', () => {
  const withShipped = () => {
    const machine = skillMachine({ protectedSkills: ['core'] })
    // `core` is protected and `extra` is not, which decides who gets updates. `no-skill` has no
    // `SKILL.md`, so two of the three folders are installed.
    writeFiles(machine.shipped, {
      'core/SKILL.md': skillText('core', 'version 1'),
      'core/node_modules/x/a.js': '',
      'core/scripts/run.py': '1',
      'extra/SKILL.md': skillText('extra', 'version 1'),
      'no-skill/README.md': '',
    })
    return machine
  }
  const descriptions = (skills: { name: string; description: string }[]) =>
    Object.fromEntries(skills.map(({ name, description }) => [name, description]))

  test('are installed once; then only a protected one follows, backed up and as disabled as it was', () => {
    const { skills, shipped, enabled, disabled, backups, named } = withShipped()
    expect(skills.syncSystemSkills()).toMatchObject({ synced: 2, updated: 0 })
    // `node_modules` is left out of the copy.
    expect(readdirSync(join(enabled, 'core')).sort()).toEqual(['SKILL.md', 'scripts'])
    expect(named('core')).toMatchObject({ source: 'system', owner: '', protected: true, enabled: true })
    const { id } = named('core')
    skills.toggle(id)
    expect(skills.syncSystemSkills()).toMatchObject({ synced: 0, updated: 0 })

    writeFiles(shipped, {
      'core/SKILL.md': skillText('core', 'version 10'),
      'extra/SKILL.md': skillText('extra', 'version 10'),
    })
    const { synced, updated, registry } = skills.syncSystemSkills()
    expect([synced, updated]).toEqual([0, 1])
    // `core` follows the shipped text, while `extra` stays at version 1 because it is merely
    // installed once. The update of `core` lands in the disabled folder, so it doesn't switch the
    // skill on again.
    expect(descriptions(registry)).toEqual({ core: 'version 10', extra: 'version 1' })
    expect(named('core')).toMatchObject({ id, enabled: false })
    expect(readdirSync(disabled)).toEqual(['core'])
    const [backup] = readdirSync(backups)
    expect(readFileSync(join(backups, backup!, 'SKILL.md'), 'utf8')).toBe(skillText('core', 'version 1'))
  })

  test('one that the user removed stays away until a reset', () => {
    const { skills, start, named, enabled, disabled } = withShipped()
    skills.syncSystemSkills()
    expect(() => skills.remove(named('core').id)).toThrow('该技能为系统技能，不可删除')
    skills.remove(named('extra').id)
    // The removal is on record, so even a new service doesn't install `extra` again at its next
    // sync.
    expect(names(start().syncSystemSkills().registry)).toEqual(['core'])

    writeFiles(enabled, { 'mine/SKILL.md': skillText('mine'), 'junk/notes.txt': '' })
    writeFiles(disabled, { 'mine-too/SKILL.md': skillText('mine-too') })
    // A reset forgets which shipped skills were removed, so `extra` returns. It also clears the
    // user's own skills from both folders, and `junk`, which isn't a skill at all.
    expect(names(start().reset()).sort()).toEqual(['core', 'extra'])
    expect(readdirSync(enabled).sort()).toEqual(['core', 'extra'])
  })
})

test('a folder with two dots in its name is a skill like any other', () => {
  const { skills, enabled } = skillMachine()
  writeFiles(enabled, { 'v1..2/SKILL.md': skillText('v1') })
  expect(skills.readSkillContent(skills.list()[0]!.name)).toBe(skillText('v1'))
  // Two dots are harmless inside a name; only names that stand for a folder itself or its parent
  // are refused, also with a space at the end.
  expect(skills.getSkillDirsForNames(['v1..2', '..', '.. ', '.'])).toMatchObject([{ name: 'v1..2' }])
})

describe('promotion', () => {
  const withSkill = () => {
    const machine = skillMachine({ protectedSkills: ['core'] })
    writeFiles(machine.enabled, { 'old/SKILL.md': skillText('old'), 'core/SKILL.md': skillText('core') })
    // Lies in the disabled folder, to show that a name is taken there as well.
    writeFiles(machine.disabled, { 'taken/SKILL.md': skillText('taken') })
    machine.skills.updateRemark(machine.named('old').id, 'mine')
    return machine
  }

  test('under a new name it is the same skill to its agents, and can no longer be removed', () => {
    const { skills, named, enabled } = withSkill()
    const { id } = named('old')
    // A line break would split the description in the front matter, so it comes back as a space.
    skills.promoteToSystemSkill({ name: 'old', newName: 'new', newDescription: 'two\nlines' })
    expect(named('new')).toMatchObject({
      id,
      remark: 'mine',
      protected: true,
      description: 'two lines',
      source: 'user',
    })
    expect(named('old')).toBeUndefined()
    expect(JSON.parse(readFileSync(join(enabled, '.owners.json'), 'utf8'))).toMatchObject({ new: GUEST_SCOPE })
    expect(() => skills.remove(id)).toThrow('不可删除')
    expect(skills.getSystemSkillsForExport()).toEqual([{ name: 'new', dir: join(enabled, 'new') }])

    // Promoting again under its own name isn't a clash with itself, and an empty description
    // leaves the old one in place.
    skills.promoteToSystemSkill({ name: 'new', newName: 'new', newDescription: '' })
    expect(named('new')).toMatchObject({ id, description: 'two lines' })
  })

  test.each([
    ['', 'a', '请选择要设为系统技能的技能'],
    ['old', ' ', '技能名称不能为空'],
    ['old', 'A b', '技能名称仅允许小写字母/数字/连字符（如 my-skill）'],
    ['core', 'core', '系统内置技能不可改名（仅用户上传/创建的技能可设为自定义系统技能）'],
    ['old', 'taken', '技能名「taken」已存在，请更换'],
    ['missing', 'a', '技能不存在或已被删除'],
  ])('refuses to make "%s" to "%s" and changes nothing', (name, newName, message) => {
    const { skills } = withSkill()
    const before = skills.list()
    expect(() => skills.promoteToSystemSkill({ name, newName })).toThrow(message)
    expect(skills.list()).toEqual(before)
  })

  test('a skill whose text cannot be rewritten keeps its folder', () => {
    const { skills, enabled, named } = withSkill()
    const { id } = named('old')
    // The text is written beside the file first.
    mkdirSync(join(enabled, 'old', 'SKILL.md.tmp'))
    // A folder can't be opened for writing, hence EISDIR. Afterwards the skill must still be there
    // as `old`, with its id and unprotected, so neither the rename nor the promotion may be left
    // half done.
    expect(() => skills.promoteToSystemSkill({ name: 'old', newName: 'new' })).toThrow('EISDIR')
    expect(named('old')).toMatchObject({ id, protected: false })
  })
})

test("a package's skills become system skills beside the user's own, and come again without what links fetch", () => {
  const { skills, enabled, named } = skillMachine({ protectedSkills: ['core'] })
  writeFiles(enabled, { 'a/SKILL.md': skillText('a', 'mine'), 'core/SKILL.md': skillText('core', 'built in') })
  const own = named('a')
  const packed = scratchDir()
  const importWith = (description: string) => {
    writeFiles(packed, {
      'a/SKILL.md': skillText('a', description),
      'b/SKILL.md': skillText('b', description),
      'core/SKILL.md': skillText('core', description),
      'empty/README.md': '',
      'private.key': 'secret',
    })
    skills.importSystemSkills(['a', 'b', 'core', 'empty'].map(name => ({ name, dir: join(packed, name) })))
  }
  importWith('version 1')
  // `loop` leads to the folder above, which holds `a` again and would never end if followed; `key`
  // leads to a file outside the skill; `also` stays inside. Only the last may arrive in the copy.
  for (const [name, target] of Object.entries({ loop: '..', key: '../private.key', also: 'SKILL.md' })) {
    symlinkSync(target, join(packed, 'a', name))
  }
  skills.toggle(named('b')!.id)
  importWith('version 10')
  // The user's `a` is untouched, and the package's goes to `a-2`. The second import has to
  // recognise `a-2` as the package's `a`, by the name stored with it, and update it instead of
  // adding another.
  expect(named('a')).toEqual(own)
  expect(named('a-2')).toMatchObject({ description: 'version 10', protected: true, thirdParty: true })
  expect(readdirSync(join(enabled, 'a-2')).sort()).toEqual(['SKILL.md', 'also'])
  // Updated where it lies, so a skill that the user disabled stays disabled.
  expect(named('b')).toMatchObject({ description: 'version 10', enabled: false })
  expect(named('core')).toMatchObject({ description: 'built in', protected: true, thirdParty: true })
  expect(named('empty')).toBeUndefined()
  // Looked up by the name in the package, not by the one that the skill got here.
  expect(skills.idsInPackages().get('a')).toBe(named('a-2')!.id)
})

test('a skill that cannot be copied whole is not copied at all', async () => {
  const { skills, enabled, shipped, named } = skillMachine({ protectedSkills: ['core'] })
  const packed = writeFiles(scratchDir(), { 'a/SKILL.md': skillText('a', 'version 1'), 'a/scripts/1.py': '' })
  const importPackage = () => skills.importSystemSkills([{ name: 'a', dir: join(packed, 'a') }])
  writeFiles(shipped, { 'core/SKILL.md': skillText('core', 'version 1'), 'core/1.py': '' })
  importPackage()
  skills.syncSystemSkills()
  const before = readdirSync(enabled, { recursive: true })

  writeFiles(packed, { 'a/SKILL.md': skillText('a', 'version 10'), 'a/scripts/2.py': '' })
  writeFiles(shipped, { 'core/SKILL.md': skillText('core', 'version 10'), 'new/SKILL.md': skillText('new') })
  // Nobody can read a socket, as a file on a server that has dropped out.
  for (const folder of [join(packed, 'a', 'scripts'), join(shipped, 'core'), join(shipped, 'new')]) {
    // Listening on a path creates a socket file there, which can't be copied like an ordinary one.
    // Waiting for `listening` makes sure that it exists before the import starts.
    const socket = createServer().listen(join(folder, '3.py'))
    onTestFinished(() => void socket.close())
    await once(socket, 'listening')
  }
  vi.spyOn(console, 'error').mockReturnValue()
  importPackage()
  expect(skills.syncSystemSkills()).toMatchObject({ synced: 0, updated: 0 })
  // The recursive listing finds leftovers too: no `2.py` in `a`, no begun `new`, no temporary
  // folder. The failed imports also don't throw, so one bad skill doesn't stop the rest.
  expect(readdirSync(enabled, { recursive: true })).toEqual(before)
  expect([named('a')!.description, named('core')!.description]).toEqual(['version 1', 'version 1'])
})

test('a packaged skill that the user has replaced is the user’s', async () => {
  const { skills, named } = skillMachine()
  const folderWith = (description: string) => writeFiles(scratchDir(), { 'SKILL.md': skillText('a', description) })
  const fromPackage = { name: 'a', dir: folderWith('packed') }
  skills.importSystemSkills([fromPackage])
  // Replaces the packaged `a` and cuts its tie to the package. The next import therefore treats
  // `a` as taken and puts its own copy in `a-2`.
  await skills.installFromDir(folderWith('mine'))
  skills.importSystemSkills([fromPackage])
  expect([named('a')!.description, named('a-2')!.description]).toEqual(['mine', 'packed'])
})

test('the inventory names scripts first and counts what lies beside them', async () => {
  const { skills, disabled } = skillMachine()
  // `__pycache__` and `_draft` must not be counted, which leaves one script in `scripts`, one data
  // file and one reference. `top.JS` shows that the ending is compared in lower case.
  writeFiles(disabled, {
    'a/SKILL.md': skillText('a'),
    'a/top.JS': '',
    'a/scripts/run.py': '12345',
    'a/scripts/__pycache__/run.py': '',
    'a/data/deep/one.csv': '',
    'a/data/_draft/two.csv': '',
    'a/references/r.md': '',
  })
  const dir = join(disabled, 'a')
  expect(await skills.listPrograms(' a ')).toEqual({
    ok: true,
    skillName: 'a',
    found: true,
    disabled: true,
    skillDir: dir,
    hasScriptsDir: true,
    programs: [
      { rel: join('scripts', 'run.py'), abs: join(dir, 'scripts', 'run.py'), bytes: 5, ext: 'py', inScripts: true },
      { rel: 'top.JS', abs: join(dir, 'top.JS'), bytes: 0, ext: 'js', inScripts: false },
    ],
    total: 2,
    byExt: { py: 1, js: 1, other: 0 },
    dataCount: 1,
    refCount: 1,
    hasLocalCommands: false,
    needsPython: true,
  })
  // A proper name without a skill is a good answer with nothing found, unlike a name that isn't
  // allowed, which gives `ok: false`.
  expect(await skills.listPrograms('b')).toMatchObject({ ok: true, found: false, total: 0 })
})
