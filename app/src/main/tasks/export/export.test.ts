/*
 * Finishes tasks against a scripted model server, exports them and reads the Word files back, so
 * the whole way from an answer to its paragraphs is covered. The server hands out its replies in
 * the order of the requests, and an export may put questions to the model as well. A script
 * therefore lists the answers of the rounds and those to the export's questions in the order in
 * which they are needed. The tables at the end do without server and Word and call parseBody
 * directly, which suits cases of single lines.
 */
import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { callTools, type Reply, startModelServer } from '../../../../test/support/model-server'
import { writePicture } from '../../../../test/support/pictures'
import { scratchDir } from '../../../../test/support/scratch'
import { taskRunner } from '../../../../test/support/task-runner'
import { paragraphsOf, withDocx } from '../../../../test/support/word'
import { findPython } from '../../../system/python'
import { ExportService } from '.'
import { type ExportBlock, parseBody, textOf } from './blocks'

/**
 * Takes bold, size and fonts from the first run, so a paragraph without runs would make the script
 * fail. The East Asian font comes from the XML, because font.name gives only the Latin one.
 */
const READ = `import docx, json, sys
from docx.oxml.ns import qn
def row(p):
    r, f = p.runs[0], p.paragraph_format
    fonts = r._r.rPr.rFonts
    return [p.text, r.bold, r.font.size.pt, f.space_before.pt, f.space_after.pt, f.line_spacing, r.font.name, fonts.get(qn('w:eastAsia'))]
print(json.dumps([row(p) for p in docx.Document(sys.argv[1]).paragraphs]))`

test('what a model says around its text, and the marks of its headings, stay out of the Word file', async () => {
  const picture = writePicture(join(scratchDir(), '值班表.png'), 30)
  const notice = `好的，以下是您要求的通知：\n\n# 放假通知\n\n各部门：\n\n10月1日起放假。\n![值班表](${picture})\n\n---\n\n希望以上内容对您有帮助！如需修改，请随时告诉我。`
  await using server = await startModelServer([[notice]])
  const { run, finish } = taskRunner({ baseURL: server.baseURL })
  const exporter = new ExportService({ runService: run, projects: { current: () => null } })
  const { file } = await exporter.exportTask((await finish({})).id)
  // The picture keeps its place as a paragraph of its own, shown here with the 30 it was written
  // with.
  expect(paragraphsOf(file)).toEqual(['放假通知', '各部门：', '10月1日起放假。', '<30>'])
})

