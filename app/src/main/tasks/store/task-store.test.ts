/*
 * Drives `TaskStore` against records in memory or in a scratch folder and plays a restart by
 * opening another store over the same records. What a test reads through the second store
 * therefore comes from what was stored, while the first store shows what memory holds. The helpers
 * build finished tasks with one step, push them into the list and save them; single tests then
 * alter the clock, the write functions or the readability of a record. Such a change has to be in
 * place before the store is opened if the opening is to meet it.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { folderCommon, refuseRecord } from '../../../../test/support/folder-common'
import { type MemoryCommon, memoryCommon } from '../../../../test/support/memory-common'
import { scratchDir } from '../../../../test/support/scratch'
import type { TaskStatus } from '../../../shared/tasks'
import type { Common } from '../../../system/common'
import { stepEvent } from '../../model-loop/step-events'
import type { LiveStep, LiveTask } from '../records'
import { taskSummary } from '../task-views'
import { TaskStore } from './task-store'

const DAY = 86_400_000

/**
 * All stores of a test share this mock, so its calls are the warnings of all of them together.
 */
const emit = vi.fn()

afterEach(() => {
  // Several tests fake the clock or the timers, and the next test would otherwise start with them.
  vi.useRealTimers()
  emit.mockClear()
})

/**
 * `running` lists the ids that a process is still working on. With the default of none, a task
 * stored as running counts as interrupted when a store opens over it. The empty settings make
 * retention use its default limits.
 */
const storeOver = (common: Common, scope = common.getScope(), running: string[] = []) =>
  new TaskStore(
    { ...common, getSettings: () => ({}), log: () => {}, emit, isRunning: id => running.includes(id) },
    scope,
  )

/**
 * The cast lets a test give just the fields it is about.
 */
const step = (given: Partial<LiveStep> = {}) =>
  ({ index: 0, round: 1, agentName: '甲', status: 'done', output: '成果', error: '', events: [], ...given }) as LiveStep

/**
 * The first of `roundMsgs` equals `message`, which is the condition under which the list may
 * shorten the request. `endedAt` is read from the clock at the call, so a faked date applies to
 * tasks made after it.
 */
const taskOf = (id: string, given: Partial<LiveTask> = {}) =>
  ({
    id,
    status: 'done',
    message: id,
    roundMsgs: [id],
    steps: [step()],
    finalText: '成果',
    artifactsByRound: null,
    createdAt: 1,
    endedAt: Date.now(),
    ...given,
  }) as LiveTask

/**
 * All tasks are in the list before the first save starts, so each save already sees their full
 * number, as the tests of the limits need.
 */
async function add(store: TaskStore, ...tasks: LiveTask[]): Promise<void> {
  store.tasks.push(...tasks)
  await Promise.all(tasks.map(task => store.saveNow(task)))
}

test('a finished task is there after a restart, and its steps are read when it is opened', async () => {
  const common = memoryCommon()
  await add(storeOver(common), taskOf('a', { finalText: '长'.repeat(600) }))
  const store = storeOver(common)
  const task = store.find('a')!
  // Before the details are loaded the task has what its list entry holds: 600 characters are cut
  // to 500 and an ellipsis.
  expect(task).toMatchObject({ steps: [], summary: `${'长'.repeat(500)}…` })
  // `steps` is still empty here, so the count has to come from the `stepsCount` of the entry.
  expect(taskSummary(task).stepCount).toBe(1)
  store.loadDetail(task)
  const { steps } = task
  expect(steps).toMatchObject([{ output: '成果' }])
  // Whoever works on the task holds these very steps.
  store.loadDetail(task)
  expect(task.steps).toBe(steps)
})

