/** The bundle that every data service is given, over a real store in a folder, where files can be refused. */
import { mkdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Common } from '../../src/system/common'
import { SecureStore, safeName } from '../../src/system/storage'
import { memoryCommon } from './memory-common'

export function folderCommon(folder: string): Common {
  const store = new SecureStore(folder)
  return {
    ...memoryCommon(),
    storeRead: (protector, name, fallback) => store.read(protector, name, fallback),
    storeWrite: (protector, name, record) => store.write(protector, name, record),
    storeWriteLater: (protector, name, record) => store.writeLater(protector, name, record),
    storeRemove: name => store.remove(name),
    storeIsRefused: name => store.isRefused(name),
  }
}

/** From now on the file can't be read, until what is answered has been called. */
export function refuseFile(file: string): () => void {
  renameSync(file, `${file}.hidden`)
  mkdirSync(file)
  return () => {
    rmSync(file, { recursive: true })
    renameSync(`${file}.hidden`, file)
  }
}

export const refuseRecord = (folder: string, name: string): (() => void) =>
  refuseFile(join(folder, `${safeName(name)}.enc`))
