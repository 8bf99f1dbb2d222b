/*
 * Drives the task list in a real page whose backend calls are answered by each test. The answers
 * read a local list of tasks, so assigning a new one changes what the page gets at its next
 * reading, and a pushed end of a task makes it read again. What the page called is checked through
 * the record of asked calls, and what the user sees through toasts, cards and bars. As drawing is
 * delayed and batched, most expectations poll until the page has caught up.
 */
import { expect, test } from 'vitest'
import { openPage } from '../../../../test/support/page-window'
import { summaryOf } from '../../../../test/support/tasks'
import { toastsNow } from '../../../../test/support/toasts'

/**
 * Ids run from t0 to t(count - 1). No status is given, and the tests count on these tasks being
 * finished, with a continue button or a checkbox.
 */
const many = (count: number) => Array.from({ length: count }, (_, index) => summaryOf(`t${index}`))

test('while tasks run, the list of hundreds leaves scroll position, focus and half a click alone', async () => {
  // The card of t200 is the 202nd, after a and t0 to t199. Cards come 50 a frame, so it belongs to
  // the fifth batch, and scrolling to it waits until it is there.
  let tasks = [summaryOf('a', { status: 'running' }), ...many(400)]
  const { page, push } = await openPage({ answers: { taskList: () => tasks } })
  const button = page.locator('[data-id=t200] [data-do=continue]')
  await button.scrollIntoViewIfNeeded()
  await button.focus()
  // The height is taken before the list changes, to be compared with the one after the redraws.
  const { y } = (await button.boundingBox())!
  await button.hover()
  // Pressed here and released after both redraws. The browser makes a click of the two only if the
  // button is still the same element, so a card that was replaced would lose it.
  await page.mouse.down()

  await push('task', { taskId: 'a', stepIndex: 0, stepStart: { agentName: '写手', modelLabel: 'glm' } })
  await expect.poll(() => page.textContent('[data-id=a]')).toContain('第 1 步')
  // One new task comes in above and ten drop out at the end, so everything between would move down
  // by a card if the scroll position weren't corrected.
  tasks = [summaryOf('b'), summaryOf('a'), ...many(400).slice(0, 390)]
  await push('task', { taskId: 'a', taskEnd: { status: 'done', error: '' } })
  await page.locator('[data-id=b]').waitFor({ state: 'attached' })
  // b and a, and t0 to t389: 2 + 390. It shows that the new list has been drawn completely before
  // position and focus are compared.
  await expect.poll(() => page.locator('.task').count()).toBe(392)
  await expect.poll(async () => (await button.boundingBox())!.y).toBe(y)
  await expect.poll(() => button.evaluate(element => element === document.activeElement)).toBe(true)

  await page.mouse.up()
  // The click that began before the redraws has reached its task.
  await expect.poll(() => button.innerText()).toBe('✓ 已选为续接目标（点击取消）')
})

test('what the window has seen of a task goes with it', async () => {
  let tasks = many(50)
  const { page, push } = await openPage({ answers: { taskList: () => tasks } })
  // The heap is measured over the browser's debugging protocol, which Playwright offers for
  // Chromium.
  const session = await page.context().newCDPSession(page)
  const megabytes = async () => {
    // Garbage is collected first, so that the figure tells what is still referenced and not what
    // merely awaits collection.
    await session.send('HeapProfiler.collectGarbage')
    return (await session.send('Runtime.getHeapUsage')).usedSize / 1e6
  }
  await expect.poll(() => page.locator('.task').count()).toBe(50)
  const before = await megabytes()
  await page.evaluate(
    ids => {
      // Each text has 100,000 characters of two bytes, about 0.2 MB, so the 50 tasks together hold
      // about 10 MB.
      const event = { type: 'assistant/chunk', data: { chunk: { type: 'text-delta', text: '字'.repeat(100_000) } } }
      for (const taskId of ids) {
        // Parsed, as the bridge does: a text of the document's own isn't counted.
        const payload = JSON.parse(JSON.stringify({ taskId, stepIndex: 0, event }))
        window.dispatchEvent(new CustomEvent('pushed', { detail: { event: 'task', payload } }))
      }
    },
    tasks.map(({ id }) => id),
  )
  // Shows first that the texts really are kept and counted, a little under the expected 10 MB.
  // Otherwise the later fall would prove nothing.
  await expect.poll(megabytes).toBeGreaterThan(before + 9)
  // The end of one task is enough: it has the list read again, and with an empty list the records
  // of all 50 go.
  tasks = []
  await push('task', { taskId: 't0', taskEnd: { status: 'done', error: '' } })
  await expect.poll(megabytes).toBeLessThan(before + 2)
})

