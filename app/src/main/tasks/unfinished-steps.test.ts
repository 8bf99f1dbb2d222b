/*
 * Breaks off a model's answer in the middle of a sentence, goes on with the task in a new round
 * and checks that the result is one whole text. Where a text was begun, the runner first asks the
 * model whether the new message means to go on with it, so a continued round takes at least two
 * requests. The server's replies are scripted, by the kind of request or by its number. Results
 * are read from the task, from a Word file and from the user's own document.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { memoryCommon } from '../../../test/support/memory-common'
import { type ModelRequest, type Piece, startModelServer } from '../../../test/support/model-server'
import { scratchDir } from '../../../test/support/scratch'
import { taskRunner } from '../../../test/support/task-runner'
import { paragraphsOf } from '../../../test/support/word'
import { resultTexts } from './export/result-texts'

/**
 * Ends inside a sentence that REST completes, so a line break or a space put in at the seam would
 * show in the result.
 */
const BEGUN = '# 安全方案\n\n## 一、总则\n\n全员持证上岗。\n\n## 二、用电\n\n配电箱须'
const REST = '每日检查一次。\n\n## 三、消防\n\n每层配灭火器。'
const WHOLE = BEGUN + REST
const OTHER =
  '# 安全方案\n\n## 一、总则\n\n持证上岗。\n\n## 二、用电\n\n配电箱每天查。\n\n## 三、消防\n\n每层都有灭火器。'
const isAsked = ({ body }: ModelRequest) => /只判断/.test(body.messages[0]!.content)

/**
 * A stalled answer stays open until the task is stopped, while an error ends the step by itself.
 * Both must leave the text written so far as something to go on from.
 */
const stopped: Piece[] = [BEGUN, { stall: true }]
const brokenOff: Piece[] = [BEGUN, { error: '额度用完' }]

// The fourth column answers the question whether to go on, the fifth is what the model then
// writes. A reply that is neither yes nor no, such as 好的。, counts as going on.
test.each<[string, Piece[], string, string, string, string]>([
  ['writes only the rest', stopped, '继续', 'yes', REST, WHOLE],
  ['repeats its last words', brokenOff, '继续', '是', `好的，继续：\n\n配电箱须${REST}`, WHOLE],
  ['begins anew', stopped, '继续', 'yes', WHOLE, WHOLE],
  ['begins anew in other words', brokenOff, '继续', 'yes', `以下是完整方案：\n\n${OTHER}`, OTHER],
  ['doesn’t say whether it is to go on', stopped, '接着写', '好的。', REST, WHOLE],
  ['is asked for something else', stopped, '换成一句话', 'no', '全员持证，定期检查。', '全员持证，定期检查。'],
])('a text that broke off is whole once its model %s', async (_what, first, message, choice, answer, result) => {
  await using server = await startModelServer(request =>
    request.index === 0 ? first : [isAsked(request) ? choice : answer],
  )
  const { run, finish, seen, eventsOf } = taskRunner(server)
  const { id } = run.startTask({ mode: 'manual', message: '写安全方案' })
  if (first === stopped) {
    // Stopped before the text has arrived, the step would have nothing to keep.
    await vi.waitUntil(() => eventsOf(id).some(({ event }) => event?.data.chunk?.text === BEGUN))
    await run.stopTask(id)
  }
  await seen(id, 'taskEnd')
  const task = await finish({ message, continueTaskId: id })
  expect(task.finalText).toBe(result)
  expect(await resultTexts(task)).toEqual([{ text: result }])
  // The first text, the question and the second text: nothing is asked twice.
  expect(server.requests).toHaveLength(3)
})

test('a text that a stop and a kill have broken off is whole in its file', async () => {
  // The lookahead splits before 每层 without consuming it, so middle and end together are REST
  // again.
  const [middle = '', end = ''] = REST.split(/(?=每层)/)
  // Its last words are written again.
  const again = `配电箱须${middle}`
  // Replies go by the request's number alone, so one request more or fewer would shift all that
  // follow.
  const replies = [stopped, ['yes'], [again, { stall: true }], ['yes'], [end], ['new'], ['1-13']] satisfies Piece[][]
  await using server = await startModelServer(({ index }) => replies[index]!)
  const { run, common, eventsOf } = taskRunner(server)
  const path = join(scratchDir(), '记录.md')
  writeFileSync(path, '配电箱、灭火器')
  const attachments = [{ name: '记录.md', path }]
  // The id is declared further down, which works because this runs only after the task has
  // started. The trailing blank lines of the text are missing in the event, hence trimEnd.
  const hasWritten = (text: string) =>
    vi.waitUntil(() => eventsOf(id).some(({ event }) => event?.data.chunk?.text === text.trimEnd()))
  const { id } = run.startTask({ mode: 'manual', message: '写安全方案，存成 Word', attachments })
  await hasWritten(BEGUN)
  await run.stopTask(id)
  run.startTask({ mode: 'manual', message: '继续', continueTaskId: id })
  await hasWritten(again)
  run.flushSave()
  // The second runner gets the records as they were saved while the answer was still stalled. That
  // is what a killed process leaves behind, as no stop was handled for that round.
  const disk = memoryCommon()
  for (const [name, record] of common.records) disk.records.set(name, record)

  const next = taskRunner({ ...server, common: disk })
  const { projectDir } = next.run.startTask({ mode: 'manual', message: '继续', continueTaskId: id })
  await next.seen(id, 'taskEnd')
  // 配电箱须 was written in two rounds but may stand in the file only once.
  expect(paragraphsOf(join(projectDir, '安全方案.docx'))).toEqual(
    WHOLE.split('\n\n').map(line => line.replace(/^#+ /, '')),
  )
  await run.dispose()
})

test('a version that broke off between its marks gets into its document without them', async () => {
  // The four digits are read from each request's own instruction, so the scripted reply carries
  // the marks that its round expects.
  const signOf = ({ body }: ModelRequest) => /【交付(\d{4})/.exec(body.messages[0]!.content)![1]
  await using server = await startModelServer(request => {
    if (isAsked(request)) return ['change']
    return request.index === 0
      ? [`【交付${signOf(request)}】\n# 合同\n\n一、水泵二十台。\n\n二、三十`, { error: '额度用完' }]
      : [`日内交货。\n【完${signOf(request)}】`]
  })
  const path = join(scratchDir(), '合同.md')
  writeFileSync(path, '# 合同\n\n一、水泵十台。\n\n二、六十日内交货。')
  const { finish } = taskRunner(server)
  const { id } = await finish({ message: '二十台，三十日', attachments: [{ name: '合同.md', path }] })
  await finish({ message: '继续', continueTaskId: id })
  // The seam lies inside 三十日: the first round ended with 三十 and the second began with 日内交货.
  // Neither round's marks may reach the file.
  expect(readFileSync(path, 'utf8').trim()).toBe('# 合同\n\n一、水泵二十台。\n\n二、三十日内交货。')
})