// Each row gives the stored status, what is special about the last step, and what task and last
// step must look like after the restart. The second row has no running step, which is what selects
// the message about waiting for the user.
test.each<[string, TaskStatus, Partial<LiveStep>, Partial<LiveTask>, Partial<LiveStep>]>([
  [
    'in the middle of a step',
    'running',
    { status: 'running' },
    { status: 'failed', error: expect.stringContaining('步骤执行过程中被异常中断'), finalText: '开头，其余' },
    { status: 'failed', output: '开头，其余' },
  ],
  [
    'while it waited for the user',
    'running',
    { status: 'done', output: '成果' },
    { status: 'failed', error: expect.stringContaining('等待您确认') },
    { status: 'done', output: '成果' },
  ],
  [
    'while it was being stopped',
    'stopping',
    { status: 'running' },
    { status: 'stopped', error: '用户手动停止' },
    { status: 'stopped', output: '开头，其余' },
  ],
])('a task interrupted %s', async (_when, status, interrupted, task, ended) => {
  const common = memoryCommon()
  // The text written so far lies in two places: the first part in an event, the rest in
  // `_accText`. The ended step must have both joined in its output, in this order.
  const events = [stepEvent('assistant/chunk', { chunk: { type: 'text-delta', text: '开头，' } })]
  const last = step({ output: '', events, _accText: '其余', ...interrupted })
  // The first store is told that the task runs; the later ones are not, and that makes them treat
  // it as interrupted.
  await add(storeOver(common, '__guest__', ['a']), taskOf('a', { status, endedAt: null, steps: [step(), last] }))
  // What the first start puts right is saved, so the second one finds it.
  storeOver(common)
  const store = storeOver(common)
  store.loadDetail(store.find('a')!)
  expect(store.find('a')).toMatchObject({ ...task, steps: [{ output: '成果' }, ended] })
  // It was stored with `endedAt: null`, and recovery fills that in.
  expect(store.find('a')!.endedAt).toBeGreaterThan(0)
})

test('a request that a kill has cut off from the list is told as interrupted, and not as done', async () => {
  const common = memoryCommon()
  const store = storeOver(common)
  const task = taskOf('a', { round: 1 })
  await add(store, task)
  // Keeps the list as it was after round 1. Put back later beside the newer details, it gives the
  // state that a kill between the two writes leaves: the list says done, the details hold two
  // requests.
  const lists = [...common.records].filter(([name]) => name.startsWith('tasks:'))
  Object.assign(task, { status: 'running', round: 2, roundMsgs: ['a', '第二章缩短一半'] })
  store.save(task)
  for (const [name, list] of lists) common.records.set(name, list)

  const next = storeOver(common)
  const found = next.find('a')!
  // The details are loaded before the check because `roundMsgs` is stored there and not in the
  // list, so nothing else tells of the second request.
  next.loadDetail(found)
  expect(found).toMatchObject({ status: 'failed', round: 2, error: expect.stringContaining('中断') })
})

test('a long request makes the list no longer, and stays whole', async () => {
  const common = memoryCommon()
  // 11 characters repeated 10,000 times make 110,000, against the 10,000 that the whole list with
  // its 31 entries must stay below.
  const message = '请按以下资料编写方案。'.repeat(10_000)
  // An end in 1970 together with thirty later tasks puts this one outside retention, so it is also
  // archived: its steps go, while its request and files stay.
  const archived = { endedAt: 1, artifactsByRound: { 1: [{ path: '/方案.docx', name: '方案.docx' }] } }
  const recent = Array.from({ length: 30 }, (_, index) => taskOf(`t${index}`))
  await add(storeOver(common), taskOf('old', { message, roundMsgs: [message], ...archived }), ...recent)
  expect(common.records.get('tasks:__guest__')!.length).toBeLessThan(10_000)
  const store = storeOver(common)
  // The whole request comes back from `roundMsgs[0]` in the details and replaces the shortened one
  // of the list.
  store.loadDetail(store.find('old')!)
  expect(store.find('old')).toMatchObject({ message, steps: [], ...archived })
})

test('of more than a hundred finished tasks those that ended last stay; running ones always do', async () => {
  const common = memoryCommon()
  // The ends run from 1000 to 1101. Once `t0` is moved to 5000, the oldest are `t1` and then `t2`.
  const tasks = Array.from({ length: 102 }, (_, index) => taskOf(`t${index}`, { endedAt: 1000 + index }))
  // The oldest one has been continued since.
  tasks[0]!.endedAt = 5000
  // Newer than all of them, and not in their way.
  const ofTeams = Array.from({ length: 101 }, (_, index) => taskOf(`g${index}`, { endedAt: 9000 + index, teamId: 'g' }))
  // `t1` has the status `done`, so this list of running ids is all that protects it. Of the other
  // 101, one is too many, and that is `t2`.
  const store = storeOver(common, '__guest__', ['t1'])
  await add(store, ...tasks, ...ofTeams)
  const all = storeOver(common).tasks
  // 101 tasks of teams have a limit of 100 of their own, so `g0` goes and takes no place from the
  // user's tasks.
  expect(all.filter(({ teamId }) => teamId)).toHaveLength(100)
  const kept = all.filter(({ teamId }) => !teamId).map(({ id }) => id)
  expect(kept).toHaveLength(101)
  expect(kept.slice(0, 3)).toEqual(['t0', 't1', 't3'])
  // A team's task that leaves the list takes its details along, unlike the user's, which move to
  // the record of old tasks.
  expect(common.records.has('taskdetail:__guest__:g0')).toBe(false)
})

