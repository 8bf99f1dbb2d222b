/**
 * What the system that we run on says about paths: what an absolute path is, when two paths are the same, what a file
 * name may hold. Rules written for Windows' drive letters are asked here, so that they hold elsewhere too; tests ask
 * for Windows' own answers by passing `win32`.
 */
import nodePath, { type PlatformPath } from 'node:path'

const DRIVE_PATH = /^[A-Za-z]:[\\/]/
const DEVICE_NAME = /^(con|conin\$|conout\$|prn|aux|nul|com[0-9¹²³]|lpt[0-9¹²³]) *(\.|$)/i
const FORBIDDEN_IN_NAMES = /[\\/:*?"<>|\u0000-\u001f]/

const isWindows = (path: PlatformPath) => path.sep === '\\'

/** A path on a drive of this machine: with a letter on Windows (no network share), from the root elsewhere. */
export const isLocalAbsolute = (file: string, path: PlatformPath = nodePath): boolean =>
  isWindows(path) ? DRIVE_PATH.test(file) : path.isAbsolute(file)

/**
 * The form of a path that two spellings of it share: absolute, without separators at its end, and in lower case where
 * the system doesn't tell case apart.
 */
export function pathKey(file: string, path: PlatformPath = nodePath): string {
  if (!file) return ''
  const trimmed = path.resolve(file).replace(isWindows(path) ? /(?<![\\/])[\\/]+$/ : /(?<!\/)\/+$/, '')
  if (!isWindows(path)) return trimmed || path.sep
  return (/^[A-Za-z]:$/.test(trimmed) ? `${trimmed}\\` : trimmed).toLowerCase()
}

/** The form of a file's name that its spellings share within one folder. */
export const nameKey = (name: string, path: PlatformPath = nodePath): string =>
  isWindows(path) ? name.toLowerCase() : name

export const samePath = (a: string, b: string, path: PlatformPath = nodePath): boolean =>
  a !== '' && pathKey(a, path) === pathKey(b, path)

/** Whether a path is the folder itself or lies below it, by their texts alone: links are the caller's business. */
export function isBelow(folder: string, file: string, path: PlatformPath = nodePath): boolean {
  if (!folder || !file) return false
  const root = pathKey(folder, path)
  const target = pathKey(file, path)
  return target === root || target.startsWith(root.endsWith(path.sep) ? root : root + path.sep)
}

/** Whether every file system that we meet takes this as the name of a file or folder. */
export const isFileName = (name: string): boolean =>
  name !== '' && name.length <= 255 && !FORBIDDEN_IN_NAMES.test(name) && !DEVICE_NAME.test(name) && !/[. ]$/.test(name)

/** A value that a name is made with, such as a number or a title. */
export const asPartOfName = (text: string): string =>
  Array.from(text, sign => (FORBIDDEN_IN_NAMES.test(sign) ? '-' : sign)).join('')

/** On Windows `NUL` is a device in every folder, and `a.txt:b` hides its text behind another file. */
export function refuseSpecialNames(pathInFolder: string): void {
  const wrong = pathInFolder.split(nodePath.sep).find(name => name !== '' && name !== '..' && !isFileName(name))
  if (wrong === undefined) return
  throw new Error(
    `「${wrong}」不能用作文件名或目录名（不能含 \\ / : * ? " < > |，不能以空格或点结尾，不能超过 255 个字，不能是 CON、NUL 等设备名）`,
  )
}

/** What office programs lay beside a document for as long as it is open. It ends like one, and is none. */
export const isBesideOpenDocument = (name: string): boolean => /^(~\$|\.~lock\.|~WR[A-Z]\d+\.tmp$)/i.test(name)
