/*
 * Plays several starts of the application on one data folder, with accounts that can or can't open
 * each other's records. Each start runs settleRecords with prepared answers to its questions, and
 * the records are then read back to see which set is in use. The order of the starts within a test
 * matters, because each finds the folder as the one before left it.
 */
import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { refuseFile } from '../../../test/support/folder-common'
import { scratchDir } from '../../../test/support/scratch'
import type { MessageBox } from '../../shell/contract'
import type { SecretProtector } from '../../system/common'
import { SecureStore } from '../../system/storage'
import { settleRecords } from './records-at-start'

/** An account that opens what these accounts have sealed. */
const accountWith = (own: string, ...others: string[]): SecretProtector => ({
  // The owner's name stands in front of the secret, and unseal throws for an owner it doesn't
  // know. Only the part up to the next colon comes back, so a secret must not contain one.
  seal: secret => Buffer.from(`${own}:${secret}`),
  unseal: sealed => {
    const [owner = '', secret = ''] = sealed.toString().split(':')
    if (![own, ...others].includes(owner)) throw new Error('refused')
    return secret
  },
})
/**
 * Ann and ben can't open each other's records. The third account seals as ben but opens what
 * either has sealed, like a user whose earlier key works again.
 */
const [ann, ben, both] = [accountWith('ann'), accountWith('ben'), accountWith('ben', 'ann')]

/**
 * Answers are button labels, used up in order and turned into the index that a message box would
 * give. A question without a prepared answer throws, so a start without answers also proves that
 * nobody was asked.
 */
function start(userDataDir: string, protector: SecretProtector, answers: (string | (() => string))[] = []) {
  const ask = async ({ buttons, detail = '' }: MessageBox) => {
    const next = answers.shift()
    if (next === undefined) throw new Error(`Nobody expected to be asked: ${detail}`)
    return buttons.indexOf(typeof next === 'string' ? next : next())
  }
  return settleRecords({ userDataDir, protector, log: () => {}, ask })
}

test('when both the earlier and the present records open, the user chooses once, and the others stay', async () => {
  const folder = scratchDir()
  const read = (protector: SecretProtector) => new SecureStore(folder).read(protector, 'agents', 'none')
  const write = (protector: SecretProtector, value: string) => new SecureStore(folder).write(protector, 'agents', value)
  write(ann, 'earlier')
  // Ben can't open ann's key: quitting answers false and leaves everything in place, so the next
  // start asks again. Starting empty then sets ann's records aside.
  expect(await start(folder, ben, ['退出'])).toBe(false)
  expect(await start(folder, ben, ['从空白开始'])).toBe(true)
  write(ben, 'present')
  // Ann's records are still set aside, but ben can't open them, so no question comes up.
  expect(await start(folder, ben)).toBe(true)

  expect(await start(folder, both, ['换回原来的数据'])).toBe(true)
  expect(read(both)).toBe('earlier')
  expect(await start(folder, both)).toBe(true)
  // The set that was not chosen has moved to a folder of its own and can still be read there.
  expect(new SecureStore(`${folder}/replaced-1`).read(ben, 'agents')).toBe('present')
})

test('one who goes on with the present records is not asked again', async () => {
  const folder = scratchDir()
  new SecureStore(folder).write(ann, 'agents', 'earlier')
  await start(folder, ben, ['从空白开始'])
  new SecureStore(folder).write(ben, 'agents', 'present')
  expect(await start(folder, both, ['继续用现在的数据'])).toBe(true)
  // The choice to go on has made the start forget the other set, so this second start has no
  // question to ask.
  expect(await start(folder, both)).toBe(true)
  expect(new SecureStore(folder).read(both, 'agents')).toBe('present')
})

test('records that an earlier version has buried under a new key are offered back', async () => {
  const folder = scratchDir()
  const mine = new SecureStore(folder)
  for (const name of ['agents', 'models']) mine.write(ann, name, 'mine')
  // The old key was refused once: a new one took its place, and then the first record was saved.
  renameSync(join(folder, 'vault.key'), join(folder, 'vault.key.unreadable-1'))
  renameSync(join(folder, 'agents.enc'), join(folder, 'agents.enc.unreadable-1'))
  // The models record is moved out of the way while the new key is made and then put back under
  // its own name. It now lies beside a key that did not seal it, while agents exists in two
  // versions.
  renameSync(join(folder, 'models.enc'), join(folder, 'models.aside'))
  new SecureStore(folder).write(ann, 'agents', 'defaults')
  renameSync(join(folder, 'models.aside'), join(folder, 'models.enc'))

  expect(await start(folder, ann, ['换回原来的数据'])).toBe(true)
  const store = new SecureStore(folder)
  expect(['agents', 'models'].map(name => store.read(ann, name))).toEqual(['mine', 'mine'])
  expect(await start(folder, ann)).toBe(true)
})

test('a key file that is refused for a while costs nothing but another try', async () => {
  const folder = scratchDir()
  new SecureStore(folder).write(ann, 'agents', 'mine')
  const end = refuseFile(`${folder}/vault.key`)
  // The first retry meets the file still refused, so settleRecords goes round and asks again. This
  // function runs at the second question and ends the refusal just before answering, so the next
  // round finds the key open and the record unchanged.
  const retry = () => {
    end()
    return '重试'
  }
  expect(await start(folder, ann, ['重试', retry])).toBe(true)
  expect(new SecureStore(folder).read(ann, 'agents')).toBe('mine')
})
