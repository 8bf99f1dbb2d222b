/*
 * Runs a team through two rounds: the first leaves a plan as a Word file, the second brings a
 * letter to stand behind it, in one of several ways. A restart cuts the second round off once its
 * review has been asked for, and 继续 takes it up again, so a letter that was added before the
 * restart must not be added a second time.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type Answer, handsIn, json, planOf, STALLS, saves } from '../../../../test/support/team-models'
import { teamAtWork } from '../../../../test/support/team-round'
import { paragraphsOf, withDocx, writeDocx } from '../../../../test/support/word'

const PLAN = ['2027 年满意度方案', '第一章 措施', '候诊超过 20 分钟要告知。', '第二章 预算', '合计 8 万元。']
const LETTER = ['致院长的介绍信', '尊敬的院长：', '您好！现呈上《2027 年满意度方案》，请您审阅。', '客服部']

// The pair quotes the plan's last line, so `newPartIn` sees that it stands behind everything and
// takes the new words alone: four lines, where three are the least.
test.each<[how: string, answer: Answer, isApart: string]>([
  ['saves', saves('介绍信.md', `# ${LETTER.join('\n\n')}`), 'yes'],
  ['saves as a Word file', saves('介绍信.docx', `# ${LETTER.join('\n\n')}`), 'yes'],
  ['hands in', handsIn(`# ${LETTER.join('\n\n')}`), 'yes'],
  ['adds by a pair', handsIn(`【原文】${PLAN.at(-1)}【此后新增】# ${LETTER.join('\n\n')}`), 'yes'],
  ['calls no letter', saves('介绍信.md', `# ${LETTER.join('\n\n')}`), 'no'],
])(
  'a letter that a member %s stands behind the plan, once, and changes nothing of it',
  async (how, answer, isApart) => {
    const team = await teamAtWork({
      plan: planOf('甲', {}, { 甲: { makes: 'chapter' } }),
      甲: ({ folder }) => {
        writeDocx(join(folder, '方案.docx'), PLAN)
        return ['已完成']
      },
      classify: json({ type: 'modify', instruction: '在方案后面附一封信' }),
    })
    const { finalFile } = await team.run('写一份方案')
    const { agents } = team.services()
    if (how.includes('pair')) for (const agent of agents.list()) agents.save({ ...agent, skillIds: [] })
    const plan = planOf('乙', {}, { 乙: { makes: 'chapter', changes: [], deliverables: ['介绍信'] } })
    Object.assign(team.answers, { plan, 乙: answer, again: [isApart], review: STALLS })
    await team.say('给院长写一封介绍信，附在方案后面')
    await team.hasAsked('review', 2)
    await team.restart()
    team.answers.review = json({ verdict: 'delivered' })
    await team.say('继续')
    await team.ended(2)
    expect(paragraphsOf(finalFile!).filter(Boolean)).toEqual([...PLAN, ...LETTER])
    // A page of its own shows as a second section. After a no, the same paragraphs stand in the
    // one section.
    expect(withDocx(finalFile, 'show(len(d.sections))')).toBe(isApart === 'yes' ? 2 : 1)
  },
)
