/** From a folder of documents to the instruction of a task, in the running application. */
import { renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { EmbedClient } from '../src/main/knowledge/documents/embedding'
import { KbIndexStore } from '../src/main/knowledge/documents/indexing/cache'
import { findPython } from '../src/system/python'
import { answered } from './support/answered'
import { startApplication } from './support/application'
import { chineseLeft } from './support/chinese-left'
import { serve, startEmbeddingsServer } from './support/embeddings-server'
import { freePort } from './support/free-port'
import { STAND_IN_MODEL, writeFiles } from './support/knowledge-bases'
import { startModelServer } from './support/model-server'
import { scratchDir } from './support/scratch'
import { writeDocx } from './support/word'

/**
 * A folder with one difficulty for each reader: headings and text with markup in them, a text file
 * written as raw bytes, and a .docx that is no archive. The tests expect four chunks from it, and
 * two .docx files in the count, the broken one included.
 */
function documents(): string {
  const root = writeFiles(scratchDir(), {
    '规程.md': '# 总则<i>\n适用于全部工地。\n## 塔吊\n塔吊限载八吨<img src=x>',
    '旧.txt': Buffer.from('d6d0cec4b1e0c2eb', 'hex'),
    '坏.docx': 'no zip',
  })
  writeDocx(join(root, '验收.docx'), ['混凝土养护十四天'])
  return root
}

test('a reopened dialog and the sidebar follow vectors that are being made', async () => {
  using endpoint = await startEmbeddingsServer()
  const application = await startApplication({ settings: endpoint.settings })
  const { page } = application
  // Creates a base whose vectors do not arrive until the returned function is called. It leaves
  // with the dialog closed and the encoding still going on. Each call sets a new promise, so the
  // second base is held apart from the first.
  const createHeld = async (name: string) => {
    const { promise: held, resolve } = Promise.withResolvers<void>()
    endpoint.script = items => held.then(() => items)
    await page.click('text=＋ 新建知识库')
    await page.fill('.kb-form [name=name]', name)
    await page.fill('.kb-form [name=root]', documents())
    await page.click('text=创建并建立索引')
    await page.locator('.kb-list .card', { hasText: name }).getByText('编码中').waitFor()
    await page.click('.dialog-head [data-close]')
    return resolve
  }
  await page.click('[data-page=kb]')
  const finishFirst = await createHeld('甲库')
  await page.click('[data-page=kb]')
  // Its first look at the service is over, so only asking again can bring the news.
  await application.request('kbGet')
  await page.getByText('编码中').first().waitFor()
  finishFirst()
  await page.locator('.kb-list .card', { hasText: '甲库' }).getByText('向量就绪').waitFor()

  // The dialog is not opened again here, so the sidebar has to learn of the end by itself.
  const finishSecond = await createHeld('乙库')
  await expect.poll(() => page.innerText('#kb-chip')).toContain('向量预热中')
  finishSecond()
  await expect.poll(() => page.innerText('#kb-chip')).not.toContain('向量预热中')
})

test('a folder becomes a base in the dialog, and a task draws on it', async () => {
  using endpoint = await startEmbeddingsServer()
  await using model = await startModelServer(['八吨'])
  const application = await startApplication({ settings: endpoint.settings })
  const { page } = application
  const { promise: seen, resolve } = Promise.withResolvers<void>()
  // The vectors are held back until the row has shown 0 of 4; that state could otherwise be over
  // before the page is read.
  endpoint.script = items => seen.then(() => items)
  await page.click('[data-page=kb]')
  await page.click('text=测试连接')
  await page.getByText('✅ 连接成功：m（64 维，外部接口）').waitFor()
  // The window gets asterisks in place of the key, while the request to the service must still
  // carry the real one.
  await expect.poll(() => page.inputValue('[name=vectorApiKey]')).toBe('******')
  expect(endpoint.last?.headers.authorization).toBe('Bearer sk-secret')

  await page.click('text=＋ 新建知识库')
  // Markup in the name, like that in the documents, has to appear as text. The count of `i` and
  // `img` elements further down would find it if it had been rendered.
  await page.fill('.kb-form [name=name]', '<i>制度</i>')
  await page.click('.kb-form .pick')
  const root = documents()
  await application.choose(root)
  await page.getByText('.docx × 2').waitFor()
  // A fraction is cut off, not rounded: 7.9 has to show up as 7.
  await page.fill('[name=topK]', '7.9')
  await page.click('text=创建并建立索引')
  const row = page.locator('.kb-list .card', { hasText: '<i>制度</i>' })
  await row.getByText('编码中 0/4').waitFor()
  resolve()
  await row.getByText('向量就绪 4块×64维').waitFor()
  await expect
    .poll(() => row.innerText())
    .toMatch(/TOPK 7.*📑 章节层级：一级1节 \/ 二级1节（共 2 节）｜顶级章节：总则<i>/s)
  for (const [query, found] of [
    ['中文编码', '旧.txt'],
    ['养护', '验收.docx'],
    ['塔吊限载', '<img src=x>'],
  ] as const) {
    await page.fill('.kb-search input', query)
    await page.click('.kb-search .btn')
    // The expected text must be in the first card, so being found somewhere in the list is not
    // enough.
    await page.locator('.kb-search .card:first-child', { hasText: found }).waitFor()
  }
  await expect.poll(() => page.locator('.dialog :is(i, img)').count()).toBe(0)

  const kbIds = [(await row.getAttribute('data-id'))!]
  const connection = { name: 'm', provider: 'p', model: 'm', apiKey: 'k', baseURL: model.baseURL, standalone: true }
  answered(await application.request('modelSave', connection))
  answered(await application.request('projectCreate', { name: '项目', baseDir: application.documents }))
  answered(await application.request('taskStart', { mode: 'manual', message: '塔吊限载多少', kbEnabled: true, kbIds }))
  // There is no request at first, and the optional access keeps the poll going until the task has
  // reached the model.
  await expect.poll(() => JSON.stringify(model.requests[0]?.body.messages)).toContain('塔吊限载八吨')
  // This sentence stands in another section than the answer and shares no word with the question,
  // yet it has to be in the instruction too.
  expect(JSON.stringify(model.requests[0]!.body.messages)).toContain('适用于全部工地')

  // The folder is moved once the task has read from it, to see how the list reports a base whose
  // documents are gone.
  renameSync(root, `${root}-moved`)
  // Going to the other view and back makes the list ask anew, so each poll sees a fresh state.
  const reopened = async () => {
    await page.click('[data-do=triples]')
    await page.click('text=← 返回文档知识库')
    return row.innerText()
  }
  await expect.poll(reopened, { interval: 1000 }).toContain('找不到知识库文件夹')
  await page.uncheck('[name=vectorEnabled]')
  await row.getByText('关键词').waitFor()
  await row.locator('[data-do=remove]').click()
  // Removing asks first, and the question lies above the dialog that is already open.
  await page.click('.mask.above .main')
  await row.waitFor({ state: 'detached' })
  expect(application.log()).not.toContain('sk-secret')
})

test('the sharing settings reach the next start, and a deleted base is no longer chosen', async () => {
  await using model = await startModelServer(['好'])
  using remote = await serve(() => [200, JSON.stringify([{ file: '远.md', text: '远处的规定', score: 1 }])])
  // The heading is repeated 1001 times for 1001 chunks, one more than the limit of 1000 that the
  // message is expected to name.
  const root = writeFiles(scratchDir(), { 'a.md': '# 节\n'.repeat(1001) })
  const application = await startApplication({
    settings: { vectorMode: 'openai' },
    records: { 'kb:__guest__': { kbs: [{ id: 'k', name: '制度', root }] } },
  })
  const cacheDir = join(scratchDir(), '公共 盘')
  await application.page.click('[data-page=kb]')
  // The spaces around the path have to be dropped, because the store made below looks in the bare
  // folder. The blank inside the path has to stay.
  await application.page.fill('[name=kbCacheDir]', ` ${cacheDir} `)
  await application.page.fill('[name=kbRemoteSearchUrl]', remote.address)
  // The 500 entered here is below what is accepted: the message after the restart speaks of 1000.
  await application.page.fill('[name=kbMaxVectorChunks]', '500')
  await application.page.click('text=保存共享设置')
  await application.page.getByText('共享设置已保存').waitFor()
  const connection = { name: 'm', provider: 'p', model: 'm', apiKey: 'k', baseURL: model.baseURL, standalone: true }
  answered(await application.request('modelSave', connection))
  answered(await application.request('projectCreate', { name: '项目', baseDir: application.documents }))
  // After the restart the settings can come from nowhere but the disk.
  await application.stop()
  await application.start()

  const { page } = application
  await page.click('[data-page=kb]')
  await page.click('[data-do=rebuild]')
  await page.locator('.kb-list [title*="切块数 1001 超过向量检索上限 1000"]').waitFor()
  // A store of the test's own on the shared folder shows that the base's text was written there,
  // and later that deleting the base has removed it.
  const store = new KbIndexStore(cacheDir)
  expect(store.textFiles(root)).toHaveLength(1)
  // The local file does not contain this word, so the hit has to come from the remote service.
  await page.fill('.kb-search input', '规定')
  await page.click('.kb-search .btn')
  await page.getByText('远处的规定').waitFor()
  await page.click('[data-do=remove]')
  await page.click('.mask.above .main')
  await page.getByText('知识库已删除').waitFor()
  expect(store.textFiles(root)).toEqual([])
  await page.click('.dialog [data-close]')
  await page.click('[data-mode=manual]')
  await page.fill('#chat-input', '你好')
  await page.press('#chat-input', 'Enter')
  // The default base has taken its place.
  await expect.poll(() => JSON.stringify(model.requests[0]?.body.messages)).toContain('默认知识库')
})

// The interpreter is a shell script, which gives the service a port of its own.
test.skipIf(process.platform === 'win32')('the local service outlives the application, in English', async () => {
  const python = join(scratchDir(), 'python')
  const port = await freePort()
  // Writes the interpreter anew, which changes the libraries for the next service while the
  // application keeps its setting. With `-S` Python leaves its installed packages out, so they
  // count as missing.
  const useLibraries = (path: string, options = '') =>
    writeFileSync(python, `#!/bin/sh\nPYTHONPATH='${path}' exec '${findPython()}' -B ${options} "$@" --port ${port}`, {
      mode: 0o755,
    })
  useLibraries('', '-S')
  const kbs = [{ id: 'k', name: '关键词', root: documents(), parentExpand: true }]
  const application = await startApplication({
    env: { QUORVANE_PYTHON: python, QUOR_VANE_LANG: 'en' },
    records: { 'kb:__guest__': { kbs } },
  })
  // The service is meant to live on after the application, so the test needs a client on the same
  // home and port to shut it down at the end.
  const client = new EmbedClient({ appRoot: '', home: application.home, port, getVectorConfig: () => ({}), log() {} })
  onTestFinished(async () => void (await client.shutdown()))
  const { page } = application
  await page.click('[data-page=kb]')
  await page.click('.kb-model .test')
  await page.getByText('Python libraries are missing').waitFor()
  // From here the libraries are found, and rebuilding must succeed without a restart of the
  // application.
  useLibraries(STAND_IN_MODEL)
  await page.click('[data-do=rebuild]')
  await page.getByText('"关键词" rescanned: 4 chunks').waitFor()
  await page.getByText('Vectors ready: 4 × 64 dimensions').waitFor()
  await page.click('.kb-model .test')
  await page.getByText('64 dimensions, on this computer').waitFor()
  // No address is given for the external interface, and the search still has to show hits.
  await page.click('.segment [value=openai]')
  await page.fill('.kb-search input', '塔吊')
  await page.click('.kb-search .btn')
  await page.locator('.kb-search .card').first().waitFor()
  await page.click('[data-do=edit]')
  // Enter in the field of the folder is enough to have its files counted.
  await page.press('[name=root]', 'Enter')
  await page.getByText('.docx × 2').waitFor()
  await expect.poll(() => chineseLeft(page)).toEqual([])

  await application.stop()
  // A service started now would lack its libraries. The hybrid hit below therefore shows that the
  // one from before the stop is still answering.
  useLibraries('', '-S')
  await application.start()
  const hits = answered(await application.request('kbSearch', '混凝土', ['k'], 1))
  expect(hits).toMatchObject([{ file: '验收.docx', mode: 'hybrid' }])
  // The reset removes the user's base and leaves the default one, so the list is not empty.
  answered(await application.request('appReset', { kb: true }))
  expect(answered(await application.request('kbGet')).kbs).toMatchObject([{ id: 'kb_default' }])
})
