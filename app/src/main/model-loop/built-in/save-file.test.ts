/*
 * Runs `execSaveFile` against a real scratch folder, with arguments such as a model sends, and
 * then reads back from the disk what was written. Before each test the folder is built anew, with
 * a secret file beside the output folder, and the context gets an empty count of misspelt paths.
 * Calls through `save` bring no memory of earlier writes, so each acts as a step of its own. Tests
 * about one continuing step make their own `files` map and hand it to every call of that step.
 * Broken JSON goes through `readArguments` and `salvageToolArgs` first.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { writePicture } from '../../../../test/support/pictures'
import { scratchDir } from '../../../../test/support/scratch'
import { paragraphsOf, withDocx } from '../../../../test/support/word'
import { readArguments } from '../../../system/model-replies'
import { changesPath } from '../../documents/draft-path'
import { salvageToolArgs } from './salvage-arguments'
import { execSaveFile } from './save-file'

/**
 * Without a `cut` nothing can be salvaged, so text such as `42` ends as an empty object and not as
 * an error.
 */
const salvaged = (text: string) => salvageToolArgs(readArguments(text).cut ?? {})

let root: string
let out: string
let context: { pathFixStreak: Map<string, number> }

/**
 * The fifth argument of `execSaveFile` is left out on purpose: two calls of `save` don't know of
 * each other, and only the streak in `context` connects them.
 */
const save = (args: Record<string, unknown>) => execSaveFile(context, args, out, out)

// The secret file lies directly above `out`, so a path that climbs one level would reach it.
beforeEach(() => {
  root = scratchDir()
  out = join(root, '测试文件')
  mkdirSync(out)
  writeFileSync(join(root, 'secret.txt'), 'mine')
  context = { pathFixStreak: new Map() }
})

test.each([
  ['a bare name', { path: '方案.md', content: '好' }, '方案.md', '好'],
  ['a name in a new folder', { path: 'a/b.md', content: 'x' }, 'a/b.md', 'x'],
  ["Windows' separator", { path: 'a\\b.md', content: 'x' }, 'a/b.md', 'x'],
  ['another name for the path and for the text', { file_path: ' c.txt ', text: 'x' }, 'c.txt', 'x'],
  ['an empty text', { path: 'empty.txt', content: '', data: 'no' }, 'empty.txt', ''],
  ['a script for PowerShell', { path: 'a.ps1', content: '"写"' }, 'a.ps1', '\ufeff"写"'],
  ['a script in a fence', { path: 'a.py', content: '```python\nprint(1)\n```' }, 'a.py', 'print(1)'],
  ['code in Markdown as it is', { path: 'a.md', content: '```js\nf()\n```' }, 'a.md', '```js\nf()\n```'],
  ['an object for a JSON file', { path: 'd.json', content: { a: [1] } }, 'd.json', '{\n  "a": [\n    1\n  ]\n}'],
])('save_file takes %s', async (_what, args, file, text) => {
  // `bytes` is compared with the encoded length and not with the number of characters: the three
  // characters of the PowerShell case, with their quotes, and the mark before them make 3 + 1 + 3
  // + 1 = 8 bytes.
  const answer = await save(args)
  expect(answer).toMatchObject({ success: true, path: join(out, file), bytes: Buffer.byteLength(text) })
  expect(readFileSync(join(out, file), 'utf8')).toBe(text)
})

// The first call asks to append, but there is no file yet, so it reports `appended: false`. The
// second adds one character, yet `bytes` is 9, the size of the whole file: three characters of
// three bytes each.
test('text is added to the end of a file, or begins it', async () => {
  expect(await save({ path: 'a.txt', content: '一二', mode: 'append' })).toMatchObject({ appended: false })
  const answer = await save({ path: 'a.txt', content: '三', append: 'true' })
  expect(answer).toMatchObject({ appended: true, bytes: 9 })
  expect(answer.message).toContain('（追加 1 字）')
  await save({ path: 'a.txt', content: '新' })
  expect(readFileSync(join(out, 'a.txt'), 'utf8')).toBe('新')
})

