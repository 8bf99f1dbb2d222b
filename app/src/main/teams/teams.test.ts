/*
 * Drives the team service through its public methods and through `post`, mostly over real files in
 * a scratch folder. A typical test takes a saved team from `office`, changes it or writes into its
 * chat, and then opens a second set of services on the same folder to see what was really stored.
 * The notification tests start a local robot instead, set its answer and compare what it has
 * received. Messages go out and chats are saved in the background, so tests poll, or dispose and
 * settle, before they compare.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { bareServices } from '../../../test/support/bare-services'
import { refuseRecord } from '../../../test/support/folder-common'
import { memoryCommon } from '../../../test/support/memory-common'
import { scratchDir } from '../../../test/support/scratch'
import { staff, startRobot } from '../../../test/support/teams'
import { writeDocx } from '../../../test/support/word'
import '../../shared/english'
import { setLang } from '../../shared/english/texts'
import { TeamsService } from '.'
import { post } from './chat-logs'
import { NotifyService } from './notify'
import { FinalRefusal } from './robot-queue'
import type { MessageInput } from './team-bus'

/**
 * Each call has a folder of its own, so teams and chats don't leak from one test into the next.
 */
function office(agentCount?: number) {
  const folder = scratchDir()
  const services = bareServices(folder)
  const hired = staff(services, agentCount)
  const { teams } = services
  const team = teams.save(hired.input)
  const say = (text: string, rest: Partial<MessageInput> = {}) =>
    post(teams.context, { teamId: team.id, text, ...rest })
  // The order matters: disposing may still hand a pending chat to the store, and only then does
  // waiting for the store cover that write too. The new services share nothing with the old ones
  // but the folder.
  const restart = async () => {
    await teams.dispose()
    await services.store.settled()
    return bareServices(folder).teams
  }
  return { ...hired, services, folder, teams, team, say, restart }
}

// Zero is a count of its own for maxRevisions and stays 0, but for maxParallel it falls back to 2,
// as 'x' does, while -1 is raised to 1. For the timeout, 60,000 is raised to 300,000 and 0 gives
// 1,800,000. The text 'true' doesn't switch kbEnabled on.
test.each([
  ['maxParallel', ['3', 0, 9, -1, 'x', 2.5], [3, 2, 4, 1, 2, 2.5]],
  ['maxRevisions', ['3', 0, 9, -1, 'x', null], [3, 0, 5, 0, 2, 2]],
  ['taskTimeoutMs', [60_000, 0, 99_999_999], [300_000, 1_800_000, 14_400_000]],
  ['kbEnabled', ['true', true], [false, true]],
] as const)('the policy’s %s is kept within its bounds', (key, given, stored) => {
  const { teams, team } = office()
  // The values are set one after another on the same team. 'x' follows -1, so the expected 2 shows
  // that a bad value brings the default and doesn't leave the former 1.
  expect(given.map(value => teams.setPolicy(team.id, { [key]: value }).policy[key])).toEqual(stored)
})

test('a refusal changes nothing, and an edit keeps ids, memory and robot', async () => {
  const { teams, team, input, restart } = office()
  const notify = { type: 'FEISHU', webhookUrl: ' x ' }
  // Memory comes as one text and is kept as trimmed lines without the blank ones, here a, b and c.
  // The robot's type is put in small letters and its address trimmed.
  const before = teams.updatePm(team.id, { ...input.pm, memory: 'a\r\n\r\n b \nc', notify })
  const [first] = input.members
  const refusals = [
    [{ name: ' ' }, '请填写多Agent群团队名称'],
    [{ pm: { name: 'p', modelConfigId: 'gone' } }, '所选模型不存在'],
    [{ members: [] }, '请至少添加一个'],
    [{ members: [first!, first!] }, '同一个 Agent「<i>成员1」'],
    [{ members: [{ ...first, duty: ' ' }] }, '角色职责不能为空'],
    [{ id: 'gone' }, '要编辑的群不存在'],
  ] as const
  // Each change is spread last over valid input, so one thing is wrong at a time, and the id
  // 'gone' wins over the real one.
  for (const [change, sentence] of refusals)
    expect(() => teams.save({ ...input, id: team.id, ...(change as object) })).toThrow(sentence)
  // Compared after the whole row of refusals, so a save that changed something before it threw
  // would show here.
  expect(teams.get(team.id)).toEqual(before)
  teams.save({ ...input, id: team.id, name: '新名', members: team.members })
  // Read by new services, so the edit is checked as it was stored and not as it stood in memory.
  expect((await restart()).get(team.id)).toMatchObject({
    name: '新名',
    members: team.members,
    memory: ['a', 'b', 'c'],
    notify: { type: 'feishu', webhookUrl: 'x' },
  })
})

