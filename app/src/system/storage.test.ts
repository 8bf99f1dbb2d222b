/*
 * Checks SecureStore against real folders: its file format, what it does with records or keys that
 * don't open, and how its writes behave when they fail, overlap or are killed. Most cases write
 * with one store and read with a new one, so that the answer comes from the disk and not from what
 * the first store remembers. Protectors made here stand in for the system's, and a second user or
 * a failing unseal plays the key that can't be opened. The functions that set records aside are
 * tried on the same folders.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { build } from 'esbuild'
import { expect, test } from 'vitest'
import { refuseFile } from '../../test/support/folder-common'
import { scratchDir } from '../../test/support/scratch'
import type { SecretProtector } from './common'
import { bringBack, findOpenable, keyOf, startEmpty } from './set-aside'
import { type ClosedRecord, SecureStore, safeName } from './storage'

/** Like the system's own: another user's protector refuses what this one has sealed. */
const protectorOf = (user: string): SecretProtector => ({
  seal: secret => Buffer.from(`${user}:${secret}`),
  unseal: sealed => {
    // The sealed form is the owner, a colon and the secret, so me:abc opens for 'me' and throws
    // for others. The secret must hold no colon itself, which is true of a key in hex.
    const [owner, secret] = sealed.toString().split(':')
    if (owner !== user || secret === undefined) throw new Error('refused')
    return secret
  },
})
const protector = protectorOf('me')

const namesIn = (folder: string) => readdirSync(folder).sort()