test('the user’s task that leaves the list keeps its request, its answer, its files and what it has sent', async () => {
  const common = memoryCommon()
  const answer = '长'.repeat(600)
  const outsideCalls = [{ name: 'send', arguments: '{"to":"甲"}', state: 'done' as const }]
  // The call and the file `甲.md` are recorded with the step alone. Since the step is dropped when
  // the task leaves, both must first be carried over to the task.
  const steps = [step({ output: answer, outsideCalls, savedFiles: ['/a/甲.md'], events: [stepEvent('tool/call', {})] })]
  const files = { artifactsByRound: { 1: [{ path: '/a/乙.md', name: '乙.md' }] } }
  const old = taskOf('old', { endedAt: 1, finalText: answer, steps, round: 1, ...files })
  const others = Array.from({ length: 100 }, (_, index) => taskOf(`t${index}`, { endedAt: 1000 + index }))
  const store = storeOver(common)
  await add(store, old, ...others)
  // Saving a task that stays in the list must leave the record of old tasks as it is.
  const aside = common.records.get('oldtasks:__guest__')
  store.save(others[3]!)
  expect(common.records.get('oldtasks:__guest__')).toBe(aside)

  const reopened = storeOver(common)
  // `tasks` is the list, and `all` also counts the one that has left it.
  expect([reopened.tasks.length, reopened.all.length]).toEqual([100, 101])
  const task = reopened.find('old')!
  reopened.loadDetail(task)
  // The files already recorded for the round come first, and the one known from the step is added
  // behind them.
  const artifactsByRound = { 1: [...files.artifactsByRound[1], { path: '/a/甲.md', name: '甲.md' }] }
  expect(task).toMatchObject({ message: 'old', steps: [], finalText: answer, artifactsByRound, outsideCalls })

  // It is continued, and deleted in the end.
  Object.assign(task, { status: 'running', endedAt: null, steps, _slim: false })
  // Continuing brings the task back into the list. The total of 101 below shows that it does not
  // stay among the old ones as well.
  await reopened.saveNow(task)
  const again = storeOver(common)
  expect([again.tasks.some(({ id }) => id === 'old'), again.all.length]).toEqual([true, 101])
  again.remove([again.find('t0')!, again.find('old')!])
  expect(storeOver(common).all).toHaveLength(99)
})

test('a case keeps the answers of all its rounds for as long as the settings say, however many tasks come after it', async () => {
  const common = memoryCommon()
  const kbHits = [{ file: '退款规定.md', text: '七天内全额退款', score: 1, headingPath: [], parent: null }]
  const rounds = [1, 2].map(round => step({ round, output: `第 ${round} 轮：取件码 QJ-552${round}`, kbHits }))
  const taskAt = (id: string, days: number) => taskOf(id, { endedAt: Date.now() - days * DAY, steps: rounds, round: 2 })
  // Opens a new store for each look, so that the steps come from the records and not from the
  // memory of the store that saved them.
  const stepsOf = (id: string) => {
    const store = storeOver(common)
    const task = store.find(id)!
    store.loadDetail(task)
    return task.steps.map(({ output, kbHits }) => [output, kbHits])
  }
  const answers = rounds.map(({ output, kbHits }) => [output, kbHits])
  const store = storeOver(common)
  // These hundred end later than both cases and push them out of the list, yet neither may lose
  // its steps while it is young enough.
  const others = Array.from({ length: 100 }, (_, index) => taskOf(`t${index}`, { endedAt: Date.now() + index }))
  const [morning, month] = [taskAt('morning', 0.2), taskAt('month', 29.9)]
  await add(store, month, morning, ...others)
  expect(storeOver(common).tasks).toHaveLength(100)
  expect(stepsOf('morning')).toEqual(answers)
  expect(stepsOf('month')).toEqual(answers)

  // A day later the cases are 1.2 and 30.9 days old, so just the older one has crossed the limit
  // of days. Only `Date` is faked, and the asynchronous saves go on as usual.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + DAY })
  const next = taskOf('next', { endedAt: Date.now() })
  store.tasks.push(next)
  await store.saveNow(next)
  expect([stepsOf('morning'), stepsOf('month')]).toEqual([answers, []])
})

