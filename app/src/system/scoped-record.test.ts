import { expect, test } from 'vitest'
import { folderCommon, refuseRecord } from '../../test/support/folder-common'
import { scratchDir } from '../../test/support/scratch'
import { listForm, ScopedRecord } from './scoped-record'

test.each(['names:__guest__', 'names'])('a record that was refused is read anew before it is saved: %s', stored => {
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
  expect(() => record.save(madeOfFallback)).toThrow('读不出来')
  add('new')
  expect(record.value).toEqual(['old', 'new'])
})
