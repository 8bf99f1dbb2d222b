/** What somebody wants added to a short file, answered by a model that writes just that and sets no marks. */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { type ModelRequest, type Reply, startModelServer } from '../../../../test/support/model-server'
import { scratchDir } from '../../../../test/support/scratch'
import { taskRunner } from '../../../../test/support/task-runner'
import { paragraphsOf, withDocx } from '../../../../test/support/word'
import { encodeText } from '../../../system/encodings'
import { KEPT_FOLDER } from './folder-walk'

/**
 * The lines take two routes into a file: for a .docx name a Python script turns a leading "# "
 * into a level 1 heading and drops those two characters, and for other names the lines are joined
 * with one newline each and a last one at the end.
 */
const withText = (name: string, lines: readonly string[]): string => {
  const path = join(scratchDir(), name)
  const script = `
for text in json.loads(args[1]):
    d.add_heading(text[2:], 1) if text.startswith('# ') else d.add_paragraph(text)
d.save(args[0])`
  if (name.endsWith('.docx')) withDocx(null, script, path, JSON.stringify(lines))
  else writeFileSync(path, `${lines.join('\n')}\n`)
  return path
}

/**
 * Blank lines are dropped from text files, so a comparison doesn't depend on how an addition was
 * spaced. Word headings come back without their "# ".
 */
const linesOf = (path: string): string[] =>
  path.endsWith('.docx') ? paragraphsOf(path) : readFileSync(path, 'utf8').split('\n').filter(Boolean)

/** Says plainly, when asked, that its text is to be added, and which of its lines are that. */
const adds =
  (answer: string, text: string) =>
  ({ body: { messages } }: ModelRequest): Reply => {
    // The last message is the question that is being asked now. What it holds decides which of the
    // replies below fits.
    const question: string = messages.at(-1)!.content
    const lines = answer.split('\n')
    // This catches the last filled line of the document's present text, as the question quotes it.
    // The reply anchors the addition behind that line, and the words in round brackets stand for
    // the new text, so that it isn't repeated.
    const [, last] = /现在的内容：\n(?:.*\n)*?(.+)\n+为它新写的内容/.exec(question) ?? []
    if (last) return [`【原文】${last}【此后新增】（新写的内容）【完】`]
    // Line numbers count from 1. In the first shopping list a greeting and a blank line stand
    // before the text, and its three lines are at index 2 to 4, so the reply is "3-5".
    if (question.includes('哪几行'))
      return [`${lines.indexOf(text.split('\n')[0]!) + 1}-${lines.indexOf(text.split('\n').at(-1)!) + 1}`]
    // The word depends on what the question offers: "add" goes before "change", and "no" is left
    // where neither is on offer.
    if (/只回答下面其中一个词/.test(question))
      return [/add（/.test(question) ? 'add' : /change（/.test(question) ? 'change' : 'no']
    return [answer]
  }

const CHAPTER = [
  '# 二、安全要求',
  '进入仓库须戴安全帽，穿防滑鞋，听从当班人员安排。',
  '叉车行驶时，人员在黄线以外等候，不得穿行。',
  '发现货架变形，立即报告，并在周围拉起警戒线。',
]

