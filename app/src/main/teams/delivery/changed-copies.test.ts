/** Members without tools write their changes as pairs of passages, which nobody else ever sees so. */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { handsIn, json, linesOf, planOf, saves } from '../../../../test/support/team-models'
import { teamAtWork } from '../../../../test/support/team-round'
import { paragraphsOf, writeDocx } from '../../../../test/support/word'
import { pairsLeft } from './changed-copies'

/**
 * With 改为 the new words replace the old; with 此后新增 the old ones stay and the new ones follow them.
 */
const pair = (old: string, now: string, mark = '改为') => `【原文】${old}【${mark}】${now}`
/**
 * The marks are for the program alone, so the chat must show none of them.
 */
const PAIRS = /【(?:原文|改为|此后新增|完)/

/**
 * The skills are taken away after the team is set up, because only then are there agents to save.
 * `answers` is spread last and can replace the default `lines`.
 */
async function withoutTools(answers: Parameters<typeof teamAtWork>[0]) {
  const team = await teamAtWork({ lines: linesOf(''), ...answers })
  const { agents } = team.services()
  for (const agent of agents.list()) agents.save({ ...agent, skillIds: [] })
  return team
}

const CONTRACT = ['采购合同', '第一条 采购水泵十台。', '第二条 六十日内交货，不能延期。', '第三条 违约金为每日1%。']

// 乙 builds on 甲, and 丙 on 乙, so each change must be in the copy before the next member reads it.
test('the pairs of two members go into the contract, and the second has read what the first has changed', async () => {
  const plan = planOf(
    '甲 乙<甲 丙<乙',
    { changedAttachment: '合同.docx' },
    {
      甲: { makes: 'whole', deliverables: ['合同.docx'] },
      乙: { makes: 'whole', deliverables: ['合同.docx'] },
      丙: { makes: 'apart', deliverables: ['修改说明'] },
    },
  )
  // These words stand in no file at the start. 乙 quotes them, so its pair finds its place only if
  // 甲's change from 六十 to 九十 has been made before.
  const later = CONTRACT[2]!.replace('六十', '九十')
  const team = await withoutTools({
    plan,
    甲: handsIn([pair(CONTRACT[2]!, later), pair(CONTRACT[1]!, '第一条之二 另购阀门。', '此后新增')].join('\n')),
    乙: handsIn(pair(later, later.replace('不能延期', '经同意可延期'))),
    丙: handsIn('# 修改说明\n\n交货改为九十日。'),
  })
  const path = writeDocx(join(team.folder, '合同.docx'), CONTRACT)
  const { finalFile, status } = await team.run('改公平一点', { attachments: [{ path, name: '合同.docx' }] })
  const [title, first, , last] = CONTRACT
  // Both changes of the one clause together: 九十日 from 甲 and 经同意可延期 from 乙.
  const changed = '第二条 九十日内交货，经同意可延期。'
  expect([status, paragraphsOf(finalFile!)]).toEqual(['done', [title, first, '第一条之二 另购阀门。', changed, last]])

  expect(team.askedOf('甲')[0]!.text).toMatch(/修改《合同.docx》时[\s\S]*【此后新增】/)
  // Colleagues get the changed document to read, with the new clause in its place, and not the
  // pair that made the change.
  for (const { text } of [...team.askedOf('乙'), ...team.askedOf('丙')]) {
    expect(text.split('【资料正文】').at(-1)).toContain('第一条之二 另购阀门。')
    expect(text).not.toContain(pair(CONTRACT[2]!, later))
  }
  expect(team.askedOf('review')[0]!.text).toContain('交货改为九十日')
  expect(team.chat()).not.toMatch(PAIRS)
  const messages = team.services().teams.history(team.id)
  const final = messages.findLast(({ kind }) => kind === 'final')
  // The contract is listed once, though two members changed it, and the working copies aren't
  // listed at all.
  expect(final?.meta?.files?.map(({ name }) => name)).toEqual(['合同.docx', '修改说明.docx'])
})

