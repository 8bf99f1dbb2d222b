import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { appendFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Agents, actingAs, documentTasks, runsInsertScript, saves } from '../../../../test/support/document-tasks'
import { serve } from '../../../../test/support/external'
import { callTools, type ModelRequest } from '../../../../test/support/model-server'
import { pictureService, writePicture } from '../../../../test/support/pictures'
import { scratchDir } from '../../../../test/support/scratch'
import { paragraphsOf, withDocx, writeDocx, writeWordXml } from '../../../../test/support/word'
import { findPython } from '../../../system/python'
import { numbersOfPictures } from './belonging'
import { deterministicImageCollect } from './collection'
import { type PictureMark, picturesWantedIn } from './marks'
import { pictureRoleOf } from './roles'
import { scanImageAssets } from './scan'

/**
 * A leading "!" makes a paragraph bold. The texts are chosen to be mixed up easily: the first wish
 * is the beginning of the third, and the second paragraph has the words of the fourth wish but
 * asks for nothing. The remark in brackets is dropped by keywordOf, so the search is for "1-1 剖面".
 */
const MARKS = ['!在此插入图片：基坑', '下文讲 1-1 剖面', '!在此插入图片：基坑支护', '!在此插入图片：1-1 剖面（示意）']
const SCRIPT = join(import.meta.dirname, '../../assets/insert-images.py')
/**
 * A model that answers in words and calls no tool. Whatever a step achieves with it was done by
 * the program itself.
 */
const talks = () => '图片都已办妥'

/** Outside the task's folder. */
const existing = (paragraphs = MARKS) => ({
  mainFile: { mode: 'existing', path: writeDocx(join(scratchDir(), '标书.docx'), paragraphs) } as const,
})

test('pictures are collected without a model and stand under their own marks, also after a second round', async () => {
  // Keywords and the widths of their pictures. "基坑支护" is left out on purpose: a service without a
  // match must not get the picture of "基坑" put there.
  const { baseUrl, library, asked } = await pictureService({ 基坑: 11, '1-1 剖面': 33 })
  const agents = { 图片归集: talks, 图片插入: runsInsertScript }
  const { through, server, folder } = await documentTasks(agents, { searchAt: baseUrl })
  const params = existing()
  const { task, checks } = await through(params)
  // A picture stands above its mark, whose paragraph shrinks to the picture's name. The mark
  // without a match keeps its full text, so that a later round can still find it.
  const illustrated = ['<11>', '基坑', '下文讲 1-1 剖面', '在此插入图片：基坑支护', '<33>', '1-1 剖面（示意）']
  expect([task.error, paragraphsOf(params.mainFile.path)]).toEqual(['', illustrated])
  expect(task.steps[0]!.output).toContain(
    '1. 【基坑】→ 图1_基坑.png，相似度 87.5%\n2. 【基坑支护】未命中（服务返回无匹配），已跳过',
  )
  expect(checks).toMatchObject([{ stepNo: 2, status: '已修改', tip: expect.stringContaining('本步为图片插入步骤') }])
  // Both requests belong to the inserting step: the first one already lists the collected picture,
  // so collecting has asked no model.
  expect(server.requests).toHaveLength(2)
  expect(server.requests[0]!.body.messages[0]!.content).toContain(
    `共 2 张，主目录：图片）】\n  - ${join('图片', '图1_基坑.png')}`,
  )

  // The second round meets a document that has its pictures already. The paragraphs must stay as
  // they are, and the check has to report that nothing was changed although the model ran the
  // script again.
  const again = await through({ continueTaskId: task.id })
  expect([task.error, paragraphsOf(params.mainFile.path)]).toEqual(['', illustrated])
  expect(again.checks).toMatchObject([{ status: '未修改', tip: expect.stringContaining('图片并未真正写入文档') }])
  // Over both rounds a wish that was met is searched once, and the unmet one is the only one to
  // come up twice. The two counts below show that no file was saved a second time either.
  expect(asked).toEqual(['基坑', '基坑支护', '基坑支护', '1-1 剖面'])
  expect([readdirSync(library).length, readdirSync(join(folder, '图片')).length]).toEqual([2, 2])
})

