/*
 * Checks how a service's answer becomes a file on disk. Headers and address go through fileIn,
 * which yields a name and a type or nothing, and its result goes on to saveReceived with a fresh
 * folder. The other cases call saveReceived directly, with three contents at once and with content
 * that never ends.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../test/support/scratch'
import { removeBegunFiles } from './begun-files'
import { fileIn, saveReceived } from './received-files'

const SHEET = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'
/**
 * The GBK bytes of 订单.pdf, one character per byte, as a header holds them.
 */
const GBK_NAME = Buffer.from('b6a9b5a52e706466', 'hex').toString('latin1')

test.each<[string, string, string | undefined]>([
  ['application/json', 'attachment; filename="f.txt"', undefined],
  ['application/problem+json; charset=utf-8', '', undefined],
  ['application/soap+xml', '', undefined],
  ['text/csv', '', undefined],
  ['', '', undefined],
  ['text/csv', 'attachment; filename="a/b.csv"', 'a_b.csv'],
  [SHEET, '', 'v1.0.xlsx'],
  ['application/pdf', 'inline', 'v1.0.pdf'],
  ['application/pdf', `attachment; filename=${GBK_NAME}`, '订单.pdf'],
  ['audio/wav', "attachment; filename=x.wav; filename*=UTF-8''%E5%A3%B0.wav", '声.wav'],
  ['application/octet-stream', 'attachment; filename="CON"', expect.stringMatching(/^文件_.*\.bin$/)],
])('an answer of the type "%s", "%s"', async (type, disposition, name) => {
  const headers = new Headers({ 'content-type': type })
  if (disposition) headers.set('content-disposition', disposition)
  // The last word of the path is v1.0. No letter follows its dot, so that is no ending, and a
  // sheet without a name becomes v1.0.xlsx.
  const file = fileIn(headers, 'http://a/files/v1.0?x=1')
  const saved = file && (await saveReceived(Buffer.from('x'), file, scratchDir()))
  expect(saved && basename(saved.path)).toEqual(name)
})

test('files of one name that arrive together lie side by side', async () => {
  const folder = scratchDir()
  const file = { name: 'a.txt', type: 'text/plain' }
  const saved = await Promise.all(['1', '2', '3'].map(text => saveReceived(Buffer.from(text), file, folder)))
  expect(saved.map(({ path }) => readFileSync(path, 'utf8'))).toEqual(['1', '2', '3'])
  expect(saved.map(({ path }) => basename(path)).toSorted()).toEqual(['a.txt', 'a_2.txt', 'a_3.txt'])
})

test('what a kill leaves of a file that is arriving never has its name, and the next start removes it', async () => {
  const [folder, data] = [scratchDir(), scratchDir()]
  await removeBegunFiles(data)
  const half = Promise.withResolvers<void>()
  async function* content() {
    yield Buffer.from('前半')
    // Reached when the writer asks for a second piece, so it has taken the first by then.
    half.resolve()
    await new Promise(() => {})
  }
  void saveReceived(content(), { name: '报表.pdf', type: 'application/pdf' }, folder)
  await half.promise
  // An empty file holds the name meanwhile, so the half that has come must lie elsewhere.
  expect(readFileSync(join(folder, '报表.pdf'), 'utf8')).toBe('')
  await removeBegunFiles(data)
  expect(readdirSync(folder)).toEqual([])
})