// Salvaging drops empty strings, so both cuts arrive without any `content`. Had the second passed
// on its empty text, that would count as a wish for an empty file and wipe out 一二.
test('a call that was cut before its text leaves the file as it is', async () => {
  await save({ path: 'a.txt', content: '一二' })
  for (const cut of ['{"path":"a.txt"', '{"path":"a.txt","content":"']) {
    expect(await save(salvaged(cut))).toMatchObject({
      success: false,
      message: expect.stringContaining('content'),
    })
  }
  expect(readFileSync(join(out, 'a.txt'), 'utf8')).toBe('一二')
})

// The number given to `writePicture` comes back as `<30>` or `<40>` and so tells which picture
// stands where. One picture is named by its absolute path, with a space and brackets in it, the
// other relative to the output folder. The one that doesn't exist stays in the text as Markdown
// and is named in the message.
test('pictures that a text names stand in its Word file, and stay when somebody else writes it anew', async () => {
  const files = new Map()
  const photo = writePicture(join(root, '基坑 (东侧).png'), 30)
  writePicture(join(out, '配电箱.png'), 40)
  const path = join(out, '报告.docx')
  const saveIn = (args: Record<string, unknown>) => execSaveFile(context, { path, ...args }, out, out, files)
  const answer = await saveIn({ content: `# 报告\n\n![基坑](${photo})\n\n防护缺失。\n\n![塔吊](塔吊.png)\n` })
  expect(answer.message).toMatch(/没有找到这些图片.*：塔吊\.png。/)
  await saveIn({ content: '![配电箱](配电箱.png "图2")\n门未上锁。', append: true })
  const written = ['报告', '<30>', '防护缺失。', '![塔吊](塔吊.png)', '<40>', '门未上锁。']
  expect(paragraphsOf(path)).toEqual(written)

  // This call has no memory of the step that wrote the document, so the new text must not replace
  // it: the paragraphs and pictures are still the same afterwards.
  expect((await save({ path, content: '# 报告\n防护已补齐。' })).message).toContain('本步结束时')
  expect(paragraphsOf(path)).toEqual(written)
})

// Within one step the pieces are joined as Markdown before they become Word: 共 and 12 米 end up in
// one paragraph because the first piece broke off in mid-line. The asterisks of the cable's name
// must survive, too, and not be taken for emphasis.
test('Markdown under a Word file’s name becomes one, piece by piece', async () => {
  const files = new Map()
  const path = join(out, '报告.docx')
  const saveIn = (args: Record<string, unknown>) => execSaveFile(context, { path, ...args }, out, out, files)
  expect((await saveIn({ content: '# 总则\n电缆 YJV-3*25+2*16 共' })).message).toContain('真正的 Word 文档')
  expect(await saveIn({ content: '12 米\n- 甲', append: true })).toMatchObject({ success: true, appended: true })
  expect(paragraphsOf(path)).toEqual(['总则', '电缆 YJV-3*25+2*16 共12 米', '甲'])

  // The next step can't go on with a text that it doesn't know, but may write it anew.
  expect(await save({ path, content: '乙', append: true })).toMatchObject({
    message: expect.stringContaining('更早写好'),
  })
  expect(paragraphsOf(path)).toHaveLength(3)
  // Writing the whole text anew is fine as long as the document holds nothing but what was saved
  // here. Once a heading has been put in by other means, both kinds of writing go to the file at
  // `changesPath`. It ends up with 丁 alone, since neither call knows of the other.
  expect(await save({ path, content: '乙' })).toMatchObject({ success: true })
  withDocx(path, "d.add_heading('用户写的', 1); d.save(sys.argv[1])")
  const aside = { message: expect.stringContaining('本步结束时') }
  expect(await save({ path, content: '丙' })).toMatchObject(aside)
  expect(await save({ path, content: '丁', append: true })).toMatchObject(aside)
  expect([paragraphsOf(path), readFileSync(changesPath(path), 'utf8')]).toEqual([['乙', '用户写的'], '丁'])
  // A file that is named `.docx` but holds plain text is turned into a real document by an append,
  // and its old text comes first.
  writeFileSync(path, '旧文本')
  await save({ path, content: '，新文本', append: true })
  expect(paragraphsOf(path)).toEqual(['旧文本，新文本'])
})