test('the user reads which pictures belong to no mark', async () => {
  const agents = { 图片插入: runsInsertScript }
  // When the question lists "基坑.png" under some number, say 2, the reply is "2=1": picture 2
  // belongs to place 1. A message without that file name is handled by the scripted agents.
  const script = (request: ModelRequest) => {
    const [, picture] = /(\d)\. 基坑\.png/.exec(request.body.messages.at(-1)!.content) ?? []
    return picture ? `${picture}=1` : actingAs(agents)(request)
  }
  const { through, folder } = await documentTasks(agents, { script })
  for (const [at, name] of ['基坑.png', 'IMG_7.png', 'IMG_8.HEIC'].entries()) writePicture(join(folder, name), at + 1)
  const params = existing()
  const { task } = await through(params)
  expect(paragraphsOf(params.mainFile.path).slice(0, 3)).toEqual(['<1>', '基坑', '下文讲 1-1 剖面'])
  // A file left over is reported whether or not its format is a common one: the HEIC picture is
  // named beside the PNG.
  expect(task.steps[0]!.output).toMatch(/没有插入文档：\S*IMG_7\.png、\S*IMG_8\.HEIC。/)
})

test('a mark that was put before the others in the next round gets its own picture, and they keep theirs', async () => {
  const { baseUrl } = await pictureService({ 基坑: 11, 塔吊: 22 })
  const { through } = await documentTasks({ 图片归集: talks, 图片插入: runsInsertScript }, { searchAt: baseUrl })
  const params = existing(['!在此插入图片：基坑'])
  const { path } = params.mainFile
  const { task } = await through(params)
  // The new mark comes first in the document, yet it must not take over number 1. In numbered() a
  // mark with a file keeps its number, so with "基坑" at 1 the free numbers start at 2, and "塔吊"
  // becomes 2. Counting by position instead would hand it the picture of "基坑".
  withDocx(path, `d.paragraphs[0].insert_paragraph_before('在此插入图片：塔吊')\nd.save(args[0])`, path)
  expect((await through({ continueTaskId: task.id })).task.error).toBe('')
  expect(paragraphsOf(path)).toEqual(['<22>', '塔吊', '<11>', '基坑'])
})

test('in English they are collected and inserted the same way, under English names', async () => {
  // Set before the task is made, as the names of agents and folders depend on it. The clean-up is
  // registered at once, so that a failing assertion can't leave the other tests in English.
  vi.stubEnv('QUOR_VANE_LANG', 'en')
  onTestFinished(() => void vi.unstubAllEnvs())
  // This wish has 31 characters, one more than keywordOf grants a text with Chinese characters. It
  // reaches the service whole because the limit for other scripts is 90.
  const { baseUrl } = await pictureService({ 'tower crane with its foundation': 11 })
  const agents = { 'Picture collector': talks, 'Insert pictures': runsInsertScript }
  const { through, folder } = await documentTasks(agents, { searchAt: baseUrl })
  const params = existing(['!Insert picture here: tower crane with its foundation', 'Lifting'])
  const { task } = await through(params)
  const illustrated = ['<11>', 'Tower crane with its foundation', 'Lifting']
  expect([task.error, paragraphsOf(params.mainFile.path)]).toEqual(['', illustrated])
  expect(readdirSync(join(folder, 'Pictures'))).toEqual(['Picture1_tower crane with its foundation.png'])
})

test('a mark that the word processor has cut into runs asks for one picture', async () => {
  const { baseUrl, asked } = await pictureService({ 'QTZ80 塔吊': 11, 基坑: 22 })
  const { through } = await documentTasks({ 图片归集: talks }, { searchAt: baseUrl })
  const path = join(scratchDir(), '标书.docx')
  // Everything but "和" is bold. The first four runs, the lone space included, have to be joined
  // into one wish, and the plain run ends it.
  const lines = `
p = d.add_paragraph()
for text in ['在此插入图片：', 'QTZ80', ' ', '塔吊', '和', '基坑']: p.add_run(text).bold = text != '和'
d.save(args[0])`
  withDocx(null, lines, path)
  await through({ mainFile: { mode: 'existing', path } })
  // The space between "QTZ80" and "塔吊" survives the joining, and the bold run after "和" is a wish
  // of its own although the asking phrase stands just once.
  expect(asked).toEqual(['QTZ80 塔吊', '基坑'])
})