test('each scenario makes a team of all its roles, and none without the contract’s writer', () => {
  // Each role gets an agent by its index, so the staff must be at least as many as the roles of
  // the largest scenario.
  const { teams, input, agentIds } = office(8)
  for (const { key, roles, contractFileName } of teams.getTeamPresets()) {
    const roleAgentMap = Object.fromEntries(roles.map((role, index) => [role.key, agentIds[index]!]))
    const made = teams.createTeamFromPreset(key, { pm: input.pm, roleAgentMap })
    expect(made.members.map(({ duty }) => duty)).toEqual(roles.map(({ duty }) => duty))
    // The first role is the one that writes the contract. Its duty names the file, and leaving the
    // role without an agent is what the refusal below complains about.
    expect(made.members[0]!.duty).toContain(contractFileName)
    expect(made.pm.roleRules.split('\n')).toHaveLength(13)
    expect(made.memory).toHaveLength(key === 'engineering' ? 3 : 0)
    expect(() => teams.createTeamFromPreset(key, { pm: input.pm })).toThrow(`请至少为「${roles[0]!.name}」`)
  }
})

test('rules and memory are read from files, up to their limits', async () => {
  const { teams, folder } = office()
  const file = (name: string, content: string | Buffer) => {
    writeFileSync(join(folder, name), content)
    return join(folder, name)
  }
  // GBK, then UTF-8 and both kinds of UTF-16 behind their byte order marks.
  for (const bytes of ['b9e6d4f2', 'efbbbfe8a784e58899', 'fffec4891952', 'feff89c45219']) {
    // The capital extension must be taken like a small one. The same file is overwritten for each
    // encoding.
    const path = file('rules.TXT', Buffer.from(bytes, 'hex'))
    expect([teams.readRulesFile(path).text, (await teams.readMemoryFile(path)).text]).toEqual(['规则', '规则'])
  }
  // The size limit counts bytes and includes its bound: 200 × 1024 = 204,800 is still read, one
  // byte more is refused. What is read is then cut to 50,000 characters.
  expect(teams.readRulesFile(file('a.md', 'x'.repeat(204_800))).text).toHaveLength(50_000)
  expect(() => teams.readRulesFile(file('a.md', 'x'.repeat(204_801)))).toThrow('超过 200KB')
  expect((await teams.readMemoryFile(writeDocx(join(folder, 'm.docx'), ['记住']))).text).toContain('记住')
  // The message must hold a Chinese character, so a bare English error from a parser would not
  // pass.
  await expect(teams.readMemoryFile(file('broken.docx', 'x'))).rejects.toThrow(/\p{Script=Han}/u)
})

test('a chat outlives a quit, also when the next run writes into it unopened', async () => {
  const { say, team, restart } = office()
  say('一')
  const next = await restart()
  // Posted before anything has asked for the history. The number must still go on from the stored
  // chat: 2, not a second 1.
  post(next.context, { teamId: team.id, text: '二' })
  expect(next.history(team.id).map(({ seq, text }) => `${seq}${text}`)).toEqual(['1一', '2二'])
})

test('a busy chat is saved all the same', async () => {
  // Only these two are faked. The file work behind `settled` needs the rest of the event loop to
  // run as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { say, team, folder, services } = office()
  for (const text of ['一', '二']) {
    say(text)
    // Messages come at 0 and 600 ms, and the clock stops at 1200. A save that each message put off
    // anew by more than 600 ms would not have happened by then.
    vi.advanceTimersByTime(600)
  }
  await services.store.settled()
  // The first services are not disposed, so what is found here was saved by the timer and not by a
  // quit.
  expect(bareServices(folder).teams.history(team.id)).toHaveLength(2)
})

test('a chat loses nothing to a full disk, nor to a record that was refused for a while', async () => {
  const { services, folder, team, say, restart } = office()
  say('before')
  await services.teams.dispose()
  await services.store.settled()

  const refused = bareServices(folder)
  // Set up before the first post of this run, and ended by calling what it returns.
  const end = refuseRecord(folder, `teamlog:__guest__:${team.id}`)
  const ask = (text: string) => post(refused.teams.context, { teamId: team.id, text, from: { role: 'user' } })
  ask('while refused')
  end()
  const { deps } = refused.teams.context
  // Stands in for a full disk: each write throws until the mock is restored. That happens before
  // the disposal, so the last save can succeed.
  const full = vi.spyOn(deps, 'storeWrite').mockImplementation(() => {
    throw new Error('ENOSPC')
  })
  ask('while full')
  full.mockRestore()
  await refused.teams.dispose()
  await refused.store.settled()
  const messages = (await restart()).history(team.id)
  expect(messages.map(({ text }) => text)).toEqual(['before', 'while refused', 'while full'])
  // No two messages may share a number, though one was posted while the stored chat was refused.
  expect(new Set(messages.map(({ seq }) => seq)).size).toBe(3)
})

