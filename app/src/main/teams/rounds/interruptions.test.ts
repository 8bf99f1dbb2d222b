/** A round that goes on later: after a kill, after its folder was renamed, with members who can only answer. */
import { existsSync, readFileSync, renameSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { callTools, type Reply } from '../../../../test/support/model-server'
import { type Asked, json, planOf, STALLS, saves } from '../../../../test/support/team-models'
import { teamAtWork } from '../../../../test/support/team-round'
import { MISSING_DOCUMENT, MISSING_FOLDER } from '../../../shared/tasks'
import type { RoundCheckpoint } from '../round'

const GOAL = '写一份说明'
const instructionOf = ({ request }: Asked): string => String(request.body.messages[0]!.content)

/**
 * `names` is one string with the names run together: "甲乙丙" is searched for each agent's name, so
 * 甲, 乙 and 丙 all match and lose their skills.
 */
async function withoutTools(team: Awaited<ReturnType<typeof teamAtWork>>, names: string): Promise<void> {
  const { agents } = team.services()
  for (const agent of agents.list()) if (names.includes(agent.name)) agents.save({ ...agent, skillIds: [] })
}

// 丙 builds on 乙 alone in the plan, yet it must be given 甲's outline as well, because that is the
// contract for the whole team.
test('members without tools get the contract and what they build on as texts, and their answers become files', async () => {
  const chapter = (name: string) => `# ${name}章\n\n${name}写的正文，第一条。`
  const team = await teamAtWork({
    plan: planOf('甲 乙<甲 丙<乙', { memberFirst: { memberId: '甲', deliverable: '大纲.txt' } }),
    甲: ['大纲：先总则，后分则。'],
    contractReview: json({ summary: '好' }),
    乙: [chapter('乙')],
    丙: [chapter('丙')],
  })
  await withoutTools(team, '甲乙丙')
  await team.say(GOAL)
  // A round that waits for the user has no time-out. Without this decision it would stay at the
  // contract, and the wait for its end would be in vain.
  await team.decide(true)
  const { finalFile, status } = await team.ended()
  const [last] = team.askedOf('丙')
  expect(last!.text).toMatch(/【附件：大纲\.txt】[\s\S]*大纲：先总则，后分则。[\s\S]*【附件：乙\.md】[\s\S]*乙写的正文/)
  // Whoever has no tools must not be told to use any, or to write to the disk.
  expect(last!.text).not.toMatch(/run_script|写盘|工具调用/)
  expect(readFileSync(join(dirname(finalFile!), '丙', '丙.md'), 'utf8')).toBe(`${chapter('丙')}\n`)
  // The outline is no chapter: the result joins 乙 and 丙 in the order of the plan, with an empty
  // line between them, and leaves 甲 out.
  expect([status, readFileSync(finalFile!, 'utf8')]).toEqual(['done', `${chapter('乙')}\n\n${chapter('丙')}\n`])
})

/**
 * Keeps the paths of POST requests only, and answers whatever comes with an empty object. Port 0
 * lets the system pick a free one, so the address can be read only once the server listens.
 */
async function postOffice() {
  const letters: string[] = []
  const server = createServer((request, response) => {
    if (request.method === 'POST') letters.push(request.url!)
    response.end('{}')
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await new Promise(resolve => server.once('listening', resolve))
  return { letters, baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}` }
}

test('a member that has sent letters knows of them after a kill, and in the next round', async () => {
  const { letters, baseUrl } = await postOffice()
  const send = (path: string): Reply => callTools(['call_http_api', { method: 'POST', path, body: { to: path } }])
  const team = await teamAtWork({ plan: planOf('甲'), 甲: ({ turn }) => (turn === 0 ? send('/zhang') : ['寄完了']) })
  const { external, agents } = team.services()
  const [service] = external.saveHttpService({ name: '邮局', baseUrl }).httpServices
  agents.save({ ...agents.list().find(({ name }) => name === '甲')!, pluginIds: [service!.id] })
  // The letter has gone out by then, but the member never gets to say so. That is the moment at
  // which a kill could lead to a second letter.
  team.answers.afterTool = STALLS
  await team.say('给客户寄信')
  // A last message with the role `tool` shows that the call has returned. A kill before that might
  // come before the letter.
  await expect.poll(() => team.requests.filter(({ body }) => body.messages.at(-1)?.role === 'tool')).toHaveLength(1)
  delete team.answers.afterTool

  const restarted = team.afterKill()
  await restarted.submit(team.id, { text: '继续执行' })
  // The end of a round writes its row into the history, so the length tells that the resumed round
  // is over.
  await expect.poll(() => restarted.get(team.id).history.length).toBe(1)
  // Index 0 is the request from before the kill, 1 the resumed one, and 2, further down, that of
  // the next round.
  const resumed = team.askedOf('甲')[1]!
  expect(instructionOf(resumed)).toMatch(/严禁重复执行[\s\S]*"to":"\/zhang"/)
  expect(letters).toEqual(['/zhang'])

  await restarted.submit(team.id, { text: '继续给其余客户寄信' })
  await expect.poll(() => restarted.get(team.id).history.length).toBe(2)
  expect(team.askedOf('甲')[2]!.text).toMatch(/严禁重复执行[\s\S]*"to":"\/zhang"/)
})

/** 甲 has ended, and 乙 was at work. */
async function interruptedTeam() {
  const team = await teamAtWork({
    plan: planOf('甲 乙<甲'),
    // Stalls at first, so that there is something to interrupt, and saves its chapter when it is
    // asked again after that.
    乙: ({ turn }) => (turn === 0 ? STALLS : saves('乙.md', '乙写的正文')),
  })
  await team.interruptAt('乙', GOAL)
  // A member works in a folder of its own below that of the round, so the round's is one level up.
  return { ...team, folder: dirname(team.askedOf('乙')[0]!.folder) }
}

test('an interrupted round whose folder was renamed asks for it, and goes on there', async () => {
  const { folder, ...team } = await interruptedTeam()
  const now = join(dirname(folder), '归档')
  renameSync(folder, now)
  await expect(team.say('继续')).rejects.toMatchObject({
    code: MISSING_FOLDER,
    message: expect.stringContaining(folder),
  })
  // The refusal must leave the round as it was, so that it can still go on, and must not make the
  // old folder anew.
  expect([team.get().round?.status, existsSync(folder)]).toEqual(['interrupted', false])
  await team.say('继续', { movedTo: now })
  const { finalFile } = await team.ended()
  expect([dirname(finalFile!), readFileSync(finalFile!, 'utf8')]).toEqual([now, '甲写的正文\n\n乙写的正文\n'])
  // 甲 had ended before the interruption: asked once in all, its work was taken from the renamed
  // folder and not done again.
  expect([team.askedOf('甲').length, existsSync(folder)]).toEqual([1, false])

  // Its deliverable is missed by whoever speaks of it.
  renameSync(finalFile!, join(now, '终稿.md'))
  await expect(team.say('把它改短一点')).rejects.toMatchObject({ code: MISSING_DOCUMENT })
  team.answers.classify = json({ type: 'modify', instruction: '改短' })
  await team.say('把它改短一点', { movedTo: join(now, '终稿.md') })
  await team.ended(2)
  // The second request to 甲 belongs to the change, and must name the deliverable where it lies
  // now, not where the round had left it.
  expect(team.askedOf('甲')[1]!.text).toContain(join(now, '终稿.md'))
})

test('a round that an earlier version has begun, with all files in one folder, goes on and ends', async () => {
  const team = await teamAtWork({
    plan: planOf('甲 乙'),
    classify: json({ type: 'modify', instruction: '改短' }),
    again: ['很难说'],
    // The first round gets 9.6, the second stalls at turn 1, and the resumed one gets 12. So the
    // depth in the result tells which turn it came from.
    乙: ({ turn }) => (turn === 1 ? STALLS : saves('乙.md', `基坑开挖深度 ${turn === 0 ? 9.6 : 12} 米。`)),
  })
  const before = (await team.run(GOAL)).finalFile!
  await team.say('乙那章改短')
  await expect.poll(team.chat).toMatch(/成果汇报[\s\S]*成果汇报[\s\S]*成果汇报/)
  await team.hasAsked('乙', 2)
  const { deps, scope } = team.services().teams.context
  await team.restart()
  const name = `teamround:${scope}:${team.id}`
  const { _earlierFile, prevHistory, ...stored } = deps.storeRead<RoundCheckpoint>(deps.secretProtector(), name, null!)
  const assignments = stored.assignments.map(({ folder, found, ...assignment }) => assignment)
  // Brings the checkpoint into the old form: assignments without `folder` and `found`, and the
  // earlier deliverable under `_prevFinalFile`. The path in `prevHistory` leads nowhere, so a
  // round that relied on it could not end with the right file.
  const old = { ...stored, assignments, prevHistory: { ...prevHistory, finalFile: '/moved' }, _prevFinalFile: before }
  deps.storeWrite(deps.secretProtector(), name, old)
  // The altered checkpoint has to be read from the store, not from what the running team still
  // holds in memory.
  await team.restart()
  await team.say('继续')
  // The change is made in the same file: the path is that of the first round, 甲's part stays, and
  // 12 has taken the place of 9.6.
  expect(await team.ended(2)).toMatchObject({ status: 'done', finalFile: before })
  expect(readFileSync(before, 'utf8')).toBe('甲写的正文\n\n基坑开挖深度 12 米。\n')
})

test('what is gone is done again when the user begins anew', async () => {
  const { folder, ...team } = await interruptedTeam()
  renameSync(folder, `${folder} 旧`)
  await team.say('继续', { beginsAnew: true })
  expect(await team.ended()).toMatchObject({ status: 'done' })
  // Once before the interruption and once after it: what 甲 had finished went away with the folder,
  // which is made again under its old name.
  expect(team.askedOf('甲')).toHaveLength(2)
  expect(readFileSync(join(folder, '甲', '甲.md'), 'utf8')).toBe('甲写的正文')
})