test('a comment that asks for a picture is a mark, other comments are not', async () => {
  const { baseUrl } = await pictureService({ 塔吊: 11, 基坑: 22 })
  const { through } = await documentTasks({ 图片归集: talks, 图片插入: runsInsertScript }, { searchAt: baseUrl })
  // The id ties the range in the text to the comment's words, so each paragraph is commented on by
  // the entry at its own place in the list.
  const commented = (text: string, id: number) =>
    `<w:p><w:commentRangeStart w:id="${id}"/><w:r><w:t>${text}</w:t></w:r><w:commentRangeEnd w:id="${id}"/><w:r><w:commentReference w:id="${id}"/></w:r></w:p>`
  // The first comment asks for something else, the second names its picture, and the third names
  // none, so its wish has to come from the paragraph it is attached to, "基坑".
  const comments = ['请核对工期', '插入图片：塔吊', '这里配一张照片'].map(
    (words, id) => `<w:comment w:id="${id}"><w:p><w:r><w:t>${words}</w:t></w:r></w:p></w:comment>`,
  )
  const texts = ['工期九十天', '垂直运输', '基坑']
  const path = writeWordXml(join(scratchDir(), '标书.docx'), texts.map(commented).join(''), {
    comments: `<w:comments>${comments.join('')}</w:comments>`,
  })
  const { task } = await through({ mainFile: { mode: 'existing', path } })
  // A commented paragraph is the document's own text and is not replaced: it stays, and the
  // picture comes below it.
  expect([task.error, paragraphsOf(path)]).toEqual(['', ['工期九十天', '垂直运输', '<11>', '基坑', '<22>']])
})

test('a service that fails is named, and a stop ends the wait for one that is silent', async () => {
  let isSilent = false
  let unanswered = 0
  const searchAt = await serve((_request, response) => {
    if (!isSilent) return void response.writeHead(500).end()
    // Counts the requests still open. A closed connection lowers it again, which is how the test
    // sees that the stop has reached the waiting request and not merely the task.
    unanswered++
    response.once('close', () => unanswered--)
  })
  const { through, start, run, seen, server } = await documentTasks({ 图片归集: talks }, { searchAt })
  const params = existing()
  const { error } = (await through(params)).task
  // The expected text names the failure, then the mark with its HTTP status, so that the user can
  // tell a broken service from one without a match.
  expect(error).toMatch(/^【图片检索落盘失败.*\n逐条检索后.*\n1\. 【基坑】未命中（HTTP 500），已跳过\n/)
  expect(error).toContain(`（serve.py，监听 ${searchAt}）；`)

  isSilent = true
  const task = start(params)
  // Before the step begins, the service has been looked at in vain.
  await seen(task.id, 'stepStart')
  await expect.poll(() => unanswered).toBe(1)
  await run.stopTask(task.id)
  expect((await seen(task.id, 'stepEnd')).stepEnd).toEqual({ status: 'stopped', error: '任务已被停止' })
  await expect.poll(() => unanswered).toBe(0)
  // Neither the failing run nor the stopped one has turned to a model.
  expect(server.requests).toEqual([])
})

test('a silent service is given eight seconds, twice', async () => {
  // The clock is moved on when a request arrives, by which time its timeout is already running.
  // The request is never answered, so each attempt ends by its time limit without a real wait.
  const baseUrl = await serve(() => void vi.advanceTimersByTime(8000))
  // Only these two are faked. The request travels over a real connection, which needs the other
  // timing functions to go on working.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  // The signal is never aborted, so the rejection can come from the time limit alone.
  const search = { service: { baseUrl }, folder: scratchDir(), signal: new AbortController().signal }
  await expect(deterministicImageCollect([{ number: '1', wish: '基坑' } as PictureMark], search)).rejects.toThrow(
    '1. 【基坑】未命中（请求超时，对方没有应答），已跳过',
  )
})