test('the files follow the format that other versions read and write', () => {
  const folder = scratchDir()
  const key = randomBytes(32)
  // The key is sealed as hex text, and the sealed bytes are stored as base64.
  const keyFile = protector.seal(key.toString('hex')).toString('base64')
  const record = { name: '张三 😀', list: [1, null] }

  // The record is sealed here with node:crypto alone, so that a change of format in the store
  // can't go unnoticed by changing reader and writer together.
  const iv = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', key, iv)
  const data = Buffer.concat([cipher.update(Buffer.from(JSON.stringify(record))), cipher.final()])
  const tag = cipher.getAuthTag()
  const base64 = (bytes: Buffer) => bytes.toString('base64')
  writeFileSync(join(folder, 'vault.key'), keyFile)
  writeFileSync(
    join(folder, 'agents%3A__guest__.enc'),
    JSON.stringify({ iv: base64(iv), tag: base64(tag), data: base64(data) }),
  )

  const store = new SecureStore(folder)
  expect(store.read(protector, 'agents:__guest__')).toEqual(record)

  store.write(protector, 'settings', record)
  const sealed = readFileSync(join(folder, 'settings.enc'), 'utf8')
  // Twelve bytes of iv make 16 characters of base64, and sixteen bytes of tag make 24 with their
  // padding. The order of the three fields is checked too.
  expect(sealed).toMatch(/^\{"iv":"[^"]{16}","tag":"[^"]{24}","data":"[^"]+"\}$/)
  const written = JSON.parse(sealed)
  const decipher = createDecipheriv('aes-256-gcm', key, Buffer.from(written.iv, 'base64'))
  decipher.setAuthTag(Buffer.from(written.tag, 'base64'))
  const plain = decipher.update(written.data, 'base64', 'utf8') + decipher.final('utf8')
  expect(plain).toBe(JSON.stringify(record))
  // Writing uses the key that is there. Were it replaced, the record sealed above would no longer
  // open.
  expect(readFileSync(join(folder, 'vault.key'), 'utf8')).toBe(keyFile)
})

test.each([
  ['settings', 'settings'],
  ['agents:__guest__', 'agents%3A__guest__'],
  ['张\t%', '%5F20%9%25'],
  ['😀', '%D83D%DE00'],
  ['../vault.key', '..%2Fvault.key'],
])('the record %j lies in %s.enc', (name, file) => {
  // What can't stand in a file name becomes % and its UTF-16 code in hex, without leading zeros: a
  // tab is %9, and 😀 gives its two halves, %D83D and %DE00. The percent sign is encoded as well.
  expect(safeName(name)).toBe(file)
})

test('what was never written or was damaged reads as the fallback, and is kept when it is written again', () => {
  const folder = scratchDir()
  const store = new SecureStore(folder)
  expect(store.read(protector, 'settings')).toEqual({})
  expect(namesIn(folder)).toEqual([])

  store.write(protector, 'settings', { port: 1 })
  const file = join(folder, 'settings.enc')
  // Changes the first character of the tag to another one that is valid base64. The file still
  // parses, but GCM refuses to open it.
  const damaged = readFileSync(file, 'utf8').replace(
    /"tag":"(.)/,
    (_all, first) => `"tag":"${first === 'A' ? 'B' : 'A'}`,
  )
  writeFileSync(file, damaged)
  expect(new SecureStore(folder).read(protector, 'settings', 'nothing')).toBe('nothing')

  // Also by a service that never looked before it wrote.
  const later = new SecureStore(folder)
  // The first write moves the damaged file aside. The second finds a record that opens and leaves
  // no further copy, hence the single unreadable-1 below.
  later.write(protector, 'settings', { port: 2 })
  later.write(protector, 'settings', { port: 3 })
  expect(later.read(protector, 'settings')).toEqual({ port: 3 })
  expect(namesIn(folder)).toEqual(['settings.enc', 'settings.enc.unreadable-1', 'vault.key'])
  expect(readFileSync(`${file}.unreadable-1`, 'utf8')).toBe(damaged)
})

test('records whose key does not open are never written, until the user starts empty, and come back with their key', () => {
  const folder = scratchDir()
  const mine = new SecureStore(folder)
  mine.write(protector, 'models', 'mine')
  mine.write(protector, 'agents', 'mine')
  const files = namesIn(folder)

  const other = protectorOf('somebody else')
  expect(keyOf(folder, other)).toMatchObject({ state: 'closed', reason: expect.stringContaining('refused') })
  const theirs = new SecureStore(folder)
  expect(theirs.read(other, 'models', 'none')).toBe('none')
  // 'new' has no file yet, but is refused as well: the folder's key doesn't open, and the store
  // may not put another in its place.
  for (const name of ['models', 'agents', 'new']) expect(() => theirs.write(other, name, 'theirs')).toThrow()
  expect(namesIn(folder)).toEqual(files)
  expect(new SecureStore(folder).read(protector, 'models')).toBe('mine')

  // Moves both records and their key into set-aside-1, so the next write makes a new key.
  startEmpty(folder, other)
  expect(keyOf(folder, other)).toEqual({ state: 'none' })
  new SecureStore(folder).write(other, 'agents', 'theirs')
  // The one folder that lies aside holds a key sealed by 'me', which this protector can't open.
  expect(findOpenable(folder, other)).toBeUndefined()

  const aside = findOpenable(folder, protector)
  // As 'closed', the records present go to set-aside-2 with their key, because set-aside-1 still
  // exists at that moment. Then the old ones move back and their emptied folder is removed.
  bringBack(folder, aside!, 'closed')
  expect(namesIn(folder)).toEqual([...files, 'set-aside-2'].sort())
  const again = new SecureStore(folder)
  expect(['models', 'agents'].map(name => again.read(protector, name))).toEqual(['mine', 'mine'])
  expect(new SecureStore(join(folder, 'set-aside-2')).read(other, 'agents')).toBe('theirs')
})

test('without its key no record is taken for missing', () => {
  const folder = scratchDir()
  new SecureStore(folder).write(protector, 'settings', 'old')
  const key = readFileSync(join(folder, 'vault.key'))
  rmSync(join(folder, 'vault.key'))
  // The name asked for is a different one, yet the write is refused: a record without a key shows
  // that the key is lost, not that the folder is new.
  expect(() => new SecureStore(folder).write(protector, 'other', 'new')).toThrow('缺少密钥文件')
  writeFileSync(join(folder, 'vault.key'), key)
  expect(new SecureStore(folder).read(protector, 'settings')).toBe('old')
})

/** Each makes the record unreadable and answers what ends that. */
const refusals: [string, (folder: string) => () => void][] = [
  ['its file', folder => refuseFile(join(folder, 'settings.enc'))],
  ['the key file', folder => refuseFile(join(folder, 'vault.key'))],
]

test.each(refusals)(
  "while %s can't be read, the record stays as it is until its owner has read it",
  (_what, refuse) => {
    const folder = scratchDir()
    new SecureStore(folder).write(protector, 'settings', 'old')
    const before = namesIn(folder)
    const closed: ClosedRecord[] = []
    const store = new SecureStore(folder, record => closed.push(record))

    const end = refuse(folder)
    expect(store.read(protector, 'settings', 'none')).toBe('none')
    // Read twice on purpose: the list below may hold one report, not two.
    expect(store.read(protector, 'settings', 'none')).toBe('none')
    expect(closed).toMatchObject([{ name: 'settings', state: 'refused' }])
    expect(() => store.write(protector, 'settings', 'made of defaults')).toThrow('「系统设置」的原有数据现在读不出来')
    end()
    // It could be read by now, but its owner still works with the fallback.
    expect(() => store.write(protector, 'settings', 'made of defaults')).toThrow('读不出来')
    expect(store.isRefused('settings')).toBe(true)

    // This read succeeds and ends the refusal, since the owner now holds the real value and can
    // build the next one from it.
    expect(store.read(protector, 'settings')).toBe('old')
    store.write(protector, 'settings', 'new')
    expect(new SecureStore(folder).read(protector, 'settings')).toBe('new')
    // A record that was merely refused isn't treated as damaged, so no unreadable copy may appear.
    expect(namesIn(folder)).toEqual(before)
  },
)

test('a protector that fails for a moment is asked again', () => {
  const folder = scratchDir()
  new SecureStore(folder).write(protector, 'settings', 'old')
  let failures = 2
  const hesitant: SecretProtector = {
    ...protector,
    unseal: sealed => {
      // Throws while the count is 2 and 1, then lets the third call through. One read must
      // therefore ask at least three times before it settles for the fallback.
      if (failures-- > 0) throw new Error('service not running')
      return protector.unseal(sealed)
    },
  }
  expect(new SecureStore(folder).read(hesitant, 'settings', 'none')).toBe('old')
})

test('nobody starts empty while the system could not keep the new key', () => {
  const folder = scratchDir()
  new SecureStore(folder).write(protector, 'settings', 'old')
  const broken: SecretProtector = {
    ...protector,
    // Sealing still works here. A key that was sealed without being opened again as a trial would
    // look kept, and be lost.
    unseal: () => {
      throw new Error('service not running')
    },
  }
  expect(() => startEmpty(folder, broken)).toThrow(/密钥保护不可用.*service not running/)
  // The trial comes before anything is moved, so the old record is still in its place.
  expect(new SecureStore(folder).read(protector, 'settings')).toBe('old')
})

test('a write that fails leaves the record as it was', () => {
  const folder = scratchDir()
  const store = new SecureStore(folder)
  store.write(protector, 'settings', 'old')
  // A folder under the name of the temporary file makes the write fail before the record itself is
  // touched. The last check expects this obstacle to be gone too.
  mkdirSync(join(folder, 'settings.enc.tmp'))
  expect(() => store.write(protector, 'settings', 'new')).toThrow('EISDIR')
  expect(store.read(protector, 'settings')).toBe('old')
  expect(namesIn(folder)).toEqual(['settings.enc', 'vault.key'])
})

test('records under their raw names are found and removed, but nothing outside the folder', () => {
  const folder = join(scratchDir(), 'data')
  const store = new SecureStore(folder)
  store.write(protector, 'kb:x', 'raw')
  // Gives the sealed record its raw name, kb:x, in place of the encoded kb%3Ax.
  writeFileSync(join(folder, 'kb:x.enc'), readFileSync(join(folder, 'kb%3Ax.enc')))
  rmSync(join(folder, 'kb%3Ax.enc'))
  expect(store.read(protector, 'kb:x')).toBe('raw')

  const outside = join(folder, '..', 'other.enc')
  writeFileSync(outside, '')
  store.remove('kb:x')
  // Taken raw, this name would lead to other.enc beside the data folder, which must survive.
  store.remove('../other')
  expect(namesIn(folder)).toEqual(['vault.key'])
  expect(existsSync(outside)).toBe(true)
})

test('killed at any moment, every record holds its last or last-but-one value', async () => {
  const folder = join(scratchDir(), 'data')
  const program = join(scratchDir(), 'writer.cjs')
  // Bundled into one script, so that a plain Node process can run the TypeScript store and be
  // killed without ending the tests.
  await build({
    stdin: {
      contents: `
        import { writeSync } from 'node:fs'
        import { SecureStore } from './storage'
        const protector = { seal: text => Buffer.from('me:' + text), unseal: sealed => sealed.toString().slice(3) }
        const store = new SecureStore(${JSON.stringify(folder)})
        for (let value = Number(process.argv[2]); ; value++) {
          for (const name of ['a:1', 'b']) {
            store.write(protector, name, { value, filling: 'x'.repeat(50000) })
            writeSync(1, name + ' ' + value + '\\n')
          }
        }`,
      resolveDir: __dirname,
      loader: 'ts',
    },
    bundle: true,
    platform: 'node',
    outfile: program,
  })

  for (let round = 1; round <= 15; round++) {
    // Rounds share a folder but not their numbers: the first counts from 100000, the second from
    // 200000. A value left by an earlier round can't pass for a new one.
    const first = round * 100_000
    const writer = spawn(process.execPath, [program, String(first)], { stdio: ['ignore', 'pipe', 'inherit'] })
    const output = text(writer.stdout)
    // Twenty lines are ten values of both records, so the kill falls into steady writing and not
    // into the start.
    await linesFrom(writer, 20)
    await wait(Math.random() * 10)
    writer.kill('SIGKILL')

    const lines = (await output).split('\n')
    const store = new SecureStore(folder)
    for (const name of ['a:1', 'b']) {
      const last = Number(lines.findLast(line => line.startsWith(`${name} `))?.split(' ')[1] ?? 0)
      const { value } = store.read<{ value: number }>(protector, name)
      // A line is printed after its write has returned. If the last one says 100009, the kill may
      // have come before 100010 was in place, or after that but before its line.
      if (last) expect([last, last + 1]).toContain(value)
    }
    const records = namesIn(folder).filter(file => file.endsWith('.enc'))
    // 'a:1' is written first, so a single record could only be that one.
    expect(records).toEqual(['a%3A1.enc', 'b.enc'].slice(0, records.length))
  }
})

const linesFrom = (child: ChildProcess, count: number) =>
  new Promise<void>(resolve => {
    let seen = ''
    child.stdout?.on('data', chunk => {
      seen += chunk
      // Twenty ended lines split into 21 parts, the last being what follows the final line break.
      // If the child ends sooner, this stays pending and the test runs into its time limit.
      if (seen.split('\n').length > count) resolve()
    })
  })

test('a record that is written later is read at once, and never overtakes what is written or removed after it', async () => {
  const folder = scratchDir()
  const store = new SecureStore(folder)
  const names = ['kept', 'overwritten', 'removed']
  const first = names.map(name => store.writeLater(protector, name, { value: 1 }))
  // Nothing has been awaited yet, so this value comes from the waiting write.
  expect(store.read(protector, 'removed')).toEqual({ value: 1 })
  // The first of them is on its way to the disk by now.
  await Promise.resolve()
  void store.writeLater(protector, 'kept', { value: 2 })
  // Three ways to outdate a write under way: another late one, an immediate one and a removal. The
  // first values must not reappear after them.
  store.write(protector, 'overwritten', { value: 3 })
  store.remove('removed')
  await store.settled()
  const stored = () => names.map(name => new SecureStore(folder).read(protector, name))
  expect(stored()).toEqual([{ value: 2 }, { value: 3 }, {}])
  await Promise.all(first)
  // Looked at again once the first promises have settled, in case one of them still touched the
  // disk.
  expect(stored()).toEqual([{ value: 2 }, { value: 3 }, {}])
  expect(namesIn(folder).filter(name => name.endsWith('.tmp'))).toEqual([])
})

test('what a kill has left half written is removed, but no record and no write of this run', async () => {
  const folder = scratchDir()
  // Neither is a leftover of a record's write: one is a copy of a damaged record, the other ends
  // in .tmp but isn't named like a record's file.
  const kept = ['a.enc.unreadable-1', 'notes.tmp']
  for (const name of [...kept, 'a.enc.later.tmp', 'b.enc.tmp', 'c.enc.later.tmp'])
    writeFileSync(join(folder, name), '{')
  const store = new SecureStore(folder)
  // The removal runs between two late writes. 'c' matters most, as a leftover with its name lies
  // there and must go without taking the new write along.
  await Promise.all([
    store.writeLater(protector, 'before', { value: 1 }),
    store.removeUnfinishedWrites(),
    store.writeLater(protector, 'c', { value: 2 }),
  ])
  expect(namesIn(folder)).toEqual([...kept, 'before.enc', 'c.enc', 'vault.key'].sort())
})
