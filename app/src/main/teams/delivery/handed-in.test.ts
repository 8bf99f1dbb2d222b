/** What members answer, and what of it is delivered: whole rounds over models as they are, compared word by word. */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { callTools } from '../../../../test/support/model-server'
import { type Answer, handsIn, json, marked, planOf, saves } from '../../../../test/support/team-models'
import { teamAtWork } from '../../../../test/support/team-round'

const CHAPTER = '第二章 风险评估\n\n基坑开挖深度 9.6 米。\n\n如有疑问，请随时联系我。'
const GOODBYE = '希望以上内容对您有帮助！如需修改，请随时告诉我。'

async function teamOf(answers: Record<string, Answer>, withoutTools = '') {
  const team = await teamAtWork({ 甲: saves('甲.md', '# 第一章\n\n工期为 540 天。'), ...answers })
  const { agents } = team.services()
  for (const agent of agents.list()) {
    if (withoutTools.includes(agent.name)) agents.save({ ...agent, skillIds: [] })
  }
  return team
}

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
  ['wraps all in a fence', ({ text }) => [marked(text, `\`\`\`markdown\n${CHAPTER}\n\`\`\``)], 1, CHAPTER],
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
  ['forgets the marks', ['第二章 风险评估\n\n基坑开挖深度 9.6 米。'], 1, '第二章 风险评估\n\n基坑开挖深度 9.6 米。'],
  ['forgets them twice around a sentence', ['基坑开挖深度 9.6 米。'], 2, '基坑开挖深度 9.6 米。'],
  ['answers in English', handsIn('Chapter 2\n\nThe pit is 9.6 m deep.'), 1, 'Chapter 2\n\nThe pit is 9.6 m deep.'],
]

test.each(MODELS.flatMap(([what, ...rest]) => [['', what, ...rest] as const, ['乙', what, ...rest] as const]))(
  'without tools "%s", a model that %s',
  async (withoutTools, _what, answer, times, text) => {
    const team = await teamOf({ plan: planOf('甲 乙'), 乙: answer }, withoutTools)
    const { finalFile } = await team.run('编制一份施工资料')
    expect(readFileSync(finalFile!, 'utf8')).toBe(`# 第一章\n\n工期为 540 天。\n${text && `\n${text}\n`}`)
    expect(team.askedOf('乙')).toHaveLength(times)
    expect(team.chat()).toMatch(text ? /✅ 总体任务完成/ : /⚠️ 部分完成[\s\S]*乙 未完成/)
    expect(team.chat() + JSON.stringify(team.live)).not.toMatch(/交付\d{4}|完\d{4}/)
  },
)

const BOOK = '# 合同\n\n第一条：甲方购买设备。\n\n第二条：乙方应在六十日内交货。\n\n附录A：设备清单另附。\n'
const ADDED = '附录B：夜间施工须提前三日报备。'

test.each<[what: string, answer: Answer, text: string]>([
  ['a short new paragraph', handsIn(ADDED), `${BOOK}\n${ADDED}\n`],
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
    const team = await teamOf({ plan: planOf('甲'), 甲: saves('甲.md', BOOK), classify: json({ type: 'modify' }) })
    await team.run('编制合同')
    const { agents } = team.services()
    if (withoutTools) agents.save({ ...agents.list().find(({ name }) => name === '甲')!, skillIds: [] })
    Object.assign(team.answers, { plan: planOf('甲', {}, { 甲: { changes: [] } }), 甲: answer })
    const { status, finalFile } = await team.run('附录再补一段')
    expect([status, readFileSync(finalFile!, 'utf8')]).toEqual([text === BOOK ? 'failed' : 'done', text])
    expect(team.chat() + JSON.stringify(team.live)).not.toMatch(/交付\d{4}|完\d{4}/)
  }
})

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
