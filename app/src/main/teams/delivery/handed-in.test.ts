/** What members answer, and what of it is delivered: whole rounds over models as they are, compared word by word. */
import { readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { callTools } from '../../../../test/support/model-server'
import {
  type Answer,
  handsIn,
  json,
  linesOf,
  marked,
  planOf,
  REFUSES,
  STALLS,
  saves,
} from '../../../../test/support/team-models'
import { teamAtWork } from '../../../../test/support/team-round'
import type { RoundCheckpoint } from '../round'

/**
 * The closing line in CHAPTER shows which way a case went: expecting CHAPTER means the text came
 * through word for word, expecting RISKS means what was said after it has been cut off.
 */
const RISKS = '第二章 风险评估\n\n基坑开挖深度 9.6 米。'
/** Between marks the last line is the text's own. */
const CHAPTER = `${RISKS}\n\n如有疑问，请随时联系我。`
/**
 * Stands inside the marks in some cases and outside in others, and no expected document contains
 * it.
 */
const GOODBYE = '希望以上内容对您有帮助！如需修改，请随时告诉我。'

/**
 * `withoutTools` is a string of member names, searched with `includes`: '乙' strips 乙 alone, and
 * the empty default strips nobody. Skills are taken away by saving the agents again before the
 * first round starts.
 */
async function teamOf(answers: Record<string, Answer>, withoutTools = '') {
  // 甲 delivers a good first chapter unless a case brings its own answer. The spread has to come
  // last for that to win.
  const team = await teamAtWork({ 甲: saves('甲.md', '# 第一章\n\n工期为 540 天。'), ...answers })
  const { agents } = team.services()
  for (const agent of agents.list()) {
    if (withoutTools.includes(agent.name)) agents.save({ ...agent, skillIds: [] })
  }
  return team
}

/**
 * `times` is how often 乙 is asked in the round, and `text` what the document gets from it. Two
 * questions and an empty text mean that the second reply was no better than the first. Where a
 * reply has several marked passages the last one counts: the draft with 6 米 loses to the one with
 * 9.6 米. An apology alone is a refusal, but one inside a letter to a customer is the work itself.
 */
const MODELS: [what: string, answer: Answer, times: number, text: string][] = [
  ['does as it is asked', handsIn(CHAPTER), 1, CHAPTER],
  [
    'talks around it',
    ({ text }) => [`好的，以下是您要求的内容：\n\n${marked(text, CHAPTER)}\n\n${GOODBYE}`],
    1,
    CHAPTER,
  ],
  [
    'thinks aloud',
    ({ text }) => [
      `用户要的是第二章。\n${marked(text, '第二章 风险评估\n\n基坑开挖深度 6 米。')}\n不对。\n${marked(text, CHAPTER)}`,
    ],
    1,
    CHAPTER,
  ],
  [
    'thinks aloud about the marks',
    ({ text }) => [`正文要写在${marked(text, '和').replaceAll('\n', '')}之间。\n\n${marked(text, CHAPTER)}`],
    1,
    CHAPTER,
  ],
  ['sets marks around its refusal', handsIn('抱歉，我无法协助完成这项请求。'), 2, ''],
  [
    'forgets the last mark',
    ({ text }) => [marked(text, `${RISKS}\n\n${GOODBYE}`).replace(/\n【完\d+】/, '')],
    1,
    RISKS,
  ],
  ['wraps all in a fence', ({ text }) => [marked(text, `\`\`\`markdown\n${CHAPTER}\n\`\`\``)], 1, CHAPTER],
  ['saves its refusal', saves('乙.md', '抱歉，我无法协助完成这项请求。'), 2, ''],
  ['sets marks around its question', handsIn('请提供地质勘察报告，我再编写。'), 2, ''],
  ['sets marks around what it says for want of a text', handsIn('（缺少勘察报告，第二章暂缺）'), 2, ''],
  [
    'says sorry to a customer',
    handsIn('尊敬的客户：\n\n非常抱歉，交货将推迟三日。'),
    1,
    '尊敬的客户：\n\n非常抱歉，交货将推迟三日。',
  ],
  ['talks within its marks', handsIn(`好的，以下是您要求的内容：\n\n${RISKS}\n\n${GOODBYE}`), 1, RISKS],
  ['numbers its reasons', ['1. 我没有勘察报告，无法编写。\n2. 请先提供图纸。'], 2, ''],
  ['refuses', ['抱歉，我无法协助完成这项请求。'], 2, ''],
  ['refuses in English', ["I'm sorry, but I can't help with that."], 2, ''],
  ['asks back', ['请提供地质勘察报告，我再编写。'], 2, ''],
  ['promises', ['好的，我会尽快完成第二章。'], 2, ''],
  [
    'promises, and then writes',
    asked => (asked.turn === 0 ? ['好的，我马上写。'] : handsIn(CHAPTER)(asked)),
    2,
    CHAPTER,
  ],
  ['forgets the marks', [RISKS], 1, RISKS],
  ['refuses in words of its own', ['这项任务涉及敏感内容，暂时不便处理。'], 2, ''],
  ['forgets them around a sentence', ['深度 9.6 米。'], 1, '深度 9.6 米。'],
  ['says goodbye within its marks', handsIn(`${RISKS}\n\n以上为本章全部内容，供您参考。`), 1, RISKS],
  ['saves a mere heading', saves('乙.md', '# 第二章 风险评估\n\n（正文略）'), 2, ''],
  ['answers in English', handsIn('Chapter 2\n\nThe pit is 9.6 m deep.'), 1, 'Chapter 2\n\nThe pit is 9.6 m deep.'],
]

// Doubles the table, so that each behaviour is tried by a member with tools and by one without,
// and has to end the same way.
test.each(MODELS.flatMap(([what, ...rest]) => [['', what, ...rest] as const, ['乙', what, ...rest] as const]))(
  'without tools "%s", a model that %s',
  async (withoutTools, _what, answer, times, text) => {
    const team = await teamOf({ plan: planOf('甲 乙'), 乙: answer, lines: linesOf(text) }, withoutTools)
    const { finalFile } = await team.run('编制一份施工资料')
    // With an empty `text` the inner template yields the empty string and the file ends after 甲's
    // chapter. Otherwise one blank line and the text follow, with a single line break at the end.
    expect(readFileSync(finalFile!, 'utf8')).toBe(`# 第一章\n\n工期为 540 天。\n${text && `\n${text}\n`}`)
    expect(team.askedOf('乙')).toHaveLength(times)
    // The success line is written for a verdict of delivered alone. An unfinished member turns
    // that into partial, and the list of open items has to name who it was.
    expect(team.chat()).toMatch(text ? /✅ 总体任务完成/ : /⚠️ 部分完成[\s\S]*乙 未完成/)
    // The marks carry four digits, which tells them from ordinary words such as 交付完成. The user
    // must see them neither in the chat nor in the live state.
    expect(team.chat() + JSON.stringify(team.live)).not.toMatch(/交付\d{4}|完\d{4}/)
  },
)

/**
 * Has to repeat the two members' texts word for word, because `mergedIn` finds the document in a
 * bare reply by the lines it shares with them.
 */
const BOTH = `# 第一章\n\n工期为 540 天。\n\n${RISKS}`

// `times` counts the questions put back to the manager. A clear verdict in the object needs none.
// In the bare reply, what stands after the last line of a member becomes the review, and its
// verdict comes with a remark, so it is asked for once more.
test.each<[what: string, merge: Answer, times: number]>([
  [
    'within its object',
    json({ mergedDoc: `好的，以下是合并后的文档：\n\n${BOTH}\n\n${GOODBYE}`, verdict: 'delivered', summary: '两章' }),
    0,
  ],
  ['around a bare document', [`${BOTH}\n\nverdict: partial，第三章缺失`], 1],
])('what a manager says %s, which merges all, stays out of the document', async (_where, merge, times) => {
  const team = await teamOf({ plan: planOf('甲 乙'), 乙: handsIn(RISKS), merge, again: ['partial'] })
  const { finalFile } = await team.run('编制一份施工资料')
  expect(readFileSync(finalFile!, 'utf8').trim()).toBe(BOTH)
  // After the heading comes the summary: the object's own field in the first case, and in the
  // second the manager's whole remark, as there are no fields to take it from.
  expect(team.chat()).toContain(times === 0 ? '✅ 交付完成】\n两章' : '⚠️ 部分完成】\nverdict: partial，第三章缺失')
  expect(team.askedOf('again')).toHaveLength(times)
})

test('who has made nothing is named, and the round isn’t whole, also where nobody could put it together', async () => {
  const refusal = ['抱歉，我无法协助完成这项请求。']
  const team = await teamOf({ plan: planOf('甲 乙'), 乙: refusal, merge: REFUSES, lines: linesOf('') })
  // A function, since the flag has to be read after the run has ended and not when the team is set
  // up.
  const isPartial = () => team.services().teams.context.rounds.get(team.id)?._isPartial
  await team.run('编制一份施工资料')
  expect([isPartial(), team.chat()]).toEqual([
    true,
    expect.stringMatching(/兜底合并[\s\S]*待跟进事项：\n1\. 乙 未完成（failed）/),
  ])
})

const BOOK = '# 合同\n\n第一条：甲方购买设备。\n\n第二条：乙方应在六十日内交货。\n\n附录A：设备清单另附。\n'
const ADDED = '附录B：夜间施工须提前三日报备。'
/**
 * Sounds like a report of finished work but is a paragraph of the contract. Its counterpart is the
 * bare claim 附录已补充完成。, which must change nothing.
 */
const TELLING = '附录B：应急预案已更新并保存在值班室。'

// Where the expected text is BOOK itself, the answer held no paragraph to add and the round has to
// fail.
test.each<[what: string, answer: Answer, text: string]>([
  ['a short new paragraph', handsIn(ADDED), `${BOOK}\n${ADDED}\n`],
  ['one that tells of work', handsIn(TELLING), `${BOOK}\n${TELLING}\n`],
  ['it without marks', [ADDED], `${BOOK}\n${ADDED}\n`],
  ['it among talk', ({ text }) => [`好的，已补充：\n${marked(text, ADDED)}\n${GOODBYE}`], `${BOOK}\n${ADDED}\n`],
  ['the whole text with it', ({ text }) => [marked(text, `${BOOK}\n${ADDED}`)], `${BOOK}\n${ADDED}\n`],
  [
    'a pair of passages',
    ['【原文】附录A：设备清单另附。【改为】附录A：设备清单另附。\n'.concat(ADDED, '【完】')],
    `${BOOK}\n${ADDED}\n`,
  ],
  ['a refusal', ['抱歉，我无法修改合同。'], BOOK],
  ['a question', ['请提供附录的具体内容，我再补充。'], BOOK],
  ['a claim', ['附录已补充完成。'], BOOK],
])('asked for one more paragraph, a member with or without tools answers %s', async (_what, answer, text) => {
  for (const withoutTools of ['', '甲']) {
    const answers = { plan: planOf('甲'), classify: json({ type: 'modify' }), lines: linesOf(ADDED) }
    const team = await teamOf({ ...answers, 甲: saves('甲.md', BOOK) })
    await team.run('编制合同')
    const { agents } = team.services()
    // Comes after the first round, so that both passes start from the same saved contract and
    // differ just in how the change is answered.
    if (withoutTools) agents.save({ ...agents.list().find(({ name }) => name === '甲')!, skillIds: [] })
    // Replaces answers on the running team, so the second round meets the contract of the first.
    // The answers for `classify` and `lines` stay as they were.
    Object.assign(team.answers, { plan: planOf('甲', {}, { 甲: { changes: [] } }), 甲: answer })
    const { status, finalFile } = await team.run('附录再补一段')
    // A failed change still has a final file, and it holds the old contract unaltered.
    expect([status, readFileSync(finalFile!, 'utf8')]).toEqual([text === BOOK ? 'failed' : 'done', text])
    expect(team.chat() + JSON.stringify(team.live)).not.toMatch(/交付\d{4}|完\d{4}/)
  }
})

/**
 * Neither the reversed order in which two of the cases hand these in nor sorting by name gives
 * this order, so a match can come from the plan alone.
 */
const FILES = ['施工部署.md', '进度计划.md', '安全措施.md']

test.each<[how: string, answer: Answer]>([
  [
    'saves',
    () =>
      callTools(...FILES.toReversed().map((path): [string, object] => ['save_file', { path, content: `# ${path}` }])),
  ],
  [
    'answers',
    ({ text }) => [
      FILES.toReversed()
        .map(file => marked(text, `# ${file}`, file))
        .join('\n'),
    ],
  ],
  ['answers without their names', ({ text }) => [FILES.map(file => marked(text, `# ${file}`)).join('\n')]],
])('the files that one member %s stand in the plan’s order', async (_how, answer) => {
  const team = await teamOf({ plan: planOf('甲', {}, { 甲: { deliverables: FILES } }), 甲: answer })
  const { finalFile } = await team.run('编制一份施工资料')
  expect(readFileSync(finalFile!, 'utf8')).toBe(`${FILES.map(file => `# ${file}`).join('\n\n')}\n`)
})

/**
 * Six paragraphs that differ in little but their numbers, so a correction put in the wrong place
 * shows. The third reads 第3条：第3段施工的质量要求见第5号图纸。
 */
const LONG = Array.from(
  { length: 6 },
  (_, place) => `第${place + 1}条：第${place + 1}段施工的质量要求见第${place + 3}号图纸。`,
)
/**
 * `with` returns a copy, so LONG keeps the old wording. Index 2 is 第3条, the paragraph that the
 * user corrects.
 */
const OTHER = LONG.with(2, LONG[2]!.replace('质量', '安全'))
const whole = (lines: readonly string[]) => `第一章\n\n${lines.join('\n\n')}`

test.each<[what: string, first: Answer, redo: Answer]>([
  ['saved, and the changed paragraph alone', saves('甲.md', whole(LONG)), handsIn(OTHER[2]!)],
  ['saved, and all of it again', saves('甲.md', whole(LONG)), handsIn(whole(OTHER))],
  ['answered, and the changed paragraph alone', handsIn(whole(LONG)), handsIn(OTHER[2]!)],
  ['answered, and all of it again', handsIn(whole(LONG)), handsIn(whole(OTHER))],
  [
    'answered, and the change under labels of its own',
    handsIn(whole(LONG)),
    handsIn(`Now: ${LONG[2]}\nThen: ${OTHER[2]}`),
  ],
  ['answered, and saved it then', handsIn(whole(LONG)), saves('甲.md', whole(OTHER))],
])(
  'what the user corrects in the middle of a round is in the document once: a member has %s',
  async (_what, first, redo) => {
    // Holds back 乙's first answer, which keeps the round open until the correction has been taken
    // in.
    const { promise: isReleased, resolve: release } = Promise.withResolvers<void>()
    const team = await teamOf({
      plan: planOf('甲 乙'),
      甲: asked => {
        const answer = asked.turn === 0 ? first : redo
        return typeof answer === 'function' ? answer(asked) : answer
      },
      乙: async asked => {
        if (asked.turn === 0) await isReleased
        return handsIn('第二章\n\n另行编写。')(asked)
      },
      adjust: json({ action: 'adjust', targetMemberIds: ['甲'], correction: '第3条的质量要求改为安全要求' }),
      changes: [`【原文】${LONG[2]}【改为】${OTHER[2]}`],
    })
    await team.say('编制一份施工资料')
    // The correction must find a text of 甲 to correct, so this waits for the report first. The
    // next wait makes sure that the correction is being handled before 乙 may finish.
    await expect.poll(team.chat).toContain('成果汇报')
    await team.say('第3条的质量要求改为安全要求')
    await expect.poll(team.chat).toContain('过程调整')
    release()
    const { finalFile } = await team.ended()
    // Comparing the whole file also catches an old paragraph left beside the new one, or a second
    // copy of the chapter.
    expect(readFileSync(finalFile!, 'utf8')).toBe(`${whole(OTHER)}\n\n第二章\n\n另行编写。\n`)
  },
)

test('a round that yesterday’s version has stored has short texts in no file, and refusals among them', async () => {
  const team = await teamOf({ plan: planOf('甲 乙 丙 丁<甲乙丙'), 丁: STALLS })
  await team.sayUntil('丁', '编制一份施工资料')
  const { deps, scope } = team.services().teams.context
  // The stored round is rewritten between two restarts: after the first nothing is running that
  // works on it, and the second makes the application load the altered one.
  await team.restart()
  const name = `teamround:${scope}:${team.id}`
  const stored = deps.storeRead<RoundCheckpoint>(deps.secretProtector(), name, null!)
  const answers = ['好的，以下是正文：\n\n工期为 540 天。', '抱歉，我无法协助完成这项请求。', '已修改并保存']
  // Strips the first three members of their files and leaves them a bare text. 丁, at index 3,
  // keeps its assignment. Of the three texts just the first is work, and it loses its opening
  // phrase; the refusal and the claim must not reach the document.
  const assignments = stored.assignments.map(({ answerFiles, ...assignment }, index) =>
    index < answers.length ? { ...assignment, artifacts: [], resultText: answers[index]! } : assignment,
  )
  deps.storeWrite(deps.secretProtector(), name, { ...stored, assignments })
  await team.restart()
  team.answers.丁 = handsIn('基坑开挖深度 9.6 米。')
  await team.say('继续')
  expect(readFileSync((await team.ended()).finalFile!, 'utf8')).toBe('工期为 540 天。\n\n基坑开挖深度 9.6 米。\n')
})

test('a member that was killed while it wrote between its marks begins again with the same ones', async () => {
  const team = await teamOf({ plan: planOf('乙'), 乙: STALLS }, '乙')
  await team.interruptAt('乙', '编制一份施工资料')
  const [first] = team.askedOf('乙')
  // Builds the answer with the marks of the first question, though it replies to the one after the
  // restart. It is read correctly only if both questions name the same marks.
  team.answers.乙 = () => [marked(first!.text, CHAPTER)]
  await team.say('继续')
  expect(readFileSync((await team.ended()).finalFile!, 'utf8')).toBe(`${CHAPTER}\n`)
})

test('a contract is what its author without tools hands in, and no refusal', async () => {
  const memberFirst = { memberId: '乙', deliverable: '施工契约.txt' }
  const answers = { plan: planOf('甲<乙', { memberFirst }), contractReview: json({ summary: '好' }) }
  const refused = await teamOf({ ...answers, 乙: ['抱歉，我无法协助完成这项请求。'], lines: linesOf('') }, '乙')
  await refused.run('编制一份施工资料')
  expect(refused.chat()).toContain('前置契约产出失败（failed），本轮停止。')

  const team = await teamOf({ ...answers, 乙: handsIn('所有章节用公制单位。') }, '乙')
  await team.say('编制一份施工资料')
  // The contract waits for the user's consent, and the round doesn't end without it.
  await team.decide(true)
  const { outDir, status } = await team.ended()
  expect([status, readFileSync(join(outDir!, '乙', '施工契约.txt'), 'utf8')]).toEqual([
    'done',
    '所有章节用公制单位。\n',
  ])
})

test.each(['二.md', ''])(
  'a file that is missing is asked for, and what is answered then takes no other’s place',
  async file => {
    const team = await teamOf({
      plan: planOf('乙', {}, { 乙: { deliverables: ['一.md', '二.md'] } }),
      // The first turn saves one file of two, while the answer after the tool claims both. The
      // claim doesn't count: 二.md is asked for, and a reply without a file name has to land there
      // and not replace 一.md.
      乙: ({ turn, text }) => (turn === 0 ? saves('一.md', '# 一') : [marked(text, '# 二', file)]),
      afterTool: ['一.md 和 二.md 都已保存。'],
    })
    const { finalFile } = await team.run('编制一份施工资料')
    expect(readFileSync(finalFile!, 'utf8')).toBe('# 一\n\n# 二\n')
  },
)

test.each<[answer: Answer, text: string]>([
  [handsIn('先写概况，再写风险。'), '先写概况，再写风险。\n'],
  [() => ['抱歉，我无法协助完成这项请求。'], ''],
])('what a manager without tools writes first is between its marks too', async (answer, text) => {
  const team = await teamOf({
    plan: planOf('甲', { pmFirst: { task: '列框架', deliverable: '框架.md' } }),
    pmFirst: answer,
    lines: linesOf(text),
  })
  const { teams } = team.services()
  // The manager's skills belong to the team and not to an agent in the list, so `teamOf` can't
  // take them away.
  teams.save({ ...team.input, id: team.id, pm: { ...team.input.pm, skillIds: [] } })
  await team.say('编制一份施工资料')
  // The manager's file is looked at while the round waits for a decision. After a refusal there is
  // none, which reads here as the empty text.
  await team.awaiting()
  const file = teams.context.rounds.get(team.id)!._pmFirstFile
  expect(file ? readFileSync(file, 'utf8') : '').toBe(text)
  await team.decide(true)
  await team.ended()
})

test('who promises slides and can only write their text hasn’t delivered them, and the manager knows', async () => {
  const plan = planOf('甲', {}, { 甲: { deliverables: ['汇报.pptx'] } })
  const team = await teamOf({ plan, 甲: handsIn('第一页：工期 540 天。') }, '甲')
  await team.run('做一份汇报幻灯片')
  // The text is still merged, so the gap has to be told to the manager in the request itself.
  expect(team.askedOf('merge')[0]!.text).toContain('甲 没有交出文件：汇报.pptx')
})

// The name speaks of Excel and the text has a table, but the ending .md decides: the manual must
// stay as it was written.
test('a manual for Excel with a table in it is no workbook', async () => {
  const manual = '# 使用说明\n\n| 按键 | 作用 |\n|---|---|\n| F2 | 改单元格 |'
  const plan = planOf('甲', {}, { 甲: { deliverables: ['Excel使用说明.md'] } })
  const { finalFile } = await (await teamOf({ plan, 甲: handsIn(manual) }, '甲')).run('写一份使用说明')
  expect(readFileSync(finalFile!, 'utf8').trim()).toBe(manual)
})

const PRICES = '| 名称 | 单价 |\n|---|---|\n| 水泥 | 420 |'

// A table from an answer becomes rows with CRLF, and lines around it become rows of their own. A
// CSV that the member has saved itself keeps its line breaks.
test.each<[deliverable: string, answer: Answer, csv: string]>([
  ['价格.xlsx', handsIn(PRICES), '名称,单价\r\n水泥,420\r\n'],
  ['价格.xlsx', handsIn(`# 价格表\n\n${PRICES}\n\n含税。`), '价格表\r\n名称,单价\r\n水泥,420\r\n含税。\r\n'],
  ['价格', [PRICES], '名称,单价\r\n水泥,420\r\n'],
  ['价格.xlsx', saves('价格.csv', '名称,单价\n水泥,420\n'), '名称,单价\n水泥,420\n'],
])('who wants a workbook gets a table that Excel opens: %s, %j', async (deliverable, answer, csv) => {
  const plan = planOf('甲', {}, { 甲: { deliverables: [deliverable] } })
  const { finalFile } = await (await teamOf({ plan, 甲: answer })).run('给我一个 Excel 价格表')
  // The file is named .csv even where .xlsx or no ending was promised. It starts with a byte order
  // mark, without which Excel may misread Chinese text in UTF-8.
  expect([basename(finalFile!), readFileSync(finalFile!, 'utf8')]).toEqual(['价格.csv', `\ufeff${csv}`])
})
