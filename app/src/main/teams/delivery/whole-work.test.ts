/** Whatever the members have made is in the deliverable, and nothing twice: counted sentence by sentence, picture by picture. */
import { readFileSync, writeFileSync } from 'node:fs'
import { extname, join } from 'node:path'
import { expect, test } from 'vitest'
import { type Answer, type Asked, json, linesOf, planOf, saves } from '../../../../test/support/team-models'
import { teamAtWork } from '../../../../test/support/team-round'
import { withDocx } from '../../../../test/support/word'
import { readDocumentText } from '../../documents/document-text'

/**
 * 丁 has no title here, so a plan that includes 丁 has to give it an answer of its own: writesWord
 * and markdown both look the title up by member name.
 */
const TITLES: Record<string, string> = { 甲: '第一章 工程概况', 乙: '第二章 成品保护措施', 丙: '第三章 施工部署' }
const WORDS =
  '混凝土浇筑模板钢筋测量放线安全文明绿色施工进度质量验收材料设备人员组织协调环境保护应急预案冬雨季节能技术交底'

/** No two are alike, so that each can be counted. */
const sentence = (name: string, number: number): string => {
  // The index starts at a point set by name and number and moves on by number + 3, wrapping at the
  // 54 characters of WORDS. For 甲 and number 0 it starts at 30002 % 54 = 32, then takes 35, 38 and
  // so on.
  const words = Array.from(
    { length: 40 },
    (_, place) => WORDS[(name.charCodeAt(0) + number * 7 + place * (number + 3)) % WORDS.length],
  )
  // contentOf finds sentences by this exact shape: a member, a number, 40 characters without a
  // space, then a total. Change the wording or the length and its pattern must change too. Number
  // 2, for example, ends in 2 * 37 + 11 = 85.
  return `${name}${number}号条款规定${words.join('')}共计${number * 37 + 11}项。`
}
const sentences = (name: string, count: number): string[] =>
  Array.from({ length: count }, (_, number) => sentence(name, number))

/**
 * Python that fills one member's Word file with more than plain paragraphs: a page header,
 * numbered items (numbers ending in 3) and table cells (49, 99 and so on), so that sentences have
 * to survive in each of these. A chapter of 30 has no table, one of 60 has one. The picture is a
 * one-row grey PNG built by hand: its data is a filter byte plus one byte per pixel, hence width +
 * 1. Backslashes are doubled because the template literal would otherwise consume them.
 */
const WRITE = `
import io, struct, zlib
file, title, lines, width = args
part = lambda kind, data: struct.pack('>I', len(data)) + kind + data + struct.pack('>I', zlib.crc32(kind + data))
d.sections[0].header.paragraphs[0].text = title + '的页眉'
d.add_heading(title, 1)
for number, line in enumerate(json.loads(lines)):
    if number % 50 == 49: d.add_table(1, 2, 'Table Grid').cell(0, 1).text = line
    else: d.add_paragraph(line, 'List Number' if number % 10 == 3 else None)
d.add_picture(io.BytesIO(b'\\x89PNG\\r\\n\\x1a\\n' + part(b'IHDR', struct.pack('>IIBBBBB', int(width), 1, 8, 0, 0, 0, 0)) + part(b'IDAT', zlib.compress(bytes(int(width) + 1))) + part(b'IEND', b'')))
d.save(file)`

const writesWord =
  (count: number, name = ''): Answer =>
  ({ who, folder }: Asked) => {
    const file = join(folder, name || `${who}.docx`)
    // The character code modulo 97 gives every member a picture of its own width: 29 for 甲, 75 for
    // 乙, 11 for 丙. Equal pictures could be stored as one and would then be counted as one.
    withDocx(null, WRITE, file, TITLES[who]!, JSON.stringify(sentences(who, count)), String(who.charCodeAt(0) % 97))
    return [`已完成，文件在 ${file}`]
  }
const markdown = (name: string, count: number) => `# ${TITLES[name]}\n\n${sentences(name, count).join('\n\n')}\n`
const writesMarkdown =
  (count: number): Answer =>
  ({ who, folder }) => {
    writeFileSync(join(folder, `${who}.md`), markdown(who, count))
    return ['已完成']
  }
/**
 * Gives the plan's extra fields per member, for 'docx' { 甲: { deliverables: ['甲.docx'] }, … }.
 * Rows spread it and then override single members.
 */
const named = (ending: string) =>
  Object.fromEntries([...'甲乙丙'].map(name => [name, { deliverables: [`${name}.${ending}`] }]))

/**
 * Clauses come back in document order with repeats kept, so both a lost and a doubled sentence
 * show up. Pictures are counted by distinct embed id in the body, and are 0 for Markdown.
 */
