/*
 * Exercises the agents service from saving and promoting to scopes, packages and migration by
 * files. Each test builds its own machine, and a restart is a second service over the same records
 * and the same backend folder. What must last is therefore read from a fresh service. Between
 * machines an agent travels as exported text that is dropped into the other's import folder, where
 * a scan picks it up.
 */
import { existsSync, mkdirSync, readdirSync, rmdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { memoryCommon } from '../../../test/support/memory-common'
import { scratchDir } from '../../../test/support/scratch'
import type { AgentInput } from '../../shared/agents'
import { GUEST_SCOPE } from '../../system/common'
import { AgentsService } from './index'

const source = { provider: 'deepseek', model: 'deepseek-chat', baseURL: 'https://api.deepseek.com/v1' }
const model = { id: 'm1', name: 'Home model', ...source }

/**
 * Known to each machine under the same id, so the migration test can show that an imported agent
 * holds the tool's name even where the id would match.
 */
const TOOL = { id: 'tol_0123456789ab', name: '查价格' }

/** One machine: its records, its backend folder and its models. */
function machine(models = [model], skills: { id: string; name: string }[] = []) {
  const common = memoryCommon()
  const dshHome = scratchDir()
  const start = () =>
    new AgentsService({
      ...common,
      // Read from the shared object on each call, so a test changes scope by assigning to it,
      // without a new service.
      getScope: () => common.scope,
      getSettings: () => ({ dshHome }),
      getModelById: id => models.find(known => known.id === id),
      listModels: () => models,
      getActiveModel: () => null,
      knownTools: () => [TOOL],
      knownSkills: () => skills,
      // An unknown name comes back as it is. The lookup runs per call, so a skill pushed into the
      // array later is found.
      idOfSkill: name => skills.find(skill => skill.name === name)?.id ?? name,
    })
  const agents = start()
  // The input comes after the defaults and overrides them. The last entry of the returned list is
  // the new agent; when an existing one is edited, it may be another.
  const create = (input: AgentInput = {}) => agents.save({ name: 'Writer', modelConfigId: 'm1', ...input }).at(-1)!
  // This is just a path: the folder need not exist until something is dropped.
  const imports = agents.importDir()
  const drop = (file: string, content: string) => {
    mkdirSync(imports, { recursive: true })
    writeFileSync(join(imports, file), content)
  }
  return { common, agents, start, create, imports, drop }
}

describe('a saved agent', () => {
  test.each<[string, AgentInput, AgentInput]>([
    [
      'cuts what is too long',
      { icon: 'abcdef', memoryRules: 'x'.repeat(60_000) },
      { icon: 'abcd', memoryRules: 'x'.repeat(50_000) },
    ],
    ['turns a single resource into a list', { pluginId: ' p ' }, { pluginId: 'p', pluginIds: ['p'] }],
    ['drops empty ids', { pluginIds: [' p ', ''], toolIds: ['', ' t'] }, { pluginIds: ['p'], toolIds: ['t'] }],
    [
      'counts as a chat agent unless told otherwise',
      { modelKind: 'sound' as never },
      { modelKind: 'chat', pluginPath: '无' },
    ],
    ['keeps a known kind', { modelKind: 'video' }, { modelKind: 'video' }],
  ])('%s', (_what, input, expected) => {
    // Compares the listed fields and ignores the rest, so a row names what it is about and no
    // more.
    expect(machine().create(input)).toMatchObject(expected)
  })

  test('keeps at most twenty memory files', () => {
    const memoryFiles = Array.from({ length: 25 }, (_, index) => ({ name: `${index}.md`, text: 'x' }))
    expect(machine().create({ memoryFiles }).memoryFiles).toEqual(memoryFiles.slice(0, 20))
  })

  test('is there after a restart, and an edit keeps its place, its age and what it is', () => {
    const { agents, create, start } = machine()
    const first = create()
    create({ name: 'Reader' })
    // Promotion leaves the agent in first place, ahead of Reader, which is why the first entry is
    // the right one.
    const [promoted] = agents.promoteToSystemAgent({ id: first.id, newName: 'Author', newDescription: ' writes ' })
    expect(promoted).toMatchObject({ name: 'Author', description: 'writes', system: true })
    // This save says nothing of the system mark, which has to survive it.
    agents.save({ id: first.id, name: 'Editor', modelConfigId: 'm1' })
    const [edited, other] = start().list()
    expect(edited).toMatchObject({ id: first.id, name: 'Editor', system: true, createdAt: first.createdAt })
    expect(other!.name).toBe('Reader')
  })
})

test('refusals change nothing', () => {
  const { agents, create } = machine()
  const writer = create()
  const reader = create({ name: 'Reader' })
  agents.promoteToSystemAgent({ id: reader.id, newName: 'Reader' })
  // Taken after the promotion, so the comparison below covers the refused calls and not the setup.
  const before = agents.list()
  expect(() => agents.save({ name: ' ', modelConfigId: 'm1' })).toThrow('Agent 名称不能为空')
  expect(() => agents.save({ name: 'A' })).toThrow('请选择模型（仅已连通模型可选）')
  expect(() => agents.promoteToSystemAgent({ id: writer.id, newName: 'Reader' })).toThrow('「Reader」已存在')
  expect(() => agents.promoteToSystemAgent({ newName: 'X' })).toThrow('Agent 不存在')
  expect(() => agents.remove('unknown')).toThrow('Agent 不存在')
  expect(() => agents.remove(reader.id)).toThrow('该 Agent 为系统 Agent，不可删除')
  expect(agents.list()).toEqual(before)
  // Unlike remove, a reset clears the system agent too.
  expect(agents.reset()).toEqual([])
})

describe('scopes', () => {
  test('an agent list of the time before scopes belongs to the guest', () => {
    const { common, start } = machine()
    // The record is a bare list without any scope, and its agent has the single plugin field
    // instead of lists.
    common.storeWrite(common.secretProtector(), 'agents', { agents: [{ id: 'old', name: 'Old', pluginId: 'p' }] })
    const agents = start()
    expect(agents.get('old')).toMatchObject({ name: 'Old', pluginIds: ['p'], toolIds: [], memoryFiles: [] })
    // Saving must carry the old agent along, which the next start then proves from the records.
    agents.save({ name: 'New', modelConfigId: 'm1' })
    expect(
      start()
        .list()
        .map(({ name }) => name),
    ).toEqual(['Old', 'New'])
  })

  test("the guest's agents move into a scope that has none, and into no other", () => {
    const { common, agents, create } = machine()
    create()
    // The guest's own scope is no target for the move.
    expect(agents.mergeFromGuest()).toBe(false)
    common.scope = 'ada'
    expect(agents.list()).toEqual([])
    expect(agents.mergeFromGuest()).toBe(true)
    expect(agents.list()).toHaveLength(1)
    common.scope = GUEST_SCOPE
    // The agents were moved, not copied: the guest is left with none.
    expect(agents.list()).toEqual([])
    create({ name: 'Second guest' })
    common.scope = 'ada'
    // The scope has an agent by now, so the move is refused and the second guest agent stays where
    // it is.
    expect(agents.mergeFromGuest()).toBe(false)
    common.scope = GUEST_SCOPE
    expect(agents.list()).toHaveLength(1)
  })
})

test('agents of a package find their skills by name, and never take the place or the id of the user’s own', () => {
  const skills: { id: string; name: string }[] = []
  const { agents, create } = machine([model], skills)
  const own = [create(), create({ name: 'Reader' })]
  // One entry shares a name with the user's agent, one lacks a model and is left out, and one
  // claims an id already taken. The skill called constructor would be found on a plain object by
  // inheritance, so it must stay a mere name.
  const entries = [
    { id: 'packed', name: 'Writer', modelConfigId: 'x', skillIds: ['to-pdf', 'unknown', 'constructor'] },
    { name: 'no model' },
    { id: own[1]!.id, name: 'Editor', modelConfigId: 'y' },
  ]
  // The second round shows that importing the same package again adds no duplicates: exactly two
  // agents follow the user's own.
  for (const _again of [1, 2]) {
    const list = agents.importSystemAgents(entries, { nameToId: new Map([['to-pdf', 'local-id']]) })
    expect(list.slice(0, 2)).toEqual(own)
    expect(list.slice(2)).toMatchObject([
      { id: 'packed', name: 'Writer_2', skillIds: ['local-id', 'unknown', 'constructor'], system: true, toolIds: [] },
      { id: expect.not.stringMatching(own[1]!.id), name: 'Editor' },
    ])
  }
  // One that was missing comes later.
  skills.push({ id: 'came-later', name: 'unknown' })
  // No import happens in between; reading the agent is enough to resolve the name left over.
  expect(agents.get('packed')!.skillIds).toEqual(['local-id', 'came-later', 'constructor'])
})

test('an agent that an older version has brought is updated, and its model stays', () => {
  const { agents, create } = machine()
  const { id } = create({ id: 'packed', modelConfigId: 'mine' })
  agents.promoteToSystemAgent({ id, newName: 'Writer' })
  const entries = [{ id, name: 'Writer', modelConfigId: 'x', memoryRules: 'new' }]
  // With older arrivals declared, the entry updates the agent of the same id in place, so the list
  // still has one member and no Writer_2.
  const imported = agents.importSystemAgents(entries, { nameToId: new Map(), hasOlderArrivals: true })
  expect(imported).toMatchObject([{ id, modelConfigId: 'mine', memoryRules: 'new' }])
})

test('a packaged agent whose fields are of another kind can be shown and run, and keeps what we don’t know', () => {
  const entry = { name: 'A', modelConfigId: 'm1', toolIds: null, pluginIds: 7, memoryFiles: [null], more: 1 }
  const [agent] = machine().agents.importSystemAgents([entry as never], { nameToId: new Map() })
  // A value that is no list becomes an empty one, while a null among the memory files becomes an
  // entry with empty fields.
  expect(agent).toMatchObject({ toolIds: [], pluginIds: [], memoryFiles: [{ name: '', text: '' }], more: 1 })
})

describe('migration', () => {
  test('an exported agent is there after the next start of another machine, its model and skills found by name', () => {
    const home = machine([model], [{ id: 's', name: 'to-pdf' }])
    // The name holds characters that the file name must replace: slash, colon and both quotes
    // become underscores, and the blank stays.
    const { id } = home.create({ name: 'A/B: "Report"', skillIds: ['s'], toolIds: [TOOL.id], memoryRules: 'Be brief.' })
    const exported = home.agents.exportPackage(id)
    expect(Object.keys(JSON.parse(exported))).toEqual(['type', 'version', 'agent'])
    expect(JSON.parse(exported).agent).toMatchObject({ modelName: 'Home model' })
    expect(JSON.parse(exported).agent).not.toHaveProperty('id')
    expect(home.agents.exportFileName(id)).toBe('A_B_ _Report_.agent.json')
    expect(() => home.agents.exportPackage('unknown')).toThrow('Agent 不存在')

    // The model here shares the name but neither id nor model, so the name alone has to lead to
    // it.
    const away = machine([{ ...model, id: 'other-id', model: 'another' }], [{ id: 'other-skill', name: 'to-pdf' }])
    expect(away.agents.scanImports()).toEqual({ imported: 0, importedNames: [], failed: [], dir: away.imports })
    expect(existsSync(away.imports)).toBe(false)
    // The mark in front is a byte order mark, which JSON.parse would reject if it were left in
    // place.
    away.drop('a.agent.json', `\uFEFF${exported}`)
    expect(away.start().scanImports()).toMatchObject({ imported: 1, importedNames: ['A/B: "Report"'], failed: [] })
    expect(away.start().list()[0]).toMatchObject({
      modelConfigId: 'other-id',
      skillIds: ['other-skill'],
      // Another one of that name may do something else.
      toolIds: [TOOL.name],
      memoryRules: 'Be brief.',
    })
    expect(readdirSync(join(away.imports, 'imported'))).toEqual(['a.agent.json'])
    // The file now lies in the subfolder, which a scan doesn't look into.
    expect(away.start().scanImports().imported).toBe(0)
  })

  const packed = (agent: object) => JSON.stringify({ type: 'quorvane-agent', version: 1, agent })

  test.each<[string, Partial<typeof model>, boolean]>([
    ['the same model at the same address', { baseURL: 'https://API.deepseek.com/' }, true],
    ['the same through another kind of connection', { provider: 'custom' }, true],
    ['another model', { model: 'deepseek-reasoner' }, false],
    ['another place', { baseURL: 'https://gateway.example/v1' }, false],
  ])('where no model has the name, %s counts', (_what, differing, isFound) => {
    const { agents, create } = machine()
    const exported = agents.exportPackage(create().id)
    // A different name rules out the match by name, leaving model and address to decide. The
    // address matches despite capitals and a missing path, so the host is what counts.
    const away = machine([{ ...model, id: 'there', name: '班级模型', ...differing }])
    away.drop('a.agent.json', exported)
    const { failed } = away.agents.scanImports()
    expect(away.agents.list().map(({ modelConfigId }) => modelConfigId)).toEqual(isFound ? ['there'] : [])
    if (!isFound) expect(failed[0]!.error).toMatch(/^模型「Home model（deepseek-chat，https:.*）」未在本机配置/)
  })

  test('a bad file is named with its fault and stays, and the others are imported', () => {
    const { agents, drop, imports } = machine()
    drop('good.json', packed({ name: 'Good', modelConfigId: 'm1' }))
    drop('notes.txt', 'not looked at')
    drop('syntax.JSON', '{')
    drop('other.json', '{"type":"something"}')
    drop('nameless.json', packed({ name: ' ', modelConfigId: 'm1' }))
    drop('object.json', packed({ name: { zh: '甲' }, modelConfigId: 'm1' }))
    drop('model.json', packed({ name: 'A', modelConfigId: 'gone', modelName: 'Elsewhere' }))
    const { importedNames, failed } = agents.scanImports()
    expect(importedNames).toEqual(['Good'])
    // Listing the failures in full also proves that the text file was passed over silently, and
    // that an extension in capitals was not.
    expect(Object.fromEntries(failed.map(({ file, error }) => [file, error]))).toEqual({
      'syntax.JSON': '文件不完整或已损坏，请重新导出',
      'other.json': '不是有效的 Agent 迁移包（缺少 type=quorvane-agent）',
      'nameless.json': '迁移包缺少 Agent 名称或模型配置',
      'object.json': '迁移包缺少 Agent 名称或模型配置',
      'model.json': '模型「Elsewhere」未在本机配置，请先在【大模型设置】中添加一个名为「Elsewhere」的连接后重试',
    })
    expect(readdirSync(imports)).not.toContain('good.json')
    expect(readdirSync(imports)).toContain('model.json')
  })

  test("a file that can't be moved away is imported once, until it changes", () => {
    const { agents, drop, imports, start, create } = machine()
    const own = create()
    const fileWith = (fields: object) => drop('a.json', packed({ name: 'Writer', modelConfigId: 'm1', ...fields }))
    fileWith({ description: 'packed' })
    // A folder stands where the file should go.
    mkdirSync(join(imports, 'imported', 'a.json'), { recursive: true })
    // The agent counts as imported although its file is reported as failed, because the move comes
    // to nothing.
    expect(agents.scanImports()).toMatchObject({ importedNames: ['Writer_2'], failed: [{ file: 'a.json' }] })
    expect(agents.list()).toMatchObject([own, { description: 'packed', importedAt: expect.any(Number) }])

    const { id } = agents.list()[1]!
    create({ id, name: 'Writer_2', description: 'changed by the user' })
    // Importing the unchanged file again would overwrite what the user has just edited.
    expect(start().scanImports()).toMatchObject({ imported: 0, failed: [] })
    expect(start().get(id)!.description).toBe('changed by the user')

    start().promoteToSystemAgent({ id, newName: 'Writer_2', newDescription: 'changed by the user' })
    fileWith({ description: 'a newer package', memoryRules: 'newer rules' })
    // New content makes the file count again, and it updates the same agent: the rules come from
    // the package, the user's description stays.
    expect(start().scanImports().imported).toBe(1)
    const updated = { id, description: 'changed by the user', memoryRules: 'newer rules', system: true }
    expect(start().list()).toMatchObject([own, updated])

    // Once it has gone, the user may bring the same file again.
    rmdirSync(join(imports, 'imported', 'a.json'))
    // With the way free, the scan moves the file without importing it a second time.
    expect(start().scanImports().imported).toBe(0)
    expect(readdirSync(imports)).toEqual(['imported'])
    fileWith({ description: 'a newer package', memoryRules: 'newer rules' })
    expect(start().scanImports().imported).toBe(1)
  })
})