// The five replies go to the first round, the round that continues it, the question that the
// export asks, and the two tasks of the loop. The second round fails, so resultTexts passes over
// its step and takes the first answer.
test('the last result becomes a Word file in the task’s folder; what can’t be exported leaves none', async () => {
  await using server = await startModelServer([
    ['一、概况\n---\n（一）范围\n• 正文 <b>&\u001b\n甲方\n\n乙方\n以上内容供参考。'],
    { status: 401, error: 'no' },
    // Nobody can say what of it is the text.
    { status: 401, error: 'no' },
    { status: 401, error: 'no' },
    ['═══\n祝您工作顺利！'],
  ])
  const { run, finish } = taskRunner({ baseURL: server.baseURL })
  const exporter = new ExportService({ runService: run, projects: { current: () => null } })
  const task = await finish({ message: '方案: 甲\n乙' })
  await finish({ continueTaskId: task.id })
  const { file } = await exporter.exportTask(task.id)
  expect(dirname(file)).toBe(task.projectDir)
  // The colon and the line break of the message become underscores, since they can't stand in a
  // file name on each system. A year and five two-digit numbers follow.
  expect(basename(file)).toMatch(/^导出_方案_ 甲_乙_\d{4}(-\d\d){5}\.docx$/)
  // These are points, while FORMATS counts sizes in halves and spacing in twentieths: h1 has 32,
  // 280 and 180 there, which gives 16, 14 and 9. A line of 300 is 1.25 times the 240 of single
  // spacing. The first line is h1 because of its numeral.
  expect(JSON.parse(execFileSync(findPython(), ['-c', READ, file], { encoding: 'utf8' }))).toEqual([
    ['一、概况', true, 16, 14, 9, 1.25, 'Calibri', '宋体'],
    ['（一）范围', true, 14, 0, 6, 1.25, 'Calibri', '宋体'],
    ['正文 <b>&', false, 12, 0, 3, 1.25, 'Calibri', '宋体'],
    ['甲方', false, 12, 0, 3, 1.25, 'Calibri', '宋体'],
    ['乙方', false, 12, 0, 3, 1.25, 'Calibri', '宋体'],
  ])

  // The first task has no finished step, so there is no text at all. The second has one, but only
  // decoration and a farewell, so the worker answers null. Both errors come before anything is
  // written, hence the empty folders.
  for (const message of ['该任务没有可导出的最终成果正文', '最终成果正文为空，无法导出']) {
    const { id, projectDir } = await finish({})
    await expect(exporter.exportTask(id)).rejects.toThrow(message)
    expect(readdirSync(projectDir)).toEqual([])
  }
  await expect(exporter.exportTask('none')).rejects.toThrow('任务不存在')
  // With a plain file where the folder was, a path below it fails with ENOTDIR, and exportTask has
  // to pass that on rather than report a file.
  rmSync(task.projectDir, { recursive: true })
  writeFileSync(task.projectDir, '')
  await expect(exporter.exportTask(task.id)).rejects.toThrow('ENOTDIR')
})

/**
 * Joined by line breaks this is 31 characters long. The cases below depend on that, as resultTexts
 * weighs the length of the documents against that of the answer.
 */
const PLAN = ['第一章 课程安排', '每周二上课。', '第二章 考试', '期末考试占六成。']

// In the first two cases a document of 31 characters outweighs a short answer. In the third the
// answer is longer, with 99 characters in its repeated clause alone, but its change has been
// placed in the document and the step has saved no file itself, so the document wins regardless of
// length. In the last the saved file has only 2 characters, and the answer is taken.
test.each<[string, (folder: string) => Reply[], string[]]>([
  [
    'a document that the step has saved',
    () => [callTools(['save_file', { path: '计划.md', content: PLAN.join('\n') }]), '课程计划写好了。'],
    PLAN,
  ],
  [
    'a document of the user’s that its script has changed',
    folder => [callTools(['run_script', { script: join(folder, 'edit.py') }]), '已把上课时间改为每周三。'],
    PLAN.map(line => line.replace('周二', '周三')),
  ],
  [
    'a short document, whatever its model says at length of the change',
    () => [
      [
        `我看了全文，${'只有上课时间需要改动，'.repeat(9)}其余不变：\n\n【原文】每周二上课。\n【改为】每周三上课。\n【完】`,
      ],
      ['change'],
    ],
    PLAN.map(line => line.replace('周二', '周三')),
  ],
  [
    'an answer that says more than the file beside it',
    () => [callTools(['save_file', { path: '名单.txt', content: '张三' }]), PLAN.join('\n')],
    PLAN,
  ],
])('what is exported is the result: %s', async (_what, replies, expected) => {
  const folder = scratchDir()
  const path = join(folder, '课程计划.txt')
  writeFileSync(path, PLAN.join('\n'))
  // Puts the last change long before the step's start. The attachment then counts as changed only
  // if the script writes it; with a fresh time it could pass for the step's work in the other
  // cases too.
  utimesSync(path, 1000, 1000)
  // JSON.stringify quotes the path in a way that Python reads as a string literal as well,
  // including backslashes.
  writeFileSync(
    join(folder, 'edit.py'),
    `text = open(${JSON.stringify(path)}, encoding='utf8').read()
open(${JSON.stringify(path)}, 'w', encoding='utf8').write(text.replace('周二', '周三'))`,
  )
  await using server = await startModelServer(replies(folder))
  const { run, finish } = taskRunner({ baseURL: server.baseURL })
  const exporter = new ExportService({ runService: run, projects: { current: () => null } })
  const task = await finish({ skillIds: ['写作'], attachments: [{ name: '课程计划.txt', path }] })
  expect(paragraphsOf((await exporter.exportTask(task.id)).file)).toEqual(expected)
})

