/*
 * Runs whole tasks against a scripted model and checks what becomes of the Word document they work
 * on. The object given to documentTasks maps each agent to a function that makes its reply;
 * `through` then runs a task to its end and gives back the task with the checks made after its
 * steps. Tests that must act while a task waits use `start` and `nextCheck` instead, and then
 * confirm, stop or hand back a file. The tests that need no task call Confirmations,
 * mainFilePreview and checkStep directly on files in scratch folders.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { actingAs, documentTasks, LONG_TEXT, saves } from '../../../../test/support/document-tasks'
import { callTools, type ModelRequest, type Reply } from '../../../../test/support/model-server'
import { scratchDir } from '../../../../test/support/scratch'
import { taskRunner } from '../../../../test/support/task-runner'
import { paragraphsOf, withDocx, writeDocx } from '../../../../test/support/word'
import type { StepFileCheck } from '../../../shared/tasks'
import { fileFingerprint } from '../../../system/file-version'
import { WordMarks } from '../../documents/word-marks'
import { notesOf } from '../step-notes'
import { Confirmations } from './confirmations'
import { mainFilePreview } from './preview'
import { checkStep } from './step-check'

const drafts = () => saves({ '方案.内容.md': `# 总则\n${LONG_TEXT}` })
const talks = () => '看过了'

/**
 * The variable is put back when the test ends; otherwise the later tests of this file would look
 * for Python at the same path.
 */
function usePython(path: string): void {
  vi.stubEnv('PYTHON', path)
  onTestFinished(() => void vi.unstubAllEnvs())
}

// The 79 of the second row are the characters that aren't blank: with a space after each, the
// draft is 158 characters long and still counts as too short.
test.each([
  ['no draft', talks, false, '本步没有检测到内容草稿文件'],
  ['79 characters', () => saves({ '方案.内容.md': '字 '.repeat(79) }), false, '草稿文件内容为空或过短'],
  ['a file that is held', drafts, true, '文件正被 Word/WPS 等程序占用'],
])('the first step fails with %s', async (_what, writer, isLocked, message) => {
  const { through } = await documentTasks({ 编写: writer, 审核: talks }, { isFileLocked: async () => isLocked })
  const { task, checks } = await through()
  expect(task).toMatchObject({
    status: 'failed',
    error: expect.stringContaining(message),
    steps: [{ status: 'failed' }],
  })
  // A step that fails this way ends the task before there is a check, so nobody is asked to
  // confirm anything.
  expect(checks).toEqual([])
})

test('the document is made of a draft of another name', async () => {
  const { through, folder } = await documentTasks({ 编写: () => saves({ '标书正文.md': `# 总则\n${LONG_TEXT}` }) })
  const { task } = await through()
  // The output has to name the draft that was used, because it isn't the name that the other tests
  // save to.
  expect([task.status, task.steps[0]!.output.includes('标书正文.md')]).toEqual(['done', true])
  expect(paragraphsOf(join(folder, '方案.docx'))).toEqual(['总则', LONG_TEXT])
})

const ANSWER = `我先想一下结构，分总则和附则。\n\n# 总则\n${LONG_TEXT}\n\n需要我再写附则吗？`

// In the second row the reply is no range of lines, and the document still begins at the heading.
// In the third the model finds no text, so the step fails and no file is made.
test.each([
  ['names its lines', ANSWER, '3-4', ['总则', LONG_TEXT]],
  ['can’t say', `好的，以下是完整方案：\n# 总则\n${LONG_TEXT}`, '好的', ['总则', LONG_TEXT]],
  ['says that there is none', `正文${'已全部写完，可以直接使用。'.repeat(9)}`, 'none', null],
])('of an answer, the document gets the text that is one: its model %s', async (_what, answer, lines, paragraphs) => {
  // One server answers both the agent and the question about its lines; the words of the question
  // tell the two apart.
  const script = ({ body }: ModelRequest) => (body.messages[0]!.content.includes('哪些是正文') ? lines : answer)
  const { through, folder, server } = await documentTasks({ 编写: () => answer }, { script })
  const { task } = await through()
  const file = join(folder, '方案.docx')
  expect([task.status, existsSync(file) ? paragraphsOf(file) : null]).toEqual([
    paragraphs ? 'done' : 'failed',
    paragraphs,
  ])
  // One request for the answer and one for its lines, also where the task fails: nothing is asked
  // again.
  expect(server.requests).toHaveLength(2)
})

