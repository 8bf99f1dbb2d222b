/*
 * Runs the update and notice services against a cloud server that a test starts for itself, and
 * looks at their answers, their log and the number of requests that arrive. Both services come
 * from one helper and share its log. They ask for the base address at each check, so a test can
 * move them to another server midway. The comparison of versions is tested alone, without a
 * server.
 */
import type { ServerResponse } from 'node:http'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startCloudServer } from '../../../test/support/cloud-server'
import { AppUpdateService, compareVersions } from './app-update'
import { NoticeService } from './notice'

const UPDATE = '/api/v1/app/update'
const NOTICE = '/api/v1/app/notice'

function readers(base: { address: string }, site = '') {
  vi.stubEnv('OLTRANE_SITE', site)
  onTestFinished(() => void vi.unstubAllEnvs())
  const logged: string[] = []
  const deps = { getServerBase: () => base.address, log: (line: string) => logged.push(line) }
  return { update: new AppUpdateService(deps), notice: new NoticeService(deps), logged }
}

test('an answer is kept for a while, for its own address, unless the check is forced', async () => {
  await using cloud = await startCloudServer({ [UPDATE]: { data: { version: 'v4.15.0' } } })
  const base = { address: '' }
  const { update, notice, logged } = readers(base)
  // With neither a server nor a site to ask, both answer "none", and nothing is logged because
  // nothing has failed.
  expect(await update.check()).toMatchObject({ source: 'none', url: 'https://oltrane.example/#download' })
  expect(await notice.check()).toMatchObject({ source: 'none', items: [] })
  expect(logged).toEqual([])
  base.address = `${cloud.address}//`
  expect(await update.check()).toMatchObject({
    latest: '4.15.0',
    hasNew: true,
    source: 'server',
    message: expect.stringContaining('最新 v4.15.0，本机 v4.14.1'),
  })
  // The second check is answered from memory, so the count stays at 1. The forced one sends a
  // second request, and its fresh answer has no "cached" mark.
  expect([(await update.check()).cached, cloud.requests.length]).toEqual([true, 1])
  expect([(await update.check({ force: true })).cached, cloud.requests.length]).toEqual([undefined, 2])
})

test.each([
  ['status 500', (response: ServerResponse) => response.writeHead(500).end()],
  ['a web page', (response: ServerResponse) => response.end('<html>')],
  ['a body that stalls', (response: ServerResponse) => response.write('{"latest":')],
  ['a list in the place of the wrapped document', { data: [], newVersion: '9' }],
  ['no version', { latest: 'beta', items: 7 }],
])('after %s the site is asked, and there are no notices', async (_what, answer) => {
  await using cloud = await startCloudServer({
    [UPDATE]: answer,
    [NOTICE]: answer,
    '/update.json': { latest: '4.14.1.0' },
  })
  const { update, notice } = readers(cloud, cloud.address)
  expect(await Promise.all([update.check(), notice.check()])).toMatchObject([
    { source: 'site', hasNew: false, message: '' },
    { ok: true, items: [] },
  ])
})

test.each([
  ['4.14.1-beta', '4.14.1', 0],
  ['v4.15', '4.14.9', 1],
  ['4.2.9', '4.2.10', -1],
  [undefined, 0, 0],
])('%s against %s', (a, b, order) => {
  expect(compareVersions(a, b)).toBe(order)
})