test('several finished tasks are deleted at once, running ones are left alone', async () => {
  let tasks = [
    summaryOf('runs', { status: 'running' }),
    summaryOf('done'),
    summaryOf('failed', { status: 'failed' }),
    summaryOf('kept', { status: 'stopped' }),
  ]
  const { page, asked, toast } = await openPage({
    answers: {
      taskList: () => tasks,
      // Refuses by id and takes the others out of the list, so the next reading shows what really
      // went.
      taskDelete: (id: string) => {
        if (id === 'failed') return { ok: false, message: '任务运行中，无法删除（请先停止）' }
        tasks = tasks.filter(task => task.id !== id)
        return { ok: true }
      },
    },
  })
  const bar = page.locator('#task-manage-bar')
  const all = bar.locator('[data-do=all]')
  await page.click('text=🗑 多选删除')
  // The running task has no checkbox, so four cards give three.
  await expect.poll(() => page.locator('.task input').count()).toBe(3)
  // In selection mode a press on a card toggles it, but a running one is passed over and the count
  // stays at 0.
  await page.click('[data-id=runs]')
  await expect.poll(() => bar.innerText()).toContain('已选 0 个任务')
  await expect.poll(() => bar.locator('text=删除选中').isDisabled()).toBe(true)
  await all.check()
  await expect.poll(() => bar.innerText()).toContain('已选 3 个任务')
  // A press on the card, not on its box, takes it out again. With 2 of 3 selected the box for all
  // loses its tick.
  await page.click('[data-id=kept]')
  await expect.poll(() => all.isChecked()).toBe(false)

  await bar.locator('text=删除选中').click()
  await page.click('[role=alertdialog] .main')
  await expect.poll(toast).toBe('已删除 1 个任务，1 个删除失败')
  // The ids are asked for one by one in the order of the list, and the refusal of the last is what
  // makes the toast say 1 and 1.
  expect(asked.filter(({ name }) => name === 'taskDelete').map(({ args }) => args[0])).toEqual(['done', 'failed'])
  await expect.poll(() => page.locator('.task').count()).toBe(3)
  // The bar is back to its first form: selection mode ends as soon as the deletion is confirmed.
  await expect.poll(() => bar.innerText()).toContain('多选删除')
})

test('a task that refuses to stop says why, and is not deleted', async () => {
  const { page, asked, toast } = await openPage({
    answers: {
      taskList: () => [summaryOf('a', { status: 'running' })],
      taskStop: () => ({ ok: false, message: '任务不在运行中' }),
    },
  })
  await page.click('[data-do=stop]')
  await expect.poll(toast).toBe('任务不在运行中')
  // A refused stop must free the button again, or the user couldn't try once more.
  await expect.poll(() => page.locator('[data-do=stop]').isEnabled()).toBe(true)
  await page.click('[data-do=delete]')
  await expect.poll(() => page.innerText('[role=alertdialog]')).toContain('该任务正在运行，将先停止再删除。确定继续？')
  await page.click('[role=alertdialog] .main')
  // The first request came from the stop button, the second from the deletion, which stops a
  // running task first and gives up when that is refused.
  await expect.poll(() => asked.filter(({ name }) => name === 'taskStop').length).toBe(2)
  expect(asked.map(({ name }) => name)).not.toContain('taskDelete')
  await expect.poll(() => page.locator('.task').count()).toBe(1)
})

test('one task at a time is continued, and a deleted one no longer is', async () => {
  let tasks = [summaryOf('a'), summaryOf('b', { round: 2 })]
  const { page, push, toast } = await openPage({
    answers: {
      taskList: () => tasks,
      taskDelete: () => {
        tasks = tasks.slice(0, 1)
        return { ok: true }
      },
    },
  })
  await page.click('[data-id=a] [data-do=continue]')
  await page.click('[data-id=b] [data-do=continue]')
  await expect.poll(toast).toContain('已选「任务 b」为续接目标：下一次发送将作为该任务第 3 轮继续完善')
  // Reading an attribute fails in Playwright if several cards match, so this also proves that a is
  // no longer marked.
  await expect.poll(() => page.locator('.task', { hasText: '已选为续接目标' }).getAttribute('data-id')).toBe('b')
  const bar = page.locator('#cont-bar')
  await expect.poll(() => bar.innerText()).toContain('「任务 b」第 3 轮续接修改')

  await bar.locator('text=取消续接').click()
  await bar.waitFor({ state: 'hidden' })
  // The round is 3 now, as if the task had been continued elsewhere. The next round must follow
  // the new list: 3 + 1 = 4.
  tasks = [tasks[0]!, summaryOf('b', { round: 3 })]
  await push('task', { taskId: 'b', taskEnd: { status: 'done', error: '' } })
  // Waits for the new summary on the card. Pressed earlier, the button would still count from
  // round 2.
  await page.locator('[data-id=b]', { hasText: '共 3 轮' }).waitFor({ state: 'attached' })
  await page.click('[data-id=b] [data-do=continue]')
  await expect.poll(() => bar.innerText()).toContain('「任务 b」第 4 轮续接修改')
  await page.click('[data-id=b] [data-do=delete]')
  await page.click('[role=alertdialog] .main')
  // The deletion cleared the continuation, so its bar goes without being cancelled by hand.
  await bar.waitFor({ state: 'hidden' })
})

test('a running task that is deleted is not said to be missing, though its end asks for its details', async () => {
  let tasks = [summaryOf('a', { status: 'running' })]
  // Two gates fix the order of events: the details are refused once the deletion is through, and
  // the check waits until that refusal has been given.
  const [deleted, refused] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const { page, push } = await openPage({
    answers: {
      taskList: () => tasks,
      taskGet: async () => {
        await deleted.promise
        // Put off to a later turn of the event loop, so that the error is thrown before the test
        // goes on.
        setImmediate(refused.resolve)
        throw new Error('任务不存在')
      },
      // The end is pushed before the stop is answered. The page thus asks for the details of a
      // task that is about to be deleted.
      taskStop: () =>
        push('task', { taskId: 'a', taskEnd: { status: 'stopped', error: '' } }).then(() => ({ ok: true })),
      taskDelete: () => {
        tasks = []
        return { ok: true }
      },
    },
  })
  await page.click('.task-open')
  await page.click('.task [data-do=delete]')
  await page.getByRole('button', { name: '删除', exact: true }).click()
  // The deletion has gone through by now, and the request for details is still held back.
  await page.locator('.toast', { hasText: '任务已删除' }).waitFor()
  deleted.resolve()
  await refused.promise
  await page.click('[data-tab=tasks]')
  expect(await toastsNow(page, '.error')).toEqual([])
})