test.each([
  [2, [], ['方案', '第一章 概况', '第二章 施工']],
  [20, [], ['方案', '第一章 概况', '第二章 施工']],
  [2, ['专家：桩距偏大。'], expect.arrayContaining(['专家：桩距偏大。'])],
])(
  'the text of the second agent takes the place of an outline, here of %i points, unless its user has saved more there: %j',
  async (count, own, wanted) => {
    // Each point has 36 characters after its number, so the outline's points come to 78 characters
    // in the first row and 791 in the second.
    const points = Array.from({ length: count }, (_, at) => `${at + 1}. ${'依据和做法、'.repeat(6)}`)
    const outline = ['第一章 概况', '第二章 施工', ...points].join('\n')
    const text = `# 方案\n\n## 第一章 概况\n\n${LONG_TEXT}${LONG_TEXT}\n\n## 第二章 施工\n\n${LONG_TEXT}`
    // With no headings to add, the file isn't saved at all: even a save without changes could give
    // it another fingerprint and pass for the user's work.
    const save = 'for text in json.loads(args[1]): d.add_heading(text)\nif args[1] != "[]": d.save(args[0])'
    // Runs while the second agent is being asked, when the outline is already in the document and
    // the agent's text isn't yet. `folder` is declared further down, which works because nothing
    // calls this before documentTasks has returned.
    const writeWhileUserSaves = () => {
      const file = join(folder, '方案.docx')
      withDocx(file, save, file, JSON.stringify(own))
      return [text]
    }
    const agents = { 大纲: () => [outline], 编写: writeWhileUserSaves }
    // The order of the cases matters: the program's own questions are picked out first, and what
    // is left goes to the agents.
    const script = (request: ModelRequest): Reply => {
      const asked = String(request.body.messages.at(-1)!.content)
      // A request that lists numbered lines is answered with all of them, such as 1-7 for seven
      // lines.
      const lines = [...asked.matchAll(/^\d+\|/gm)].length
      if (lines > 0) return [`1-${lines}`]
      if (asked.includes('怎么处理文件')) return ['change']
      return asked.includes('的全部改动') ? ['全文'] : actingAs(agents)(request)
    }
    const { through, folder } = await documentTasks(agents, { script })
    await through()
    // Only the headings are compared. Points of the outline that were left over as headings would
    // show up here, and so does the user's own line.
    expect(
      withDocx(join(folder, '方案.docx'), 'show([p.text for p in d.paragraphs if p.style.name[:7] == "Heading"])'),
    ).toEqual(wanted)
  },
)

test('no text is saved over the document', async () => {
  const { through, folder } = await documentTasks({ 编写: drafts, 审核: () => saves({ '方案.docx': '# 意见' }) })
  const { checks } = await through()
  // The second step tried to save text under the document's name; 未修改 shows that the attempt never
  // reached the file.
  expect(checks.map(({ status }) => status)).toEqual(['已创建', '未修改'])
  expect(paragraphsOf(join(folder, '方案.docx'))).toEqual(['总则', LONG_TEXT])
})

test('text that a script puts in the document’s place ends the task without a question, and the next round renders it anew', async () => {
  const script = join(scratchDir(), 'fake.py')
  // The script writes to the disk itself, so the refusal that the test above relies on can't stop
  // it. Its relative name leads to the document because the script runs in the task's folder.
  writeFileSync(script, "open('方案.docx', 'w', encoding='utf-8').write('# 假的')")
  const agents = { 编写: drafts, 审核: () => callTools(['run_script', { script }]), 校对: talks }
  const { through, folder, eventsOf } = await documentTasks(agents)
  const { task, checks } = await through()
  // checkStep throws on the fake document, so the second step yields no check and there is no
  // question to answer.
  expect(checks.map(({ status }) => status)).toEqual(['已创建'])
  expect(task).toMatchObject({ status: 'failed', error: expect.stringMatching(/^【伪 Word 文档校验失败】/) })
  // The second step ends twice, first as done and then as failed by its check. 校对 got no step in
  // this round, which is why the next one counts on from 3.
  expect(eventsOf(task.id).flatMap(({ stepEnd }) => stepEnd?.status ?? [])).toEqual(['done', 'done', 'failed'])

  // The object is changed in place because the running setup reads its agents from it. Nobody
  // saves anything in this round, so the text can only come from the draft of the round before.
  Object.assign(agents, { 编写: talks, 审核: talks })
  const again = await through({ continueTaskId: task.id })
  // The first step reports 已修改 and not 已创建, since the fake file stood there before it.
  expect(again.checks.map(({ stepNo, status }) => `${stepNo}${status}`)).toEqual(['3已修改', '4未修改', '5未修改'])
  expect([task.status, paragraphsOf(join(folder, '方案.docx'))]).toEqual(['done', ['总则', LONG_TEXT]])
})

