/** Pictures and videos, from the dialog to an agent's task, in the real window. Its clock is moved. */

import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { answered } from './support/answered'
import { startApplication } from './support/application'
import { chineseLeft } from './support/chinese-left'
import { toastsNow } from './support/toasts'
import { resultBytes, startVendorServer, VENDOR_KEY, VENDOR_SECRET } from './support/vendor-server'

/** Lets the time between two polls pass, again and again, until the text is there. */
const pollUntil = (page: Page, selector: string, text: string | RegExp) =>
  expect.poll(() => page.clock.fastForward(8000).then(() => page.textContent(selector)), { interval: 5 }).toMatch(text)

// Runs the seven presets and then 'ark' once more, as a picture model. Each pass fills the dialog,
// tests, saves, generates on the bench and compares the file on disk with the vendor's bytes.
test('each preset is filled in, tested, saved and tried on the bench, in English', async () => {
  await using vendor = await startVendorServer()
  const application = await startApplication({ env: { QUOR_VANE_LANG: 'en' } })
  const { page, documents } = application
  await application.request('projectCreate', { baseDir: documents, name: 'p #1' })
  // The clock goes in before the reload, so the reloaded page sets its timers on it. pollUntil can
  // move only such timers.
  await page.clock.install()
  await page.reload()
  await page.setViewportSize({ width: 1100, height: 700 })
  await page.click('[data-page=videomodels]')
  const providers = ['ark', 'kling', 'vidu', 'wan', 'runway', 'veo', 'custom']
  for (const [index, provider] of [...providers, 'ark'].entries()) {
    // True only in the eighth pass (index 7), where 'ark' comes round again with a picture model.
    const isPicture = index === providers.length
    await page.selectOption('#vm-provider', provider)
    await page.fill('#vm-name', `<i>${provider}`)
    await page.fill('#vm-model', vendor.connection(provider).model)
    await page.fill('#vm-key', VENDOR_KEY)
    if (provider === 'kling') await page.fill('#vm-secret', VENDOR_SECRET)
    await page.fill('#vm-base', vendor.baseOf(provider))
    if (isPicture) {
      await page.fill('#vm-model', 'doubao-seedream-4-0-250828')
      // The kind is never selected by hand: once Tab has taken the focus away, it has to follow
      // from the model's name.
      await page.press('#vm-model', 'Tab')
      await expect.poll(() => page.inputValue('#vm-kind')).toBe('image')
      await page.click('#vm-fetch')
      await page.click('#vm-remote-list button')
      await page.click('summary')
      // An open brace is broken JSON, so this save must be refused. The field is emptied again
      // afterwards, or the real save further down would meet the same refusal.
      await page.fill('#vm-status-map', '{')
      await page.click('#vm-save')
      await page.locator('.toast', { hasText: 'is no JSON' }).waitFor()
      await page.fill('#vm-status-map', '')
      // With the folded part open, the dialog may not be wider than its body: any sideways
      // overflow makes the difference greater than 0.
      await expect.poll(() => page.$eval('.dialog-body', body => body.scrollWidth - body.clientWidth)).toBe(0)
    }
    // A dispatched event reaches the button without Playwright's checks that it is visible and
    // uncovered.
    await page.dispatchEvent('#vm-test', 'click')
    await page.locator('.toast', { hasText: 'Connected (' }).waitFor()
    await expect.poll(() => chineseLeft(page)).toEqual([])
    await page.press('#vm-base', 'Enter')
    // Every pass must add a card, the second 'ark' included: eight cards at the end, not seven
    // with one replaced.
    await expect.poll(() => page.locator('#vm-list .card').count()).toBe(index + 1)
    // From the second pass on, the prompt of the pass before is still there. Saving a connection
    // must not empty the bench.
    await expect.poll(() => page.inputValue('#vm-prompt')).toBe(index > 0 ? '删除' : '')
    await page.selectOption('#vm-gen-model', { index })
    await page.fill('#vm-prompt', '删除')
    await page.click('#vm-gen')
    await pollUntil(page, '#vm-gen-result', 'Downloaded')
    // All passes write to the same project folder, so the names count up: result.mp4,
    // result_2.mp4, up to result_7.mp4. The picture has another extension and is plain result.png
    // again.
    const file = join(documents, 'p #1', isPicture ? 'result.png' : `result${index ? `_${index + 1}` : ''}.mp4`)
    // The download must be the vendor's latest request. The last segment but one of its path is
    // what resultBytes takes to give the expected content.
    expect(readFileSync(file)).toEqual(resultBytes(vendor.requests.at(-1)!.url.split('/').at(-2)!))
    // Polls and downloads carry no body, so the last request with one is the submission. The
    // prompt has to arrive as it was typed, although the window is in English.
    expect(JSON.stringify(vendor.requests.findLast(({ body }) => body)!.body)).toContain('"删除"')
  }
  // For a picture the submission comes directly before the download, with no poll between them.
  expect(vendor.requests.at(-2)).toMatchObject({
    url: '/api/v3/images/generations',
    body: { size: '2K', watermark: false },
  })
  // A picture that the browser can't decode has a natural width of 0.
  await expect.poll(() => page.$eval('#vm-gen-result img', (picture: HTMLImageElement) => picture.naturalWidth)).toBe(1)
  await page.click('[data-do=folder]')
  await expect.poll(() => application.opened()).toEqual([{ path: join(documents, 'p #1') }])
  // Asked after all passes, so the log covers saving, testing and generating with every preset,
  // and the secret that only 'kling' needs.
  expect(application.log()).not.toMatch(/vendor-(key|secret)/)
})

