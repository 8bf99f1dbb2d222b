/*
 * Runs getEdition and getLang against a scratch resources folder, with and without an
 * edition.json, and with the two variables set or unset. A known value in the environment beats
 * the file, and the file beats the defaults, full and zh.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { scratchDir } from '../../test/support/scratch'
import { editionLabel, getEdition, getLang } from './edition'

afterEach(() => void vi.unstubAllEnvs())

// Values are compared exactly: "Full" is not "full", so that row falls through to the file's
// "client".
test.each([
  ['nothing', undefined, {}, 'full', 'zh'],
  ['a file that chooses one', '{"edition":"client"}', {}, 'client', 'zh'],
  ['a file that an editor has begun with its mark', '\uFEFF{"edition":"client"}', {}, 'client', 'zh'],
  ['a variable in another case', '{"edition":"client"}', { QUOR_VANE_EDITION: 'Full' }, 'client', 'zh'],
  [
    'variables against the file',
    '{"edition":"client","lang":"zh"}',
    { QUOR_VANE_EDITION: 'full', QUOR_VANE_LANG: 'en' },
    'full',
    'en',
  ],
  ['unknown values', '{"edition":"pro","lang":1}', {}, 'full', 'zh'],
  ['a file that is not JSON', 'client', {}, 'full', 'zh'],
  ['a file that holds no record', 'null', {}, 'full', 'zh'],
])('chosen by %s', (_what, file, environment, edition, lang) => {
  const resources = scratchDir()
  if (file) writeFileSync(join(resources, 'edition.json'), file)
  vi.stubEnv('OLTRANE_RESOURCES', resources)
  // Cleared before the row's own are set, or a variable of the surrounding shell could decide the
  // outcome.
  for (const name of ['QUOR_VANE_EDITION', 'QUOR_VANE_LANG']) vi.stubEnv(name, undefined)
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value)
  expect([getEdition(), getLang()]).toEqual([edition, lang])
})

test('an edition has a name in each language', () => {
  expect(editionLabel('client', 'zh')).toBe('客户版')
  // Whatever isn't "client" gets the developer name.
  expect(editionLabel('other', 'en')).toBe('Developer Edition')
})