// Each row has the agents, the state of the folder and document, and a part of the expected error.
// In the second row the model does save a file, but a text: neither that nor the picture from
// before the step may count as collected.
test.each<[string, Agents, { hasPicture?: true; isLocked?: true }, string]>([
  ['collects only words', { 图片处理: talks }, {}, '0 次工具调用，仅输出文字），且没有把任何图片保存'],
  [
    'collects nothing new',
    { 图片处理: () => saves({ 'a.txt': '图' }) },
    { hasPicture: true },
    '已有 1 张图片，本步未新增',
  ],
  ['inserts only words', { 图片插入: talks }, { hasPicture: true }, '本步（图片插入）未执行任何实际操作'],
  ['has no pictures to insert', { 审核: talks, 图片插入: talks }, {}, '项目目录中没有找到任何图片'],
  ['meets a held document', { 图片插入: runsInsertScript }, { hasPicture: true, isLocked: true }, '正被其它程序'],
])('a step fails that %s', async (_what, agents, { hasPicture, isLocked = false }, message) => {
  const { through, folder } = await documentTasks(agents, { isFileLocked: async () => isLocked })
  // Written before the task runs, so the collecting step has to see it as an old picture.
  if (hasPicture) writePicture(join(folder, '1.png'), 5)
  expect((await through(existing())).task).toMatchObject({ status: 'failed', error: expect.stringContaining(message) })
})

test('an inserting step saves no file and runs no other script', async () => {
  const script = join(scratchDir(), 'other.js')
  writeFileSync(script, 'require("fs").writeFileSync("ran", "")')
  // Both calls are things the step must refuse: saving a file and running a script other than the
  // inserting one, which would leave a file named "ran".
  const 图片插入 = () => callTools(['save_file', { path: 'a.py', content: '1' }], ['run_script', { script }])
  const { through, folder, server } = await documentTasks({ 图片插入 })
  writePicture(join(folder, '1.png'), 5)
  await through(existing())
  // Neither "a.py" nor "ran" is there. The two files with a prefix are what the step itself leaves
  // beside the picture.
  expect(readdirSync(folder).sort()).toEqual(['1.png', '_dsh_insert_images.py', '_dsh_mapping.json'])
  expect(server.requests.at(-1)!.body.messages[0]!.content).not.toContain('【输出要求】')
})

/** All that is bold or blue was marked for a picture. */
const allMeant = async (question: string) => question.match(/^\d+/gm)!.join()

/** Runs the script as a step does, with pictures whose widths are their places in the list, from 1. */
async function inserted(document: string, pictures: string[], reply = '') {
  const folder = scratchDir()
  for (const [at, name] of pictures.entries()) writePicture(join(folder, name), at + 1)
  return runScript(document, folder, reply)
}

/**
 * Follows the path of a real step without its agents: the marks are read from the document,
 * numbersOfPictures pairs them with the sorted names, and the script gets both through a JSON
 * file. That file has a folder of its own, apart from the pictures. The reply serves for any
 * question about the pairing, and the questions are kept so that a test can count them.
 */
async function runScript(document: string, folder: string, reply = '') {
  const mapping = join(scratchDir(), 'm.json')
  const marks = await picturesWantedIn(document, allMeant)
  const asked: string[] = []
  const ask = async (question: string) => {
    asked.push(question)
    return reply
  }
  const names = readdirSync(folder).filter(name => /\.(?:png|jpg|webp)$/.test(name))
  // The report says "塔吊" goes with "a.png". The rows where the model answers expect "a.png"
  // elsewhere, so an answer outweighs such a remark.
  const pictures = await numbersOfPictures(marks, names.sort(), ['塔吊选用 a.png'], ask)
  writeFileSync(mapping, JSON.stringify({ marks, pictures }))
  // Kept as a function so that a test can run the script again with the same mapping on the
  // document it has already changed.
  const run = () =>
    JSON.parse(
      execFileSync(findPython(), [SCRIPT, '--word', document, '--image-dir', folder, '--mapping', mapping], {
        encoding: 'utf8',
      }),
    )
  return { result: run(), again: run, marks, asked }
}

/**
 * "基坑" is contained in "基坑支护", so a pairing that took the first wish found in a file name would
 * put "基坑支护详图.png" under the wrong mark.
 */
const PLACES = ['塔吊', '基坑', '基坑支护', '脚手架'].map(wish => `在此插入图片：${wish}`)