async function contentOf(file: string) {
  const isWord = extname(file) === '.docx'
  const text = isWord ? await readDocumentText('docx-body', file) : readFileSync(file, 'utf8')
  const pictures = isWord ? withDocx<number>(file, `show(len(set(d.element.body.xpath('.//a:blip/@r:embed'))))`) : 0
  return { clauses: text.match(/[甲乙丙丁]\d+号条款规定\S{40}共计\d+项/g) ?? [], pictures, text }
}

/**
 * What contentOf should find if the members' chapters stand whole and in this order. The closing 。
 * is cut off because the pattern there stops at 项.
 */
const wanted = (members: string, count: number): string[] =>
  [...members].flatMap(name => sentences(name, count).map(line => line.slice(0, -1)))

// The two numbers in a row are the sentences per member and the pictures expected in the final
// document.
test.each<[string, Record<string, Answer>, number, number]>([
  ['long chapters in Word', { plan: planOf('甲 乙 丙', {}, named('docx')), other: writesWord(250) }, 250, 3],
  ['long chapters in Markdown', { plan: planOf('甲 乙 丙'), other: writesMarkdown(250) }, 250, 0],
  [
    'Markdown next to Word',
    {
      plan: planOf('甲 乙 丙', {}, { ...named('docx'), 乙: { deliverables: ['乙.md'] } }),
      other: writesWord(30),
      乙: writesMarkdown(30),
    },
    30,
    2,
  ],
  [
    'a proofreader who has left out the pictures',
    {
      plan: planOf(
        '甲 乙 丙 丁<甲乙丙',
        {},
        { ...named('docx'), 丁: { task: '校对全文', deliverables: ['校对稿.md'] } },
      ),
      other: writesWord(30),
      // Repeats all 90 sentences as Markdown without pictures. The row still expects 90 clauses
      // and 3 pictures, so this copy may neither be added to the chapters nor take their place.
      丁: ({ folder }) => {
        writeFileSync(join(folder, '校对稿.md'), [...'甲乙丙'].map(name => markdown(name, 30)).join('\n'))
        return ['校对完成']
      },
    },
    30,
    3,
  ],
  [
    'a typesetter who was cut short, and a reviewer',
    {
      plan: planOf(
        '甲 乙 丙<甲乙 丁<甲乙',
        {},
        {
          ...named('docx'),
          丙: { task: '整合排版', deliverables: ['全本.md'] },
          丁: { task: '审核全部章节并给出意见', makes: 'remarks', deliverables: ['审核意见.md'] },
        },
      ),
      other: writesWord(60),
      // Holds all 60 sentences of 甲 but just 20 of 乙, so 80 of 120. Since 120 and both pictures
      // are expected, the chapters themselves have to be delivered.
      丙: ({ folder }) => {
        writeFileSync(join(folder, '全本.md'), markdown('甲', 60) + markdown('乙', 20))
        return ['排好了']
      },
      // Remarks about the text, not part of it: they must turn up in the chat and stay out of the
      // document.
      丁: ({ folder }) => {
        writeFileSync(join(folder, '审核意见.md'), '第二章缺少图例说明，建议补充。')
        return ['审核完成']
      },
    },
    60,
    2,
  ],
])('%s', async (what, answers, count, pictures) => {
  const team = await teamAtWork(answers)
  const { status, finalFile } = await team.run('编制一份施工资料')
  // The row's name decides this: with 'reviewer' in it, 丙 and 丁 contribute no chapter of their
  // own. Renaming a row can therefore change what is expected.
  const members = what.includes('reviewer') ? '甲乙' : '甲乙丙'
  const found = await contentOf(finalFile!)
  // The totals go first because a wrong count is easier to read than a diff of hundreds of
  // sentences. The next check then catches wrong order or one sentence standing in for another.
  expect([status, found.pictures, found.clauses.length]).toEqual(['done', pictures, members.length * count])
  expect(found.clauses).toEqual(wanted(members, count))
  expect(found.text).not.toMatch(/已完成|校对完成|审核完成|缺少图例/)
  if (what.includes('reviewer')) expect(team.chat()).toContain('丁 的审核意见：\n第二章缺少图例说明')
})

const NOTES = '# 调研依据\n\n预约电话占线，候诊约 25 分钟。\n\n# 假设\n\n预算总额 30 万元。'
const TEXT =
  '# 满意度方案\n\n分时预约，候诊超过 20 分钟要告知。\n\n# 预算\n\n预约系统 5 万元，培训 4 万元，合计 9 万元。'
/**
 * Differs from TEXT in one cost, its sum (5 + 3 = 8) and a heading, so the two are near
 * duplicates. If TEXT is reworded, these patterns must still match, or replace returns it
 * unchanged.
 */
const REVISED = TEXT.replace('5 万元，培训 4 万元，合计 9', '5 万元，培训 3 万元，合计 8').replace('# 预算', '# 预算表')
const LETTER = '# 邀请函\n\n尊敬的客户：\n\n诚邀您光临 B12 展位。'

