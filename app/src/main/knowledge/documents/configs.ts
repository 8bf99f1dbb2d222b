/** The bases as they are stored, and what is asked of a name or a folder. */
import { resolve } from 'node:path'
import { clampTopK, DEFAULT_TOPK, type KbClosedTo, type KbInput } from '../../../shared/knowledge/documents'
import { statOf } from '../../../system/lenient-files'
import { requireAnswer } from '../../../system/silent-disks'
import { userFolder } from '../../../system/user-folders'
import { bilingual, folderIn } from '../../../system/user-language'
import { pastedPath, randomHex, trimmed } from '../../../system/util'
import { platformName } from '../../model-loop/platform'

const MAX_NAME_CHARS = 60

export interface KbConfig extends KbInput {
  id: string
  createdAt: number
  closedTo?: KbClosedTo
}

export interface KbRecord {
  kbs: KbConfig[]
  vectorEnabled: boolean
  /** Cache folders that the user has chosen at some time. What they hold goes with its base. */
  cacheDirs: string[]
}

/** `root` alone is the form from when there was only one base. */
export type StoredKbRecord = { kbs?: Partial<KbConfig>[]; root?: string; vectorEnabled?: boolean; cacheDirs?: string[] }

export const defaultRoot = (): string =>
  folderIn(userFolder('documents'), `${platformName()}知识库`, `${platformName('en')} Knowledge Base`)

/**
 * The fixed id means that a record in the old form yields the same base each time it is read,
 * where configOf would otherwise draw a random one.
 */
export const defaultConfig = (root: string): KbConfig =>
  configOf({ id: 'kb_default', name: bilingual('默认知识库', 'Default knowledge base'), root, topK: DEFAULT_TOPK })

/**
 * Completes whatever a stored base lacks. A name is trimmed, then cut, so 80 characters become 60,
 * and one of blanks gets the default name. parentExpand is on unless false is stored, and any
 * unknown closedTo is left out.
 */
export const configOf = ({ id, name, root, topK, parentExpand, createdAt, closedTo }: Partial<KbConfig>): KbConfig => ({
  id: id ? String(id) : `kb_${randomHex(8)}`,
  name: trimmed(name).slice(0, MAX_NAME_CHARS) || bilingual('知识库', 'Knowledge base'),
  root: trimmed(root),
  topK: clampTopK(topK),
  parentExpand: parentExpand !== false,
  createdAt: createdAt || Date.now(),
  ...((closedTo === 'others' || closedTo === 'everybody') && { closedTo }),
})

export function recordOf({ kbs, root, vectorEnabled, cacheDirs }: StoredKbRecord): KbRecord {
  // Only a root that is undefined means no base; an empty string still makes one.
  const single = root === undefined ? [] : [defaultConfig(root)]
  // A list of bases wins over the old root even when it is empty, so a user who has removed them
  // all doesn't get one back. Empty entries are dropped before configOf, which couldn't take null
  // apart.
  return {
    kbs: Array.isArray(kbs) ? kbs.filter(Boolean).map(configOf) : single,
    vectorEnabled: vectorEnabled !== false,
    cacheDirs: Array.isArray(cacheDirs) ? cacheDirs.map(String) : [],
  }
}

export const isFilled = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

/**
 * Compares the text apart from case and resolves nothing: a separator at the end makes two folders
 * different.
 */
export const isSameFolder = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase()

/** The absolute path. */
export async function requireFolder(path: string, missing = '目录不存在'): Promise<string> {
  // A relative path is taken from the working directory of the process.
  const folder = resolve(pastedPath(path))
  await requireAnswer(folder)
  const found = await statOf(folder)
  // The caller's wording is used only for a missing path; a file in place of a folder has its own
  // message.
  if (!found) throw new Error(`${missing}：${folder}`)
  if (!found.isDirectory()) throw new Error('知识库路径必须是文件夹')
  return folder
}
