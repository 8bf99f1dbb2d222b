/*
 * Plays whole team rounds with scripted answers for the members and for steps such as `merge`,
 * `review` and `classify`, then judges the delivered file, the status and the chat. An answer can
 * be fixed text or a function that writes into the folder it is given, which lets a test disturb
 * the disk in the middle of a round. Follow-ups run on the same `team`, so its deliverable and
 * memory carry over, and an answer must be replaced before the `run` that is to use it.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { writePicture } from '../../../../test/support/pictures'
import { writeIllustratedDocx } from '../../../../test/support/team-documents'
import { type Asked, json, planOf, REFUSES, saves } from '../../../../test/support/team-models'
import { teamAtWork } from '../../../../test/support/team-round'
import { paragraphsOf, writeDocx } from '../../../../test/support/word'

const GOAL = '写技术标，要 Word'
/**
 * Drops titles, headings and filler, and keeps the members' sentences and the pictures, which read
 * as their width: 11 gives `<11>`. The order and any repetition survive, so a chapter that got in
 * twice shows up.
 */
const bodies = (file: string | null) => paragraphsOf(file!).filter(text => /的正文|^<\d+>$/.test(text))

const illustrates =
  (name: string, width: number) =>
  ({ who, folder }: Asked) => {
    writeIllustratedDocx(join(folder, name), who, width)
    return ['写好了']
  }

/**
 * 乙 builds on 甲 but its file holds nothing of 甲's, so neither replaces the other and both must be
 * in the result. Different widths tell whose picture is where.
 */
const ILLUSTRATED = {
  plan: planOf('甲 乙<甲', {}, { 甲: { deliverables: ['技术标.docx'] }, 乙: { deliverables: ['附图.docx'] } }),
  甲: illustrates('技术标.docx', 11),
  乙: illustrates('附图.docx', 22),
}

// The first answer is valid but holds only 甲's sentence. The second repeats it 99 times, so it
// isn't short, but its JSON never closes.
test.each([
  ['too short', json({ mergedDoc: '甲写的正文', verdict: 'partial', openItems: '缺封面' }), 'done'],
  ['broken off', [`{"mergedDoc": "${'甲写的正文'.repeat(99)}`], 'done'],
])('a merged text that is %s gives way to each member’s own, once', async (_what, merge, status) => {
  const team = await teamAtWork({ merge })
  // 甲 ends first, when 乙's file is there already, in UTF-16.
  team.answers.乙 = async ({ folder }) => {
    for (const name of ['乙.md', 'a.tmp']) writeFileSync(join(folder, name), '\ufeff乙写的正文', 'utf16le')
    // Holds 乙's answer back until the chat has announced 甲's file, which fixes the order in which
    // they end.
    await expect.poll(team.chat).toContain('📎 产出文件：甲.md')
    return ['写好了']
  }
  const attached = writeDocx(join(team.folder, '招标.docx'), ['招标要求'])
  const before = readFileSync(attached)
  const { finalFile, ...row } = await team.run(`按 ${attached} ${GOAL}`)
  expect([row.status, basename(finalFile!)]).toEqual([status, '技术标.docx'])
  const text = paragraphsOf(finalFile!).join('\n')
  // The pattern also looks for the members' replies and for a label, so either of them leaking
  // into the document breaks the list, as does a text that is in it twice.
  expect(text.match(/.写的正文|写好了|（成果）/g)).toEqual(['甲写的正文', '乙写的正文', '丙写的正文'])
  expect(team.askedOf('甲')[0]!.text).toContain('招标要求')
  expect(readFileSync(attached)).toEqual(before)
  expect(team.services().run.tasks.filter(({ mainFile }) => mainFile)).toEqual([])
})

test('Word files are joined with their pictures, whether or not a model can review them, and nobody’s is overwritten', async () => {
  const team = await teamAtWork({ ...ILLUSTRATED, review: REFUSES })
  const { status, finalFile } = await team.run(GOAL)
  expect([status, basename(finalFile!)]).toEqual(['done', '技术标.docx'])
  expect(bodies(finalFile)).toEqual(['甲的正文', '<11>', '乙的正文', '<22>'])
  // 甲's own file has the same name as the delivered one. It must still hold only 甲's part after
  // the joining.
  expect(bodies(join(team.askedOf('甲')[0]!.folder, '技术标.docx'))).toEqual(['甲的正文', '<11>'])
})