const whole = { makes: 'whole' }
const chapter = { makes: 'chapter' }

// Texts go to 甲, 乙, 丙 by position. The last two rows mark a boundary: a whole with 3 of 乙's 9
// sentences gives way to the chapters, while one that has 乙 complete and nothing of 甲 is kept and
// the user is told.
test.each<[what: string, plan: Answer, texts: string[], wanted: string, told: string]>([
  [
    'a revised text, and neither its draft nor the notes behind that',
    planOf('甲 乙<甲 丙<乙', {}, { 甲: chapter, 乙: whole, 丙: whole }),
    [NOTES, TEXT, REVISED],
    REVISED,
    '以下文件是写作依据，没有写进最终文档：甲.md',
  ],
  [
    'a letter that is written from collected facts',
    planOf('甲 乙<甲', {}, { 乙: whole }),
    [NOTES, LETTER],
    LETTER,
    '没有写进最终文档：甲.md',
  ],
  [
    'one of two versions that were made side by side, and the user hears of the other',
    planOf('甲 乙<甲 丙<甲', {}, { 乙: whole, 丙: whole }),
    [TEXT, TEXT.replace('分时预约', '按时预约'), REVISED],
    REVISED,
    '乙 的成果没有写进最终文档，原稿在：',
  ],
  [
    'the chapters, where who was to put them together has written only half',
    planOf('甲 乙 丙<甲乙', {}, { 丙: whole }),
    [markdown('甲', 5), markdown('乙', 9), markdown('甲', 5) + markdown('乙', 3)],
    `${markdown('甲', 5)}\n${markdown('乙', 9)}`,
    '丙 的整份文档没有写完，最终文档用的是各成员的原稿',
  ],
  [
    'what was put together, and the user hears which chapter it lacks',
    planOf('甲 乙 丙<甲乙', {}, { 丙: whole }),
    [NOTES, markdown('乙', 9), markdown('乙', 9)],
    markdown('乙', 9),
    '甲 的成果没有写进最终文档，原稿在：',
  ],
])('what the plan calls whole is the document: %s', async (_what, plan, texts, wanted, told) => {
  const answers = Object.fromEntries(texts.map((text, at) => ['甲乙丙'[at]!, saves(`${'甲乙丙'[at]}.md`, text)]))
  const team = await teamAtWork({ plan, ...answers })
  const { finalFile } = await team.run('写一份材料')
  expect(readFileSync(finalFile!, 'utf8').trim()).toBe(wanted.trim())
  expect(team.chat()).toContain(told)
  // The reviewer has to be shown the same text that is delivered, not a member's draft.
  expect(team.askedOf('review')[0]!.text).toContain(wanted.trim())
})

test.each(['甲 乙 丙', '甲 乙<甲 丙<甲乙'])(
  'chapters that differ in little more than their subject all stay: %s',
  async members => {
    // Stands twice in every chapter, six times in all, and has to survive each time: repeated
    // wording alone is no reason to drop a paragraph.
    const method = '模板采用覆膜多层板，支撑体系采用承插型盘扣式脚手架，混凝土泵送浇筑，覆盖并保湿养护不少于7天。'
    const floors: Record<string, number> = { 甲: 18, 乙: 24, 丙: 11 }
    const chapters = Object.entries(floors).map(([name, count], place) => [
      name,
      `# ${place + 1}号楼施工方案\n\n本楼为框架剪力墙结构，地上${count}层，地下2层，由${name}编制。\n\n${method}\n\n${method}`,
    ])
    const answers = Object.fromEntries(chapters.map(([name, text]) => [name!, saves(`${name}.md`, text!)]))
    const team = await teamAtWork({ plan: planOf(members), ...answers })
    const { finalFile } = await team.run('编制一份施工资料')
    expect((await contentOf(finalFile!)).text.trim()).toBe(chapters.map(([, text]) => text).join('\n\n'))
  },
)

test('a change to what was delivered keeps everything else, with its pictures', async () => {
  const team = await teamAtWork({
    // The first planning gives 甲 and 乙 in Word; any later one gives 丙 alone, without named
    // deliverables.
    plan: ({ turn }) => planOf(turn === 0 ? '甲 乙' : '丙', {}, turn === 0 ? named('docx') : {}),
    other: writesWord(60),
    classify: json({ type: 'modify', instruction: '补充施工部署一章' }),
  } as Record<string, Answer>)
  const { finalFile } = await team.run('编制一份施工资料')
  // As models do: the new chapter, and a summary in place of the others.
  team.answers.丙 = ({ folder }) => {
    // Carries the headings of both earlier chapters over a single line each. Matching by heading
    // alone would replace 60 sentences with that line.
    const summary = `# ${TITLES.甲}\n\n概况从略。\n\n# ${TITLES.乙}\n\n措施见前。\n\n`
    writeFileSync(join(folder, '丙.md'), summary + markdown('丙', 30))
    return ['已补充']
  }
  // The change has to land in the file delivered before, under the same path.
  expect((await team.run('补充施工部署')).finalFile).toBe(finalFile)
  const { clauses, pictures } = await contentOf(finalFile!)
  expect(pictures).toBe(2)
  // 60 + 60 + 30 sentences, the new chapter last. The picture count stays at 2 because 丙 wrote
  // Markdown.
  expect(clauses).toEqual([...wanted('甲乙', 60), ...wanted('丙', 30)])
})