// There is no earlier document here. `documentToChange` takes the single file of 甲 because 乙 makes
// the whole; with two files it would find none to change.
test('who goes over a colleague’s text changes it by pairs too, and all else stays as it was', async () => {
  const draft = '# 值班安排\n\n2月8日休息。\n\n| 日期 | 值班 |\n|---|---|\n| 2月9日 | 王五 |\n'
  const team = await withoutTools({
    plan: planOf('甲 乙<甲', {}, { 甲: { makes: 'chapter' }, 乙: { makes: 'whole', deliverables: ['定稿'] } }),
    甲: handsIn(draft),
    乙: handsIn(pair('2月8日休息。', '2月8日休息，急诊请打 8088。')),
  })
  const { finalFile } = await team.run('写一份值班安排')
  // Compared as a whole string, so a table that was set anew or a lost last line break would fail
  // too.
  expect(readFileSync(finalFile!, 'utf8')).toBe(draft.replace('休息。', '休息，急诊请打 8088。'))
  expect(team.chat()).not.toMatch(PAIRS)
})

// The first answer quotes a sentence that the contract doesn't hold. Nothing is changed, so
// `changeCopy` removes its copy, and the second answer starts from the untouched document.
test('who quotes what isn’t there is asked for the words as they stand', async () => {
  const team = await withoutTools({
    plan: planOf('甲', { changedAttachment: '合同.md' }),
    甲: ({ turn, text }) =>
      handsIn(turn === 0 ? pair('交货期见附件七。', '交货期三十日。') : pair('六十日', '三十日'))({ text } as never),
    classify: json({ type: 'new' }),
    other: saves('x.md', 'x'),
  })
  const path = join(team.folder, '合同.md')
  writeFileSync(path, CONTRACT.join('\n\n'))
  const { finalFile } = await team.run('交货期改成三十日', { attachments: [{ path, name: '合同.md' }] })
  expect(readFileSync(finalFile!, 'utf8')).toBe(CONTRACT.join('\n\n').replace('六十日', '三十日'))
  // The place that wasn't found is named by the new words, since those are what `changeCopy`
  // compares when it leaves out earlier failures.
  expect(team.askedOf('甲')[1]!.text).toContain('没有找到要改的原文，请逐字照抄：「交货期三十日。」')
})

// 乙 has no part in the second round, so its remarks can reach 甲 only from the history of the
// first.
test('who is to follow what a reviewer has remarked in the last round reads that', async () => {
  const team = await withoutTools({
    plan: planOf('甲 乙<甲', {}, { 甲: { makes: 'whole' }, 乙: { makes: 'remarks', deliverables: ['审核意见'] } }),
    甲: handsIn('# 手册\n\n牛奶每周检查一次。\n\n每天消毒。'),
    乙: handsIn('1. 牛奶要每天检查。'),
    classify: json({ type: 'modify', instruction: '按审核意见第1条修改' }),
  })
  const { finalFile } = await team.run('写一份手册')
  const plan = planOf('甲', {}, { 甲: { makes: 'chapter', changes: ['牛奶'] } })
  Object.assign(team.answers, { plan, 甲: handsIn(pair('牛奶每周检查一次。', '牛奶每天检查一次。')) })
  await team.run('按审核意见第1条修改')
  for (const who of ['classify', 'plan'])
    expect(team.askedOf(who).at(-1)!.text).toContain('审核意见和文件（执行的成员会收到全文')
  // Index 0 is the question of the first round, index 1 that of the second.
  expect(team.askedOf('甲')[1]!.text).toContain('1. 牛奶要每天检查。')
  expect(readFileSync(finalFile!, 'utf8')).toBe('# 手册\n\n牛奶每天检查一次。\n\n每天消毒。\n')
})

// `pairsLeft` counts how often the new words occur, before and now. They stand once in the earlier
// file because of the other line. One now means that the change is still to be made; two means
// that it has come.
test('a change is left to be made though the document has said the same elsewhere before', async () => {
  const folder = scratchDir()
  const file = (name: string, ...lines: string[]) => writeDocx(join(folder, name), lines)
  const [own, other, wanted] = ['水泵保修一年。', '阀门：水泵保修一年。人为损坏除外。', '水泵保修一年。人为损坏除外。']
  const earlier = file('旧.docx', own, other)
  expect(await pairsLeft(pair(own, wanted), file('未改.docx', own, other), earlier)).toContain(wanted)
  expect(await pairsLeft(pair(own, wanted), file('已改.docx', wanted, other), earlier)).toBe('')
})