test('whoever has drafted the document can revise it in the next round', async () => {
  const revise = join(scratchDir(), 'revise.py')
  writeFileSync(
    revise,
    "import docx\nd = docx.Document('方案.docx')\nd.paragraphs[0].text = '新总则'\nd.add_heading('附则', 1)\nd.save('方案.docx')",
  )
  const agents = { 编写: drafts }
  const { through, folder } = await documentTasks(agents)
  const { task } = await through()
  // Replaces the agent for the second round only; the document it revises was made from the draft
  // of the first.
  agents.编写 = () => callTools(['run_script', { script: revise }])
  const { checks } = await through({ continueTaskId: task.id, message: '改标题' })
  expect(checks.map(({ status }) => status)).toEqual(['已修改'])
  expect(paragraphsOf(join(folder, '方案.docx'))).toEqual(['新总则', LONG_TEXT, '附则'])
})

test('a stop ends the task that waits, and no other', async () => {
  const { run, start, nextCheck, eventsOf, server } = await documentTasks({ 编写: drafts, 审核: talks })
  // The second task gets a folder of its own, so that the two don't share a document.
  const [one, other] = [start(), start({ outDir: scratchDir() })]
  // Both have to be waiting before one is stopped; otherwise the test couldn't show that the other
  // is left alone.
  await Promise.all([nextCheck(one.id), nextCheck(other.id)])
  expect(run.buildProgressContext(one)).toContain('[等待用户确认] 是')
  expect(await run.stopTask(one.id)).toEqual({ ok: true })
  const end = { status: 'stopped', error: '用户在主载体文件校验后选择停止' }
  await expect.poll(() => eventsOf(one.id).flatMap(({ taskEnd }) => taskEnd ?? [])).toEqual([end, end])
  // Once the task has ended there is no question left: a late answer and a file handed back are
  // both refused.
  expect(run.confirmStep(one.id, 'continue')).toEqual({ ok: false, message: '该任务当前不在等待确认状态' })
  expect(await run.attachMainFile(one.id, one.mainFile!.path)).toMatchObject({ ok: false })
  // The four requests are two for the first step of each task: 审核 has been asked in neither.
  expect([existsSync(one.mainFile!.path), other.status, server.requests.length]).toEqual([true, 'running', 4])
})

test('a question that nobody answers goes on after 30 minutes', async () => {
  // The clock has to be replaced before `wait` is called, or the timer set there would be a real
  // one.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const confirmations = new Confirmations()
  const decision = confirmations.wait('t', {} as StepFileCheck)
  // One millisecond short of the limit the question still stands; the next one settles it as
  // "continue" and removes it.
  vi.advanceTimersByTime(30 * 60_000 - 1)
  expect(confirmations.checkOf('t')).toBeDefined()
  vi.advanceTimersByTime(1)
  expect([await decision, confirmations.checkOf('t')]).toEqual(['continue', undefined])
})

