/**
 * Records whose key can't be opened lie aside, together with that key, in a folder of their own, so that the user can
 * start empty. As soon as their key opens again, they can come back.
 */
import { copyFileSync, existsSync, mkdirSync, readdirSync, renameSync, rmdirSync } from 'node:fs'
import { join } from 'node:path'
import type { SecretProtector } from './common'
import { KEY_FILE, KeyVault, keyIn, nextNumbered, RECORD_ENDING, sealedAndTried } from './key-vault'
import { opensWith } from './storage'

const ASIDE = 'set-aside'
/** A record, or a copy of one that was replaced. */
const RECORD_COPY = /\.enc(\.unreadable-\d+)?$/
const ASIDE_FOLDER = /^set-aside-(\d+)$/
/** Records that the user has decided against. Nobody asks about them again. */
const REPLACED = 'replaced'

type RecordsKey = { state: 'open' | 'none' } | { state: 'closed'; reason: string }

export function keyOf(folder: string, protector: SecretProtector, isPatient = true): RecordsKey {
  try {
    return { state: new KeyVault(folder).storedKey(protector, isPatient) ? 'open' : 'none' }
  } catch (error) {
    return { state: 'closed', reason: (error as Error).message }
  }
}

/** The latest records that lie aside and open now. */
export function findOpenable(folder: string, protector: SecretProtector): string | undefined {
  const number = (name: string) => Number(ASIDE_FOLDER.exec(name)?.[1])
  return readdirSync(folder)
    .filter(name => ASIDE_FOLDER.test(name))
    .sort((a, b) => number(b) - number(a))
    .map(name => join(folder, name))
    .find(aside => keyOf(aside, protector, false).state === 'open')
}

/**
 * Earlier versions made a new master key whenever the old one didn't open, and put what they then replaced beside it.
 * If the old one opens after all, its records come together as if the user had started empty.
 */
export function gatherReplaced(folder: string, protector: SecretProtector): void {
  const names = readdirSync(folder)
  for (const name of names.filter(each => each.startsWith(`${KEY_FILE}.unreadable-`))) {
    const key = keyIn(join(folder, name), protector)
    if (!key) continue
    const aside = nextNumbered(join(folder, ASIDE))
    mkdirSync(aside)
    // Of several copies the first is the user's own; what came later was made of defaults.
    for (const file of names.filter(each => RECORD_COPY.test(each)).sort(byNumber)) {
      const place = join(aside, file.replace(RECORD_COPY, RECORD_ENDING))
      if (!existsSync(place) && opensWith(key, join(folder, file))) renameSync(join(folder, file), place)
    }
    renameSync(join(folder, name), join(aside, KEY_FILE))
  }
}

const byNumber = (one: string, other: string): number => one.localeCompare(other, 'en', { numeric: true })

/** Leaves a folder without records. Refused while the system couldn't seal the key of new ones. */
export function startEmpty(folder: string, protector: SecretProtector): void {
  sealedAndTried(protector, 'new')
  setAside(folder, ASIDE)
}

/** Puts the records that lie aside in the place of those that are there. Goes on where an earlier run was ended. */
export function bringBack(folder: string, aside: string, present: 'closed' | 'open'): void {
  // Records without a key are the ones that an earlier run has brought back.
  if (existsSync(join(folder, KEY_FILE))) setAside(folder, present === 'open' ? REPLACED : ASIDE)
  for (const name of recordsIn(aside)) {
    const place = join(folder, name)
    if (existsSync(place)) renameSync(place, nextNumbered(`${place}.unreadable`))
    renameSync(join(aside, name), place)
  }
  renameSync(join(aside, KEY_FILE), join(folder, KEY_FILE))
  rmdirSync(aside)
}

export const forget = (folder: string, aside: string): void => renameSync(aside, nextNumbered(join(folder, REPLACED)))

function setAside(folder: string, name: string): void {
  const aside = nextNumbered(join(folder, name))
  const key = join(folder, KEY_FILE)
  mkdirSync(aside)
  try {
    // First and last: whenever the process ends, no record lies apart from its key.
    copyFileSync(key, join(aside, KEY_FILE))
  } catch {
    // It is missing, or can't be read but can be moved.
  }
  for (const record of recordsIn(folder)) renameSync(join(folder, record), join(aside, record))
  if (existsSync(key)) renameSync(key, join(aside, KEY_FILE))
}

const recordsIn = (folder: string): string[] => readdirSync(folder).filter(name => name.endsWith(RECORD_ENDING))
