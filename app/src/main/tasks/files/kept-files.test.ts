import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { strToU8, zipSync } from 'fflate'
import { expect, onTestFinished, test, vi } from 'vitest'
import { callTools, type ModelRequest, type Reply, startModelServer } from '../../../../test/support/model-server'
import { scratchDir } from '../../../../test/support/scratch'
import { taskRunner } from '../../../../test/support/task-runner'
import { paragraphsOf, writeDocx } from '../../../../test/support/word'
import type { StepEvent } from '../../../shared/tasks'
import { removeBegunFiles } from '../../../system/begun-files'
import { stepEvent } from '../../model-loop/step-events'
import { noteText } from '../step-notes'
import { KEPT_FOLDER } from './folder-walk'
import { KeptFiles } from './kept-files'

/** On Windows, a program that has a file open keeps others from replacing it, and some from writing it. */
const held = vi.hoisted(() => ({ path: '', refused: [] as string[] }))
const refuse = (act: string, path: unknown) => {
  if (path === held.path && held.refused.includes(act)) throw Object.assign(new Error('EBUSY'), { code: 'EBUSY' })
}
vi.mock('../../../system/whole-files', async original => {
  const actual = await original<typeof import('../../../system/whole-files')>()
  const takePlaceOf = async (path: string, temporary: string) => {
    refuse('rename', path)
    await actual.takePlaceOf(path, temporary)
  }
  const replaceFileLater: typeof actual.replaceFileLater = async (file, ...rest) => {
    if (held.refused.includes('any file'))
      throw actual.forTheUser(Object.assign(new Error('ENOSPC'), { code: 'ENOSPC' }), file)
    await actual.replaceFileLater(file, ...rest)
  }
  return { ...actual, takePlaceOf, replaceFileLater }
})
vi.mock('node:fs/promises', async original => {
  const actual = await original<typeof import('node:fs/promises')>()
  const copyFile: typeof actual.copyFile = async (from, to, mode) => {
    refuse('copy', to)
    if (held.refused.includes('any copy')) throw Object.assign(new Error('ENOSPC'), { code: 'ENOSPC' })
    await actual.copyFile(from, to, mode)
  }
  return { ...actual, copyFile }
})

const python = (code: string): string => {
  const script = join(scratchDir(), 'edit.py')
  writeFileSync(script, code)
  return script
}

/** Each round begins with its own call; what comes after a tool's result is an answer. */
const rounds =
  (...replies: Reply[]) =>
  ({ body: { messages } }: ModelRequest): Reply =>
    messages.at(-1)!.role === 'tool' ? '已完成' : replies.shift()!

test('the original of a file that the user gave stays, and the result names it; what is unchanged leaves no copy', async () => {
  const desk = scratchDir()
  const [a, b] = ['甲合同.txt', '乙合同.txt'].map(name => join(desk, name)) as [string, string]
  writeFileSync(a, '甲方条款')
  writeFileSync(b, '乙方条款')
  const script = python(`open(${JSON.stringify(a)}, 'w').write('over')`)
  await using server = await startModelServer(rounds(callTools(['run_script', { script }]), '两份一致', 'neither'))
  const { finish } = taskRunner(server)
  const attachments = [a, b].map(path => ({ name: 'x', path }))
  const task = await finish({ message: '比较两份合同', skillIds: ['写作'], attachments })
  expect(readFileSync(a, 'utf8')).toBe('over')
  const kept = join(task.projectDir, KEPT_FOLDER)
  expect(readdirSync(kept)).toEqual(['甲合同.txt'])
  expect(readFileSync(join(kept, '甲合同.txt'), 'utf8')).toBe('甲方条款')
  expect(task.finalText).toBe(
    `已完成\n\n（说明：用户给的文件在本步期间有改动，改动前的原件在：${join(kept, '甲合同.txt')}）`,
  )
  expect(task.artifacts.map(({ name }) => name)).not.toContain('甲合同.txt')

  const question = await finish({ message: '比较两份合同', skillIds: ['写作'], attachments })
  expect([question.finalText, readdirSync(question.projectDir)]).toEqual(['两份一致', []])
})