test('handing back a file loses none, and reaches the next step however soon the answer comes', async () => {
  const { run, start, nextCheck, folder, server } = await documentTasks({ 编写: drafts, 审核: talks })
  const task = start()
  const { path } = await nextCheck(task.id)
  const original = readFileSync(path)
  const desk = scratchDir()
  // A leading "!" makes a text a mark; the second list goes into a table.
  const marked = writeDocx(join(desk, '方案.docx'), ['正文', '!补一段'], ['表头', '!核对数字'])
  writeFileSync(join(desk, '大.docx'), '')
  // Grows the empty file to 31 MB, one above the limit, without having to write the bytes.
  truncateSync(join(desk, '大.docx'), 31 * 2 ** 20)
  const broken = join(desk, '坏.docx')
  // A ZIP file has its directory at the end, so the first 5000 bytes still begin like a Word file
  // but can't be opened as one.
  writeFileSync(broken, readFileSync(marked).subarray(0, 5000))
  // A folder under the backup's name makes the backup fail. Only the last row gets that far; the
  // others are refused for the chosen file itself.
  mkdirSync(`${path}.标注前备份`)
  for (const [chosen, message] of [
    [join(desk, '无.docx'), '所选文件不存在：'],
    [desk, '所选不是文件'],
    ['方案.docx', '请选择有效的本地文件'],
    [join(desk, '大.docx'), '文件过大（超过 30MB）'],
    [broken, '未能读取所选文件，主载体没有更换'],
    [marked, '复制文件失败：'],
  ] as const) {
    expect(await run.attachMainFile(task.id, chosen)).toEqual({ ok: false, message: expect.stringContaining(message) })
  }
  // After six refusals the task still has the document it made, byte for byte.
  expect([task.mainFile!.mode, readFileSync(path).equals(original)]).toEqual(['generate', true])
  // The draft, the document and the folder made above: no failed attempt has left a partial copy.
  expect(readdirSync(folder)).toHaveLength(3)

  rmdirSync(`${path}.标注前备份`)
  // The 4 paragraphs are two of the body and two in the table. Paragraphs in a cell are counted
  // from 1 again, so 核对数字 stands in 第1段.
  expect(await run.attachMainFile(task.id, marked)).toMatchObject({
    backupPath: `${path}.标注前备份`,
    docTextNote: expect.stringContaining('4 段'),
    marksText: expect.stringMatching(/标注 2 处.*\n1\. 第2段｜补一段\n2\. 第1段｜核对数字$/),
  })
  // Not awaited on purpose: the answer on the next line comes while the file is still being taken
  // over, and the next step must wait for it.
  const last = run.attachMainFile(task.id, writeDocx(join(desk, '终稿.docx'), ['!最后的标注']))
  run.confirmStep(task.id, 'continue')
  expect(await last).toMatchObject({ ok: true, path: join(folder, '终稿.docx'), backupPath: `${path}.标注前备份` })
  expect(await nextCheck(task.id)).toMatchObject({ name: '终稿.docx', status: '未修改' })
  expect(server.requests.at(-1)!.body.messages[0]!.content).toContain(
    '标注1｜第1段｜文字：最后的标注｜样式：加粗、蓝色',
  )
  // The file replaced last has its backup under the plain name, and the older backup, which holds
  // the original, has moved to _2.
  expect(readFileSync(`${path}_2.标注前备份`).equals(original)).toBe(true)
})

test('an attachment is the main document, also without Python, unless attachments are to stay plain', async () => {
  // With over 4000 characters the text is longer than the 2600 a preview normally shows.
  const attachments = [
    { name: '旧.docx', path: writeDocx(join(scratchDir(), '旧.docx'), ['正文', '字'.repeat(4000), '末条']) },
  ]
  usePython('/nowhere/python')
  const { through, server, run, seen, folder } = await documentTasks({ 审核: talks })
  const { task, checks } = await through({ mode: 'single', attachments })
  // It has only been read.
  expect([task.status, task.mainFile?.path, checks]).toEqual(['done', attachments[0]!.path, []])
  // 末条 stands behind the long paragraph, so the whole text is in the prompt: without Python no
  // script could read the rest.
  expect(server.requests[0]!.body.messages[0]!.content).toMatch(/【文档文字】\n正文\n字+\n末条\n/)
  // The folder named is the task's own, although the attachment lies in another.
  expect(server.requests[0]!.body.messages[0]!.content).toContain(`所在目录：${folder}）`)

  const params = { mode: 'single', agentIds: ['审核'], message: '看', attachments }
  const plain = run.startTask(params, { plainAttachments: true })
  await seen(plain.id, 'taskEnd')
  // The option was given to the first round only; that the second has no main document either
  // shows that the task remembers it.
  expect((await through({ ...params, continueTaskId: plain.id })).task).toMatchObject({ round: 2, mainFile: null })
})