// The vendor numbers its tasks by submission, and the checks below count on it: 夜景 is task-1, 再来
// is task-2, and 甲 to 戊 are task-3 to task-7.
test('an agent’s runs are tasks: continued, side by side, failed, stopped', async () => {
  await using vendor = await startVendorServer()
  const application = await startApplication()
  const { page, documents } = application
  const saved = await application.request('videoModelSave', vendor.connection('ark'))
  const modelConfigId = saved.ok ? saved.value.activeId! : ''
  await application.request('agentSave', { name: '导演', modelKind: 'video', modelConfigId })
  await page.clock.install()
  // The reload serves twice: the page starts on the installed clock, and it reads the agent that
  // was saved by request, without the page.
  await page.reload()
  await page.selectOption('#tb-agent', { index: 1 })
  const tasks = async () => {
    const answer = await application.request('taskList')
    return answer.ok ? answer.value : []
  }
  // Returns only when the vendor has one more request with a body. That keeps the submissions in
  // the order of the calls, and with it the task numbers.
  const send = async (request: string) => {
    const count = vendor.requests.filter(({ body }) => body).length
    await page.fill('#chat-input', request)
    await page.press('#chat-input', 'Enter')
    await expect.poll(() => vendor.requests.filter(({ body }) => body)).toHaveLength(count + 1)
  }
  const chat = '#chat-messages'

  const files = ['1.png', '2.png', '3.jpg', '4.mp4', '5.mov'].map(name => join(documents, name))
  // Each file holds nothing but its own path as text, so only the extension tells a picture from a
  // clip.
  for (const file of files) writeFileSync(file, file)
  await page.click('#tb-files')
  await application.choose(...files)
  await page.locator('#attachment-bar .chip').nth(4).waitFor()
  vendor.outcome = 'running'
  await send('夜景')
  await pollUntil(page, '#task-list', '生视频生成中（running）…')
  vendor.outcome = 'done'
  await pollUntil(
    page,
    chat,
    /已使用 3 张参考图[\s\S]*已使用 2 段参考视频[\s\S]*夜景[\s\S]*导演✅ 生视频完成，已下载到本地：/,
  )
  await page.click('.task [data-do=continue]')
  // Its chat has told of the end, so nobody is told to look for it.
  expect((await toastsNow(page)).join()).not.toContain('正在查看其它任务')
  await send('再来')
  // One entry in the list, in round 2: continuing goes on with the same task and adds none.
  await expect.poll(() => page.clock.fastForward(8000).then(tasks)).toMatchObject([{ status: 'done', round: 2 }])
  // The files were not chosen again, yet the second round sends them too: one text, three pictures
  // and two clips make six parts.
  expect(vendor.requests.findLast(({ body }) => body)!.body.content).toHaveLength(6)
  await page.click('[data-tab=tasks]')
  await page.click('.task-open')
  await page.click('#result-body .card.file >> nth=1 >> button')
  await expect
    .poll(() => application.opened())
    .toMatchObject([{ path: expect.stringMatching(/夜景_.*result_2\.mp4$/) }])

  // While the outcome is 'running' none of the five can end, so all of them are under way when 丙
  // is stopped.
  vendor.outcome = 'running'
  for (const request of ['甲', '乙', '丙', '丁', '戊']) await send(request)
  await page.click('[data-tab=tasks]')
  await page.locator('.task', { hasText: '丙' }).locator('[data-do=stop]').click()
  await expect.poll(() => page.textContent(chat)).toContain('已停止。可凭任务号到服务商控制台取回结果：task-5')
  const pollsOfStopped = () => vendor.requests.filter(({ url }) => url.endsWith('/task-5')).length
  // Taken once the chat has told of the stop. The same count after the others have ended shows
  // that nobody asked for task-5 any more.
  const pollsAtStop = pollsOfStopped()
  vendor.outcome = 'done'
  const statuses = async () => (await page.clock.fastForward(8000).then(tasks)).map(({ status }) => status)
  // The newest task comes first: 戊, 丁, the stopped 丙, 乙, 甲, and 夜景 from the beginning.
  await expect.poll(statuses).toEqual(['done', 'done', 'stopped', 'done', 'done', 'done'])
  const root = join(documents, 'Oltrane输出文件')
  const fileOf = (request: string) =>
    join(root, readdirSync(root).find(name => name.startsWith(request))!, 'result.mp4')
  // Each folder must hold the bytes of its own task. Number 5 is left out, being the stopped 丙;
  // downloads mixed up between tasks would show here.
  expect([...'甲乙丁戊'].map(request => readFileSync(fileOf(request)))).toEqual(
    [3, 4, 6, 7].map(n => resultBytes(`task-${n}`)),
  )
  expect(pollsOfStopped()).toBe(pollsAtStop)

  // textContent gives the vendor's message with its tags, so they are shown as text and not taken
  // as markup. The second case has only a status word to report, the third an end without a
  // result.
  for (const [outcome, text] of [
    ['failed', '❌ 生视频失败：<b>违规</b>'],
    ['canceled', '❌ 生视频失败：canceled'],
    ['empty', '❌ 生视频失败：服务商已结束任务，但没有给出图片或视频'],
  ] as const) {
    vendor.outcome = outcome
    await send(outcome)
    await pollUntil(page, chat, text)
    await expect.poll(async () => (await tasks())[0]!.status).toBe('failed')
  }
})