test('a document whose path the user has typed is given too', async () => {
  const path = join(scratchDir(), '甲 合同（终稿）.txt')
  writeFileSync(path, '甲方条款')
  const script = python(`open(${JSON.stringify(path)}, 'w').write('over')`)
  await using server = await startModelServer(rounds(callTools(['run_script', { script }])))
  const { finalText, projectDir } = await taskRunner(server).finish({
    message: `看看${path}有没有错`,
    skillIds: ['写作'],
  })
  const original = join(projectDir, KEPT_FOLDER, '甲 合同（终稿）.txt')
  expect([readFileSync(original, 'utf8'), finalText.includes(original)]).toEqual(['甲方条款', true])
})

test('what a script was kept from deleting, moving or renaming is named in the result', async () => {
  const desk = scratchDir()
  const paths = ['甲（1）.jpg', '乙、丙.jpg'].map(name => join(desk, name)) as [string, string]
  for (const path of paths) writeFileSync(path, '')
  // The system's temporary folder, in which the tests' folders lie, is every script's own.
  vi.stubEnv('TMPDIR', join(desk, 'tmp'))
  mkdirSync(join(desk, 'tmp'))
  onTestFinished(() => void vi.unstubAllEnvs())
  const script = python(`import os, shutil
os.remove(${JSON.stringify(paths[0])})
try: shutil.move(${JSON.stringify(paths[1])}, '丁.jpg')
except OSError: print('改名完成')`)
  await using server = await startModelServer(rounds(callTools(['run_script', { script }])))
  const { finalText } = await taskRunner(server).finish({ message: '整理照片', skillIds: ['写作'] })
  expect(finalText).toBe(`已完成\n\n（说明：有 2 处删除、移动或改名没有执行，这些文件仍在原处：${paths.join('、')}）`)
})

const LONG = '第一章的内容。\n'.repeat(500)
const save = (content: string) => callTools(['save_file', { path: '报告.md', content }])
const cutCall = (content: string): Reply => [
  { call: 0, id: 'c', name: 'save_file' },
  { call: 0, arguments: `{"path":"报告.md","content":"${content}` },
  { finish: 'length' },
]

test('a later version whose text was cut gives its place back to the earlier one', async () => {
  await using server = await startModelServer(rounds(save(LONG), cutCall('新的第一章')))
  const { finish } = taskRunner(server)
  const { id } = await finish({ message: '写报告', skillIds: ['写作'] })
  const { projectDir, finalText } = await finish({ message: '改第一章', skillIds: ['写作'], continueTaskId: id })
  const texts = ['报告.md', '报告（未写完）.md'].map(name => readFileSync(join(projectDir, name), 'utf8'))
  expect([...texts, finalText.includes('没有写完，已恢复为改动前的版本')]).toEqual([LONG, '新的第一章', true])
  expect(existsSync(join(projectDir, KEPT_FOLDER))).toBe(false)
})

const chapters = (...numbers: number[]) => numbers.map(each => `第${each}章\n第${each}章的正文，写到这里。\n`).join('')