/** The marks' pictures, each by its place in the list of pictures; 0 for none. */
test.each<[string, string[], string, number[], string[]?]>([
  [
    'the number in its name',
    ['图1_b.png', '图2_a.png', '图3_c.png', '图4_d.png', 'x.png'],
    '',
    [1, 2, 3, 4],
    ['x.png'],
  ],
  ['what its name says', ['脚手架.png', '基坑支护详图.png', '现场基坑.png'], '', [0, 3, 2, 1]],
  ['what its name says, though it is numbered in a row', ['图1_塔吊.png', '图2_脚手架.png'], '', [1, 0, 0, 2]],
  ['its model', ['a.png', 'b.png', 'c.png'], '图片1 = 位置2\n2：0\n3 → 1', [3, 1, 0, 0], ['b.png']],
  ['its model in JSON', ['a.png', 'b.png'], '{"1": 3, "2": "4"}', [0, 0, 1, 2]],
  [
    'names alone, where the model can’t say',
    ['图三.png', '图四_a.png', '2号楼.png'],
    '不清楚',
    [0, 0, 1, 2],
    ['2号楼.png'],
  ],
  [
    'what its name says, though another has its number',
    ['基坑.png', 'image2.png'],
    '不清楚',
    [0, 1, 0, 0],
    ['image2.png'],
  ],
  [
    'nobody, where two are for one mark',
    ['图1_a.png', '图1_b.png', '图2_c.png'],
    '1=1\n2=1\n3=2',
    [0, 3, 0, 0],
    ['图1_a.png', '图1_b.png'],
  ],
])('a picture goes under its own mark, told by %s', async (what, pictures, reply, wanted, left = []) => {
  // A number in the row is both a place in the list of pictures and a width. For [0, 3, 2, 1] the
  // first mark keeps its text, the second gets the third file, the third the second and the fourth
  // the first.
  const document = writeDocx(join(scratchDir(), 'a.docx'), PLACES)
  const { result, asked } = await inserted(document, pictures, reply)
  const named = (text: string) => text.replace('在此插入图片：', '')
  expect(paragraphsOf(document)).toEqual(
    PLACES.flatMap((text, at) => (wanted[at] ? [`<${wanted[at]}>`, named(text)] : text)),
  )
  expect([result.success, result.left.toSorted()]).toEqual([true, left.toSorted()])
  // The row's title takes part in this: the model is expected to stay unasked where the title
  // contains "its name" and the reply is empty, and to be asked once otherwise. Rewording a title
  // can change the expected count.
  expect(asked).toHaveLength(what.includes('its name') && reply === '' ? 0 : 1)
})

test('one list has the marks of any form, and a second run adds nothing', async () => {
  const document = join(scratchDir(), 'a.docx')
  // The "!" works for each run here, so a mark may be bold in part, share a sentence with another,
  // stand in brackets or lie in a table cell.
  const lines = `
def add(*runs, at=d):
    p = at.add_paragraph()
    for text in runs:
        run = p.add_run(text.lstrip('!'))
        run.bold = text.startswith('!')
add('!加粗的标题')
add('!在此插入图片：塔吊', '和', '!在此插入图片：基坑', '。')
add('Insert picture here: crane')
add('见【在此插入图片：围挡（东侧）】。')
d.add_table(1, 1).rows[0].cells[0].paragraphs[0].add_run('插入图片：配电箱').bold = True
add('!在此插入图片', '：临时道路')
add('在此插入图片')
d.save(args[0])`
  withDocx(null, lines, document)
  // The order of the names differs from that of the marks, so number and width disagree:
  // "图6_x.png" is 1 wide and "图1_x.png" is 3 wide. Pairing by position would show at once.
  const { result, again, marks } = await inserted(
    document,
    [6, 2, 1, 3, 5, 4, 7].map(number => `图${number}_x.png`),
  )
  // The bold heading is missing because other places ask for a picture in words, and then bold
  // text alone doesn't count. The last mark has a number but an empty wish.
  expect(marks.map(({ number, wish }) => number + wish)).toEqual([
    ...['1塔吊', '2基坑', '3crane', '4围挡', '5配电箱', '6临时道路', '7'],
  ])
  // The mark in the table cell is number 5. It is listed but gets no picture, so its file is
  // reported as left over.
  expect(result).toMatchObject({ inserted: 6, left: ['图5_x.png'] })
  const texts = paragraphsOf(document)
  expect(texts.filter(text => text.startsWith('<'))).toEqual(['<3>', '<2>', '<4>', '<6>', '<1>', '<7>'])
  // Two marks in one sentence put their pictures above it in the order of the marks, and the
  // sentence stays whole without the asking phrases.
  expect(texts.slice(1, 4)).toEqual(['<3>', '<2>', '塔吊和基坑。'])
  expect(again()).toMatchObject({ success: true, inserted: 0 })
  expect(paragraphsOf(document)).toEqual(texts)
})