// Plays one mishap after another with a single agent. A request with a body counts as paid for,
// and the files in the task's folder show what has arrived.
test('what is paid for arrives, and is paid for once', async () => {
  await using vendor = await startVendorServer()
  const application = await startApplication()
  const { documents } = application
  const saved = await application.request('videoModelSave', vendor.connection('ark'))
  const modelConfigId = saved.ok ? saved.value.activeId! : ''
  await application.request('agentSave', { name: '导演', modelKind: 'video', modelConfigId })
  const root = join(documents, 'Oltrane输出文件')
  const submissions = () => vendor.requests.filter(({ body }) => body).length
  // Takes application.page anew at each call, because the application is killed and started again
  // on the way. Clock, reload and choice of agent are needed again each time.
  const opened = async () => {
    const { page } = application
    await page.clock.install()
    await page.reload()
    await page.selectOption('#tb-agent', { index: 1 })
  }
  // `paid` is the number of new submissions the message may cause: 1 for a new video, 0 where the
  // round has to fetch what the vendor already has.
  const send = async (request: string, paid = 1) => {
    const before = submissions()
    await application.page.fill('#chat-input', request)
    await application.page.press('#chat-input', 'Enter')
    await expect.poll(submissions).toBe(before + paid)
  }
  const newest = async () => answered(await application.request('taskList'))[0]!
  // `hours` works as a switch: any value but 0 moves the clock by one hour per try, otherwise it
  // is 8 seconds.
  const ends = (status: string, hours = 0) =>
    expect
      .poll(() => application.page.clock.fastForward(hours ? '01:00:00' : 8000).then(newest), { interval: 5 })
      .toMatchObject({ status })
  const files = (request: string) => {
    const folder = readdirSync(root).find(name => name.startsWith(request))!
    return readdirSync(join(root, folder))
  }
  await opened()

  // Each question fails in another way, then the queue takes a day, and the file comes at the third try: first it is empty.
  const hiccups = [
    (response: ServerResponse) => response.writeHead(429).end('{"status": "failed"}'),
    (response: ServerResponse) => response.writeHead(502).end('<html>'),
    (response: ServerResponse) => response.destroy(),
  ]
  // The first download gets 200 with nothing in it, the second 502. After that the list is empty
  // and the server answers by itself.
  const lost = [200, 502]
  vendor.outcome = 'running'
  // A truthy return means that the request has been answered here; a falsy one leaves it to the
  // server. Submissions are let through, and only polls use up the hiccups.
  vendor.instead = ({ url, body }, response) => {
    if (url.includes('/files/')) return lost.length > 0 && response.writeHead(lost.shift()!).end()
    return !body && hiccups.shift()?.(response)
  }
  await send('排队')
  await pollUntil(application.page, '#task-list', '暂时查询不到，稍后再查')
  await pollUntil(application.page, '#task-list', '生视频生成中（running）…')
  // fastForward fires a due timer at most once per jump, so the day passes in 24 steps, with room
  // for polls in each.
  for (let hour = 0; hour < 24; hour++) await application.page.clock.fastForward('01:00:00')
  vendor.outcome = 'done'
  await ends('done', 1)
  // The two failed downloads may leave nothing behind, neither an empty file nor a number in the
  // name.
  expect(files('排队')).toEqual(['result.mp4'])

  // The page goes while the vendor hasn't even answered the submission.
  let answerLate = () => {}
  // Holds the submission open until answerLate is called. The id given then is that of the first
  // task, which the server knows.
  vendor.instead = ({ body }, response) => {
    if (!body) return false
    answerLate = () => response.end('{"id": "task-1"}')
    return true
  }
  await send('重载')
  // send has returned because the request was counted on arrival, not on its answer. So the page
  // is reloaded with the submission still open, and the task has to live on outside the page.
  await opened()
  answerLate()
  await ends('done')
  expect(files('重载')).toEqual(['result.mp4'])

  vendor.instead = undefined
  vendor.outcome = 'running'
  await send('重启')
  await pollUntil(application.page, '#task-list', '生视频生成中（running）…')
  // A kill leaves no time to write anything down, so the task's number must have been stored
  // before. Otherwise the next start would have nothing to ask the vendor for.
  await application.kill()
  await application.start()
  vendor.outcome = 'done'
  await opened()
  await ends('done')
  expect(files('重启')).toEqual(['result.mp4'])

  // Stopped, the task goes on at its vendor. The next round fetches what it has made, and only the one after that pays.
  vendor.outcome = 'running'
  await send('停止')
  await pollUntil(application.page, '#task-list', '生视频生成中（running）…')
  await application.page.click('#task-list [data-do=stop]')
  await ends('stopped')
  vendor.outcome = 'done'
  await application.page.click('.task [data-do=continue]')
  await send('继续', 0)
  await ends('done')
  expect(files('停止')).toEqual(['result.mp4'])
  await application.page.click('.task [data-do=continue]')
  await send('再来一段')
  await ends('done')
  // The fetched video took the plain name, as its first round had left no file. The paid one gets
  // number 2.
  expect(files('停止')).toEqual(['result.mp4', 'result_2.mp4'])

  // The key is refused while the vendor works. A new one is entered in a new connection, in the place of the old.
  vendor.outcome = 'running'
  await send('换密钥')
  // Only requests without a body are refused: the submission has gone through, so a finished video
  // waits at the vendor.
  vendor.instead = ({ body }, response) => !body && response.writeHead(401).end('{}')
  await ends('failed')
  vendor.instead = undefined
  vendor.outcome = 'done'
  answered(await application.request('videoModelRemove', modelConfigId))
  const { activeId } = answered(await application.request('videoModelSave', vendor.connection('ark')))
  const [director] = answered(await application.request('agentList'))
  // The agent keeps its id and gets only another connection, so the old task can still be
  // continued with it.
  await application.request('agentSave', { ...director!, modelConfigId: activeId! })
  await opened()
  await application.page.click('.task [data-do=continue]')
  await send('继续', 0)
  await ends('done')
  expect(files('换密钥')).toEqual(['result.mp4'])

  // The vendor calls it done a moment before it has the address.
  vendor.outcome = 'empty'
  await send('稍晚')
  const polls = () => vendor.requests.filter(({ method, url }) => method === 'GET' && !url.includes('/files/')).length
  const before = polls()
  // One empty answer must not end the task: it has to ask at least twice before the address is
  // there. In the test above, where it never comes, the same outcome ends as a failure.
  await expect.poll(() => application.page.clock.fastForward(8000).then(() => polls() - before)).toBeGreaterThan(1)
  vendor.outcome = 'done'
  await ends('done')
  expect(files('稍晚')).toEqual(['result.mp4'])

  // The download succeeds but holds a sentence. It must not be saved as a video, and the chat
  // quotes it along with the task's number.
  vendor.instead = ({ url }, response) => url.includes('/files/') && response.end('生成中，请稍后')
  await send('空话')
  await ends('failed')
  await pollUntil(
    application.page,
    '#chat-messages',
    /❌ .*不是图片或视频：生成中，请稍后\s*可凭任务号到服务商控制台取回结果：/,
  )
  vendor.instead = undefined
  await application.page.click('.task [data-do=continue]')
  await send('继续', 0)
  await ends('done')
  expect(files('空话')).toEqual(['result.mp4'])

  // A file that can't be had now is fetched by the next round; of a task that is gone another is made.
  vendor.instead = ({ url }, response) => url.includes('/files/') && response.writeHead(410).end()
  await send('过期')
  await pollUntil(application.page, '#chat-messages', /✅ 生视频完成：http.*（下载失败：下载失败（HTTP 410）/)
  // The vendor has done its part, so the task is done although no file came; the chat gives the
  // address instead.
  await expect.poll(newest).toMatchObject({ status: 'done' })
  // 过期 was the ninth submission. Polls get 404 while there are fewer than ten, so the old task is
  // gone, and the one made in its place, the tenth, is answered normally.
  vendor.instead = ({ url, body }, response) =>
    !body && !url.includes('/files/') && submissions() < 10 && response.writeHead(404).end('{}')
  await application.page.click('.task [data-do=continue]')
  await send('继续')
  await ends('done')
  expect(files('过期')).toEqual(['result.mp4'])
})

