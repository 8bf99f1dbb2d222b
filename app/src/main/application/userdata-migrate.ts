/**
 * The product's name has changed, and with it the folder in which its data lies. At the first start under the new name
 * the records of the latest old folder are copied into the new one. The old folder gains a marker, and is closed to others:
 * the texts of knowledge bases lie there still.
 */
import { copyFileSync, existsSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import type { Log } from '../../system/common'
import { applicationDataRoot, closedToOthers, defaultUserDataDir } from '../../system/folders'
import { KEY_FILE, RECORD_ENDING } from '../../system/key-vault'
import { namesInSync } from '../../system/lenient-files'
import { ensureDir } from '../../system/util'

const LEGACY_NAMES = ['Ostraven', 'QuorvaneAgent', 'quor-vane-agent']
const MARKER_PREFIX = '.migrated-to-'

/** Copies gather in the first folder. Renamed to the second they are complete and only lack their places. */
const GATHERING = '.migrating'
const COMPLETE = '.migrating-complete'

interface MigrationResult {
  migrated: boolean
  reason: string
  from?: string
  currentDir: string
  files?: number
}

/** The start-up step. A folder that somebody chose is never migrated into. */
export function migrateUserDataDir(log: Log): void {
  if (process.env.QUOR_VANE_USER_DATA) return
  for (const folder of LEGACY_NAMES.map(name => join(applicationDataRoot(), name))) {
    if (existsSync(folder)) closedToOthers(folder)
  }
  const { migrated, reason, currentDir } = migrateUserData(
    defaultUserDataDir(),
    applicationDataRoot(),
    LEGACY_NAMES,
    log,
  )
  if (!migrated) log(`[main] userData migrate skipped: ${reason} (${currentDir})`)
}

/** Never throws: the start goes on in every case. */
export function migrateUserData(
  currentDir: string,
  appDataDir: string,
  legacyNames: readonly string[],
  log: Log,
): MigrationResult {
  const skipped = (reason: string, from?: string): MigrationResult => ({ migrated: false, reason, from, currentDir })
  try {
    // An earlier start was ended between the copying and this.
    moveIntoPlace(currentDir)
    if (hasData(currentDir)) return skipped('current-dir-has-data')

    const legacyDirs = legacyNames.map(name => resolve(appDataDir, name)).filter(dir => dir !== resolve(currentDir))
    for (const legacyDir of legacyDirs) {
      const marker = findMarker(legacyDir)
      if (!marker) continue
      log(`[main] userData migrate skipped: already-migrated (${join(legacyDir, marker)})`)
      return skipped('already-migrated', legacyDir)
    }

    const source = legacyDirs.find(hasData)
    if (!source) return skipped('no-legacy-data')
    const files = copyRecords(source, currentDir, log)
    if (files === 0) {
      log(`[main] userData migrate skipped: ${source} 没有可迁移的数据文件`)
      return skipped('no-migratable-data', source)
    }
    writeMarker(source, currentDir)
    moveIntoPlace(currentDir)
    log(`[main] userData migrated: ${source} -> ${currentDir} (files=${files})`)
    return { migrated: true, reason: 'migrated', from: source, currentDir, files }
  } catch (error) {
    const { message } = error as Error
    log(`[main] userData migrate skipped: ${message}`)
    return skipped(`error:${message}`)
  }
}

const hasData = (folder: string): boolean =>
  namesInSync(folder).some(name => name === KEY_FILE || name.endsWith(RECORD_ENDING))

const findMarker = (folder: string): string | undefined =>
  namesInSync(folder).find(name => name.startsWith(MARKER_PREFIX))

/** Answers how many files were copied: none at all without the key, because nobody could read the records. */
function copyRecords(source: string, currentDir: string, log: Log): number {
  const gathering = join(ensureDir(currentDir), GATHERING)
  rmSync(gathering, { recursive: true, force: true })
  ensureDir(gathering)

  const copied = (name: string): boolean => {
    try {
      copyFileSync(join(source, name), join(gathering, name))
      return true
    } catch (error) {
      log(`[main] userData migrate: ${name} 无法复制: ${(error as Error).message}`)
      return false
    }
  }
  if (!copied(KEY_FILE)) {
    rmSync(gathering, { recursive: true, force: true })
    return 0
  }
  const others = readdirSync(source, { withFileTypes: true })
    .filter(entry => entry.isFile() && !entry.name.startsWith('.') && entry.name !== KEY_FILE)
    .map(({ name }) => name)
    .filter(name => !existsSync(join(currentDir, name)) && copied(name))
  renameSync(gathering, join(currentDir, COMPLETE))
  return others.length + 1
}

function moveIntoPlace(currentDir: string): void {
  const complete = join(currentDir, COMPLETE)
  if (!existsSync(complete)) return
  for (const name of readdirSync(complete)) {
    if (!existsSync(join(currentDir, name))) renameSync(join(complete, name), join(currentDir, name))
  }
  rmSync(complete, { recursive: true, force: true })
}

function writeMarker(source: string, currentDir: string): void {
  try {
    writeFileSync(
      join(source, MARKER_PREFIX + basename(currentDir)),
      `migrated to ${currentDir} at ${new Date().toISOString()}\n`,
    )
  } catch {
    // A read-only folder: the new one holds data now, and that alone keeps us from migrating again.
  }
}
