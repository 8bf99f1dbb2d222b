/*
 * Runs tasks against a local model server, moves, renames or deletes their files between two
 * rounds, and checks how the next round copes. Where the folder or the main document is gone,
 * going on fails with a code until the caller passes `movedTo` or `beginsAnew`. Where only a
 * result is gone, the round still runs, and the checks read what the model and the user were told.
 */
import { existsSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { callTools, type ModelRequest, startModelServer } from '../../../../test/support/model-server'
import { scratchDir } from '../../../../test/support/scratch'
import { taskRunner } from '../../../../test/support/task-runner'
import { writeDocx } from '../../../../test/support/word'
import { MISSING_DOCUMENT, MISSING_FOLDER } from '../../../shared/tasks'
import { isDriveAway } from '../../../system/drives'

const report = callTools(['save_file', { path: '报告.md', content: '第一稿' }])

/**
 * Finishes one round, so that the task has a folder with one result in it before a test disturbs
 * either.
 */
async function writtenReport() {
  // Requests whose prompt begins this way ask for a judgement. They get an answer of their own,
  // and `told` passes over them to reach the prompt of the step.
  const isAsked = ({ body }: ModelRequest) => body.messages[0]!.content.startsWith('你只判断')
  const server = await startModelServer(request => (request.index === 0 ? report : isAsked(request) ? 'neither' : '好'))
  const runner = taskRunner(server)
  const { id, projectDir } = await runner.finish({ message: '写报告', skillIds: ['写作'] })
  const goOn = (answer = {}) => runner.finish({ message: '改', skillIds: ['写作'], continueTaskId: id, ...answer })
  // Requests pile up over the rounds, so the last one that fits belongs to the newest round.
  const told = () => server.requests.findLast(request => !isAsked(request))!.body.messages[0]!.content as string
  return { ...runner, id, projectDir, goOn, told, [Symbol.asyncDispose]: () => server.close() }
}

test('a folder that was moved is missed, and found where the user says', async () => {
  await using task = await writtenReport()
  const now = join(scratchDir(), '归档')
  renameSync(task.projectDir, now)
  await expect(task.goOn()).rejects.toMatchObject({
    code: MISSING_FOLDER,
    message: expect.stringContaining(task.projectDir),
  })
  // The refusal comes before anything is touched: the old folder isn't made again, and the round
  // still counts as 1.
  expect([existsSync(task.projectDir), task.run.getTask(task.id).round]).toEqual([false, 1])
  const moved = await task.goOn({ movedTo: now })
  expect([moved.projectDir, moved.artifacts.map(({ path }) => path)]).toEqual([now, [join(now, '报告.md')]])
  expect(task.told()).toContain(`- ${join(now, '报告.md')}`)
  expect(existsSync(task.projectDir)).toBe(false)
})

test('work that is gone begins anew only when the user says so', async () => {
  await using task = await writtenReport()
  rmSync(task.projectDir, { recursive: true })
  expect(await task.goOn({ beginsAnew: true })).toMatchObject({ projectDir: task.projectDir, status: 'done' })
})

test('a renamed result is known by its new name, and a missing one is told to model and user', async () => {
  await using task = await writtenReport()
  const [old, renamed] = ['报告.md', '终稿.md'].map(name => join(task.projectDir, name)) as [string, string]
  renameSync(old, renamed)
  await task.goOn()
  expect(task.told()).toContain(`- ${old} → 现在是 ${renamed}`)
  // Now the content is under neither name, so the second round can't take this for another
  // renaming.
  rmSync(renamed)
  const { steps } = await task.goOn()
  expect(task.told()).toContain('本轮要修改而找不到的，不要凭空重写')
  // The text comes in pieces spread over events, and some events may have none. `join` turns those
  // into nothing.
  expect(
    steps
      .at(-1)!
      .events.map(({ data }) => data.chunk?.text)
      .join(''),
  ).toContain('已不在任务文件夹里')
})

test('a main document that was renamed is asked for', async () => {
  await using server = await startModelServer(() => '好')
  const { run, eventsOf } = taskRunner(server)
  const desk = scratchDir()
  const [path, now] = [writeDocx(join(desk, '合同.docx'), ['甲']), join(desk, '合同（新）.docx')]
  const params = { mode: 'manual', message: '看', attachments: [{ name: '合同.docx', path }] }
  const { id } = run.startTask(params)
  // `startTask` returns before the round is over. Renaming earlier could take the file away from a
  // round still at work.
  await expect.poll(() => eventsOf(id).some(({ taskEnd }) => taskEnd)).toBe(true)
  renameSync(path, now)
  const again = { ...params, attachments: [], continueTaskId: id }
  expect(() => run.startTask(again)).toThrow(expect.objectContaining({ code: MISSING_DOCUMENT }))
  expect(run.startTask({ ...again, movedTo: now }).mainFile).toEqual({
    mode: 'existing',
    name: '合同（新）.docx',
    path: now,
  })
  // The round just started is not awaited, so it is stopped before the server closes.
  await run.stopTask(id)
})

test('pictures and videos miss their folder too', () => {
  const { run } = taskRunner()
  const { id, projectDir } = run.startVideoTask({ message: '夜景' })
  // No video is written here. The record alone names `1.mp4`, so the last check is about its path
  // being carried over to the new folder.
  run.updateVideoTask(id, { taskId: id, status: 'done', resultPath: join(projectDir, '1.mp4') })
  const now = join(scratchDir(), '归档')
  renameSync(projectDir, now)
  const again = { message: '再来', continueTaskId: id }
  expect(() => run.startVideoTask(again)).toThrow(expect.objectContaining({ code: MISSING_FOLDER }))
  expect(existsSync(projectDir)).toBe(false)
  const { artifactsByRound } = run.startVideoTask({ ...again, movedTo: now })
  expect(artifactsByRound).toMatchObject({ 1: [{ path: join(now, '1.mp4') }] })
})

test('a project on a drive that is away is told as that, and nothing is made in its place', async () => {
  const dir = '/media/nobody/stick/项目'
  const project = { id: 'p', name: '大厦', dir, baseDir: '/media/nobody/stick', createdAt: 0 }
  const { run } = taskRunner({ deps: { projects: { current: () => project } } })
  expect(() => run.startTask({ mode: 'manual', message: '写' })).toThrow(
    /项目「大厦」所在的磁盘或共享文件夹现在没有连接/,
  )
  expect([run.tasks, existsSync(dir)]).toEqual([[], false])
  // The counterpart: a folder that is merely missing, on a disk that is there, doesn't count as a
  // drive that is away.
  expect(isDriveAway(join(scratchDir(), '没有'))).toBe(false)
})