test('what the bench has paid for outlives its page, and the chat names only what was sent', async () => {
  await using vendor = await startVendorServer()
  const application = await startApplication()
  const { page, documents } = application
  const saved = await application.request('videoModelSave', vendor.connection('kling'))
  await application.request('projectCreate', { baseDir: documents, name: 'p' })
  await page.reload()
  await page.click('[data-page=videomodels]')
  await page.fill('#vm-prompt', '夜景')
  await page.click('#vm-gen')
  // The reload has to wait for this entry: it is what the new page can find the paid run by.
  await expect.poll(async () => answered(await application.request('videoModelKeptResults'))).toHaveLength(1)
  await page.reload()
  await page.locator('.toast', { hasText: '之前试生成的结果已取回' }).waitFor()
  expect(readdirSync(join(documents, 'p'))).toEqual(['result.mp4'])
  // Once fetched, the entry is gone, or the next page would fetch the same result again.
  await expect.poll(async () => answered(await application.request('videoModelKeptResults'))).toEqual([])

  const modelConfigId = saved.ok ? saved.value.activeId! : ''
  await application.request('agentSave', { name: '导演', modelKind: 'video', modelConfigId })
  await page.reload()
  await page.selectOption('#tb-agent', { index: 1 })
  const files = ['1.png', '2.png', '3.mp4'].map(name => join(documents, name))
  for (const file of files) writeFileSync(file, file)
  await page.click('#tb-files')
  await application.choose(...files)
  await page.locator('#attachment-bar .chip').nth(2).waitFor()
  await page.fill('#chat-input', '动起来')
  await page.press('#chat-input', 'Enter')
  // Three files are attached and one picture is used, so two are named as not sent. The clip is
  // one of those and may not be listed as a reference.
  await expect.poll(() => page.textContent('#chat-messages')).toMatch(/已使用 1 张参考图[\s\S]*其余 2 份素材，未发送/)
  await expect.poll(() => page.textContent('#chat-messages')).not.toContain('参考视频')
})