test('the user’s own numbers count where each mark has one', async () => {
  const texts = ['插入图3：塔吊', '插入图一：基坑', '插入图片2-1：围挡']
  // The numbers are neither in order nor written alike: "图03.png" has to meet 3 and "图1.png" has
  // to meet "一". As each mark has a number and no two are the same, numbered() leaves them alone.
  const document = writeDocx(join(scratchDir(), 'a.docx'), texts)
  await inserted(document, ['图1.png', '图2-1.png', '图03.png'])
  expect(paragraphsOf(document)).toEqual(['<3>', '图3：塔吊', '<1>', '图一：基坑', '<2>', '图2-1：围挡'])
})

test.each<[string, string[], string[], string]>([
  ['no mark', ['文'], ['1.png'], 'no marker paragraphs found'],
  ['pictures by random names', ['!塔吊', '!基坑'], ['0a9b.png', 'b04e.png'], 'no image could be assigned'],
  ['a picture of nothing that is asked for', ['!塔吊', '!基坑'], ['围挡.png'], 'no image could be assigned'],
  ['a broken picture', ['!乙'], ['图1_坏.png'], 'failed to embed image 图1_坏.png'],
])('the insert script leaves a document with %s as it is', async (_what, paragraphs, pictures, message) => {
  const folder = scratchDir()
  const document = writeDocx(join(folder, 'a.docx'), paragraphs)
  // Compared byte by byte later, so even saving the document again without a change would fail the
  // test.
  const original = readFileSync(document)
  for (const name of pictures)
    name === '图1_坏.png' ? writeFileSync(join(folder, name), '') : writePicture(join(folder, name), 5)
  const { result } = await runScript(document, folder)
  expect([result.error, readFileSync(document).equals(original)]).toEqual([expect.stringContaining(message), true])
})

/** All are red above and blue below. */
const ODD_PICTURES = `
import os, sys
from PIL import Image
def save(name, size=(40, 20), mode='RGB', turned=False, **options):
    picture = Image.new('RGB', size, (0, 0, 255))
    picture.paste((255, 0, 0), (0, 0, size[0], size[1] // 2))
    if turned:
        picture = picture.rotate(90, expand=True)
        options['exif'] = Image.Exif()
        options['exif'][274] = 6
    picture.convert(mode).save(os.path.join(sys.argv[1], name), **options)
save('1.webp', quality=100)
save('2.jpg', mode='CMYK')
save('3.jpg')
save('4.jpg', turned=True)
save('5.png', size=(20, 400))
save('6.png', mode='P')
path = os.path.join(sys.argv[1], '3.jpg')
data = open(path, 'rb').read()
open(path, 'wb').write(data[:2] + data[20:])
open(os.path.join(sys.argv[1], '7.jpg'), 'w').write('<html>404</html>')`

/** For each picture its size in pixels, what is red and what is blue in it, and its size in the document. */
const SHOWN_PICTURES = `
import io
from PIL import Image
def look(shape):
    blob = d.part.related_parts[shape._inline.graphic.graphicData.pic.blipFill.blip.embed].blob
    picture = Image.open(io.BytesIO(blob)).convert('RGB')
    across, down = picture.size
    colours = ['rgb'[max(range(3), key=picture.getpixel((across // 2, y)).__getitem__)] for y in (2, down - 3)]
    return [across, down, ''.join(colours), round(shape.width.cm, 1), round(shape.height.cm, 1)]
show([look(shape) for shape in d.inline_shapes])`

