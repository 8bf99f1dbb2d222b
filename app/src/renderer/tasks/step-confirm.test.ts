/*
 * Runs the page against scripted answers and checks both ways in which a step asks for a decision.
 * The first test starts with a task that already waits and follows a refused answer until the task
 * is stopped. The second pushes checks for two tasks, of which one is open in the chat, and sees
 * that they lead to an offer there and a toast for the other, not to a dialog.
 */
import { expect, test } from 'vitest'
import { openPage } from '../../../test/support/page-window'
import { summaryOf } from '../../../test/support/tasks'
import type { StepFileCheck } from '../../shared/tasks'

test('the stop of a dialog that has outlasted its wait still stops the task', async () => {
  // Used for before and after alike, so the step counts as having changed nothing.
  const file = { exists: true, size: 1, mtimeMs: 1, hash: 'a' }
  const awaitedCheck = {
    name: '方案.docx',
    path: '/方案.docx',
    before: file,
    after: file,
    extraSaves: [],
    fakeDocx: [],
  }
  const { page, asked } = await openPage({
    answers: {
      // The check comes with the list, so the dialog opens as the page loads and no push is
      // needed.
      taskList: () => [{ ...summaryOf('a', { status: 'running' }), awaitedCheck }],
      // The call itself succeeds and only its value refuses. That refusal is what makes the page
      // call taskStop.
      taskConfirmStep: () => ({ ok: false, message: '该任务当前不在等待确认状态' }),
      taskStop: () => ({ ok: true }),
    },
  })
  await page.click('.dialog [data-do=stop]')
  await expect.poll(() => asked.filter(({ name }) => name === 'taskStop')).toMatchObject([{ args: ['a'] }])
})

test('what a single agent has changed is asked about below its answer, and nowhere else', async () => {
  const tasks = ['a', 'b'].map(id => summaryOf(id, { status: 'running', message: `要求${id}` }))
  const answers = { taskList: () => tasks, taskConfirmStep: () => ({ ok: true }) }
  const { page, push, asked, toast } = await openPage({ answers })
  // Makes a the current task. The check of b, pushed first, therefore has to show itself by a
  // toast and on its card.
  await page.click('.card.task >> text=要求a')
  // It is the original that turns a check into an offer in the chat; without one a dialog would
  // open.
  const stepFileCheck = { name: '合同.docx', path: '/合同.docx', changed: true, original: '/改动前备份/合同.docx' }
  await push('task', { taskId: 'b', stepIndex: 0, stepFileCheck: stepFileCheck as StepFileCheck })
  expect(await toast()).toContain('要求b')
  await expect.poll(() => page.innerText('.card.task:has-text("要求b")')).toContain('等你确认')
  await push('task', { taskId: 'a', stepIndex: 0, stepFileCheck: stepFileCheck as StepFileCheck })
  const offer = page.locator('#chat-messages .offer')
  await expect.poll(() => offer.innerText()).toContain('合同.docx 已改好。改动前的版本在：/改动前备份/合同.docx')
  await expect.poll(() => page.innerText('#process-head')).toContain('等你确认')
  await expect.poll(() => page.locator('.dialog').count()).toBe(0)
  await offer.locator('[data-do=stop]').click()
  await expect.poll(() => offer.isVisible()).toBe(false)
  const decided = () => asked.filter(({ name }) => name === 'taskConfirmStep').map(({ args }) => args)
  await expect.poll(decided).toEqual([[{ taskId: 'a', action: 'stop' }]])
  // The runner tells the end when the change is gone, and once more when the round is over.
  const taskEnd = { status: 'stopped' as const, error: '已按你的要求撤回本次改动' }
  // Sent twice to see that the page tells the end in the words of the error and adds no general
  // notice of a stop.
  for (const _ of [1, 2]) await push('task', { taskId: 'a', taskEnd })
  const chat = () => page.innerText('#chat-messages')
  await expect.poll(chat).toContain(taskEnd.error)
  expect(await chat()).not.toMatch(/已改好|任务已停止/)
})