test('a full chat drops its oldest and says so once; a heavy one opens with its last 300', async () => {
  const { say, teams, team, restart } = office()
  for (let count = 0; count < 802; count++) say('长'.repeat(500))
  const messages = teams.history(team.id)
  // The 801st message overflows the chat, and the notice about it takes number 802. The last
  // message is then 803, and the newest 800 run from 4 to 803.
  expect([messages.length, messages[0]!.seq]).toEqual([800, 4])
  expect(messages.filter(({ meta }) => meta.trimmed)).toMatchObject([{ seq: 802 }])
  expect((await restart()).history(team.id)).toHaveLength(300)
})

test.each([
  ['clearing', (teams: TeamsService, id: string) => teams.clearLog(id), ''],
  ['trimming', (teams: TeamsService, id: string) => teams.trimLog(id, 1), '二'],
  ['deleting', (teams: TeamsService, id: string) => teams.deleteMessage(id, '2'), '一'],
  ['the reset', (teams: TeamsService) => teams.reset(), ''],
])('after %s, no pending save brings anything back', async (_, act, left) => {
  const { say, teams, team, restart } = office()
  say('一')
  say('二')
  // Follows the posts at once, while their save may still be pending. A late save must not write
  // the old messages back.
  act(teams, team.id)
  const next = await restart()
  // The reset takes the team away as well. Bringing it back under the same id lets its history be
  // asked for, and an old chat would show up there.
  next.importSystemTeams([team])
  expect(
    next
      .history(team.id)
      .map(({ text }) => text)
      .join(''),
  ).toBe(left)
})

test('system teams travel with local skill ids and without a robot, and stay', () => {
  const { teams, team, input } = office()
  // Every plain object inherits a 'constructor'. The lookup in nameToId must pass over it, so this
  // id stays as it is while 'known' becomes 's1'.
  teams.updatePm(team.id, { ...input.pm, skillIds: ['known', 'constructor'] })
  teams.promoteToSystemTeam({ id: team.id, newName: '内置' })
  expect(() => teams.remove(team.id)).toThrow('不可删除')
  expect(() => teams.dissolve(team.id)).toThrow('不可解散')
  // The first record carries a robot that the import must drop. The second has no id, empty fields
  // in its manager and a member with nothing but an agent that doesn't exist.
  const records = [
    { ...teams.getSystemTeamsForExport()[0], notify: { type: 'wecom' as const, webhookUrl: 'x' } },
    { name: '空', pm: { name: null, roleRules: null } as never, members: [{ agentId: 'gone' }] as never },
  ]
  const other = bareServices(scratchDir()).teams
  other.importSystemTeams(records)
  // The same records come a second time, now with the local ids, and must still give two teams.
  expect(other.importSystemTeams(records, { nameToId: { known: 's1' } }).map(({ name }) => name)).toEqual([
    '内置',
    '空',
  ])
  expect(other.get(team.id)).toMatchObject({ pm: { skillIds: ['s1', 'constructor'] }, notify: null, system: true })
  const untidy = other.get(other.list()[1]!.id)
  // The last member may be removed this way, though a save without members is refused. The entry
  // left in the roster is not that member.
  expect(other.removeMember(untidy.id, untidy.members[0]!.id).roster).toHaveLength(1)
})

test('a pending chat stays in its scope, and follows its team from the guest', () => {
  const { services, input } = office()
  let scope = '__guest__'
  const teams = new TeamsService({
    ...services,
    backendManager: services.backend,
    ...memoryCommon(),
    // Asked anew at each call, so assigning `scope` moves the running service to another user.
    getScope: () => scope,
    emit() {},
    log() {},
  })
  const { id } = teams.save(input)
  post(teams.context, { teamId: id, text: '一' })
  // Switched right after the post, while the chat is still waiting to be saved under the guest.
  scope = 'user'
  // The entries are evaluated in order: the user has no teams yet, the first merge brings the
  // guest's, and the second finds nothing left to bring.
  expect([teams.list(), teams.mergeFromGuest(), teams.mergeFromGuest()]).toEqual([[], true, false])
  expect(teams.history(id)).toMatchObject([{ text: '一' }])
  scope = '__guest__'
  expect(teams.list()).toEqual([])
})