test.each([
  ['holds the others’ work', '技术标.docx', '全本.docx', true],
  ['has another name', '技术标.docx', '全本.doc', true],
  ['is only a chapter, whatever its task says', '上册.docx', '下册.docx', false],
])('a member’s file that %s', async (_what, first, second, isWhole) => {
  const plan = planOf(
    '甲 乙<甲',
    {},
    { 甲: { deliverables: [first] }, 乙: { task: '最终排版：编写第二章 成品保护措施', deliverables: [second] } },
  )
  const team = await teamAtWork({ plan, 甲: illustrates(first, 11) })
  team.answers.乙 = ({ who, folder }) => {
    // Where the case is a whole, 甲's finished file goes in as the base. Otherwise 乙 writes only
    // its own chapter, although its task speaks of the final layout.
    writeIllustratedDocx(
      join(folder, second),
      who,
      22,
      isWhole ? join(team.askedOf('甲')[0]!.folder, first) : undefined,
    )
    return ['排好了']
  }
  const { status, finalFile } = await team.run(GOAL)
  expect([status, team.askedOf('merge')]).toEqual(['done', []])
  expect(team.chat().includes('直接采用其成果')).toBe(isWhole)
  expect(bodies(finalFile)).toEqual(['甲的正文', '<11>', '乙的正文', '<22>'])
  // The bodies are the same in all three cases, so only the bytes tell a member's file that was
  // taken as it is from one that was joined.
  expect(readFileSync(finalFile!).equals(readFileSync(join(team.askedOf('乙')[0]!.folder, second)))).toBe(isWhole)
})

test('when nothing can be written, the round has failed and says why', async () => {
  const team = await teamAtWork({ plan: planOf('甲') })
  team.answers.merge = () => {
    // By the time of the merge the members have handed in their work, but the result isn't written
    // yet. A plain file now stands where the round's folder was, so writing below that path fails
    // with a system error code, which the chat must pass on.
    const folder = dirname(team.askedOf('甲')[0]!.folder)
    renameSync(folder, `${folder}-away`)
    writeFileSync(folder, '')
    return json({ verdict: 'delivered' })
  }
  expect(await team.run(GOAL)).toMatchObject({ status: 'failed', finalFile: null })
  expect(team.chat()).toMatch(/最终交付文件未能写入：E[A-Z]+/)
})

test('a round in which no member has finished has failed, whatever the merge says', async () => {
  // 乙 depends on 甲, so one refusal is enough to leave nobody finished.
  const team = await teamAtWork({ plan: planOf('甲 乙<甲'), 甲: REFUSES })
  expect(await team.run(GOAL)).toMatchObject({ status: 'failed' })
  expect(team.chat()).toContain('❌ 未达标')
  expect(team.chat()).not.toContain('总体任务完成')
})

test('a team that only reviews delivers its remarks, also when the merge breaks off', async () => {
  const plan = planOf('甲', {}, { 甲: { makes: 'remarks', deliverables: ['意见.md'] } })
  // Cut off right after the key: the verdict can be read, the text is missing. The remarks, which
  // are otherwise kept out of a document, are then the deliverable themselves.
  const merge = ['{"verdict": "delivered", "mergedDoc": ']
  const team = await teamAtWork({ plan, 甲: saves('意见.md', '工期缺少依据'), merge })
  const { status, finalFile } = await team.run('审核这份合同')
  expect([status, readFileSync(finalFile!, 'utf8')]).toEqual(['done', '工期缺少依据\n'])
})

const PIT = ['# 一、支护\n\n基坑深度为 5 米，采用灌注桩支护。', '# 二、应急预案\n\n渗漏时停止开挖，由值班长报告监理。']

// `reviews` is the number of review requests expected. With 0 the merged text is delivered as it
// is, even if the chat asks the user to check a figure; with 1 it is rejected and the members' two
// chapters are delivered instead.
test.each<[what: string, goal: string, merged: string, told: RegExp, reviews: number]>([
  [
    'figures that the user has corrected',
    '基坑深度是6.5米，不是5米',
    PIT.join('\n\n').replace('5 米', '6.5 米'),
    /合并完毕/,
    0,
  ],
  [
    'figures that nobody has corrected',
    '写一份方案',
    PIT.join('\n\n').replace('5 米', '6.5 米'),
    /请核对：\n1\. 基坑深度为 5 米.*→ 基坑深度为 6.5 米/,
    0,
  ],
  ['a shorter heading', '写一份方案', PIT.join('\n\n').replace('应急预案', '应急'), /合并完毕/, 0],
  ['a chapter less', '写一份方案', PIT[0]!, /缺少「二、应急预案」[\s\S]*【最终复核 · ✅ 交付完成】\n可以交/, 1],
])('a merge with %s', async (_what, goal, mergedDoc, told, reviews) => {
  const merge = json({ mergedDoc, verdict: 'delivered', summary: '合并完毕' })
  const team = await teamAtWork({
    plan: planOf('甲 乙'),
    甲: saves('甲.md', PIT[0]!),
    乙: saves('乙.md', PIT[1]!),
    merge,
  })
  const { finalFile } = await team.run(goal)
  expect(readFileSync(finalFile!, 'utf8').trim()).toBe(reviews > 0 ? PIT.join('\n\n') : mergedDoc)
  expect(team.chat()).toMatch(told)
  // The request to check figures may appear only in the case whose own pattern contains it, so a
  // correction by the user or a shorter heading must not raise it.
  expect([team.askedOf('review').length, team.chat().includes('请核对：')]).toEqual([
    reviews,
    told.source.includes('请核对'),
  ])
})