// The form is written while the model answers, so its time falls within the step, and its 105
// characters would outweigh the 10 of the letter. What keeps it out is that the step is text only:
// documentsOf then looks at no attachment.
test('a letter is exported, and not the form behind it that somebody has filled in meanwhile', async () => {
  const path = join(scratchDir(), '投诉单.txt')
  writeFileSync(path, '调查情况：')
  await using server = await startModelServer(() => {
    writeFileSync(path, `调查情况：${'标签贴错。'.repeat(20)}`)
    return ['贵司：我们深表歉意。']
  })
  const { run, finish } = taskRunner({ baseURL: server.baseURL })
  const exporter = new ExportService({ runService: run, projects: { current: () => null } })
  const { id } = await finish({ message: '写一封道歉信', attachments: [{ name: '投诉单.txt', path }] })
  expect(paragraphsOf((await exporter.exportTask(id)).file)).toEqual(['贵司：我们深表歉意。'])
})

const NOTICE = '# 新员工须知\n\n1. 报到当天到前台领取工牌。\n\n2. 上班时间为9:00。\n\n3. 费用发生后30日内报销。'
const LINES = ['新员工须知', '1. 报到当天到前台领取工牌。', '2. 上班时间为9:00。', '3. 费用发生后30日内报销。']
/**
 * with() returns a copy, so LINES still holds the old time for the row in which nothing changes.
 */
const CHANGED = LINES.with(2, '2. 上班时间为9:30。')
const PAIR = '【原文】2. 上班时间为9:00。【改为】2. 上班时间为9:30。【完】'

test.each<[string, string, string[], string[]]>([
  ['has words around the text', `${NOTICE.replace('9:00', '9:30')}\n\n发出前请补上日期。`, ['1-7'], CHANGED],
  ['has the change alone', '好的，已更新：\n\n2. 上班时间为9:30。', ['change', '1-7', PAIR], CHANGED],
  [
    'only tells of it',
    '上班时间已改成9:30。',
    ['只有改动', '1-7', '我看不出改了哪里。', CHANGED.join('\n\n')],
    CHANGED,
  ],
  ['answers a question', '一般是9:00。', ['none', '1-7'], LINES],
  ['can’t be asked about', '好的，已更新：\n\n2. 上班时间为9:30。', [], CHANGED],
])('the whole text is exported where a later answer %s, and a second time nobody is asked', async (...row) => {
  const [, answer, replies, lines] = row
  // The two rounds use the first two entries and the export's questions the rest. Any request
  // beyond them gets a 401, which is how the row without replies makes the model unavailable to
  // the export.
  const script = [NOTICE, answer, ...replies].map(reply => [reply])
  await using server = await startModelServer(({ index }) => script[index] ?? { status: 401, error: 'no' })
  const { run, finish } = taskRunner({ baseURL: server.baseURL })
  const exporter = new ExportService({ runService: run, projects: { current: () => null } })
  const { id } = await finish({ message: '写新员工须知' })
  await finish({ message: '上班时间改成9:30', continueTaskId: id })
  expect(paragraphsOf((await exporter.exportTask(id)).file)).toEqual(lines)
  if (replies.length === 0) return
  expect(paragraphsOf((await exporter.exportTask(id)).file)).toEqual(lines)
  // Counts the requests of both exports together. The row with the pair has 2 + 3 = 5, and a
  // second export that asked again would bring a sixth.
  expect(server.requests).toHaveLength(script.length)
})

