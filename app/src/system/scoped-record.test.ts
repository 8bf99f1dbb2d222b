import { expect, test } from 'vitest'
import { folderCommon, refuseRecord } from '../../test/support/folder-common'
import { memoryCommon } from '../../test/support/memory-common'
import { scratchDir } from '../../test/support/scratch'
import { listForm, ScopedRecord } from './scoped-record'

test.each(['names:__guest__', 'names'])(
  'a record that was refused is read anew before it is saved: %s',
  async stored => {
    const folder = scratchDir()
    const before = folderCommon(folder)
    before.storeWrite(before.secretProtector(), stored, { names: ['old'] })

    const end = refuseRecord(folder, stored)
    const record = new ScopedRecord<string[]>(folderCommon(folder), 'names', {
      ...listForm<string>('names'),
      nameBeforeScopes: 'names',
    })
    const add = (name: string) => record.save([...record.value, name])
    expect(record.value).toEqual([])
    expect(() => add('new')).toThrow('读不出来')
    const madeOfFallback = [...record.value, 'new']
    end()
    // Asked for once more within the same work, as most services do.
    expect(record.value).toEqual([])
    expect(() => record.save(madeOfFallback)).toThrow('读不出来')
    // The record's own setImmediate was queued earlier and has run when this one resolves, so the
    // next use reads anew.
    await new Promise(setImmediate)
    add('new')
    expect(record.value).toEqual(['old', 'new'])
  },
)

test('what is saved while a scope is left goes into that scope, and the next value follows at once', () => {
  const common = memoryCommon()
  const record = new ScopedRecord<string[]>(common, 'names', {
    ...listForm<string>('names'),
    leaving: next => record.save([...record.value, `left for ${next}`]),
    opened: () => record.save([...record.value, `opened by ${common.scope}`]),
  })
  common.scope = 'ada'
  record.load()
  common.scope = 'ben'
  expect(record.value).toEqual(['opened by ben'])
  common.scope = 'ada'
  // Ada's list was stored with 'left for ben' before ben's was read, and opening it again adds the
  // third entry.
  expect(record.value).toEqual(['opened by ada', 'left for ben', 'opened by ada'])
})