test('what a single agent has changed is kept or taken back, and a question has nothing to confirm', async () => {
  // One entry for each request in turn. The empty one makes the agent answer in plain words and
  // deliver nothing.
  const wanted = ['', '三十', '九十']
  const 修订 = (instruction: string) => {
    const days = wanted.shift()
    // The four digits come from the instruction and have to be repeated in the reply's opening and
    // closing marks. They are there for a mere question too, or this line would throw.
    const [, sign] = /【交付(\d{4})/.exec(instruction)!
    const pair = `【原文】六十日内交货。【改为】${days}日内交货。`
    return days ? `【交付${sign}：合同.docx】\n${pair}\n【完${sign}】` : '第二条是六十日。'
  }
  const { run, start, nextCheck, seen, through, server, common } = await documentTasks({ 修订 })
  const path = writeDocx(join(scratchDir(), '合同.docx'), ['采购合同', '六十日内交货。', '总价4200元。'])
  const attachments = [{ name: '合同.docx', path }]
  const { checks } = await through({ mode: 'single', message: '几天内交货？', attachments })
  expect(checks).toEqual([])

  const task = start({ mode: 'single', message: '改成三十日', attachments })
  // `original` is a copy of the file from before the change, taken before anyone has answered.
  const { original = '' } = await nextCheck(task.id)
  expect([paragraphsOf(path)[1], paragraphsOf(original)[1]]).toEqual(['三十日内交货。', '六十日内交货。'])
  // Nobody has to answer before the application ends.
  run.flushSave()
  // A second runner reads what the first has stored: the task counts as done there while the live
  // one still waits.
  const stored = taskRunner({ ...server, common }).run.getTask(task.id)
  expect([stored.status, stored.finalText]).toEqual(['done', task.steps[0]!.output])
  run.confirmStep(task.id, 'stop')
  expect((await seen(task.id, 'taskEnd')).taskEnd).toEqual({ status: 'stopped', error: '已按你的要求撤回本次改动' })
  expect(paragraphsOf(path)[1]).toBe('六十日内交货。')
  // The output must no longer claim that the change was written, since a later round may read it.
  expect(task.steps[0]!.output).toMatch(/撤回了本步的改动/)
  expect(task.steps[0]!.output).not.toContain('改动已写入')
  // The version that was taken back isn't lost: the note says where its copy lies.
  const [note] = notesOf(task.steps[0]!, 'taken-back')
  expect(paragraphsOf(note!.at)[1]).toBe('三十日内交货。')

  const kept = await through({ mode: 'single', message: '改成九十日', attachments })
  expect([kept.task.status, paragraphsOf(path)[1], kept.checks.length]).toEqual(['done', '九十日内交货。', 1])
})

test('a change of two files is taken back from both', async () => {
  const names = ['评估表.docx', '交接卡.docx']
  const 护士 = (instruction: string) => {
    const [, sign] = /【交付(\d{4})/.exec(instruction)!
    const pair = '【原文】姓名：无名【改为】姓名：王芳'
    // One reply delivers both files, each between its own pair of marks.
    return names.map(name => `【交付${sign}：${name}】\n${pair}\n【完${sign}】`).join('\n')
  }
  const { run, start, nextCheck, seen } = await documentTasks({ 护士 })
  const folder = scratchDir()
  const attachments = names.map(name => ({ name, path: writeDocx(join(folder, name), ['登记', '姓名：无名']) }))
  const persons = () => attachments.map(({ path }) => paragraphsOf(path)[1])
  const task = start({ mode: 'single', message: '两份都填上王芳', attachments })
  // Both files are put into one question, so the single "stop" below has to restore them both.
  expect((await nextCheck(task.id)).name).toBe(names.join('、'))
  expect(persons()).toEqual(['姓名：王芳', '姓名：王芳'])
  run.confirmStep(task.id, 'stop')
  expect((await seen(task.id, 'taskEnd')).taskEnd).toMatchObject({ error: '已按你的要求撤回本次改动' })
  expect(persons()).toEqual(['姓名：无名', '姓名：无名'])
})