test('an export stays as it is, whatever later rounds change', async () => {
  await using server = await startModelServer([[NOTICE], ['1-7'], ['2. 上班时间为9:30。']])
  const { run, finish } = taskRunner({ baseURL: server.baseURL })
  const exporter = new ExportService({ runService: run, projects: { current: () => null } })
  const { id } = await finish({})
  const { file } = await exporter.exportTask(id)
  await finish({ message: '上班时间改成9:30', continueTaskId: id })
  expect(paragraphsOf(file)).toEqual(LINES)
  // The export's name must not reach the model in a later round, or the file could be taken for
  // material of the task.
  expect(JSON.stringify(server.requests.at(-1)!.body)).not.toContain(basename(file))
})

test('an exported letter looks as the window shows it: title, bold words, list, signature and blanks, and no tag', async () => {
  const letter =
    '# 通知\n\n各部门：\n\n- **电梯——东侧**停用\n\n联系人<u>&nbsp;&nbsp;</u>，见 <server>\n\n<p align="right">综合部<br>12月29日</p>'
  await using server = await startModelServer([[letter]])
  const { run, finish } = taskRunner({ baseURL: server.baseURL })
  const exporter = new ExportService({ runService: run, projects: { current: () => null } })
  const { file } = await exporter.exportTask((await finish({})).id)
  const read = `show([[p.text, p.style.name, str(p.alignment), [r.text for r in p.runs if r.bold], [r.text for r in p.runs if r.underline]] for p in d.paragraphs])`
  // The dashes within the bold run become one space, while the no-break spaces of the blank
  // survive, as only plain spaces are merged. The title and the signature have the style Normal: a
  // heading gets no style from the worker, and an aligned line is not treated as body text.
  expect(withDocx(file, read)).toEqual([
    ['通知', 'Normal', 'CENTER (1)', ['通知'], []],
    ['各部门：', 'Body Text First Indent', 'None', [], []],
    ['电梯 东侧停用', 'List Bullet', 'None', ['电梯 东侧'], []],
    ['联系人\u00a0\u00a0，见 <server>', 'Body Text First Indent', 'None', [], ['\u00a0\u00a0']],
    ['综合部\n12月29日', 'Normal', 'RIGHT (2)', [], []],
  ])
})

// A lead-in is cut only if it has a word such as "以下" or "如下", ends in a colon and stands before
// the only "# " line. The second answer has two such lines, so its first line may introduce both
// parts. The third has no such word, so it is the salutation.
test.each([
  ['以下是会议纪要：\n\n# 会议纪要\n\n## 一、时间\n\n周二', ['会议纪要', '一、时间', '周二']],
  ['安排如下：\n\n# 时间\n\n周二\n\n# 地点\n\n三楼', ['安排如下：', '时间', '周二', '地点', '三楼']],
  ['各部门：\n\n# 放假通知\n\n周二放假。', ['各部门：', '放假通知', '周二放假。']],
])('an export begins with the document’s title, where it has one: %j', async (answer, lines) => {
  await using server = await startModelServer([[answer]])
  const { run, finish } = taskRunner({ baseURL: server.baseURL })
  const exporter = new ExportService({ runService: run, projects: { current: () => null } })
  expect(paragraphsOf((await exporter.exportTask((await finish({})).id)).file)).toEqual(lines)
})

// Word documents are returned before lengths are compared, so the answer plays no part. The name
// in front makes the two contents differ; if they were equal, textsOf would drop the second as a
// duplicate.
test('Word files are exported as they are, with their tables', async () => {
  const content = '# 课表\n\n| 日 | 课 |\n|---|---|\n| 周二 | 语文 |'
  const saved = ['课表', '名单'].map((name): [string, object] => [
    'save_file',
    { path: `${name}.docx`, content: name + content },
  ])
  await using server = await startModelServer([callTools(...saved), '写好了，两份文件都在任务文件夹里，表头可以再改。'])
  const { run, finish } = taskRunner({ baseURL: server.baseURL })
  const exporter = new ExportService({ runService: run, projects: { current: () => null } })
  const { id, projectDir } = await finish({ skillIds: ['写作'] })
  const { file, others } = await exporter.exportTask(id)
  expect([file, ...others].map(path => readFileSync(path))).toEqual(
    ['课表', '名单'].map(name => readFileSync(join(projectDir, `${name}.docx`))),
  )
})

