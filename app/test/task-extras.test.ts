/** A local command, questions to running tasks and the export of a result, as a user meets them. */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'
import { startApplication } from './support/application'
import { chineseLeft } from './support/chinese-left'
import { startModelServer } from './support/model-server'

test('a rule from the settings runs without a model, its result is exported, and two tasks are asked at once', async () => {
  // Streams in object mode, since a piece is either a string or an object with `reasoning`. The
  // test writes to them itself and so decides when each answer grows or ends.
  const answers = { 甲: new PassThrough({ objectMode: true }), 乙: new PassThrough({ objectMode: true }) }
  await using server = await startModelServer(({ body }) => {
    // A question about a task is known by "[任务] 甲" in its second message and gets that task's
    // stream. Other requests are the tasks themselves: they stall after "writing" and so are still
    // running when they are asked about.
    const [, task] = /\[任务\] (.)/.exec(body.messages[1]!.content) ?? []
    return task ? answers[task as '甲' | '乙'] : ['writing', { stall: true }]
  })
  const application = await startApplication({ env: { QUOR_VANE_LANG: 'en' } })
  const { page, home } = application
  const connection = { name: 'M', provider: 'p', model: 'm', apiKey: 'k', baseURL: server.baseURL, standalone: true }
  await application.request('modelSave', connection)
  await page.reload()
  const send = async (request: string) => {
    await page.fill('#chat-input', request)
    await page.click('#btn-send')
    // It is enough that the entry exists; by default `waitFor` would want it visible, and the list
    // may be on a tab that isn't shown.
    await page.locator('.task-open', { hasText: request }).waitFor({ state: 'attached' })
  }

  const script = join(home, 'note.js')
  writeFileSync(script, 'require("fs").writeFileSync("note.txt", process.argv[2])')
  await page.click('[data-page=settings]')
  const rule = page.locator('#local-commands')
  await rule.locator('[name=name]').fill('Note')
  await rule.locator('[name=pattern]').fill('^note (.+)')
  await rule.locator('[name=script]').fill(script)
  // The pattern's first group goes in here: "note R&D" gives "R&D", which the script finds in
  // `process.argv[2]` and writes to `note.txt`.
  await rule.locator('[name=args]').fill('{1}')
  await rule.locator('[data-do=save]').click()
  await rule.locator('.card').waitFor()
  await page.click('[data-close]')
  await page.click('[data-mode=manual]')
  await send('note R&D')
  await expect.poll(() => page.textContent('#result-body')).toContain('note.txt')
  await expect.poll(() => page.textContent('#task-list')).toMatch(/0 ?\(local/i)
  // No request at all has reached the model server, so the rule did the work alone.
  expect(server.requests).toEqual([])

  await page.click('[data-page=export]')
  await page.click('.dialog .card')
  await expect.poll(() => chineseLeft(page)).toEqual([])
  await page.click('.dialog .btn.main')
  await page.locator('.dialog').waitFor({ state: 'detached' })
  // The "&" must stand in the file's name as the user typed it.
  expect(readdirSync(application.documents, { recursive: true }).join()).toMatch(/Export_note R&D_.*\.docx/)

  // Neither stream has ended when the second question is sent, so both are open at once. 乙 comes
  // last and is the one on show.
  for (const task of ['甲', '乙']) {
    await page.click('#tb-newtask')
    await send(task)
    await page.click('[data-tab=tasks]')
    await page.locator('.task', { hasText: task }).locator('[data-do=ask]').click()
    await page.fill('#ask-input', `<b>${task}?</b>`)
    await page.press('#ask-input', 'Enter')
  }
  answers.乙.write({ reasoning: '<i>想</i>' })
  answers.乙.write('<u>一')
  // The markup in question, reasoning and answer must appear as plain characters; as an element,
  // "<u>" would be missing from `innerText`.
  await expect.poll(() => page.innerText('.ask-text')).toBe('<u>一')
  await expect.poll(() => page.textContent('#ask-answer')).toMatch(/<b>乙\?<\/b>[\s\S]*<i>想<\/i>/)
  // Turns the fold over from its first state. That state, the half-written question and the
  // selection below must all outlast the next piece of the answer.
  await page.click('#ask-answer summary')
  const isOpen = () => page.locator('#ask-answer details').evaluate((fold: HTMLDetailsElement) => fold.open)
  const wasOpen = await isOpen()
  await page.fill('#ask-input', 'half')
  // Selects the text shown so far, "<u>一", which must still be selected after "二" has been added
  // behind it.
  await page.locator('.ask-text').evaluate(text => getSelection()!.selectAllChildren(text.firstChild!))
  answers.乙.write('二')
  // 甲 ends while 乙 is on show, so its answer is announced by a toast instead of taking the other's
  // place.
  answers.甲.end('甲的回答')
  await expect.poll(() => page.innerText('.ask-text')).toBe('<u>一二')
  await expect.poll(isOpen).toBe(wasOpen)
  await expect.poll(() => page.inputValue('#ask-input')).toBe('half')
  await expect.poll(() => page.evaluate(() => String(getSelection()))).toContain('<u>一')
  await page.locator('.toast', { hasText: 'has been answered (task: 甲)' }).waitFor()
  await expect.poll(() => chineseLeft(page)).toEqual([])

  // Stops only the answer to the question; the task that was asked about must go on running.
  await page.click('#btn-ask-stop')
  await expect.poll(() => page.innerText('.ask-head')).toContain('Answer stopped')
  await expect.poll(() => page.innerText('#ask-target')).toContain('running')
  await page.click('[data-tab=tasks]')
  // The answer that arrived out of sight has been kept and is there when its task is opened.
  await page.click('.task-open:text("甲")')
  await expect.poll(() => page.innerText('.ask-text')).toBe('甲的回答')
})
