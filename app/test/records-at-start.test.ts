/** The user's records at a start that can't open them: the window says so, and nothing is lost. */
import { readdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startApplication } from './support/application'
import { refuseFile, refuseRecord } from './support/folder-common'

const workflows = {
  workflows: [{ id: 'w', name: '月报', steps: [{ type: 'agent', agentId: 'a' }], createdAt: 1, updatedAt: 1 }],
}

/**
 * Names only, so comparing two of these lists shows whether a record was added, removed or
 * renamed.
 */
const recordFiles = (folder: string) => readdirSync(folder).filter(name => /\.enc$|^vault/.test(name))

test('in a folder from another account the user starts empty, and has everything back once its key is there', async () => {
  const application = await startApplication({ records: { workflows } })
  const { home, userDataDir } = application
  await application.stop()
  const key = join(home, '.local', 'share', 'Oltrane', 'protector.key')
  // Moved while the application is stopped, and kept, so that the same key can return at the end.
  renameSync(key, `${key}.away`)
  const files = recordFiles(userDataDir)

  await application.start()
  const question = application.page.getByRole('dialog', { name: '数据打不开' })
  await question.getByText(`缺少密钥文件：${key}`).waitFor()
  await question.getByRole('button', { name: '重试' }).click()
  await question.getByText('所以软件没有继续启动').waitFor()
  // Neither the failed start nor the second try may touch the records, as the user hasn't decided
  // yet.
  expect(recordFiles(userDataDir)).toEqual(files)
  // The press is handed over as a function, so that waiting for the new window begins before it
  // can open.
  await application.nextWindow(() => question.getByRole('button', { name: '从空白开始' }).click())
  expect(await application.request('workflowList')).toMatchObject({ ok: true, value: [] })
  await application.stop()

  // The blank start has made a key of its own. rmSync would throw if there were none, and it has
  // to make room for the old one.
  rmSync(key)
  renameSync(`${key}.away`, key)
  await application.start()
  // The old record is back, so the blank start in between has not written over it.
  expect(await application.request('workflowList')).toMatchObject({ ok: true, value: [{ name: '月报' }] })
})

test('one record that is refused is named in the window, and no save replaces it; a refused key only wants another try', async () => {
  const application = await startApplication({ records: { workflows } })
  await application.stop()
  const endRecord = refuseRecord(application.userDataDir, 'workflows')

  await application.start()
  const told = application.page.getByRole('dialog', { name: '部分数据打不开' })
  await told.getByText('「多Agent编排记录」现在读不出来').waitFor()
  await told.getByRole('button', { name: '知道了' }).click()
  const add = () => application.request('workflowSave', { name: '周报', steps: workflows.workflows[0]!.steps as never })
  // If this save went through, a list with only 周报 would replace the one that can't be read, and
  // 月报 would be lost.
  expect(await add()).toMatchObject({ ok: false })
  endRecord()
  // The same save works as soon as the record can be read, without a restart, and adds to what was
  // there.
  expect(await add()).toMatchObject({ ok: true, value: [{ name: '月报' }, { name: '周报' }] })
  await application.stop()

  // The same with the key of all of them.
  const end = refuseFile(join(application.home, '.local', 'share', 'Oltrane', 'protector.key'))
  await application.start()
  const question = application.page.getByRole('dialog', { name: '数据打不开' })
  await question.getByText('文件的位置上是一个文件夹').waitFor()
  // The obstacle goes away while the question is still open, so trying again is enough. Both
  // records are there, with no blank start between.
  end()
  await application.nextWindow(() => question.getByRole('button', { name: '重试' }).click())
  expect(await application.request('workflowList')).toMatchObject({
    ok: true,
    value: [{ name: '月报' }, { name: '周报' }],
  })
})