// 甲 and 乙 work from the same contract without knowing of each other, so each copy lacks the
// other's change. `joinCopies` puts the pairs of both into one document before 丙 reads.
test('who goes over the changes of two colleagues reads them in one document', async () => {
  const two = { makes: 'chapter', deliverables: ['合同.docx'] }
  const plan = planOf(
    '甲 乙 丙<甲乙',
    { changedAttachment: '合同.docx' },
    { 甲: two, 乙: two, 丙: { makes: 'remarks', deliverables: ['审核意见'] } },
  )
  const [title, first = '', second = '', last] = CONTRACT
  const team = await withoutTools({
    plan,
    甲: handsIn(pair(first, '第一条 采购水泵十二台。')),
    乙: handsIn(pair(second, '第二条 九十日内交货。')),
    丙: handsIn('核对无误。'),
  })
  const path = writeDocx(join(team.folder, '合同.docx'), CONTRACT)
  const { finalFile } = await team.run('改数量和交货期，再核对', { attachments: [{ path, name: '合同.docx' }] })
  const read = team.askedOf('丙').at(-1)!.text.split('【资料正文】').at(-1)!
  // The pattern would find the old wording of a clause as well. Two copies side by side would give
  // four matches instead of these two.
  expect(read.match(/第[一二]条.*/g)).toEqual(['第一条 采购水泵十二台。', '第二条 九十日内交货。'])
  expect(paragraphsOf(finalFile!)).toEqual([title, '第一条 采购水泵十二台。', '第二条 九十日内交货。', last])
})

// An addition is compared line by line without its number, and one line that has come is enough
// for the whole. So 4.1 阀门另购 is known again as 5.1, although 台帐 has become 台账 in another line and
// the note stands between.
test('new clauses that stand behind a note and were corrected since have come', async () => {
  const folder = scratchDir()
  const file = (name: string, ...lines: string[]) => writeDocx(join(folder, name), lines)
  const [own, note, ...clauses] = [
    '3 水泵保修一年。[注1]',
    '[注1] 自验收起算。',
    '4 阀门',
    '4.1 阀门另购。',
    '4.2 记入台帐。',
  ]
  const earlier = file('旧.docx', own!, note!)
  const pairs = pair(own!, clauses.join('\n\n'), '此后新增')
  expect(await pairsLeft(pairs, file('未改.docx', own!, note!), earlier)).toContain('阀门另购')
  const corrected = ['5 阀门', '5.1 阀门另购。', '5.2 记入台账。']
  expect(await pairsLeft(pairs, file('已改.docx', own!, note!, ...corrected), earlier)).toBe('')
})

// 乙 hands in no pairs, only a remark. `keepCopy` asks whether it has checked the document and
// found nothing to change, and after a yes records a copy with no pairs as its work.
test('who finds nothing to change in a colleague’s document has done its work', async () => {
  const plan = planOf(
    '甲 乙<甲',
    { changedAttachment: '合同.docx' },
    { 甲: { makes: 'chapter', deliverables: ['全部改动'] }, 乙: { makes: 'whole', deliverables: ['定稿'] } },
  )
  const team = await withoutTools({
    plan,
    甲: handsIn(pair(CONTRACT[2]!, '第二条 九十日内交货。')),
    乙: ['已通读全文，没有需要改正的地方。'],
    content: ['是'],
  })
  const path = writeDocx(join(team.folder, '合同.docx'), CONTRACT)
  const { finalFile } = await team.run('交货改为九十日，再校对', { attachments: [{ path, name: '合同.docx' }] })
  expect(paragraphsOf(finalFile!)[2]).toBe('第二条 九十日内交货。')
  // A second question would mean that the remark was taken for missing work and 乙 was sent back to
  // do it again.
  expect(team.askedOf('乙')).toHaveLength(1)
  expect(team.chat()).not.toMatch(/没有找到你的成果|没有改动交付文件|执行失败/)
})