test('only formatting by hand is a mark, and an unchanged file is read once', async () => {
  const folder = scratchDir()
  const file = join(folder, 'a.docx')
  // 61 marks come of this: 红, 线 and the 59 bold runs. The black heading is no mark, nor is 怪,
  // whose colour isn't a hex number. The merged cell has to be read once, or its runs would count
  // twice.
  const lines = `
d.add_heading('标题').runs[0].font.color.rgb = RGBColor(0, 0, 0)
d.add_paragraph('')
p = d.add_paragraph()
p.add_run('红').font.color.rgb = RGBColor(255, 0, 0)
p.add_run('线').underline = True
odd = p.add_run('怪').font.color
odd.rgb = RGBColor(1, 2, 3)
odd._color.set(docx.oxml.ns.qn('w:val'), 'red')
cells = d.add_table(1, 2).rows[0].cells
merged = cells[0].merge(cells[1])
for number in range(59): merged.paragraphs[0].add_run('格').bold = True
d.save(args[0])`
  withDocx(null, lines, file)
  const marks = new WordMarks()
  const [preview] = await Promise.all([mainFilePreview(marks, file), marks.of(file)])
  expect(preview).toContain('共 61 处')
  // The empty paragraph is counted as well, which puts 红 in 第3段.
  expect(preview).toContain(
    '标注1｜第3段｜文字：红｜样式：颜色#FF0000\n标注2｜第3段｜文字：线｜样式：下划线\n标注3｜第1段',
  )
  // 60 marks are listed, so one of the 61 is left over.
  expect(preview).toMatch(/标注60.*\n…（其余 1 处省略/)
  const read = await marks.of(file)
  // The same object, not just an equal one, shows that the file wasn't read again; a new time
  // alone is enough for a new reading below.
  expect(await marks.of(file)).toBe(read)
  utimesSync(file, 1, 1)
  expect(await marks.of(file)).not.toBe(read)
})

// In turn: a .docx that can't be parsed, a zero byte that marks a binary file, bytes that are text
// only in GBK, and a text cut after 3000 characters.
test.each([
  ['a.docx', 'PK', /^（Word 文档，大小 2 字节/],
  ['a.DOC', 'a\0', /^（二进制文件（\.doc），大小 2 字节/],
  ['gbk.txt', Buffer.of(0xb1, 0xe0, 0xba, 0xc5), /^编号$/],
  ['a.md', '字'.repeat(4000), /^字{3000}\n…（内容过长/],
])('the preview of %s', async (name, content, preview) => {
  const file = join(scratchDir(), name)
  writeFileSync(file, content)
  expect(await mainFilePreview(new WordMarks(), file)).toMatch(preview)
})

test('the check names files that were saved beside the document, and sees a new time as a change', async () => {
  const folder = scratchDir()
  const [main, fake] = [join(folder, '方案.docx'), join(folder, '方案2.docx')]
  // The document has to begin like a ZIP file, or checkStep would throw; the file beside it is
  // plain text and so counts as fake.
  writeFileSync(main, 'PK..')
  writeFileSync(fake, '文字')
  const before = await fileFingerprint(main)
  // Only two paths may come out of this: the fake file is named twice, the document itself doesn't
  // count, and the slashes of 和/或 and of the web address begin no path.
  const output = `已保存到${fake}，和/或 ${main}、D:\\表.xlsx；见 https://a.cn/b/c.md 与 ${fake}`
  const step = { index: 1, agentName: '', output }
  expect(await checkStep(main, step, before)).toMatchObject({
    agentName: '步骤 2',
    extraSaves: [fake, 'D:\\表.xlsx'],
    fakeDocx: [fake],
    tip: expect.stringMatching(/^主载体文件内容未发生变化.*\n⚠️ 检测到本步把成果保存到了新文件.*\n⚠️⚠️ 伪 Word/),
  })
  // The bytes stay the same and only the time differs. As the document now counts as changed, the
  // advice about the new file is dropped.
  utimesSync(main, 1, 1)
  const check = await checkStep(main, step, before)
  expect([check.status, check.tip?.includes('新文件')]).toEqual(['已修改', false])
  // What is known about the step comes before the general advice.
  const notes = [{ kind: 'not-worked-in' as const, path: main, texts: ['付款期限45天'] }]
  expect((await checkStep(main, { ...step, notes }, before)).tip).toMatch(/^（说明：.*没有这些改动.*付款期限45天/)
})