const LONG = ['第二章 使用', '向水箱加水，再按下萃取键。', '等待约四十秒预热。', '倒掉余水，擦净冲煮头。']

/**
 * One pair for each old line: the first gets the new wording, the other two are deleted.
 */
const SHORTENED = [
  `【原文】${LONG[1]}【改为】加水后按萃取键。`,
  ...LONG.slice(2).map(line => `【原文】${line}【改为】（删除）`),
].join('\n')

// With the pairs, only the heading and the new sentence remain of the chapter. With 无 nothing old
// may go, so the new sentence is added after the three old ones.
test.each([
  [SHORTENED, ['第二章 使用', '加水后按萃取键。']],
  ['无', [...LONG, '加水后按萃取键。']],
])('whether the rest of a shortened chapter goes, the manager says: %s', async (answer, chapter) => {
  const manual = (...lines: string[]) => ['第一章 组成', '水箱和面板。', ...lines, '第三章 保养', '每周除垢一次。']
  const team = await teamAtWork({ plan: planOf('甲'), classify: json({ type: 'modify' }), again: [answer] })
  team.answers.甲 = saves('甲.md', manual(...LONG).join('\n\n'))
  const file = (await team.run('写一份说明')).finalFile!
  // Only the second chapter is handed in this time. The first and the third must come through from
  // the last deliverable, which is changed where it is.
  team.answers.甲 = saves('甲.md', '第二章 使用\n\n加水后按萃取键。')
  expect((await team.run('把第二章改短一点')).finalFile).toBe(file)
  expect(readFileSync(file, 'utf8').trim().split(/\n+/)).toEqual(manual(...chapter))
})

test('a follow-up in which no member has finished leaves the deliverable as it was', async () => {
  const team = await teamAtWork({ plan: planOf('甲'), classify: json({ type: 'modify' }) })
  const file = (await team.run('写一份说明')).finalFile!
  team.answers.甲 = REFUSES
  // The failed round still names the earlier file, so the user doesn't lose sight of it.
  expect(await team.run('再长一点')).toMatchObject({ status: 'failed', finalFile: file })
  expect(readFileSync(file, 'utf8')).toContain('甲写的正文')
})

test('a Word file that holds the others’ text and the picture that it names is delivered, and not that text', async () => {
  const plan = planOf('甲 乙<甲', {}, { 乙: { makes: 'whole', deliverables: ['手册.docx'] } })
  const team = await teamAtWork({ plan, 乙: illustrates('手册.docx', 11) })
  // The text has the same sentence and a picture of the same width as 乙's Word file. If both were
  // joined, each would be in the result twice.
  team.answers.甲 = saves('甲.md', `![面板](${writePicture(join(team.folder, '面板.png'), 11)})\n\n乙的正文`)
  expect(bodies((await team.run('写一份手册')).finalFile)).toEqual(['乙的正文', '<11>'])
})

// 甲 is alone in the plan, so its work takes the place of nobody's and isn't announced as adopted,
// even when the task is the final layout.
test.each([
  ['merged', '写一章', {}],
  ['adopted', '最终排版', {}],
  ['joined without a model', '写一章', { merge: REFUSES }],
])('a text that a member has saved as .docx is in a real Word file when it is %s', async (_how, task, answers) => {
  const plan = planOf('甲', {}, { 甲: { task, deliverables: ['全本.docx'] } })
  // This is plain text under a Word name. Reading paragraphs from the result works only if it was
  // turned into a real Word file; `bodies` leaves out the long filler line.
  const team = await teamAtWork({ plan, 甲: saves('全本.docx', `甲写的正文\n${'长'.repeat(700)}`), ...answers })
  expect(bodies((await team.run(GOAL)).finalFile)).toEqual(['甲写的正文'])
  // Nobody has put anything together.
  expect(team.chat()).not.toContain('直接采用其成果')
})