test('tasks that ended long ago lose their steps, but not their place in the list', async () => {
  const common = memoryCommon()
  // `t30` and `t31` both stand behind thirty newer tasks, so age decides between them: 29 days
  // keep the steps, 31 lose them.
  const ages = [...Array(30).fill(1), 29, 31]
  const store = storeOver(common)
  await add(store, ...ages.map((days, index) => taskOf(`t${index}`, { endedAt: Date.now() - days * DAY })))
  const reopened = storeOver(common)
  for (const task of reopened.tasks) {
    reopened.loadDetail(task)
    expect(task).toMatchObject({ steps: task.id === 't31' ? [] : [{ output: '成果' }], summary: '成果' })
  }
  // The entry goes on saying how many steps there were, though none is stored any more.
  expect(taskSummary(reopened.find('t31')!).stepCount).toBe(1)
})

test('memory holds the details of the latest tasks, and of an older one as soon as it is opened', async () => {
  const store = storeOver(memoryCommon())
  const now = Date.now()
  await add(store, ...Array.from({ length: 60 }, (_, index) => taskOf(`t${index}`, { endedAt: now - index })))
  const held = () => store.tasks.filter(({ steps }) => steps.length > 0).map(({ id }) => id)
  // `t0` ended last, so the thirty latest are `t0` to `t29`.
  expect(held()).toEqual(Array.from({ length: 30 }, (_, index) => `t${index}`))
  for (const task of store.tasks) store.loadDetail(task)
  // Each older task that is opened takes the place of the one opened before it: thirty latest and
  // `t59`, the last one opened, make 31.
  expect(held()).toHaveLength(31)
  expect(store.find('t59')).toMatchObject({ steps: [{ output: '成果' }], finalText: '成果', roundMsgs: ['t59'] })
})

/** Under its present name, and under that of versions without scopes. */
test.each(['tasks:__guest__', 'tasks'])('a task of an old list, %s, that nobody opened keeps its steps', async name => {
  const common = memoryCommon()
  // These entries carry their steps inside the list and have no detail records yet. They also
  // ended in 1970, so by age alone they would be due to lose them.
  const old = Array.from({ length: 40 }, (_, index) => taskOf(`t${index}`, { endedAt: index }))
  common.storeWrite(common.secretProtector(), name, { tasks: old })
  const store = storeOver(common)
  await add(store, taskOf('new'))
  expect(store.tasks.every(({ steps, id }) => steps.length === 0 || id === 'new')).toBe(true)
  // The steps of `t0` are no longer in memory at this point. Saving it must not put that empty
  // list over its stored details, which the load below checks.
  store.save(store.find('t0')!)
  expect(store.isUnsaved).toBe(false)
  store.loadDetail(store.find('t0')!)
  expect(store.find('t0')!.steps).toHaveLength(1)
})

test('a finished step keeps its last events and says how many are gone', async () => {
  const common = memoryCommon()
  const events = Array.from({ length: 250 }, (_, index) => stepEvent('tool/call', { index }))
  const store = storeOver(common)
  const task = taskOf('a', { steps: [step({ events })] })
  await add(store, task)
  // The second save trims again. The notice at the head is left out of the count, so 200 events
  // remain and nothing is dropped; counting it would cost one event with each save.
  store.save(task)
  const [trimmed] = task.steps
  expect(trimmed!.eventsTrimmed).toBe(50)
  // 200 events and the notice.
  expect(trimmed!.events).toHaveLength(201)
  expect(trimmed!.events[0]!.data.text).toContain('更早的 50 条')
  expect(trimmed!.events.at(-1)!.data).toEqual({ index: 249 })
})

test("the guest's tasks move to a scope that has none, running ones too, and can be saved there", async () => {
  const common = memoryCommon()
  const guest = storeOver(common, '__guest__', ['b'])
  await add(guest, taskOf('a'), taskOf('b', { status: 'running', steps: [step({ status: 'running' })] }))
  // A second store over the guest's records, so what moves is what was read back from them and not
  // the tasks that `guest` still holds.
  const closed = storeOver(common, '__guest__', ['b'])
  const store = storeOver(common, 'anna', ['b'])
  store.adopt(closed)
  expect(closed.tasks).toEqual([])
  // The details have moved to the new scope, and the guest keeps a list with nothing in it.
  expect([...common.records.keys()].sort()).toEqual([
    'taskdetail:anna:a',
    'taskdetail:anna:b',
    'tasks:__guest__',
    'tasks:anna',
  ])
  const reopened = storeOver(common, 'anna')
  expect(reopened.tasks).toMatchObject([
    { id: 'a', username: 'anna' },
    { id: 'b', username: 'anna' },
  ])
})

