import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { folderCommon } from '../../../test/support/folder-common'
import { scratchDir } from '../../../test/support/scratch'
import { applicationDataRoot, resolveUserDataDir } from '../../system/folders'
import { SettingsService } from '../settings'
import { migrateUserData, migrateUserDataDir } from './userdata-migrate'

afterEach(() => void vi.unstubAllEnvs())

/** Another program may hold a file open, which only Windows does for real. */
vi.mock('node:fs', async original => {
  const fs = await original<typeof import('node:fs')>()
  const copyFileSync = (from: string, to: string) => {
    if (from.includes('held-open')) throw new Error('EBUSY: resource busy or locked')
    fs.copyFileSync(from, to)
  }
  return { ...fs, copyFileSync }
})

function folders(contents: Record<string, string[]>) {
  const root = scratchDir()
  for (const [folder, files] of Object.entries(contents)) {
    mkdirSync(join(root, folder))
    for (const file of files) writeFileSync(join(root, folder, file), `${folder}/${file}`)
  }
  const lines: string[] = []
  const current = join(root, 'Now')
  const migrate = () => migrateUserData(current, root, ['Newest', 'Older', 'Now'], line => lines.push(line))
  return { root, current, lines, migrate }
}

test('the latest old folder is copied once, and stays as it was', () => {
  const { root, current, lines, migrate } = folders({
    Now: ['app.log'],
    Newest: ['vault.key', 'settings.enc', 'app.log', '.hidden'],
    Older: ['vault.key', 'old.enc'],
  })
  mkdirSync(join(root, 'Newest', 'Cache'))
  expect(migrate()).toEqual({
    migrated: true,
    reason: 'migrated',
    from: join(root, 'Newest'),
    currentDir: current,
    files: 2,
  })
  expect(readdirSync(current).sort()).toEqual(['app.log', 'settings.enc', 'vault.key'])
  expect(readFileSync(join(current, 'app.log'), 'utf8')).toBe('Now/app.log')
  expect(readFileSync(join(root, 'Newest', '.migrated-to-Now'), 'utf8')).toMatch(/^migrated to .*Now at \d{4}-.*Z\n$/)
  expect(readdirSync(join(root, 'Newest'))).toHaveLength(6)
  expect(lines).toEqual([`[main] userData migrated: ${join(root, 'Newest')} -> ${current} (files=2)`])
  expect(migrate().reason).toBe('current-dir-has-data')
})

test.each([
  ['the new folder holds data', { Now: ['a.enc'], Newest: ['vault.key'] }, 'current-dir-has-data'],
  ['any old folder has a marker', { Newest: ['vault.key'], Older: ['.migrated-to-Earlier'] }, 'already-migrated'],
  ['there is none', { Newest: ['notes.txt'] }, 'no-legacy-data'],
  ['its key is missing', { Newest: ['a.enc'], Older: ['vault.key', 'b.enc'] }, 'no-migratable-data'],
])('nothing is copied when %s', (_what, contents, reason) => {
  const { root, current, migrate } = folders(contents)
  const before = readdirSync(root, { recursive: true }).filter(name => name !== 'Now')
  expect(migrate()).toMatchObject({ migrated: false, reason })
  expect(readdirSync(root, { recursive: true }).filter(name => name !== 'Now')).toEqual(before)
  expect(existsSync(current) ? readdirSync(current) : []).toEqual((contents as { Now?: string[] }).Now ?? [])
})

test('a record that cannot be copied is left out and named', () => {
  const { current, lines, migrate } = folders({ Newest: ['vault.key', 'a.enc', 'held-open.enc'] })
  expect(migrate()).toMatchObject({ migrated: true, files: 2 })
  expect(readdirSync(current).sort()).toEqual(['a.enc', 'vault.key'])
  expect(lines[0]).toContain('held-open.enc')
})

test('the settings of the old folder are there at the first start', () => {
  vi.stubEnv('XDG_CONFIG_HOME', scratchDir())
  vi.stubEnv('APPDATA', process.env.XDG_CONFIG_HOME)
  vi.stubEnv('QUOR_VANE_USER_DATA', undefined)
  const oldFolder = join(applicationDataRoot(), 'QuorvaneAgent')
  const old = folderCommon(oldFolder)
  old.storeWrite(old.secretProtector(), 'settings', { appTitle: '旧标题' })

  const settings = () => {
    migrateUserDataDir(() => {})
    return new SettingsService({ ...folderCommon(resolveUserDataDir()), getUserDataDir: resolveUserDataDir })
  }
  expect(settings().get().appTitle).toBe('旧标题')
  if (process.platform !== 'win32') expect(statSync(oldFolder).mode & 0o077).toBe(0)
  settings().set({ appTitle: '新标题' })
  expect(settings().get().appTitle).toBe('新标题')
})

test('a start that was ended in the middle is made good by the next', () => {
  const { root, current, migrate } = folders({ Newest: ['vault.key', 'a.enc', 'b.enc'] })
  // Ended while copying: what had gathered counts for nothing.
  mkdirSync(join(current, '.migrating'), { recursive: true })
  writeFileSync(join(current, '.migrating', 'a.enc'), 'half')
  expect(migrate()).toMatchObject({ migrated: true, files: 3 })
  expect(readFileSync(join(current, 'a.enc'), 'utf8')).toBe('Newest/a.enc')

  // Ended while the copies took their places.
  mkdirSync(join(current, '.migrating-complete'))
  renameSync(join(current, 'b.enc'), join(current, '.migrating-complete', 'b.enc'))
  expect(migrate()).toMatchObject({ reason: 'current-dir-has-data' })
  expect(readdirSync(current).sort()).toEqual(['a.enc', 'b.enc', 'vault.key'])
  expect(readdirSync(root).sort()).toEqual(['Newest', 'Now'])
})