// The folder must stay empty, so not even the subfolder `a` may be left behind by a refusal. The
// ending counts in capitals as well.
test.each([
  ['表.xlsx', '.csv'],
  ['a/方案.PDF', '.docx'],
  ['图.png', 'run_script'],
])('no text is saved as %s, and the model hears of %s', async (path, way) => {
  expect(await save({ path, content: '甲' })).toMatchObject({ success: false, message: expect.stringContaining(way) })
  expect(readdirSync(out)).toEqual([])
})

// Plain ASCII gets no byte order mark, only a hint in the message. The first Chinese row puts the
// mark at the very beginning of the existing file, and the second row must not add another.
test('a CSV file has what Excel needs for Chinese, also when that comes later', async () => {
  const answer = await save({ path: 'a.csv', content: 'id,name\n' })
  expect(answer.message).toContain('utf-8-sig')
  expect(readFileSync(join(out, 'a.csv'), 'utf8')).toBe('id,name\n')
  for (const content of ['1,甲\n', '2,乙\n']) await save({ path: 'a.csv', content, append: true })
  expect(readFileSync(join(out, 'a.csv'), 'utf8')).toBe('\ufeffid,name\n1,甲\n2,乙\n')
})

// Only the fourth call replaces something that the step has written: the second appends, and the
// third has another name.
test('a model hears when it writes over what the same step has written', async () => {
  const files = new Map()
  const saveIn = async (path: string, append = false) =>
    (await execSaveFile(context, { path, content: '甲', append }, out, out, files)).message
  const messages = [
    await saveIn('张伟.md'),
    await saveIn('张伟.md', true),
    await saveIn('李娜.md'),
    await saveIn('张伟.md'),
  ]
  expect(messages.map(message => message.includes('换一个文件名'))).toEqual([false, false, false, true])
})

/**
 * The paths are functions because `root` and `out` get their values in `beforeEach`, after this
 * table has been built.
 */
const ways: [string, () => string][] = [
  ['climbing up', () => '../secret.txt'],
  ["climbing up with Windows' separator", () => 'a\\..\\..\\secret.txt'],
  ['an absolute path', () => join(root, 'secret.txt')],
  ['a neighbour whose name begins the same', () => `${out}2/x.txt`],
  ['a link to a folder', () => 'folder-link/secret.txt'],
  ['a link to a file', () => 'file-link'],
  ['a link to nothing yet', () => 'dangling-link'],
  ['a link, then back up', () => `${out}/folder-link/../folder-link/new.txt`],
  ['a misspelt folder and a link', () => join(root, '测试 文件', 'folder-link', 'new.txt')],
  ['a network path', () => '\\\\server\\share\\x.txt'],
  ['a device path', () => '\\\\.\\C:\\x.txt'],
  ['a device name', () => 'NUL'],
  ['a device name with an ending', () => 'sub/con.txt'],
  ['a hidden stream of another file', () => 'a.txt:hidden'],
  ['another drive', () => 'C:x.txt'],
  ['a name that Windows would shorten', () => 'x. /y.txt'],
  ['a name that is too long', () => 'x'.repeat(300)],
  ['a path that is too long', () => `${'d/'.repeat(16_000)}x.txt`],
  ['a path beyond all measure', () => `${'d/'.repeat(500_000)}x.txt`],
  ['a path with a zero byte', () => 'a\0b.txt'],
  ['the folder itself', () => out],
  ['a pipe', () => 'pipe'],
]