test('what changes is saved soon, however many tasks go on changing', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  const common = memoryCommon()
  const store = storeOver(common)
  const task = taskOf('a')
  store.tasks.push(task)
  for (let change = 0; change < 5; change++) {
    // The five changes come 200 ms apart. A delay that began anew with each of them could be put
    // off for as long as tasks change.
    store.saveSoon(task)
    vi.advanceTimersByTime(200)
  }
  await expect.poll(() => common.records.size).toBe(2)
})

test('a task whose work is complete is listed as done, but not before its result is stored', async () => {
  const common = memoryCommon()
  const writes: string[] = []
  const storeWriteLater: MemoryCommon['storeWriteLater'] = async (protector, name, record) => {
    // Notes a list by the status it gives the second task, and a detail record by its name, so the
    // order of both kinds can be compared.
    writes.push((record as { tasks?: LiveTask[] }).tasks?.[1]?.status ?? name)
    // It completes while another task is being written.
    if (writes.length === 1) store.saveSoon(Object.assign(second, { _completedRound: 1 }))
    common.storeWrite(protector, name, record)
  }
  const store = storeOver({ ...common, storeWriteLater })
  const [first, second] = [taskOf('a'), taskOf('b', { status: 'running', round: 1 })]
  store.tasks.push(first, second)
  await store.saveNow(first)
  // The first list still says `running`, because the details of the second task are not stored
  // yet. They follow, and the next list may say `done`. `saveNow` has also waited for this save
  // that was asked for in between.
  expect(writes).toEqual(['taskdetail:__guest__:a', 'running', 'taskdetail:__guest__:b', 'done'])

  // With round 2 under way, `_completedRound` no longer matches `round`, so the entry says
  // `running` again and a restart finds it interrupted.
  store.save(Object.assign(second, { round: 2 }))
  expect(storeOver(common).find('b')!.status).toBe('failed')
})

test('a deleted task is gone, though the end of its round saves it once more', async () => {
  const common = memoryCommon()
  const store = storeOver(common)
  const task = taskOf('a')
  await add(store, task)
  store.remove([task])
  // The save must notice that the task has left the store, or it would write its details anew.
  await store.saveNow(task)
  expect([store.all, [...common.records.keys()]]).toEqual([[], ['tasks:__guest__']])
})

test('a closed store leaves the disk as it is', async () => {
  const common = memoryCommon()
  const store = storeOver(common)
  await add(store, taskOf('a'), taskOf('b'))
  // A copy is needed, since the records change in place.
  const stored = new Map(common.records)
  store.close()
  store.save(store.find('a')!)
  store.remove([store.find('b')!])
  expect(common.records).toEqual(stored)
})

test('a full disk loses nothing: the user is told, and what it refuses is saved as soon as there is room', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const common = memoryCommon()
  const { storeWrite } = common
  // Matches every record name, so at first nothing can be stored.
  let refused = /^/
  common.storeWrite = (protector, name, record) => {
    if (refused.test(name)) throw new Error('ENOSPC')
    storeWrite(protector, name, record)
  }
  // `storeOver` copies the functions of `common`, so the failing write has to be in place before
  // this call.
  const store = storeOver(common)
  const task = taskOf('a')
  store.tasks.push(task)
  expect(() => store.save(task)).toThrow('ENOSPC')
  // A removal or a move that can't be stored fails as a whole, and the task stays where it was.
  expect(() => store.remove([task])).toThrow('ENOSPC')
  expect(store.find('a')).toBe(task)
  expect(() => storeOver(common, 'anna').adopt(store)).toThrow('ENOSPC')
  expect(store.find('a')).toBe(task)

  // Unlike `save`, this does not throw: the refusal is left to the next try. The second one
  // follows within half of `RETRY_MS` and therefore brings no second warning.
  await store.saveNow(task)
  await store.saveNow(task)
  expect(emit.mock.calls).toEqual([['warning', { message: expect.stringMatching(/^ENOSPC。.*请不要关闭软件/) }]])
  // There is room for a small record, but not for the list.
  refused = /^tasks/
  store.trySave(task)
  // The details went through and the list did not: one record is there, and the store still counts
  // as unsaved.
  expect([store.isUnsaved, common.records.size]).toEqual([true, 1])
  refused = /^$/
  // As long as `RETRY_MS`, so the next try comes due without another call to the store.
  vi.advanceTimersByTime(10_000)
  await expect.poll(() => common.records.size).toBe(2)
  const reopened = storeOver(common)
  reopened.loadDetail(reopened.find('a')!)
  expect(reopened.find('a')!.steps).toHaveLength(1)
})