test('drafts go and a stray video is named, but what was delivered stays', async () => {
  const team = await teamAtWork({ plan: planOf('甲', {}, { 甲: { deliverables: ['草稿.md'] } }) })
  team.answers.甲 = ({ folder }) => {
    writeFileSync(join(folder, '草稿.md'), '正文')
    return ['写好了']
  }
  team.answers.merge = () => {
    // Written during the merge, so no member has delivered any of these. `draft` is a folder, and
    // the clean-up takes only files.
    const folder = dirname(team.askedOf('甲')[0]!.folder)
    mkdirSync(join(folder, 'draft'))
    for (const name of ['x.内容2.md', 'a.TMP', 'x.内容.txt', '录下的画面.mp4']) writeFileSync(join(folder, name), '')
    return json({ verdict: 'delivered' })
  }
  const { finalFile } = await team.run('写一份说明')
  expect(readdirSync(dirname(finalFile!)).sort()).toEqual([
    'draft',
    'x.内容.txt',
    '录下的画面.mp4',
    '标书组-最终交付汇总.md',
    '甲',
  ])
  // The 2 are `x.内容2.md` and `a.TMP`. A higher count would mean that the delivered 草稿.md had gone
  // too.
  expect(team.chat()).toMatch(/🧹 已清理 2 个[\s\S]*交付前检查[\s\S]*录下的画面\.mp4[\s\S]*本轮只有 1 个主业务Agent/)
})

test('a question costs one request, a rule is remembered, and a change after both finds the file and keeps the old one', async () => {
  // One for each follow-up, by `turn`: the first goal has no deliverable before it and isn't
  // classified.
  const kinds = [
    { type: 'question', answer: '因为资料少' },
    { type: 'memory', memoryRule: '以后先列提纲' },
    { type: 'modify', instruction: '加长' },
  ]
  const team = await teamAtWork({ plan: planOf('甲'), classify: ({ turn }) => json(kinds[turn]!) })
  const file = (await team.run(GOAL)).finalFile!
  // Read now, because the change further down writes to the same path.
  const firstVersion = readFileSync(file)
  const requests = team.requests.length
  expect(await team.run('为什么这么短')).toMatchObject({ status: 'done', pmCalls: 1, finalFile: null })
  expect(team.requests).toHaveLength(requests + 1)
  expect(team.chat()).toContain('答：因为资料少')
  // A rule waits for the user's consent, so this message is sent without waiting for its end. The
  // third round to end is this one, after the goal and the question.
  await team.say('以后先列提纲')
  await team.decide(true)
  await team.ended(3)

  team.answers.甲 = saves('甲.md', '新的正文'.repeat(20))
  team.answers.review = json({ verdict: 'delivered', memory: '篇幅要足' })
  expect((await team.run('再长一点')).finalFile).toBe(file)
  expect(team.askedOf('classify')[2]!.text).toMatch(/1\. 以后先列提纲[\s\S]*甲写的正文/)
  // Index 1 is 甲's second request: the question and the rule in between didn't reach any member.
  const { text, folder } = team.askedOf('甲')[1]!
  expect(text).toContain(`${file}\n【本轮修改意见】加长`)
  expect(bodies(file)).toEqual(['新的正文'.repeat(20)])
  // The old version lies in the folder of the new round, one level above the member's, byte for
  // byte as it was.
  expect(readFileSync(join(dirname(folder), '技术标（上一版）.docx'))).toEqual(firstVersion)
  expect(existsSync(join(folder, '技术标.docx'))).toBe(false)
  expect(team.get().memory).toEqual(['以后先列提纲', '篇幅要足'])
})

// 甲 saves Markdown in the first two cases, and only the wording of the goal decides whether that
// becomes Word. In the third the data file itself is the result.
test.each([
  ['照一月的样子写二月的', '.docx', '# 二月'],
  ['把要点写成 Markdown', '.md', '# 二月'],
  ['从这份计划里取出数据', '.csv', '月,数\n二月,4'],
])('whoever gives a Word file gets one, unless another kind is meant: %s', async (goal, ending, text) => {
  const team = await teamAtWork({ plan: planOf('甲'), 甲: saves(ending === '.csv' ? '甲.csv' : '甲.md', text) })
  const path = writeDocx(join(team.folder, '一月.docx'), ['一月'])
  const { finalFile } = await team.run(goal, { attachments: [{ path, name: '一月.docx' }] })
  // The doubled backslash escapes the dot of the ending, so `.md` becomes the pattern `\.md$`.
  expect(finalFile).toMatch(new RegExp(`\\${ending}$`))
})