// Needs a system that has `mkfifo`. The listing is taken after the pipe and the links are made, so
// that any further entry must come from a save that should have been refused.
test.each(ways)('save_file refuses to leave the folder by %s', async (_what, path) => {
  const { execFileSync } = await import('node:child_process')
  execFileSync('mkfifo', [join(out, 'pipe')])
  symlinkSync(root, join(out, 'folder-link'))
  symlinkSync(join(root, 'secret.txt'), join(out, 'file-link'))
  symlinkSync(join(root, 'new.txt'), join(out, 'dangling-link'))
  const before = readdirSync(out)

  for (const append of [false, true]) {
    const answer = await save({ path: path(), content: 'harm', append })
    expect(answer.success).toBe(false)
    expect(answer.message).toMatch(/路径|目录/)
  }
  expect(readFileSync(join(root, 'secret.txt'), 'utf8')).toBe('mine')
  // Catches writes that pass through a link: `new.txt`, the target of the dangling link, would
  // show up here, as would a neighbouring folder created for `${out}2`.
  expect(readdirSync(root).sort()).toEqual(['secret.txt', '测试文件'])
  expect(readdirSync(out)).toEqual(before)
})

// The streak grows with each repaired path, and one right path ends it. So the fourth save is a
// first mistake again and gets the mild wording. The misspelt folder itself must never come into
// being.
test('a misspelt folder is put right, and the model is told more firmly each time', async () => {
  const wrong = join(root, '测试 文件', 'a.txt')
  const first = await save({ path: wrong, content: `see ${join(root, '测试 文件')}/b.txt` })
  expect(first).toMatchObject({ success: true, path: join(out, 'a.txt'), repairedFrom: wrong })
  expect(first.message).toContain('正文里的路径已自动纠正 1 处')
  expect(readFileSync(join(out, 'a.txt'), 'utf8')).toBe(`see ${out}/b.txt`)
  expect(first.message).not.toContain('请照做')
  expect((await save({ path: wrong, content: 'x' })).message).toContain('你已连续 2 次')
  await save({ path: 'right.txt', content: 'x' })
  expect((await save({ path: wrong, content: 'x' })).message).not.toContain('请照做')
  expect(existsSync(join(root, '测试 文件'))).toBe(false)
})

test('a call that was cut off saves what arrived and says so', async () => {
  const args = salvaged('{"path": "长文.md", "content": "第一行\n第二行 \\"引\\" \\u4f60\\n完 \\u59')
  expect(args).toEqual({ path: '长文.md', content: '第一行\n第二行 "引" 你\n完 ', __salvaged: true })
  expect((await save(args)).message).toContain('软件已把收到的 16 字落盘')
  expect((await save({ content: 'x', __salvaged: true })).message).toContain('本次调用只认出了 content')
  expect((await save({ content: 'x' })).message).toContain(join(out, 'part1.json'))
})

// An empty value doesn't hide a later name, names match in any case, and a lone backslash at the
// cut is dropped. `append: false` leaves no field at all.
test.each([
  ['nothing known', '{"foo": "bar"', {}],
  ['a number', '42', {}],
  ['an empty value, then another name', '{"path":"","FileName":"D:\\\\a\\\\b.txt"', { path: 'D:\\a\\b.txt' }],
  ['a script', '{"script_path" : "/a.py", ', { script: '/a.py' }],
  ['append as a mode', '{"path":"a", "mode" : "append", "content":"x', { path: 'a', content: 'x', append: true }],
  ['append as a word', '{"path":"a", "append":true, "content":"x\\', { path: 'a', content: 'x', append: true }],
  ['append as a false word', '{"path":"a", "append":false', { path: 'a' }],
])('arguments in broken JSON: %s', (_what, text, found) => {
  expect(salvaged(text)).toEqual(Object.keys(found).length > 0 ? { ...found, __salvaged: true } : {})
})

// 说到一 ends without a stop, so 半 continues the same line. Headings, table rows and finished
// sentences get a line break before the next piece, but 完 gets none, as the piece before it
// already ends with one.
test('a piece that is added begins its own line, unless the one before was cut', async () => {
  for (const content of ['# 一\n正文。', '## 二', '表：', '| a |', '| b |', '说到一', '半。\n', '完']) {
    await save({ path: 'a.md', content, append: true })
  }
  expect(readFileSync(join(out, 'a.md'), 'utf8')).toBe('# 一\n正文。\n## 二\n表：\n| a |\n| b |\n说到一半。\n完')
})