test("a list that can't be read at the start joins what has come since, and refused details stay as they are", async () => {
  const folder = scratchDir()
  const open = () => storeOver(folderCommon(folder))
  await add(open(), taskOf('done'), taskOf('running', { status: 'running' }))

  // Both refusals begin before the store opens, so it starts with an empty list and has to
  // remember that the real one could not be read.
  const endList = refuseRecord(folder, 'tasks:__guest__')
  const endDetail = refuseRecord(folder, 'taskdetail:__guest__:running')
  const store = open()
  expect(store.tasks).toEqual([])
  await add(store, taskOf('new'))
  endList()
  // Reads the list again now that it can be read and puts its tasks before the new one. The one
  // that was running is recovered as failed on the way.
  store.flush()
  expect(store.tasks.map(({ id, status }) => [id, status])).toEqual([
    ['done', 'done'],
    ['running', 'failed'],
    ['new', 'done'],
  ])
  // Loading has to fail here. Empty details in their place could be saved later over the steps
  // that are still on the disk.
  expect(() => store.loadDetail(store.find('running')!)).toThrow('读不出来')
  endDetail()

  const reopened = open()
  for (const task of reopened.tasks) reopened.loadDetail(task)
  expect(reopened.tasks.map(({ id, steps }) => [id, steps.length])).toEqual([
    ['done', 1],
    ['running', 1],
    ['new', 1],
  ])
})

test('a task whose details can’t be read now leaves the list with them, and keeps nobody else from being saved', async () => {
  const folder = scratchDir()
  const open = () => storeOver(folderCommon(folder))
  await add(open(), ...Array.from({ length: 100 }, (_, index) => taskOf(`t${index}`, { endedAt: Date.now() + index })))
  // After 31 days all hundred are past the limit of days, and the new task makes `t0`, the oldest,
  // one too many.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 31 * DAY })
  const endRefusal = refuseRecord(folder, 'taskdetail:__guest__:t0')
  const store = open()
  await add(store, taskOf('new'))
  // `t0` leaves although its details can't be archived; waiting for them would keep the list from
  // being saved.
  expect([store.isUnsaved, store.tasks.length]).toEqual([false, 100])
  endRefusal()
  const reopened = open()
  reopened.loadDetail(reopened.find('t0')!)
  // Its details were left untouched, so they still have the step.
  expect(reopened.find('t0')!.steps).toHaveLength(1)

  // The next one leaves without its steps, and still has its answer.
  await add(reopened, taskOf('newer'))
  // The tasks that have left come first in `all`. `t0` went with the save before, so the second is
  // `t1`, which has just been archived.
  const [, next] = open().all
  reopened.loadDetail(next!)
  expect(next).toMatchObject({ id: 't1', steps: [], finalText: '成果' })
})

test('a task that is continued while its steps are on their way out keeps them', async () => {
  const common = memoryCommon()
  const task = taskOf('old', { endedAt: 1 })
  const storeWriteLater: MemoryCommon['storeWriteLater'] = async (protector, name, record) => {
    const { steps } = record as Partial<LiveTask>
    // Empty steps in the details of `old` mean that its archived form is being written. At that
    // moment the task is continued, and the archived form still reaches the disk below, so a later
    // save has to replace it.
    if (name.endsWith(':old') && steps?.length === 0) store.saveSoon(Object.assign(task, { status: 'running' }))
    common.storeWrite(protector, name, record)
  }
  const store = storeOver({ ...common, storeWriteLater })
  await add(store, task, ...Array.from({ length: 30 }, (_, index) => taskOf(`t${index}`)))
  const reopened = storeOver(common)
  reopened.loadDetail(reopened.find('old')!)
  // Memory and disk are both checked, as the steps could be lost in either.
  expect([task.steps, reopened.find('old')!.steps]).toMatchObject([[{ output: '成果' }], [{ output: '成果' }]])
})
