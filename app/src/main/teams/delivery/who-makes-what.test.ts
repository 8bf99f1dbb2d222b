/** The plan says what each member makes, and that decides what becomes of it: whole rounds, compared word by word. */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, dirname, extname, join } from 'node:path'
import { expect, test } from 'vitest'
import type { Reply } from '../../../../test/support/model-server'
import {
  type Answer,
  type Asked,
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
import { paragraphsOf, withDocx, writeDocx } from '../../../../test/support/word'

/**
 * Three paragraphs to a chapter, title first, so BOOK has twelve entries and slice(0, 9) is the
 * first three chapters. The tests replace exact phrases that stand in one paragraph only: 4200 元
 * in 丙, 两次 in 乙, 合同工期为 540 天 in 甲.
 */
const CHAPTERS: Record<string, string[]> = {
  甲: ['第一章 工程概况', '本工程位于滨江路 18 号，总建筑面积 36200 平方米。', '合同工期为 540 天。'],
  乙: ['第二章 风险评估', '基坑开挖深度 9.6 米，属于危险性较大的分部分项工程。', '汛期水位每天观测两次。'],
  丙: ['第三章 报价', 'QW-100 水泵的单价为 4200 元，共 12 台。', '付款分三期，首期为合同价的 30%。'],
  丁: ['第四章 施工部署', '现场分为三个施工段，依次流水作业。', '塔吊设在二段东侧。'],
}
const markdownOf = (name: string): string => `# ${CHAPTERS[name]!.join('\n\n')}\n`
const BOOK = Object.values(CHAPTERS).flat()

/**
 * The chapter is in the file, and the answer only says that it is done, so the round has to find
 * the work in the member's folder.
 */
const writesWord = ({ who, folder }: Asked) => {
  writeDocx(join(folder, `${who}.docx`), CHAPTERS[who]!)
  return ['已完成']
}
const writesMarkdown = ({ who }: Asked) => saves(`${who}.md`, markdownOf(who))

test('a kill in the middle loses no chapter, and the plan’s order stays, whoever ends first and by whatever means', async () => {
  const team = await teamAtWork(
    {
      // "形成第二章 风险评估" is a chapter, and a file may have any name.
      plan: planOf(
        '甲 乙<甲 丙 丁',
        {},
        { 乙: { task: '核对资料，形成第二章 风险评估', deliverables: ['风险评估.docx'] } },
      ),
      // Stalls when first asked, so 乙, which waits for 甲, can't begin before the restart. Asked
      // again, 甲 writes its file.
      甲: asked => (asked.turn === 0 ? STALLS : writesWord(asked)),
      乙: writesWord,
      丙: writesMarkdown,
      丁: [markdownOf('丁')],
    },
    { maxParallel: 4 },
  )
  const { agents } = team.services()
  agents.save({ ...agents.list().find(({ name }) => name === '丁')!, skillIds: [] })
  await team.say('编制一份施工资料')
  // Only 丙 and 丁 can end while 甲 stalls. Two reports mean that both are in, and the kill then
  // comes with half of the book done.
  await expect.poll(team.chat).toMatch(/成果汇报[\s\S]*成果汇报/)
  await team.restart()
  await team.say('继续')
  const { status, finalFile } = await team.ended()
  expect([status, paragraphsOf(finalFile!).filter(Boolean)]).toEqual(['done', BOOK])
  // 甲 counts twice, before the kill and after it. A second request to 丙 or 丁 would mean that
  // finished work was done over.
  expect([...'甲乙丙丁'].map(name => team.askedOf(name).length)).toEqual([2, 1, 1, 1])
  expect(team.chat()).toContain('✅ 总体任务完成')
})

test('a proofreader who rewords titles makes the book once', async () => {
  // 第一章 工程概况 becomes 第一章 项目工程概况说明, and 两次 becomes 2 次. No title is as its chapter has it, so the
  // proofread book can't be told by equal titles, and chapters put in beside it would show up as
  // extra paragraphs.
  const reworded = BOOK.map(line => line.replace(/^第(.)章 (.*)$/, '第$1章 项目$2说明').replace('两次', '2 次'))
  const team = await teamAtWork({
    plan: planOf('甲 乙 丙 丁<甲乙丙', {}, { 丁: { task: '通读全书', makes: 'whole', deliverables: ['全书.docx'] } }),
    other: writesWord,
    丁: ({ folder }) => {
      writeDocx(join(folder, '校对后.docx'), reworded.slice(0, 9))
      return ['校对完成']
    },
  })
  const { finalFile } = await team.run('编制一份施工资料')
  expect(paragraphsOf(finalFile!).filter(Boolean)).toEqual(reworded.slice(0, 9))
})

test('a proofreader who hands in a plain text corrects chapters in Word, and leaves them their looks', async () => {
  const team = await teamAtWork({
    plan: planOf('甲 乙<甲', {}, { 乙: { task: '校对', makes: 'whole' } }),
    // The paragraph with the leading ! is the one that comes back bold below; the mark itself
    // isn't part of its text.
    甲: ({ folder }) => {
      writeDocx(join(folder, '甲.docx'), ['第一章 工程概况', '!合同工期为 540 天。'])
      return ['已完成']
    },
    乙: saves('乙.md', '# 第一章 工程概况\n\n合同工期为 560 天。\n'),
  })
  const { finalFile } = await team.run('编制一份施工资料')
  // Joins the text of the bold runs alone. The proofreader's Markdown has no bold, so the looks of
  // the corrected 560 can only come from the chapter in Word.
  const bold = withDocx(finalFile, `show(''.join(r.text for p in d.paragraphs for r in p.runs if r.bold))`)
  expect([paragraphsOf(finalFile!), bold]).toEqual([['第一章 工程概况', '合同工期为 560 天。'], '合同工期为 560 天。'])
})

const BEFORE = '4200 元'
const AFTER = '4600 元'
const changed = (lines: readonly string[]): string[] => lines.map(line => line.replace(BEFORE, AFTER))
/**
 * Works run by run, which keeps the formatting, and finds 4200 only where it stands whole in one
 * run.
 */
const EDIT = `
source, target = args
for p in d.paragraphs:
    for r in p.runs: r.text = r.text.replace('4200', '4600')
d.save(target)`

/**
 * The outer function takes the path of the delivered file, which is known only after the first
 * round. What it returns is run when the member is asked; an edit made sooner would change the
 * file before the second round has begun.
 */
const edits: Record<string, (file: string) => Answer> = {
  'in its place': file => () => {
    withDocx(file, EDIT, file, file)
    return ['已修改并保存']
  },
  'in a copy':
    file =>
    ({ folder }) => {
      withDocx(file, EDIT, file, join(folder, '改后.docx'))
      return ['已修改并保存']
    },
  'in a copy beside it': file => () => {
    // The first round's folder, not the member's own, so the file has to be found beside the last
    // deliverable.
    withDocx(file, EDIT, file, join(dirname(file), '修改版.docx'))
    return ['已另存为 修改版.docx']
  },
  'in a file that it has written anew':
    () =>
    ({ folder }) => {
      writeDocx(join(folder, '丙.docx'), changed(BOOK))
      return ['已修改并保存']
    },
  'in the one chapter': () => () => saves('丙.md', markdownOf('丙').replace(BEFORE, AFTER)),
  'in an answer': () => () => [changed(CHAPTERS.丙!).join('\n')],
}

test.each(Object.entries(edits))('one clause is changed %s, and all else stays', async (_how, edit) => {
  const team = await teamAtWork({ plan: planOf('甲 乙 丙 丁'), other: writesWord })
  const { finalFile } = await team.run('编制一份施工资料')
  // Read before the second round, because that writes to the same path; the copy kept as （上一版）
  // must have these very bytes.
  const first = readFileSync(finalFile!)
  // Replaces the answers for the second round, and leaves `other` as it was. The plan names only
  // 丙, so the other members have no part in it.
  Object.assign(team.answers, {
    classify: json({ type: 'modify', instruction: 'QW-100 的单价改为 4600 元' }),
    plan: planOf('丙', {}, { 丙: { changes: ['第三章'] } }),
    丙: edit(finalFile!),
  })
  const row = await team.run('把 QW-100 的单价更新为 4600')
  expect(row).toMatchObject({ status: 'done', finalFile })
  expect(paragraphsOf(finalFile!).filter(Boolean)).toEqual(changed(BOOK))
  expect(readFileSync(join(row.outDir!, `${basename(finalFile!, '.docx')}（上一版）.docx`))).toEqual(first)
  expect(team.askedOf('丙')).toHaveLength(2)
  expect(team.chat()).not.toContain('❌')
})

test('a chapter that another member adds to a document of one chapter takes nothing away', async () => {
  const team = await teamAtWork({ plan: planOf('乙'), 乙: [CHAPTERS.乙!.join('\n\n')] })
  const { finalFile } = await team.run('写一份说明，输出 Word')
  // An empty `changes` says that nothing already there is to be touched. The new chapter still has
  // to go to the front, since it is chapter one.
  Object.assign(team.answers, {
    classify: json({ type: 'modify', instruction: '修改：补上第一章' }),
    plan: planOf('甲', {}, { 甲: { changes: [], deliverables: ['第一章.docx'] } }),
    甲: [CHAPTERS.甲!.join('\n\n')],
  })
  await team.run('换个人把第一章补上')
  expect(paragraphsOf(finalFile!).filter(Boolean)).toEqual([...CHAPTERS.甲!, ...CHAPTERS.乙!])
})

test.each([
  { changedAttachment: '全书.docx', text: changed(BOOK), tables: 1 },
  { changedAttachment: null, text: changed(CHAPTERS.丙!), tables: 0 },
])(
  'an attached document is changed in a copy if the plan says so ($changedAttachment), also after a kill',
  async row => {
    const { changedAttachment, text, tables } = row
    const team = await teamAtWork({ plan: planOf('丙', { changedAttachment }), 丙: STALLS })
    // The third argument adds the document's one table. It shows which way was taken: a changed
    // copy keeps it, while a text delivered on its own has none.
    const path = writeDocx(join(team.folder, '全书.docx'), BOOK, ['甲方（盖章）'])
    const given = readFileSync(path)
    await team.say('把 QW-100 的单价更新为 4600，交 Word 文件', { attachments: [{ path, name: '全书.docx' }] })
    await team.hasAsked('丙')
    await team.restart()
    team.answers.丙 = [changed(CHAPTERS.丙!).join('\n')]
    await team.say('继续')
    const { finalFile } = await team.ended()
    expect(paragraphsOf(finalFile!).filter(Boolean)).toEqual(text)
    expect(withDocx(finalFile, 'show(len(d.tables))')).toBe(tables)
    expect(readFileSync(path)).toEqual(given)
  },
)

test.each<[answer: Answer, clause: string]>([
  [handsIn('Current: 六十日内交货。\nUpdated: 三十日内交货。'), '第二条 三十日内交货。'],
  [['修改后：第二条 三十日内交货。'], '第二条 三十日内交货。'],
  [
    saves('合同.docx', '**现在：**\n第二条 六十日内交货。\n\n**更新：**\n第二条 三十日内交货。'),
    '第二条 三十日内交货。',
  ],
  [handsIn('加急：第二条 三十日内交货。'), '加急：第二条 三十日内交货。'],
])('whoever seems to show a change under labels of its own says what the change is: %j, %s', async (answer, clause) => {
  // Asked again, the member quotes the clause as it was and as it is to be. That decides about the
  // label: 加急： stays, as it is part of the clause, while Updated: and 修改后： fall away.
  const again: Reply = [`【原文】第二条 六十日内交货。【改为】${clause}`]
  const team = await teamAtWork({ plan: planOf('甲', { changedAttachment: '合同.docx' }), 甲: answer, again })
  const lines = ['采购合同', '第一条 采购水泵十台。', '第二条 六十日内交货。', '第三条 总价4200元。']
  const path = writeDocx(join(team.folder, '合同.docx'), lines)
  const { finalFile } = await team.run('交货期改成三十日', { attachments: [{ path, name: '合同.docx' }] })
  expect(paragraphsOf(finalFile!)).toEqual(lines.with(2, clause))
})

test('a summary that repeats clauses of a contract comes to that, and takes the place of none', async () => {
  // The last two lines repeat the first and third clauses without their numbers, so by likeness
  // alone they could pass for new versions of these.
  const summary = ['交货要点', '采购水泵十台。', '总价4200元。']
  const team = await teamAtWork({
    plan: planOf('甲', { changedAttachment: '合同.docx' }),
    甲: handsIn(summary.join('\n\n')),
    again: [`【原文】第三条 总价4200元。【此后新增】${summary.join('\n\n')}`],
  })
  const lines = ['采购合同', '第一条 采购水泵十台。', '第二条 六十日内交货。', '第三条 总价4200元。']
  const path = writeDocx(join(team.folder, '合同.docx'), lines)
  const { finalFile } = await team.run('最后附上要点', { attachments: [{ path, name: '合同.docx' }] })
  expect(paragraphsOf(finalFile!)).toEqual([...lines, ...summary])
})

test('whose change was stopped, an attached document is gone on with, and not the report before it', async () => {
  const team = await teamAtWork({ plan: planOf('甲') })
  const report = await team.run('写一份周报')
  const path = join(team.folder, '合同.md')
  writeFileSync(path, '工期 30 天\n\n付款 60 天\n')
  const plan = planOf('乙', { changedAttachment: '合同.md' })
  Object.assign(team.answers, { classify: json({ type: 'new' }), plan, 乙: STALLS })
  await team.say('把付款改为 90 天', { attachments: [{ path, name: '合同.md' }] })
  await team.hasAsked('乙')
  await team.say('停止')
  await team.ended(2)
  team.answers.乙 = ['付款 90 天']
  const { finalFile } = await team.run('继续')
  expect(readFileSync(finalFile!, 'utf8')).toBe('工期 30 天\n\n付款 90 天\n')
  expect(readFileSync(report.finalFile!, 'utf8')).toBe('甲写的正文\n')
})

test('of several attached contracts each round changes the one that it names, as the rounds before have left it', async () => {
  const team = await teamAtWork({ classify: json({ type: 'new' }) })
  const attachments = ['纸箱.md', '标签.md', '吊牌.md'].map(name => ({ name, path: join(team.folder, name) }))
  for (const { name, path } of attachments)
    writeFileSync(path, `${name}合同\n\n验收合格后30日内付款。\n\n三日内交货。\n`)
  // Plans a change of the named contract and returns the outcome. Blank lines are taken out, so
  // that a clause can be looked for right below the title or the clause before it.
  const change = async (text: string, name: string, changed: string, given: object = {}) => {
    team.answers.plan = planOf('甲', { changedAttachment: name })
    team.answers.甲 = [changed]
    const { finalFile } = await team.run(text, given)
    return readFileSync(finalFile!, 'utf8').replaceAll('\n\n', '\n')
  }
  const later = '验收合格后45日内付款。'
  // The attachments come with this round alone; the later ones have to find them again by name.
  expect(await change('付款都改成45天，先改纸箱', '纸箱.md', later, { attachments })).toContain(`纸箱.md合同\n${later}`)
  expect(await change('再改标签', '标签.md', later)).toContain(`标签.md合同\n${later}`)
  expect(await change('再改吊牌', '吊牌.md', later)).toContain(`吊牌.md合同\n${later}`)
  // The first contract once more: its 45 days from the first round must still be there beside the
  // new 五日.
  expect(await change('纸箱的交货也改成五日', '纸箱.md', '五日内交货。')).toBe(`纸箱.md合同\n${later}\n五日内交货。\n`)
})

test.each([
  '已修改并保存',
  '第四章已删除。',
  'QW-100 单价已由 4200 改为 4600 元。',
  '修改说明：\n1. QW-100 单价由 4200 元改为 4600 元\n2. 其余不变',
])('a member that has only told of a change has made none: %s', async answer => {
  // These texts speak about the change without being the changed clause. Taken as content, they
  // would end up in the book; the round has to fail instead and leave the book as it was.
  const team = await withBook()
  Object.assign(team.answers, { plan: planOf('丙'), 丙: [answer], lines: linesOf('') })
  expect(await team.run('按意见修改')).toMatchObject({ status: 'failed', finalFile: team.book })
  expect(paragraphsOf(team.book).filter(Boolean)).toEqual(BOOK)
  expect(team.chat()).toContain(`交付文件保持不变：${team.book}`)
})

test('scripts that save into the round’s folder lose no chapter, and who puts all together waits for the others', async () => {
  const team = await teamAtWork(
    {
      plan: planOf('甲 乙 丙 丁', {}, { 丁: { task: '整合排版', makes: 'whole' } }),
      // Saves beside its own folder, where three members work at once. The answer names the file,
      // and that tells whose it is.
      other: ({ who, folder }) => {
        writeDocx(join(dirname(folder), `${who}章-合并版.docx`), CHAPTERS[who]!)
        return [`已保存：${who}章-合并版.docx`]
      },
      丁: ({ folder }) => {
        writeDocx(join(folder, '全书.docx'), BOOK.slice(0, 9))
        return ['已排版']
      },
    },
    { maxParallel: 4 },
  )
  const { finalFile } = await team.run('编制一份施工资料')
  expect(paragraphsOf(finalFile!).filter(Boolean)).toEqual(BOOK.slice(0, 9))
  expect([...'甲乙丙丁'].map(name => team.askedOf(name).length)).toEqual([1, 1, 1, 1])
  // The plan gives 丁 no one to wait for, only makes: 'whole'. Had it begun with the others, this
  // file name couldn't stand in its first request.
  expect(team.askedOf('丁')[0]!.text).toContain('丙章-合并版.docx')
})

/**
 * Delivers the book in a first round, so the rounds that follow count as the second and later. The
 * answers stay one object after the spread, so a test can go on replacing them.
 */
async function withBook(answers: Record<string, Answer> = {}) {
  const team = await teamAtWork({ plan: planOf('甲 乙 丙 丁'), other: writesWord, ...answers })
  const { finalFile } = await team.run('编制一份施工资料')
  team.answers.classify = json({ type: 'modify', instruction: '' })
  return { ...team, book: finalFile! }
}

test('two members who change the same book both get their change in, and nothing that one has only written otherwise', async () => {
  const team = await withBook()
  // Both members hand in the whole book as it was before either changed it, with only their own
  // rewording, so each version still has the old text where the other made its change.
  const version =
    (change: (line: string) => string) =>
    ({ who, folder }: Asked) => {
      writeDocx(join(folder, `${who}.docx`), BOOK.map(change))
      return ['已完成']
    }
  Object.assign(team.answers, {
    plan: planOf('乙 丙', {}, { 乙: { changes: ['第二章 风险评估'] }, 丙: { changes: ['QW-100'] } }),
    乙: version(line => line.replace('两次', '四次').replace('合同工期为 540 天', '工期共 540 个日历天')),
    丙: version(line => line.replace(BEFORE, AFTER)),
    again: ['很难说'],
  })
  await team.run('汛期水位改为每天观测四次，QW-100 的单价改为 4600')
  // 乙 has also reworded 合同工期为 540 天, which nobody asked for, and the second answer settles
  // nothing. That paragraph must therefore read as before.
  expect(paragraphsOf(team.book).filter(Boolean)).toEqual(changed(BOOK).map(line => line.replace('两次', '四次')))
})

test('of a merged table in CSV, two members change a row each, and none of them stands there twice', async () => {
  const rows = (sand: number, stone: number) => [`名称,数量\n沙,${sand}`, `名称,数量\n石,${stone}`]
  const team = await teamAtWork({
    plan: planOf('甲 乙'),
    甲: saves('甲.csv', rows(3, 4)[0]!),
    乙: saves('乙.csv', rows(3, 4)[1]!),
    classify: json({ type: 'modify' }),
  })
  const table = (await team.run('列出材料')).finalFile!
  expect(readFileSync(table, 'utf8')).toBe(`${rows(3, 4).join('\n\n')}\n`)
  // Both hand in both tables with one value changed. 乙 still has 3 for sand, which is the old
  // value and must not undo the 6 from 甲; the outcome is 6 and 8.
  Object.assign(team.answers, {
    甲: saves('甲.csv', rows(6, 4).join('\n\n')),
    乙: saves('乙.csv', rows(3, 8).join('\n\n')),
  })
  await team.run('沙的数量改为 6，石的改为 8')
  expect(readFileSync(table, 'utf8')).toBe(`${rows(6, 8).join('\n\n')}\n`)
})

test('a kill while a change is being reviewed brings it in once', async () => {
  const team = await withBook()
  const added = ['安全管理', '每周一召开安全例会。']
  Object.assign(team.answers, {
    plan: planOf('甲 丙', {}, { 甲: { task: '加一章安全管理', changes: [] }, 丙: { changes: ['第三章'] } }),
    甲: saves('安全.md', `# ${added.join('\n\n')}\n`),
    丙: edits['in its place']!(team.book),
    again: ['【原文】汛期水位每天观测两次。【此后新增】（新写的内容）【完】'],
    review: STALLS,
  })
  await team.say('在第二章后面加一章安全管理，单价改为 4600')
  // The first review was that of the book. With the second one stalled, both changes are already
  // in the document when the kill comes.
  await team.hasAsked('review', 2)
  // It sees the document as it is now.
  expect(team.askedOf('review').at(-1)!.text).toMatch(/汛期水位每天观测两次[\s\S]*每周一召开安全例会[\s\S]*4600/)
  await team.restart()
  team.answers.review = json({ verdict: 'delivered' })
  await team.say('继续')
  expect(await team.ended(2)).toMatchObject({ status: 'done', finalFile: team.book })
  // Index 6 is the first paragraph of chapter three, two chapters of three paragraphs in, so the
  // new chapter stands right behind chapter two, and once.
  expect(paragraphsOf(team.book).filter(Boolean)).toEqual(changed(BOOK).toSpliced(6, 0, ...added))
})

// The second text shares a whole sentence with the book, BOOK[1], and is still a document of its
// own.
test.each([
  ['翻译成英文', '把全文翻译成英文', BOOK.map((_line, place) => `Line ${place} in English.`)],
  ['根据它写一份给领导的汇报稿', '写一份汇报稿', ['关于滨江路项目的汇报', BOOK[1]!, '请审阅。']],
])('also where the plan forgets to say so, another text doesn’t get into the book: %s', async (said, task, text) => {
  const team = await withBook()
  Object.assign(team.answers, {
    plan: planOf('丙', {}, { 丙: { task, deliverables: ['新稿.docx'] } }),
    again: ['1'],
    丙: ({ folder }: Asked) => {
      writeDocx(join(folder, '新稿.docx'), text)
      return ['已完成']
    },
  })
  const { status, finalFile } = await team.run(said)
  expect([status, paragraphsOf(finalFile!)]).toEqual(['done', text])
  expect(paragraphsOf(team.book).filter(Boolean)).toEqual(BOOK)
})

test.each([{ makes: 'apart' }, {}])(
  'a summary is a file of its own, by a member that has read the book, and the next change goes into the book: %o',
  async planned => {
    const team = await withBook()
    const before = readFileSync(team.book)
    const { agents } = team.services()
    agents.save({ ...agents.list().find(({ name }) => name === '丁')!, skillIds: [] })
    Object.assign(team.answers, {
      plan: planOf('丁', {}, { 丁: { task: '写一页摘要', ...planned, deliverables: ['摘要.docx'] } }),
      again: ['1'],
      丁: ['滨江路项目工期 540 天，水泵单价 4200 元。'],
    })
    const row = await team.run('给它写一页摘要')
    expect([basename(row.finalFile!), dirname(row.finalFile!), row.status]).toEqual(['摘要.docx', row.outDir, 'done'])
    expect(paragraphsOf(row.finalFile!)).toEqual(['滨江路项目工期 540 天，水泵单价 4200 元。'])
    expect(readFileSync(team.book).equals(before)).toBe(true)
    // Index 1 is its second request, the first being for its chapter. A sentence from 乙's chapter
    // shows that it was given the book to read.
    expect(team.askedOf('丁')[1]!.text).toContain('汛期水位每天观测两次')

    const chapter = saves('丙.md', markdownOf('丙').replace(BEFORE, AFTER))
    Object.assign(team.answers, { plan: planOf('丙'), 丙: chapter, again: ['none'] })
    // The summary was the last file delivered, and yet the change of price has to go into the
    // book.
    expect((await team.run('单价更新为 4600')).finalFile).toBe(team.book)
    expect(paragraphsOf(team.book).filter(Boolean)).toEqual(changed(BOOK))
  },
)

const LETTER = '# 报审函\n\n请在**1月15日前**审完。\n\n<p align="right">周国栋</p>'

// The ending comes from the book beside it unless the plan's name or the user's words say txt. The
// second row shows that plain text without marks is enough for Word here.
test.each([
  ['写一封报审函', '报审函', LETTER, '报审函.docx'],
  ['写一封报审函', '报审函', '请在1月15日前审完。', '报审函.docx'],
  ['写一封报审函', '报审函.txt', LETTER, '报审函.txt'],
  ['写一封报审函，存成txt', '报审函', LETTER, '报审函.txt'],
])('a letter beside a book in Word is sent in Word, too, unless asked for otherwise: %s, %s', async (...row) => {
  const [said, deliverable, text, name] = row
  const team = await withBook()
  const plan = planOf('丁', {}, { 丁: { task: '写报审函', makes: 'apart', deliverables: [deliverable] } })
  Object.assign(team.answers, { plan, 丁: handsIn(text) })
  const { finalFile } = await team.run(said)
  expect(basename(finalFile!)).toBe(name)
  if (name.endsWith('.docx')) expect(paragraphsOf(finalFile!).join()).not.toMatch(/[*<#]/)
})

// No book stands beside it here, so the text decides: bold and alignment need Word, while a plain
// sentence goes into a txt file.
test.each([
  [LETTER, '报审函.docx'],
  ['请在1月15日前审完。', '报审函.txt'],
])('a letter alone is a Word file where it has marks that only Word shows as meant: %j', async (text, name) => {
  const plan = planOf('甲', {}, { 甲: { task: '写报审函', makes: 'apart', deliverables: ['报审函'] } })
  const team = await teamAtWork({ plan, 甲: handsIn(text) })
  expect(basename((await team.run('写一封报审函')).finalFile!)).toBe(name)
})

test('what a task began with is known to all in its later rounds, and its letter and its programme are in Word', async () => {
  // The filler of 15 characters, ten times over, puts 150 characters before the prices, so a
  // shortened beginning would lose them. Raising the ticket from 9元 to 11元 adds 2元, hence 155
  // after 153.
  const began = `三天的研学方案和给陈老师的信。${'行程要轻松，照顾到每一位同学。'.repeat(10)}住宿每晚38元，大巴1950元，门票每人9元。`
  const letter = (price: number) => `<p align="left">陈老师：</p>\n\n每人**${price}元**。`
  const programme = (price: number) => `# 行程\n\n第一天参观博物馆。\n\n每人${price}元。`
  const plan = planOf(
    '甲 乙',
    {},
    { 甲: { deliverables: ['行程'] }, 乙: { makes: 'apart', deliverables: ['给陈老师的信'] } },
  )
  const team = await teamAtWork({ plan, 甲: handsIn(programme(153)), 乙: handsIn(letter(153)) })
  const first = await team.run(began)
  const letterIn = () => team.get().history[0]!.beside!.map(path => [basename(path), paragraphsOf(path).join()])
  expect([extname(first.finalFile!), letterIn()]).toEqual(['.md', [['给陈老师的信.docx', '陈老师：,每人153元。']]])

  Object.assign(team.answers, { classify: json({ type: 'modify' }), 甲: REFUSES, 乙: REFUSES })
  // This round fails, so its wish is still open. The next message names no change, and the members
  // can know of 11元 only from here.
  expect((await team.run('门票改为11元，都要Word文件')).status).toBe('failed')
  Object.assign(team.answers, { 甲: handsIn(programme(155)), 乙: handsIn(letter(155)) })
  const before = team.asked.length
  const { finalFile } = await team.run('请现在就改')
  const told = team.asked.slice(before).filter(({ who }) => ['classify', 'plan', '甲', '乙'].includes(who))
  // Without this count, the loop below would also pass if one of the four hadn't been asked.
  expect(new Set(told.map(({ who }) => who)).size).toBe(4)
  for (const { text } of told) expect(text).toMatch(/住宿每晚38元，大巴1950元[\s\S]*门票改为11元/)
  expect(paragraphsOf(finalFile!).join()).toContain('每人155元。')

  await team.run('写一份考勤表', { forceNew: true })
  expect(team.askedOf('plan').at(-1)!.text).not.toContain('38元')
})

test('letters that are asked for in Word all are Word files side by side, also two of one name', async () => {
  const apart = { makes: 'apart', deliverables: ['通知', '预算'] }
  const plan = planOf('甲 乙', {}, { 甲: apart, 乙: { makes: 'apart', deliverables: ['通知'] } })
  const both = ({ text }: Asked): Reply => [`${marked(text, LETTER, '通知')}\n${marked(text, '共**六千**元', '预算')}`]
  const team = await teamAtWork({ plan, 甲: both, 乙: handsIn('第二份**通知**') })
  const { outDir } = await team.run('写三份文件，都要Word')
  // The members' folders have no dot in their names and drop out. 通知 is handed in by both members,
  // so the second gets _2 rather than replacing the first.
  const files = readdirSync(outDir!).filter(name => name.includes('.'))
  expect(files.sort()).toEqual(['通知.docx', '通知_2.docx', '预算.docx'])
  expect(paragraphsOf(join(outDir!, '预算.docx'))).toEqual(['共六千元'])
})

test('an invitation beside a schedule is changed where it lies, too, and its version from before stays', async () => {
  const invitation = (time: string) => `# 邀请\n\n**时间：** ${time}\n\n请准时参加。`
  const apart = (name: string) => ({ makes: 'apart', deliverables: [name] })
  const team = await teamAtWork({
    plan: planOf('甲 乙', {}, { 甲: apart('流程'), 乙: apart('邀请') }),
    甲: handsIn('# 流程\n\n14:00 开会'),
    乙: handsIn(invitation('14:00')),
  })
  const { outDir } = await team.run('准备家长会的流程和邀请，都要Word')
  // 甲 hands in the changed passage alone and 乙 the whole invitation anew; both have to end up in
  // the files of the first round, and not in new ones.
  Object.assign(team.answers, {
    classify: json({ type: 'modify', instruction: '改到15:00' }),
    plan: planOf('甲 乙', {}, { 甲: { changes: ['14:00'], deliverables: ['流程'] }, 乙: apart('邀请') }),
    甲: handsIn('【原文】14:00 开会【改为】15:00 开会'),
    乙: handsIn(invitation('15:00')),
  })
  const next = await team.run('时间改到下午三点')
  const said = (folder: string, name: string) => paragraphsOf(join(folder, `${name}.docx`)).join()
  expect(
    readdirSync(outDir!)
      .filter(name => name.endsWith('.docx'))
      .sort(),
  ).toEqual(['流程.docx', '邀请.docx'])
  expect([said(outDir!, '流程'), said(outDir!, '邀请')]).toEqual(['流程,15:00 开会', '邀请,时间： 15:00,请准时参加。'])
  expect(said(next.outDir!, '邀请（上一版）')).toContain('14:00')
  expect(next.beside).toEqual(['邀请', '流程'].map(name => join(outDir!, `${name}.docx`)))

  Object.assign(team.answers, {
    plan: planOf('乙', {}, { 乙: apart('邀请') }),
    乙: handsIn('# Invitation\n\nPlease come.'),
  })
  // A translation is another text, not a new version: it gets its file in the new round's folder,
  // and the invitation keeps its 15:00.
  expect(said((await team.run('把邀请翻译成英文')).outDir!, '邀请')).toBe('Invitation,Please come.')
  expect(said(outDir!, '邀请')).toContain('15:00')
})

test('a workbook that is the deliverable is changed where it is, or by a copy, and its version from before stays', async () => {
  const team = await teamAtWork({
    plan: planOf('甲', {}, { 甲: { task: '做报价表', deliverables: ['报价表.xlsx'] } }),
    甲: ({ folder }) => {
      writeFileSync(join(folder, '报价表.xlsx'), 'PK 4200')
      return ['已完成']
    },
    classify: json({ type: 'modify' }),
  })
  const { finalFile } = await team.run('做一张报价表')
  expect(basename(finalFile!)).toBe('报价表.xlsx')
  const writers = [() => finalFile!, ({ folder }: Asked) => join(folder, '新报价.xlsx')]
  for (const [index, target] of writers.entries()) {
    team.answers.甲 = asked => {
      writeFileSync(target(asked), `PK 第 ${index + 2} 版`)
      return ['已更新单价']
    }
    const { outDir, ...row } = await team.run('把报价表里 QW-100 的单价更新为 4600')
    expect([row.finalFile, readFileSync(finalFile!, 'utf8')]).toEqual([finalFile, `PK 第 ${index + 2} 版`])
    // The first pass writes version 2 over PK 4200, the second writes version 3 over version 2;
    // each time the content from just before must be kept.
    expect(readFileSync(join(outDir!, '报价表（上一版）.xlsx'), 'utf8')).toBe(index === 0 ? 'PK 4200' : 'PK 第 2 版')
  }
  expect(team.chat()).not.toMatch(/❌|没有找到你的成果/)

  // A copy that is as the file was changes nothing, whatever is said of it.
  team.answers.甲 = ({ folder }) => {
    writeFileSync(join(folder, '新报价.xlsx'), readFileSync(finalFile!))
    return ['已更新单价']
  }
  expect(await team.run('单价再更新一次')).toMatchObject({ status: 'failed', finalFile })
})

test.each([
  [
    'side by side',
    '甲 乙',
    '甲改的',
    /⚠️ 部分完成[\s\S]*乙 交出的《乙\.xlsx》没有并入交付文件[\s\S]*请单独查看：乙\.xlsx\n/,
  ],
  ['one after the other', '甲 乙<甲', '甲改的，乙又改的', /✅ 总体任务完成/],
  ['one after the other, the first in its place', '甲 乙<甲', '甲改的，乙又改的', /✅ 总体任务完成/],
])('of two members who change a workbook %s nothing is lost unsaid', async (how, plan, text, told) => {
  const team = await teamAtWork({
    plan: planOf('丙', {}, { 丙: { deliverables: ['报价表.xlsx'] } }),
    丙: ({ folder }) => {
      writeFileSync(join(folder, '报价表.xlsx'), 'PK')
      return ['已完成']
    },
    classify: json({ type: 'modify' }),
  })
  const finalFile = (await team.run('做一张报价表')).finalFile!
  Object.assign(team.answers, {
    plan: planOf(plan, {}, { 甲: { deliverables: ['甲.xlsx'] }, 乙: { deliverables: ['乙.xlsx'] } }),
    甲: ({ folder }: Asked) => {
      writeFileSync(how.endsWith('place') ? finalFile : join(folder, '甲.xlsx'), '甲改的')
      return ['已完成']
    },
    乙: (asked: Asked) => {
      // Looks for the path of 甲's file in what 乙 is told. Side by side there is none yet, and
      // after a change in place there is no such file; then the delivered workbook is read.
      const [before = finalFile] = /[^；：]+甲\.xlsx/.exec(asked.text) ?? []
      writeFileSync(join(asked.folder, '乙.xlsx'), `${readFileSync(before, 'utf8')}，乙又改的`)
      return ['已完成']
    },
  })
  const { outDir } = await team.run('单价和工期都更新')
  // Side by side, 乙 hasn't built on the file from 甲, so its own isn't brought in; the chat has to
  // say so and tell where it lies.
  expect(readFileSync(finalFile, 'utf8')).toBe(text)
  expect(team.chat()).toMatch(told)
  expect(team.chat()).toContain(join(outDir!, '乙', '乙.xlsx'))
})

test('who saves under another name isn’t asked again, a picture’s link is no missing file, and who only claims twice hasn’t finished', async () => {
  const seen = '第二章 风险评估\n\n![基坑](https://example.com/基坑.png)\n\n见上图。'
  const team = await teamAtWork({
    plan: planOf('甲 乙 丙'),
    // The file has another name than the answer gives first, and its picture lies in a subfolder
    // with a space in its name, written as %20 in the link.
    甲: ({ folder }) => {
      mkdirSync(join(folder, '图'))
      writeFileSync(join(folder, '图', '流程 1.png'), '')
      writeFileSync(join(folder, '概况.md'), `${markdownOf('甲')}\n![流程图](图/流程%201.png)\n`)
      return ['甲.md 已完成，保存为 概况.md']
    },
    乙: [seen],
    丙: ['全部内容已完成，请查收。'],
    lines: linesOf(seen),
  })
  const { finalFile, outDir, status } = await team.run('编制一份施工资料')
  expect([...'甲乙丙'].map(name => team.askedOf(name).length)).toEqual([1, 1, 2])
  const [, picture] = /!\[流程图\]\((.*?)\)/.exec(readFileSync(finalFile!, 'utf8'))!
  // The picture lies below 甲's folder but the merged file in the round's, so the link holds only
  // if it was rewritten on merging.
  expect(existsSync(join(outDir!, decodeURI(picture!)))).toBe(true)
  expect([status, team.chat()]).toEqual([
    'done',
    expect.stringMatching(/⚠️ 部分完成[\s\S]*丙 未完成[\s\S]*完成 2 \/ 失败 1/),
  ])
})

test('what was finished just before a kill is found, though its member only says so afterwards', async () => {
  const team = await teamAtWork({
    plan: planOf('甲 乙'),
    甲: asked => (asked.turn === 0 ? writesMarkdown(asked) : ['甲.md 已经写好了。']),
    afterTool: STALLS,
  })
  await team.say('编制一份施工资料')
  // Two requests ending in a tool's result mean that both files are saved, while neither member
  // has said so yet.
  await expect.poll(() => team.requests.filter(({ body }) => body.messages.at(-1)?.role === 'tool').length).toBe(2)
  team.answers.乙 = ['乙.md 已经写好了。']
  delete team.answers.afterTool
  await team.restart()
  await team.say('继续')
  const { finalFile } = await team.ended()
  expect(readFileSync(finalFile!, 'utf8')).toBe(`${markdownOf('甲')}\n乙写的正文\n`)
})

test('a change that begins with a new contract changes the book, and its author has no more to do', async () => {
  const team = await withBook({ contractReview: json({ summary: '好' }) })
  Object.assign(team.answers, {
    plan: planOf('丙<甲', { memberFirst: { memberId: '甲', deliverable: '修改契约.txt' } }),
    甲: saves('修改契约.txt', '只改单价'),
    丙: saves('丙.md', markdownOf('丙').replace(BEFORE, AFTER)),
  })
  await team.say('单价更新为 4600')
  await team.decide(true)
  expect(await team.ended(2)).toMatchObject({ status: 'done', finalFile: team.book })
  expect(paragraphsOf(team.book).filter(Boolean)).toEqual(changed(BOOK))
  // 甲 has written only the contract and left the book alone, which must not be held against it.
  expect(team.chat()).not.toContain('没有改动交付文件')
})