test.each([
  [
    '购物清单.txt',
    ['牛奶两盒', '鸡蛋一打'],
    '再加三样',
    '好的，再加这三样：\n\n全麦面包一袋\n西红柿一公斤\n橄榄油一小瓶\n\n祝购物愉快！',
    '全麦面包一袋\n西红柿一公斤\n橄榄油一小瓶',
  ],
  ['购物清单.md', ['- 牛奶', '- 鸡蛋'], '再加三样', '- 全麦面包\n- 西红柿\n- 橄榄油', '- 全麦面包\n- 西红柿\n- 橄榄油'],
  [
    '待办.docx',
    ['给王老师打电话', '取快递'],
    '再补充四件事',
    '周五前交水电费\n预约牙医\n给车加油\n买生日礼物',
    '周五前交水电费\n预约牙医\n给车加油\n买生日礼物',
  ],
  [
    '仓库须知.docx',
    ['# 一、开放时间', '工作日八点至十八点。'],
    '加上第二章，讲安全',
    CHAPTER.join('\n\n'),
    CHAPTER.join('\n\n'),
  ],
  [
    'notes.md',
    ['# Monday', 'Call Ann.'],
    'Add a section for Tuesday',
    'Here is the new section:\n\n# Tuesday\n\nMeet the supplier at nine and check the samples.\n\nSend the minutes to everybody before noon.',
    '# Tuesday\n\nMeet the supplier at nine and check the samples.\n\nSend the minutes to everybody before noon.',
  ],
] as const)('%s: %s, %s', async (name, lines, message, answer, text) => {
  await using server = await startModelServer(adds(answer, text))
  const path = withText(name, lines)
  const { run, eventsOf } = taskRunner(server)
  const { id } = run.startTask({ mode: 'manual', message, attachments: [{ name: basename(path), path }] })
  // Each look also confirms the step, since a manual task waits at its pauses. A check that merely
  // looked would run into the timeout.
  const isOver = () => {
    run.confirmStep(id, 'continue')
    return eventsOf(id).some(({ taskEnd }) => taskEnd)
  }
  await vi.waitUntil(isOver, { timeout: 60_000, interval: 10 })
  // A Word heading holds its text without marks, while Markdown keeps them, so the expected lines
  // are stripped for .docx alone.
  const bare = (each: string) => (path.endsWith('.docx') ? each.replace(/^#+ /, '') : each)
  expect(linesOf(path)).toEqual([...lines, ...text.split('\n').filter(Boolean)].map(bare))
})

test.each([
  ['班次.csv', '班次,姓名\n1,赵强\n', 'utf-8', 'utf-8'],
  ['班次.csv', '\ufeff班次,姓名\n1,赵强\n', 'utf-8', 'utf-8'],
  ['班次.csv', '班次,姓名\n1,赵强\n', 'gbk', 'gbk'],
  ['班次.txt', '1,赵强\n', 'gbk', 'gbk'],
  ['班次.txt', '1,赵强\n', 'utf-16le', 'utf-16le'],
  // Excel needs a mark from now on.
  ['班次.csv', 'no,name\n1,Tom\n', 'ascii', 'utf-8 with a mark'],
])('%s keeps what its programs read it by: %j in %s', async (name, before, encoding, after) => {
  await using server = await startModelServer(adds('3,李敏', '3,李敏'))
  const path = withText(name, [])
  // Plain ASCII has the same bytes in UTF-8, so that row is written as UTF-8 without a mark.
  const bytesOf = (text: string) => encodeText(text, encoding === 'ascii' ? 'utf-8' : encoding)!
  writeFileSync(path, bytesOf(before))
  const { finish } = taskRunner(server)
  await finish({ message: '加上李敏', attachments: [{ name, path }] })
  const wanted = `${before}3,李敏\n`
  // Whole buffers are compared, because a decoded text could hide a lost or doubled mark. The row
  // that begins with a mark expects just that one, and the ASCII row gains one since 李敏 can't be
  // written in ASCII.
  expect(readFileSync(path)).toEqual(Buffer.from(after.endsWith('mark') ? `\ufeff${wanted}` : bytesOf(wanted)))
})

test.each(['处理文件', '哪几行'])(
  'who stops while it is asked what an answer is meant for (%s) and goes on has one document, with the change in it',
  async question => {
    const lines = ['第一条 甲方采购水泵十台。', '第二条 六十日内交货。', '第三条 总价4200元。']
    const changed = lines.map(line => line.replace('六十', '三十'))
    const asked = Promise.withResolvers<void>()
    let isStopped = false
    await using server = await startModelServer(request => {
      // Requests get normal answers until the chosen question comes. That one stalls, so the stop
      // arrives while the question is still open.
      if (isStopped || !request.body.messages.at(-1)!.content.includes(question))
        return adds(changed.join('\n'), changed.join('\n'))(request)
      asked.resolve()
      return [{ stall: true }]
    })
    const path = withText('合同.txt', lines)
    const { run, finish } = taskRunner(server)
    const attachments = [{ name: basename(path), path }]
    const { id } = run.startTask({ mode: 'manual', message: '交货期改成三十日', attachments })
    await asked.promise
    await run.stopTask(id)
    // This is set after the stop and before the next round, which would otherwise stall at the
    // same question again.
    isStopped = true
    const { projectDir, finalText } = await finish({ message: '继续', continueTaskId: id })
    expect(linesOf(path)).toEqual(changed)
    // The kept folder is the single entry, so going on has changed the attached contract and has
    // made no second one in the project.
    expect(readdirSync(projectDir)).toEqual([KEPT_FOLDER])
    expect(finalText).toContain('本步写出的改动已写入')
  },
)