test('pictures of unusual kinds go in too, upright and no higher than their page; a broken one is named', async () => {
  const folder = scratchDir()
  // Makes a WebP, a CMYK JPEG, a JPEG without the 18 bytes after its first two, one stored
  // sideways with an EXIF entry to turn it, a very tall PNG, one with a palette, and a "JPEG" that
  // is really a web page.
  execFileSync(findPython(), ['-c', ODD_PICTURES, folder])
  const document = writeDocx(
    join(folder, 'a.docx'),
    [...'1234567'].map(number => `!插入图${number}`),
  )
  const { result } = await runScript(document, folder)
  // One broken file makes the result a failure but doesn't hold back the other six, whereas a
  // document whose only picture is broken stays untouched.
  expect(result).toMatchObject({
    success: false,
    inserted: 6,
    error: expect.stringMatching(/^failed to embed image 7\.jpg/),
  })
  // 40 by 20 pixels, red above and blue below, 15 cm wide and so 7.5 cm high. At that width the
  // picture of 20 by 400 would be 300 cm high, so its height is limited and its width follows:
  // 21.4 / 20 is about 1.1.
  const usual = [40, 20, 'rb', 15, 7.5]
  // The page is that of python-docx, a letter's, with an inch around the text.
  expect(withDocx(document, SHOWN_PICTURES)).toEqual([usual, usual, usual, usual, [20, 400, 'rb', 1.1, 21.4], usual])
})

test('the insert script leaves the document whole when the disk has no room for the pictures', async () => {
  const folder = scratchDir()
  const document = writeDocx(join(folder, 'a.docx'), ['!甲'])
  const original = readFileSync(document)
  // Random bytes can't be compressed, so the picture still takes about 500 KB inside the zipped
  // document.
  appendFileSync(writePicture(join(folder, '1.png'), 5), randomBytes(500_000))
  const mapping = join(scratchDir(), 'm.json')
  writeFileSync(mapping, JSON.stringify({ marks: await picturesWantedIn(document, allMeant), pictures: {} }))
  const command = [findPython(), SCRIPT, '--word', document, '--image-dir', folder, '--mapping', mapping]
  // The limit is 200 blocks, at most about 200 KB, which the finished document exceeds. It is set
  // in a shell that then becomes the script's process, so the test's own process can still write.
  const output = execFileSync('sh', ['-c', 'ulimit -f 200; exec "$@"', 'sh', ...command], { encoding: 'utf8' })
  expect(JSON.parse(output).error).toMatch(/^save failed/)
  expect(readFileSync(document).equals(original)).toBe(true)
})

test.each([
  ['图片归集', [], 'collect'],
  ['助手', ['s'], 'collect'],
  ['图片插入', ['s'], 'insert'],
  ['编排员', [], null],
  ['Picture collector', [], 'collect'],
  ['Find and download suitable photos', [], 'collect'],
  ['image-search', [], 'collect'],
  ['Insert the pictures', ['s'], 'insert'],
  ['Image insertion', [], 'insert'],
  ['Find faults in photos', [], null],
  ['Add captions to pictures', [], null],
  ['Insert data into Word', [], null],
])('%s with the skills %j is to %s', (name, skillIds, role) => {
  // The stub offers a single skill, whose name is about collecting pictures. It makes the plain
  // "助手" a collector, but a name that speaks of inserting outweighs it.
  expect(pictureRoleOf({ list: () => [{ id: 's', name: '图片收集' }] as never }, name, skillIds)).toBe(role)
})

test('the folder that is named for pictures comes first, and the scan ends two levels down', async () => {
  const root = scratchDir()
  // The expected order: the folder named for pictures leads although the other has more of them,
  // and 2 comes before 10, which sorting by characters would reverse. The extra files below lie
  // too deep, have a temporary file's prefix or are no pictures.
  const found = ['图片/图2.png', '图片/图10.HEIC', 'a/b/1.jpg', 'a/b/2.jpg', 'a/b/x.jpg']
  for (const file of [...found, 'a/b/c/深.png', '图片/~$图.png', '图片/说明.txt']) {
    mkdirSync(dirname(join(root, file)), { recursive: true })
    writeFileSync(join(root, file), '')
  }
  const { primary, allFiles } = await scanImageAssets(root)
  expect([primary, allFiles.map(file => relative(root, file))]).toEqual([
    join(root, '图片'),
    found.map(file => join(file)),
  ])
})

/** A model that writes nothing and knows which bold words ask for a picture. */
const knowing = (agents: Agents, marked: string) => (request: ModelRequest) =>
  /标了颜色/.test(request.body.messages.at(-1)!.content) ? marked : actingAs(agents)(request)