test('of a team manager’s calls the round’s delivery is exported, and never the form of their answers', async () => {
  await using server = await startModelServer(() => '{"verdict":"delivered","summary":"已合并"}')
  const { run, finish } = taskRunner({ baseURL: server.baseURL })
  const delivered = join(scratchDir(), '最终交付.md')
  const exporterOf = (file?: string) =>
    new ExportService({
      runService: {
        lookAt: run.lookAt.bind(run),
        writtenText: run.writtenText.bind(run),
        // Makes an ordinary task look like one of a manager. The other two methods are bound
        // because they would lose their `this` once they are taken off `run`.
        getTask: id => ({ ...run.getTask(id), teamRole: 'pm' }),
      },
      projects: { current: () => null },
      deliveredFile: () => file,
    })
  const { id } = await finish({})
  // Without a delivered file the answers remain, and they count for nothing if a JSON object can
  // be read from them.
  await expect(exporterOf().exportTask(id)).rejects.toThrow('没有可导出的最终成果正文')
  writeFileSync(delivered, PLAN.join('\n'))
  expect(paragraphsOf((await exporterOf(delivered).exportTask(id)).file)).toEqual(PLAN)
})

test('what the platform has to say of an answer is no part of the document', async () => {
  await using server = await startModelServer([[`正文\n文件已保存到：${join(scratchDir(), 'a.md')}\n祝您工作顺利！`]])
  const { run, finish } = taskRunner({ baseURL: server.baseURL })
  const exporter = new ExportService({ runService: run, projects: { current: () => null } })
  const { file } = await exporter.exportTask((await finish({})).id)
  expect(paragraphsOf(file)).toEqual(['正文'])
})

// Some rows hang on one sign. "三、放假前请关闭电源。" has the numeral of a heading, but its full stop keeps
// it a paragraph. A lone path goes, while two paths stay as the content asked for. Saved notices
// are filtered out before the closing remarks are cut from the end; otherwise the notice between
// "如需修改请告诉我。" and "预祝中标！" would stop the cut and keep the former.
test.each([
  ['**重点**', ['p 重点']],
  ['-5℃ 以下停工\n- >3 米\n> 引文', ['p -5℃ 以下停工', 'p >3 米', 'p 引文']],
  ['| 甲 | 乙 |\n|---|---|\n| :-- |:-:|\n甲——乙', ['p 甲 | 乙', 'p 甲 乙']],
  [
    '【总则】\n第3章 进度\n1.2.3 细则\n1.2\n# **标题**\n## （一）范围\n### 细节 ###\n#5 楼',
    ['h1 【总则】', 'h1 第3章 进度', 'h2 1.2.3 细则', 'p 1.2', 'h1 标题', 'h2 （一）范围', 'h2 细节', 'p #5 楼'],
  ],
  [
    '二、值班安排\n三、放假前请关闭电源。\n2.1 甲方应在收到发票后付款；\n（一）共3天。',
    ['h1 二、值班安排', 'p 三、放假前请关闭电源。', 'p 2.1 甲方应在收到发票后付款；', 'p （一）共3天。'],
  ],
  ['（文件已保存到：D:\\a\\b.docx）\nD:\\a\\b.docx\n正文', ['p 正文']],
  [
    '如需调整施工顺序，须经监理书面同意。\n全部工程于六月底前完成。\n正文\n如需修改请告诉我。\n文件已保存至 C:/a.md\n预祝中标！',
    ['p 如需调整施工顺序，须经监理书面同意。', 'p 全部工程于六月底前完成。', 'p 正文'],
  ],
  [
    '电缆 **YJV**-3*25+2*16\n=B5*(1+$B$6)\n= 12*3*2\n★投标人须盖章\n信用评级 A-\n1,250.00-\n工期 5——8 天，--force',
    [
      'p 电缆 YJV-3*25+2*16',
      'p =B5*(1+$B$6)',
      'p = 12*3*2',
      'p ★投标人须盖章',
      'p 信用评级 A-',
      'p 1,250.00-',
      'p 工期 5——8 天，--force',
    ],
  ],
  [
    'Chapter 3 Duties\nSection 3 of the contract is void.',
    ['h1 Chapter 3 Duties', 'p Section 3 of the contract is void.'],
  ],
  ['* 甲\n**★ 乙 ★**\n==丙==\n**丁', ['p 甲', 'p 乙', 'p 丙', 'p 丁']],
  ['| 借 | 贷 |\n|--|--|\n| | 1,250.00- |\n| **5** | |', ['借|贷 / |1,250.00- / 5|']],
  ['甲方：\t\t乙方：\n日期：\t\t日期：', ['p 甲方：\t\t乙方：', 'p 日期：\t\t日期：']],
  [
    '运行 `a || b -- c`：\n```sql\nSELECT * -- 全部\n  FROM t;\n```',
    ['p 运行 `a || b -- c`：', 'p SELECT * -- 全部', 'p   FROM t;'],
  ],
  ['D:\\a.docx\nD:\\b.docx', ['p D:\\a.docx', 'p D:\\b.docx']],
])('the blocks of %j', (text, blocks) => {
  // A line is shown as its level, a space, its blanks and its text, so "p   FROM t;" has two
  // blanks of indent. Cells are joined by "|" and rows by " / ".
  const shown = (block: ExportBlock) =>
    'runs' in block
      ? `${block.level} ${' '.repeat(block.blanks ?? 0)}${textOf(block)}`
      : block.rows.map(cells => cells.map(runs => textOf({ runs })).join('|')).join(' / ')
  expect(parseBody(text).map(shown)).toEqual(blocks)
})