test('only key messages reach the robot, in order and whole, in pieces that it takes', async () => {
  const { say, teams, team, input } = office()
  const robot = await startRobot()
  teams.updatePm(team.id, { ...input.pm, notify: { webhookUrl: robot.address } })
  say('我的', { from: { role: 'user' }, kind: 'task' })
  say('过程', { from: { role: 'member' }, kind: 'progress' })
  // Each of these characters takes 4 bytes, so 12,000 bytes need at least six pieces of 2048. A
  // cut inside a character would spoil the joined text below.
  say('😀'.repeat(3000), { from: { role: 'pm', name: '老王' }, kind: 'plan' })
  say('<p align="right">坏了</p>', { kind: 'error' })
  const texts = () => robot.received.map(({ text }) => text!.content)
  // Waiting for the last message is enough, because they arrive in order. Tags are taken out of
  // the message, but the team's name keeps its own.
  await expect.poll(() => texts().at(-1)).toBe('【群「<u>投标组」】系统：坏了')
  // The joined pieces hold the heading once, so it is not repeated in each piece.
  expect(texts().slice(0, -1).join('')).toBe(`【群「<u>投标组」】老王：${'😀'.repeat(3000)}`)
  expect(texts().every(text => Buffer.byteLength(text) <= 2048)).toBe(true)
})

test('in English mode a robot says the platform’s words in English, and everybody else’s as they are', async () => {
  vi.stubEnv('QUOR_VANE_LANG', 'en')
  setLang('en')
  // Language and environment are shared by the whole run, so both are put back even when the test
  // fails.
  onTestFinished(() => {
    vi.unstubAllEnvs()
    setLang('zh')
  })
  const { say, teams, team, input } = office()
  const robot = await startRobot()
  teams.updatePm(team.id, { ...input.pm, notify: { webhookUrl: robot.address } })
  // The member's name and the task are everyday words, "save" and "delete". They must stay in
  // Chinese while the phrase between them is translated.
  say('@保存 请执行：删除', { from: { role: 'pm', name: '老王' }, kind: 'assign' })
  say('已放弃上次中断的任务。', { kind: 'stop' })
  teams.dissolve(team.id)
  const heard = () => robot.received.map(({ text }) => text!.content).join('\n')
  await expect.poll(heard).toContain('dissolved')
  expect(heard()).toBe(
    '[Team "<u>投标组"] 老王: @保存 Your assignment: 删除\n' +
      '[Team "<u>投标组"] System: The interrupted task was given up.\n' +
      '[Team "<u>投标组"] This team was dissolved. It takes no more tasks until it is enabled again.',
  )
})

// The status alone doesn't decide: with 200 the errcode in the body does, and 408 and 429 are not
// final although 404 is.
test.each([
  [404, '', true],
  [408, '', false],
  [429, '', false],
  [502, '', false],
  [200, '{"errcode":93000}', true],
  [200, '{"errcode":45009}', false],
])('a robot that answers %i %s will always do so: %s', async (status, body, isFinal) => {
  const robot = await startRobot()
  robot.answer = [status, body]
  const failure = await new NotifyService().send('wecom', robot.address, '一').catch(error => error)
  expect([failure.message, failure instanceof FinalRefusal]).toEqual([expect.stringContaining('通知发送失败'), isFinal])
})

test('a robot that asks for the word of Chinese messages takes others too', async () => {
  const robot = await startRobot()
  robot.answer = [200, '{"code":19024,"msg":"Key Words Not Found"}']
  await expect(new NotifyService().send('feishu', robot.address, 'Done')).rejects.toThrow('自定义关键词')
  // The robot refuses both times. The second try has the word added at its end, and there is no
  // third.
  expect(robot.received.map(({ content }) => content!.text)).toEqual(['Done', 'Done 群'])
})

// A 200 whose body isn't JSON counts as delivered. An error may quote the robot's answer, but the
// key in it is masked.
test.each([
  [[200, 'fine'], undefined],
  [[200, '{"code":19021,"msg":"sign"}'], '通知发送失败（错误码 19021）：sign'],
  [[404, 'Cannot POST /send?key=robot-key-1234'], '通知发送失败（HTTP 404）：Cannot POST /send?key=***'],
  [null, '通知发送超时'],
] as const)('a robot that answers %j', async (answer, failure) => {
  const robot = await startRobot()
  robot.answer = answer && [...answer]
  // With null the robot doesn't answer, and 50 ms keep that case short. The others run with the
  // default limit.
  const tested = new NotifyService(answer ? undefined : 50).test('Feishu', robot.address)
  expect(
    await tested.then(
      () => undefined,
      error => error.message,
    ),
  ).toBe(failure)
  if (answer)
    expect(robot.received[0]).toEqual({ msg_type: 'text', content: { text: expect.stringContaining('已连通') } })
})