test('a member that only says it has written its file is asked once more, and its claim never gets into the document', async () => {
  const team = await teamAtWork({ plan: planOf('甲 乙 丙'), other: writesMarkdown(30), lines: linesOf('') })
  // An Answer may also be a plain list, as 丙's is below, so the cast is needed to call this one.
  const write = writesMarkdown(30) as (asked: Asked) => string[]
  // Claims on the first turn and writes on the second, so 乙 recovers. 丙 gives the same claim every
  // time and ends as failed.
  team.answers.乙 = asked => (asked.turn === 0 ? ['已生成文件：乙.md，内容完整，请查收。'] : write(asked))
  team.answers.丙 = ['丙.md 已生成，共 30 条。']
  const { finalFile } = await team.run('编制一份施工资料')
  const { clauses, text } = await contentOf(finalFile!)
  expect(clauses).toEqual(wanted('甲乙', 30))
  expect(text).not.toMatch(/已生成/)
  // Two requests each: 乙 delivers on the second, and 丙 is not asked a third time.
  expect([team.askedOf('乙').length, team.askedOf('丙').length]).toEqual([2, 2])
  expect(team.chat()).toMatch(/⚠️ 部分完成[\s\S]*丙 未完成（failed）/)
  expect(team.chat()).not.toContain('总体任务完成')
})

const CLAUSE = '第三条：乙方应当在三十日内完成安装，逾期每日支付千分之三的违约金。'
const CHANGED = CLAUSE.replace('千分之三', '千分之九')

test.each([
  ['the changed clause alone', CHANGED, true],
  ['the changed clause between remarks', `已修改：\n\n${CHANGED}\n\n其余不变。`, true],
  ['a claim that quotes the old clause', `已把「${CLAUSE}」改为千分之九。`, false],
  ['a claim', '第三条已按要求修改。', false],
])('whoever has tools, but answers with %s: "%s"', async (_what, answer, isChanged) => {
  // The greeting and the closing offer surround the contract, and neither may reach the file.
  const whole = `好的，以下是正文：\n\n# 合同\n\n第一条：甲方购买设备。\n\n${CLAUSE}\n\n如需调整请告诉我。`
  const contract = `# 合同\n\n第一条：甲方购买设备。\n\n${CLAUSE}`
  const answers = { plan: planOf('甲'), 甲: [whole], lines: linesOf(contract), classify: json({ type: 'modify' }) }
  const team = await teamAtWork(answers)
  await team.run('编制合同')
  // The lines answer offers CHANGED in all four rows, though the last two replies do not contain
  // it. Those rows must fail and leave the old clause in place, so a clause the member never wrote
  // cannot get in.
  Object.assign(team.answers, { 甲: [answer], lines: linesOf(CHANGED) })
  const { status, finalFile } = await team.run('违约金改成千分之九')
  expect([status, readFileSync(finalFile!, 'utf8')]).toEqual([
    isChanged ? 'done' : 'failed',
    `# 合同\n\n第一条：甲方购买设备。\n\n${isChanged ? CHANGED : CLAUSE}\n`,
  ])
})

test.each(['md', 'docx'])(
  'the whole document’s title, which each member writes above its chapter, stands there once: %s',
  async ending => {
    // The shared title is the top heading and the chapter's own title sits one level below, so
    // three members bring three copies of 施工方案.
    const chapter = (name: string) => `# 施工方案\n\n## ${TITLES[name]}\n\n${sentence(name, 1)}`
    const other = ({ who }: Asked) => saves(`${who}.${ending}`, chapter(who))
    const team = await teamAtWork({ plan: planOf('甲 乙 丙', {}, named(ending)), other })
    const { text } = await contentOf((await team.run('写一份方案')).finalFile!)
    // Heading marks are stripped so that Markdown and Word text compare alike. An empty line
    // becomes [], which flatMap drops. Seven lines remain: the title once, then a heading and a
    // sentence for each member.
    const lines = text.split('\n').flatMap(line => line.replace(/^#+ /, '').trim() || [])
    expect(lines).toEqual(['施工方案', ...[...'甲乙丙'].flatMap(name => [TITLES[name], sentence(name, 1)])])
  },
)
