import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { scratchDir } from '../../../test/support/scratch'
import type { AppWindow, OpenDialog } from '../../shell/contract'
import { createServices } from '../services'
import { createRequests } from '.'

afterEach(() => void vi.unstubAllEnvs())

function application({ chosen = [] as string[], problem = '' } = {}) {
  const userDataDir = scratchDir()
  // Some services keep files there, and a reset deletes them.
  vi.stubEnv('QUOR_VANE_DSH_HOME', join(userDataDir, 'backend'))
  const opened: string[] = []
  const dialogs: OpenDialog[] = []
  const services = createServices({
    userDataDir,
    log: () => {},
    emit: () => {},
    secretProtector: () => ({ seal: text => Buffer.from(text), unseal: sealed => sealed.toString() }),
  })
  const window: Partial<AppWindow> = {
    openDialog: async dialog => {
      dialogs.push(dialog)
      return chosen
    },
  }
  const requests = createRequests(services, {
    getWin: () => window as AppWindow,
    leave: async () => {},
    openExternal: async address => void opened.push(address),
    openPath: async path => {
      opened.push(path)
      return problem
    },
  })
  return { userDataDir, opened, dialogs, services, requests }
}

test('the page logs its errors in bounded entries', () => {
  const { requests, userDataDir } = application()
  requests.uiLog({ msg: 'm'.repeat(5000) })
  requests.uiLog({ level: 'error', msg: 'x', stack: 's'.repeat(5000) })
  const [first, second, stack] = readFileSync(join(userDataDir, 'ui-error.log'), 'utf8').split('\n')
  expect(first).toMatch(/^\[\d{4}-\d\d-\d\dT[\d:.]+Z\] info m{2000}$/)
  expect(second).toMatch(/Z\] error x$/)
  expect(stack).toBe('s'.repeat(4000))
})

test('an image is answered as a data address, up to 3 MB', async () => {
  const { requests, userDataDir } = application()
  const image = join(userDataDir, 'a.b.JPG')
  writeFileSync(image, Buffer.alloc(3 * 1024 * 1024, 1))
  expect(await requests.settingsReadImage(image)).toMatch(/^data:image\/jpeg;base64,AQEB/)
  writeFileSync(image, Buffer.alloc(3 * 1024 * 1024 + 1))
  await expect(requests.settingsReadImage(image)).rejects.toThrow('图片过大')
  await expect(requests.settingsReadImage('/etc/logo.svg')).rejects.toThrow('仅支持图片文件')
})

test('the audit log is answered from its end', () => {
  const { requests, userDataDir } = application()
  const tail = (limit?: number) => {
    const { total, records } = requests.scriptGuardAudit(limit)
    return [total, records.length, (records[0] as unknown as { n: number } | undefined)?.n]
  }
  expect(tail()).toEqual([0, 0, undefined])
  const lines = Array.from({ length: 600 }, (_none, n) => JSON.stringify({ n }))
  writeFileSync(join(userDataDir, 'script-guard-audit.log'), `${lines.join('\n')}\nbroken\n`)
  expect(tail()).toEqual([600, 100, 599])
  expect(tail(0)).toEqual([600, 100, 599])
  expect(tail(1000)).toEqual([600, 500, 599])
  expect(tail(-5)).toEqual([600, 1, 599])
})

test('a refusal of the settings is a failure, and a success the list alone', () => {
  const { requests } = application()
  expect(() => requests.localCommandsSave({})).toThrow('规则不完整')
  expect(requests.localCommandsSave({ pattern: 'a', script: '/a.py' })).toMatchObject([{ pattern: 'a' }])
  expect(() => requests.scriptWhitelistRemove('/a.py')).toThrow('该脚本不在白名单中')
})

test.each([
  [' HTTPS://example.com/a', 'HTTPS://example.com/a'],
  ['ftp://example.com', undefined],
  ['example.com', undefined],
  ['javascript:alert(1)//http://', undefined],
])('the address %j opens as %j', async (address, expected) => {
  const { requests, opened } = application()
  if (expected) expect(await requests.openExternal(address)).toBe(true)
  else await expect(requests.openExternal(address)).rejects.toThrow('仅支持打开 http/https 链接')
  expect(opened).toEqual(expected ? [expected] : [])
})

test('a path that cannot be opened says why', async () => {
  const { requests } = application({ problem: '没有程序' })
  await expect(requests.openPath('/a.xyz')).rejects.toThrow('无法打开：没有程序')
  await expect(requests.openPath('')).rejects.toThrow('路径为空')
})

test('dialogs answer what was chosen, and a cancelled one its own nothing', async () => {
  const { requests, dialogs } = application({ chosen: ['/a', '/b'] })
  expect(await requests.pickFile({ title: '选脚本' })).toBe('/a')
  expect(await requests.pickFiles()).toEqual(['/a', '/b'])
  expect(dialogs).toMatchObject([
    { title: '选脚本', choose: 'file' },
    { title: '选择文件', several: true, filters: { length: 7 } },
  ])
  const cancelled = application().requests
  expect(await cancelled.pickFolder()).toBeNull()
  expect(await cancelled.pickFiles()).toEqual([])
})

test('an answer to a step fails when it is about no task at all', () => {
  const { requests } = application()
  expect(() => requests.taskConfirmStep()).toThrow('任务不存在')
  expect(() => requests.taskAttachMainFile()).toThrow('任务不存在')
})

test('a reset clears what it is asked to', async () => {
  const { requests, services, userDataDir } = application()
  await requests.projectCreate({ baseDir: userDataDir, name: 'a' })
  expect(await requests.appReset({})).toEqual({ ok: true })
  expect(services.projects.list().projects).toHaveLength(1)
  await requests.appReset({ projects: true })
  expect(services.projects.list().projects).toEqual([])
})