test('pictures that came along or lie in a named folder go under their marks, and the finished document is left alone', async () => {
  const agents = { 图片归集: talks, 图片插入: runsInsertScript }
  const { through, server } = await documentTasks(agents)
  const desk = scratchDir()
  mkdirSync(join(desk, '现场照片'))
  const attachments = [{ name: '塔吊.png', path: writePicture(join(desk, '塔吊.png'), 11) }]
  writePicture(join(desk, '现场照片', '配电柜近景.png'), 22)
  writePicture(join(desk, '现场照片', '食堂.png'), 33)
  const path = join(desk, '方案.docx')
  // All four lines are bold, and those without "!" are blue as well. "正文" looks just like a mark
  // but asks for nothing, so its look alone must not bring it a picture.
  const lines = `
for text in ['!安全第一', '【图片：配电柜】', '正文', '[图片：塔吊]']:
    run = d.add_paragraph().add_run(text.lstrip('!'))
    run.bold, run.font.color.rgb = True, None if text[0] == '!' else RGBColor(0, 0, 255)
d.save(args[0])`
  withDocx(null, lines, path)
  const params = { mainFile: { mode: 'existing', path }, attachments, message: '图片在现场照片里' } as const
  const { task, checks } = await through(params)
  const finished = ['安全第一', '<22>', '配电柜', '正文', '<11>', '塔吊']
  expect([task.error, paragraphsOf(path), checks.length]).toEqual(['', finished, 1])
  // The names under the pictures have lost the bold and blue of their marks, while "安全第一" and "正文"
  // keep theirs.
  expect(
    withDocx(path, `show([[r.bold, str(r.font.color.rgb)] for p in d.paragraphs for r in p.runs if r.text])`),
  ).toEqual([[true, 'None'], ...Array(3).fill([null, 'None'])].toSpliced(2, 1, [true, '0000FF']))

  const asked = server.requests.length
  const again = await through({ continueTaskId: task.id, message: '继续' })
  expect([task.status, task.error, again.checks, paragraphsOf(path)]).toEqual(['done', '', [], finished])
  // With every place filled the new round costs a single request, makes no check and still ends as
  // done.
  expect(server.requests).toHaveLength(asked + 1)
})

test.each([
  ['0', ['塔吊', '质量', '文']],
  ['1', ['塔吊', '<11>', '质量', '文']],
])('whether bold words ask for a picture is asked once: %s', async (marked, wanted) => {
  const { baseUrl } = await pictureService({ 塔吊: 11, 质量: 22 })
  const agents = { 图片归集: talks, 图片插入: runsInsertScript }
  const { through, server } = await documentTasks(agents, { searchAt: baseUrl, script: knowing(agents, marked) })
  const params = existing(['!塔吊', '!质量', '文'])
  const { task } = await through(params)
  // With "0" no bold text is a mark, and the task ends without an error or a change. With "1" the
  // bold paragraph stays as it is and gets its picture below.
  expect([task.error, paragraphsOf(params.mainFile.path)]).toEqual(['', wanted])
  const isAsked = ({ body }: ModelRequest) => /标了颜色/.test(body.messages.at(-1)!.content)
  // The collecting and the inserting step both need the answer, and askedOnce shares it within a
  // round. "0" is kept as well, since it forgets nothing but an empty text.
  expect(server.requests.filter(isAsked)).toHaveLength(1)
})

test('who has no library brings what the user has given, and says which place lacks its picture', async () => {
  const { through, server } = await documentTasks({ 图片收集: talks, 图片插入: runsInsertScript })
  const attachments = [{ name: '塔吊.png', path: writePicture(join(scratchDir(), '塔吊.png'), 11) }]
  const params = existing(['在此插入图片：塔吊', '（图：泳池）'])
  const { task } = await through({ ...params, attachments })
  // Without a search service the attachment is matched to its mark and saved under the mark's
  // number. The place without a picture is named in the output, keeps its text and doesn't fail
  // the task.
  expect(task.steps[0]!.output).toContain('1. 【塔吊】→ 图1_塔吊.png\n2. 【泳池】→ 没有找到图片')
  expect([task.error, paragraphsOf(params.mainFile.path)]).toEqual(['', ['<11>', '塔吊', '（图：泳池）']])
  expect(server.requests).toHaveLength(2)
})