// These resemble the remarks of the next table but belong to the document. "/api/search" has no
// file ending and so is no saved path, and the line about "D:\成果" lacks the "已" or "我" of a
// notice. A looser pattern would lose such content without a sign.
test.each([
  '编制人：祝建国',
  '组织庆祝国庆节文艺汇演',
  '全部工程于六月底前完成。',
  '以上工程量经监理确认后完成结算。',
  '以上报告，请审阅。',
  '以上数据仅供参考。',
  '以上价格不含税，如需开票请联系我。',
  '如需延期，请联系项目部。',
  '系统支持文档生成/导出/打印等功能。',
  '将成果文件保存到 D:\\成果 目录，由资料员归档。',
  '/api/search',
  '最后，预祝大会圆满成功！',
  'Please let me know if you have any questions.',
  'The log is saved to D:\\logs every night.',
])('"%s" stays as the last line', line => {
  expect(parseBody(`正文\n${line}`).map(block => 'runs' in block && textOf(block))).toEqual(['正文', line])
})

// Only the line before may remain. The path with a space in it shows that a notice can't be
// recognised by a path that ends at the first blank.
test.each([
  '以上内容供参考。',
  '以上方案已全部编制完成，请查收！',
  '（本章内容已完成）',
  '以上三章已全部编写完成，请审核。',
  '以上周报仅供参考，如需调整请告诉我！',
  '如需继续，请回复“继续”。',
  '如需调整其他章节，我可以继续修改。',
  '祝您工作顺利！',
  '希望对您有帮助，预祝投标成功！',
  '我已将完整的成果文件保存到 D:\\我的 文档\\a.docx，请查收。',
  '文件已保存到：/home/li/输出/a.docx',
  "Let me know if you'd like me to adjust the tone.",
  "I hope this helps! Let me know if you'd like me to change anything.",
  'Hope this helps. Would you like me to add an agenda?',
  'The document has been saved to D:\\My files\\plan.docx.',
])('"%s" goes', line => {
  expect(parseBody(`正文\n${line}`)).toHaveLength(1)
})
