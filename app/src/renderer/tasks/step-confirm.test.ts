import { expect, test } from 'vitest'
import { openPage } from '../../../test/support/page-window'
import { summaryOf } from '../../../test/support/tasks'

test('the stop of a dialog that has outlasted its wait still stops the task', async () => {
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
      taskList: () => [{ ...summaryOf('a', { status: 'running' }), awaitedCheck }],
      taskConfirmStep: () => ({ ok: false, message: '该任务当前不在等待确认状态' }),
      taskStop: () => ({ ok: true }),
    },
  })
  await page.click('.dialog [data-do=stop]')
  await expect.poll(() => asked.filter(({ name }) => name === 'taskStop')).toMatchObject([{ args: ['a'] }])
})