test('five rounds, each of which saves its own chapter as the report, leave a report with the work of all', async () => {
  const rewritten = (each: number) => `第${each}章改好的正文。`
  const versions = [chapters(1, 2, 3, 4, 5, 6), ...[1, 2, 3, 4, 5].map(each => `# 第${each}章\n\n${rewritten(each)}\n`)]
  const saveAs = (content: string) => callTools(['save_file', { path: '报告.docx', content }])
  const saves = rounds(...versions.map(saveAs))
  await using server = await startModelServer(request => {
    const [, each] = /为它新写的内容：\s+(?:# )?第(\d)章/.exec(request.body.messages.at(-1)!.content) ?? []
    return each ? `【原文】第${each}章的正文，写到这里。【改为】${rewritten(Number(each))}【完】` : saves(request)
  })
  const { finish } = taskRunner(server)
  const { id, projectDir } = await finish({ message: '写报告', skillIds: ['写作'] })
  for (const round of [1, 2, 3, 4, 5])
    await finish({ message: `改第${round}章`, skillIds: ['写作'], continueTaskId: id })
  expect(paragraphsOf(join(projectDir, '报告.docx'))).toEqual([
    ...[1, 2, 3, 4, 5].flatMap(each => [`第${each}章`, rewritten(each)]),
    ...['第6章', '第6章的正文，写到这里。'],
  ])
})

test('a paragraph that the user has typed into a result isn’t lost without a word', async () => {
  await using server = await startModelServer(rounds(save(LONG), save(`${LONG}第二章。\n`), save(`${LONG}第三章。\n`)))
  const { finish } = taskRunner(server)
  const { id, projectDir } = await finish({ message: '写报告', skillIds: ['写作'] })
  const report = join(projectDir, '报告.md')
  const go = async () => (await finish({ message: '再加一章', skillIds: ['写作'], continueTaskId: id })).finalText
  // Nothing is gone, so nothing is kept.
  expect([await go(), existsSync(join(projectDir, KEPT_FOLDER))]).toEqual(['已完成', false])
  const edited = `${readFileSync(report, 'utf8')}我加的一段。\n`
  writeFileSync(report, edited)
  const [, copy] = /用户改过的文件在本步期间又有改动，改动前的版本在：(.+)）/.exec(await go())!
  expect(readFileSync(copy!, 'utf8')).toBe(edited)
})

const deck = (slides: string[], picture = ''): Uint8Array =>
  zipSync({
    ...Object.fromEntries(
      slides.map((text, at) => [
        `ppt/slides/slide${at + 1}.xml`,
        strToU8(`<p:sld><a:p><a:r><a:t>${text}</a:t></a:r></a:p></p:sld>`),
      ]),
    ),
    'ppt/media/image1.png': [strToU8(picture), { level: 0 }],
  })

test.each([
  [
    'a deck that has lost its slides, though a picture makes it larger',
    '讲稿.pptx',
    deck(['第一页', '第二页', '第三页']),
    undefined,
    deck(['第三页'], LONG),
    /可能少了原有的内容/,
  ],
  ['data that the user has edited', '数据.json', '[1]', '[1, 2]', '[3]', /用户改过的文件/],
])('what becomes of %s is told', async (_what, name, first, edited, second, told) => {
  const source = join(scratchDir(), name)
  const put = () =>
    callTools([
      'run_script',
      { script: python(`import shutil; shutil.copyfile(${JSON.stringify(source)}, ${JSON.stringify(name)})`) },
    ])
  await using server = await startModelServer(rounds(put(), put()))
  const { finish } = taskRunner(server)
  writeFileSync(source, first)
  const { id, projectDir } = await finish({ message: '做一份', skillIds: ['写作'] })
  if (edited) writeFileSync(join(projectDir, name), edited)
  writeFileSync(source, second)
  const { finalText } = await finish({ message: '改一下', skillIds: ['写作'], continueTaskId: id })
  expect(finalText).toMatch(told)
  expect(readFileSync(join(projectDir, KEPT_FOLDER, name))).toEqual(Buffer.from(edited ?? first))
})

test.each([
  ['yes', /之前的成果已改动/],
  ['no', /可能少了原有的内容/],
])('what somebody has taken back is not missed, if his model says so: %s', async (reply, told) => {
  const table = '\n| 项目 | 金额 |\n|---|---|\n| 场地 | 800 |\n'
  await using server = await startModelServer(rounds(save(chapters(1, 2) + table), save(chapters(1, 2)), '全文', reply))
  const { finish } = taskRunner(server)
  const { id } = await finish({ message: '写报告，加一张表', skillIds: ['写作'] })
  const { finalText } = await finish({ message: 'Undo that table', skillIds: ['写作'], continueTaskId: id })
  expect(finalText).toMatch(told)
})

test('a version whose text was cut is whole once a script has written the rest', async () => {
  const whole = '新的第一章。'.repeat(9)
  const finishing = callTools([
    'run_script',
    { script: python(`open('报告.md', 'w', encoding='utf8').write('${whole}')`) },
  ])
  const replies = [save(LONG), '完成', cutCall('新的第一章'), finishing, '改好了']
  await using server = await startModelServer(({ index }) => replies[index]!)
  const { finish } = taskRunner(server)
  const { id, projectDir } = await finish({ message: '写报告', skillIds: ['写作'] })
  const { finalText } = await finish({ message: '重写第一章', skillIds: ['写作'], continueTaskId: id })
  expect([readFileSync(join(projectDir, '报告.md'), 'utf8'), finalText.includes('没有写完')]).toEqual([whole, false])
})

test('what a step has made is kept from the next one too', async () => {
  const replies = [save(LONG), '完成', save('第八章'), '完成']
  await using server = await startModelServer(({ index }) => replies[index]!)
  const agents = ['甲', '乙'].map(name => ({
    id: name,
    name,
    modelConfigId: 'm1',
    description: '',
    skillIds: ['写作'],
  }))
  const task = await taskRunner({ ...server, agents }).finish({ mode: 'multi', agentIds: ['甲', '乙'] })
  const copy = join(task.projectDir, KEPT_FOLDER, '报告.md')
  expect([readFileSync(copy, 'utf8'), task.finalText.includes(copy)]).toEqual([LONG, true])
})

test.each([
  ['on a full disk', ['any copy'], LONG, /已恢复为改动前的版本；没写完的内容在：/],
  [
    'when the file is open and can be written, but not replaced',
    ['rename'],
    LONG,
    /已恢复为改动前的版本；没写完的内容在：/,
  ],
  ['when the file is open and can be neither', ['rename', 'copy'], '开头', /未能恢复（.+）；改动前的版本在：(.+)）/],
])('a finished version outlives a rewrite that was stopped, %s', async (_what, refused, text, told) => {
  const folder = scratchDir()
  const path = join(folder, '报告.md')
  writeFileSync(path, LONG)
  utimesSync(path, 1000, 1000)
  const kept = new KeptFiles(folder)
  await kept.keep([{ path, origin: 'earlier' }])
  writeFileSync(path, '开头')
  held.path = path
  held.refused = refused
  onTestFinished(() => void Object.assign(held, { path: '', refused: [] }))
  const [note] = await kept.settle({ status: 'stopped', events: [] })
  await kept.end()
  const [, copy = path] = told.exec(noteText(note!))!
  expect([readFileSync(path, 'utf8'), readFileSync(copy, 'utf8')]).toEqual([text, LONG])

  // It is closed, and the next round begins.
  held.refused = []
  const next = new KeptFiles(folder, kept.stuck)
  await next.putBackStuck()
  await next.end()
  // With its time it is the same version: nobody takes it for the work of this round.
  expect([readFileSync(path, 'utf8'), statSync(path).mtimeMs, readdirSync(folder).length]).toEqual([LONG, 1_000_000, 2])
})

test('of two files that a stopped step has made shorter, only the one that it wrote last has broken off', async () => {
  const folder = scratchDir()
  const [done, cut] = ['附录.md', '报告.md'].map(name => join(folder, name)) as [string, string]
  for (const path of [done, cut]) writeFileSync(path, LONG)
  const kept = new KeptFiles(folder)
  await kept.keep([done, cut].map(path => ({ path, origin: 'earlier' })))
  for (const path of [done, cut]) writeFileSync(path, '开头')
  utimesSync(done, 1000, 1000)
  await kept.settle({ status: 'stopped', events: [] })
  expect([done, cut].map(path => readFileSync(path, 'utf8'))).toEqual(['开头', LONG])
})

test('what the user changes between two steps is told as such, and a file that got another name isn’t missed', async () => {
  const folder = scratchDir()
  const [report, notes] = ['报告.md', '笔记.docx'].map(name => join(folder, name)) as [string, string]
  for (const path of [report, notes]) writeFileSync(path, path)
  const kept = new KeptFiles(folder)
  const keep = () => kept.keep([report, notes].map(path => ({ path, origin: 'new' })))
  await keep()
  await kept.settle({ status: 'done', events: [] })
  writeFileSync(report, '用户写的一段')
  await keep()
  writeFileSync(report, '第二步写的')
  renameSync(notes, join(folder, '会议笔记.docx'))
  const told = await kept.settle({ status: 'done', events: [] })
  expect(told.map(({ kind }) => kind)).toEqual(['edited'])
})

test('an original that was told of stays through the next steps, and a draft that nobody misses goes', async () => {
  const folder = scratchDir()
  const [given, draft] = ['合同.md', '草稿.docx'].map(name => join(folder, name)) as [string, string]
  writeFileSync(given, '原件')
  writeDocx(draft, ['草稿'])
  const kept = new KeptFiles(folder)
  const keep = () =>
    kept.keep([
      { path: given, origin: 'given' },
      { path: draft, origin: 'new' },
    ])
  await keep()
  writeFileSync(given, '第一步写的')
  writeDocx(draft, ['草稿', '又一段'])
  const told = await kept.settle({ status: 'done', events: [] })
  await keep()
  await kept.end()
  const copy = join(folder, KEPT_FOLDER, '合同.md')
  expect([told, readdirSync(join(folder, KEPT_FOLDER))]).toEqual([[{ kind: 'originals', paths: [copy] }], ['合同.md']])
  expect(readFileSync(copy, 'utf8')).toBe('原件')
})

test('a text that broke off with its call is whole once it was saved again', async () => {
  const folder = scratchDir()
  const path = join(folder, '报告.md')
  const saved = stepEvent('tool/result', { path, bytes: 6 })
  const cut = [stepEvent('tool/call-args-salvaged', { isCut: true }), saved]
  const textAfter = async (events: StepEvent[]) => {
    writeFileSync(path, LONG)
    const kept = new KeptFiles(folder)
    await kept.keep([{ path, origin: 'earlier' }])
    writeFileSync(path, '改短')
    await kept.settle({ status: 'done', events }, { wish: '改短' })
    return readFileSync(path, 'utf8')
  }
  const texts = [await textAfter(cut), await textAfter([...cut, saved]), await textAfter([saved])]
  expect(texts).toEqual([LONG, '改短', '改短'])
})

test('a revision that fails half-way leaves the earlier version, and one that is much shorter leaves both', async () => {
  const failing = rounds(save(LONG), save('只有开头'), save('短'))
  let isDown = false
  await using server = await startModelServer(request => {
    if (isDown && request.body.messages.at(-1)!.role === 'tool') return { status: 401, error: 'invalid api key' }
    return failing(request)
  })
  const { finish } = taskRunner(server)
  const { id, projectDir } = await finish({ message: '写报告', skillIds: ['写作'] })
  const report = join(projectDir, '报告.md')
  isDown = true
  const failed = await finish({ message: '改', skillIds: ['写作'], continueTaskId: id })
  expect([failed.status, readFileSync(report, 'utf8')]).toEqual(['failed', LONG])
  isDown = false
  const { finalText } = await finish({ message: '缩成一个字', skillIds: ['写作'], continueTaskId: id })
  expect(readFileSync(report, 'utf8')).toBe('短')
  const earlier = join(projectDir, KEPT_FOLDER, '报告.md')
  expect([readFileSync(earlier, 'utf8'), finalText.includes(earlier)]).toEqual([LONG, true])
})

test('a report that was to be shorter stays so, though the answer about it was cut', async () => {
  const cut: Reply = ['已按要求缩', { finish: 'length' }]
  const replies = [save(LONG), '完成', save('短'), cut, '短。']
  await using server = await startModelServer(({ index }) => replies[index]!)
  const { finish } = taskRunner(server)
  const { id, projectDir } = await finish({ message: '写报告', skillIds: ['写作'] })
  const { finalText } = await finish({ message: '把报告改短', skillIds: ['写作'], continueTaskId: id })
  expect([readFileSync(join(projectDir, '报告.md'), 'utf8'), finalText.includes('没有写完')]).toEqual(['短', false])
})

test('a revision that a kill has broken off leaves the earlier version too, and the next start says so', async () => {
  const replies = [save(LONG), '完成', save('只有开头'), [{ stall: true }]] as Reply[]
  await using server = await startModelServer(({ index }) => replies[index]!)
  const { run, finish, common } = taskRunner(server)
  const { id, projectDir } = await finish({ message: '写报告', skillIds: ['写作'] })
  const report = join(projectDir, '报告.md')
  run.startTask({ mode: 'manual', message: '改', skillIds: ['写作'], continueTaskId: id })
  await expect.poll(() => server.requests.length).toBe(4)
  const next = taskRunner({ common }).run
  await expect.poll(() => next.getTask(id).finalText).toMatch(/报告\.md 的新版本没有写完，已恢复为改动前的版本/)
  expect(readFileSync(report, 'utf8')).toBe(LONG)
  await run.dispose()
})

test('what a step of a killed round has finished isn’t called the user’s', async () => {
  const longer = `${LONG}第二章。\n`
  const replies = [
    save(LONG),
    '完成',
    save(longer),
    '完成',
    [{ stall: true }],
    save(`${longer}第三章。\n`),
    '完成',
  ] as Reply[]
  await using server = await startModelServer(({ index }) => replies[index]!)
  const agents = ['甲', '乙'].map(id => ({ id, name: id, modelConfigId: 'm1', description: '', skillIds: ['写作'] }))
  const { run, finish, common } = taskRunner({ ...server, agents })
  const { id } = await finish({ message: '写报告', skillIds: ['写作'] })
  run.startTask({ mode: 'multi', agentIds: ['甲', '乙'], message: '加第二章', continueTaskId: id })
  await expect.poll(() => server.requests.length).toBe(5)
  run.flushSave()
  const next = taskRunner({ ...server, common })
  next.run.startTask({ mode: 'manual', message: '加第三章', skillIds: ['写作'], continueTaskId: id })
  await next.seen(id, 'taskEnd')
  expect(next.run.getTask(id).finalText).toBe('完成')
  await run.dispose()
})

test('a copy that a kill has left before any record named it goes at the next start, and a named one stays', async () => {
  const [data, folder] = [scratchDir(), scratchDir()]
  await removeBegunFiles(data)
  const paths = ['甲.txt', '乙.txt'].map(name => join(folder, name)) as [string, string]
  for (const path of paths) writeFileSync(path, '旧')
  const killed = vi.fn(() => new Promise<void>(() => {}))
  void new KeptFiles(folder, [], killed).keep([{ path: paths[0], origin: 'given' }])
  await vi.waitFor(() => expect(killed).toHaveBeenCalled())
  await new KeptFiles(folder).keep([{ path: paths[1], origin: 'given' }])
  expect(readdirSync(join(folder, KEPT_FOLDER)).sort()).toEqual(['乙.txt', '甲.txt'])
  await removeBegunFiles(data)
  expect(readdirSync(join(folder, KEPT_FOLDER))).toEqual(['乙.txt'])
  expect(readdirSync(join(data, 'begun-files'))).toEqual([])
})

test('a change that a full disk refuses is told with that reason', async () => {
  const path = join(scratchDir(), '合同.txt')
  writeFileSync(path, '甲方应在30天内付款。')
  await using server = await startModelServer([
    '【原文】甲方应在30天内付款。\n【改为】甲方应在45天内付款。\n',
    'change',
  ])
  held.refused = ['any copy']
  onTestFinished(() => {
    held.refused = []
  })
  const { finish } = taskRunner(server)
  const { steps } = await finish({ message: '把付款期限改为45天', attachments: [{ name: '合同.txt', path }] })
  expect(steps[0]!.notes).toEqual([
    { kind: 'not-written', paths: [path], reason: expect.stringContaining('磁盘空间不足') },
  ])
})

test('a change that a full disk refuses is told also where the step has failed', async () => {
  const path = join(scratchDir(), '合同.txt')
  const [first, second] = ['甲方应在30天内付款。', '乙方负责安装和调试设备。']
  writeFileSync(path, `${first}\n${second}\n`)
  onTestFinished(() => {
    held.refused = []
  })
  await using server = await startModelServer(({ body }) => {
    if (body.messages.at(-1)!.role !== 'tool')
      return callTools(['save_file', { path: '合同.txt', content: first.replace('30', '45') }])
    held.refused = ['any file']
    return { status: 400, error: '余额不足' }
  })
  const { finish } = taskRunner(server)
  const { steps } = await finish({
    message: '把付款期限改为45天',
    skillIds: ['写作'],
    attachments: [{ name: '合同.txt', path }],
  })
  expect(steps[0]).toMatchObject({
    status: 'failed',
    notes: expect.arrayContaining([
      expect.objectContaining({ kind: 'not-written', reason: expect.stringContaining('磁盘空间不足') }),
    ]),
  })
})

test('after a kill it is still known where a colleague’s version was kept', async () => {
  const folder = scratchDir()
  const path = join(folder, '合同.txt')
  writeFileSync(path, '旧')
  let stored = ''
  const kept = new KeptFiles(folder, [], async files => {
    stored = JSON.stringify(files)
  })
  await kept.keep([{ path, origin: 'given' }])
  writeFileSync(path, '同事的版本')
  const copy = await kept.keepTheirs(path)
  expect(await new KeptFiles(folder, JSON.parse(stored)).theirsOfStep()).toEqual([copy])
  expect(readFileSync(copy, 'utf8')).toBe('同事的版本')
})
