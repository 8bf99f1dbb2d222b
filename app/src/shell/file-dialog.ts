/** What the file dialogs in the window ask of the disk. */
import type { Dirent } from 'node:fs'
import { mkdir, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import nodePath, { basename, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { statOf } from '../system/lenient-files'
import { isFileName } from '../system/paths'
import { existsInTime } from '../system/silent-disks'
import { userFolder } from '../system/user-folders'
import { pastedPath } from '../system/util'
import type { FolderEntry, FolderView, OverlayRequests, Place, TypedPath } from './overlay-protocol'

/** More rows than this help nobody; a path can always be typed. */
const MOST_ENTRIES = 5000
/** A drive that takes longer is away. */
const PLACE_PATIENCE_MS = 700
/**
 * Goes by the name alone, so folders are left out as well as files: `.git`, `$RECYCLE.BIN`,
 * `~$report.docx`, `Thumbs.db`. Only listFolder asks this; a hidden path that is typed is still
 * found.
 */
const HIDDEN = /^(\.|\$|~\$|desktop\.ini$|thumbs\.db$)/i

/** The folder that was chosen last, or the one of the last file. The next dialog begins there. */
let recentFolder = ''

/**
 * Only the first path counts, as those chosen together are taken to share a folder. An empty list,
 * which is what a cancelled dialog gives, keeps the earlier folder. A file about to be saved may
 * not exist yet; then its parent is remembered.
 */
export async function rememberChoice([path]: string[]): Promise<void> {
  if (!path) return
  const found = await statOf(path)
  recentFolder = found?.isDirectory() ? path : dirname(path)
}

export const fileRequests = {
  async places(): Promise<Place[]> {
    const home = homedir()
    // The order matters: the window opens the first place that is left after the check, so the
    // recent folder wins over the documents.
    const places: Place[] = [
      { name: 'recent', path: recentFolder },
      { name: 'documents', path: userFolder('documents') },
      { name: 'desktop', path: userFolder('desktop') },
      { name: 'downloads', path: userFolder('downloads') },
      { name: 'home', path: home },
      ...drives().map((path): Place => ({ name: 'drive', path })),
    ]
    // All are asked side by side, so the waits for slow drives overlap instead of adding up. The
    // filter below relies on the results being in the order of places.
    const existing = await Promise.all(places.map(({ path }) => path !== '' && existsInTime(path, PLACE_PATIENCE_MS)))
    return places.filter((_place, index) => existing[index])
  },

  async listFolder(path: string, extensions: string[] | null): Promise<FolderView> {
    // Names are sifted before anything is asked of the disk. Links pass whatever their ending,
    // since they may lead to a folder; describe judges them later.
    const wanted = (await readdir(path, { withFileTypes: true }).catch(explain(path)))
      .filter(entry => !HIDDEN.test(entry.name))
      .filter(entry => !isPlainFile(entry) || fits(entry.name, extensions))
    // Cut before describe, which costs a look at the disk for each row. Of 5200 fitting names 5000
    // are described and 200 are reported as omitted; rows that describe drops aren't in that
    // number.
    const shown = wanted.slice(0, MOST_ENTRIES)
    const entries = await Promise.all(shown.map(({ name }) => describe(join(path, name), extensions)))
    // The root is its own parent. It becomes null, which tells the window that there is no way up.
    const parent = dirname(path)
    return {
      path,
      parent: parent === path ? null : parent,
      entries: entries.filter(entry => entry !== undefined).sort(foldersThenNames()),
      omitted: wanted.length - shown.length,
    }
  },

  // All paths must exist: the first that fails rejects the whole request with its own sentence.
  // Text without any path gives an empty list, not an error.
  findTyped: (text: string, folder: string): Promise<TypedPath[]> =>
    Promise.all(
      pathsIn(text).map(async typed => {
        const path = absolute(typed, folder)
        return { path, isFolder: (await stat(path).catch(explain(path))).isDirectory() }
      }),
    ),

  // The parent must be there already, and a name that is taken is refused with EEXIST rather than
  // opened.
  async createFolder(parent: string, name: string): Promise<string> {
    const path = join(parent, checkedName(name))
    await mkdir(path).catch(explain(path))
    return path
  },

  // Writes nothing. It settles the final path and tells whether something is there, so that the
  // window can ask before replacing it. With the folder /home/a, the name notes and the endings
  // txt and md, the result is /home/a/notes.txt; notes.md stays as it is.
  async saveTarget(folder: string, name: string, extensions: string[]): Promise<{ path: string; exists: boolean }> {
    const typed = absolute(pastedPath(name), folder)
    const fileName = checkedName(basename(typed))
    // The first ending is added only when none of them fits: report.v2 becomes report.v2.txt. A
    // wildcard fits every name, so nothing is added then.
    const ending = extensions[0] && !fits(fileName, extensions) ? `.${extensions[0]}` : ''
    const path = join(dirname(typed), fileName + ending)
    // Unlike the target below, the folder has to exist, so a failure here is turned into an error
    // instead of undefined.
    const parent = await stat(dirname(path)).catch(explain(dirname(path)))
    if (!parent.isDirectory()) throw new Error(`不是文件夹：${dirname(path)}`)
    const present = await statOf(path)
    if (present?.isDirectory()) throw new Error(`已有同名的文件夹：${path}`)
    return { path, exists: present !== undefined }
  },
} satisfies Partial<OverlayRequests>

function drives(): string[] {
  if (process.platform !== 'win32') return ['/']
  // A and B come last, behind the letters that are in common use.
  return [...'CDEFGHIJKLMNOPQRSTUVWXYZAB'].map(letter => `${letter}:\\`)
}

/**
 * An entry describes the link itself, not what it leads to, so a link counts as undecided here.
 */
const isPlainFile = (entry: Dirent) => !entry.isDirectory() && !entry.isSymbolicLink()

/** All files fit when no ending is asked for. */
function fits(name: string, extensions: string[] | null): boolean {
  // The whole word has to match, so an ending that merely begins with "all" is still compared as
  // an ending.
  if (!extensions || extensions.length === 0 || extensions.some(extension => /^(\*|all)$/.test(extension))) return true
  // The dot is part of the comparison: txt fits NOTES.TXT but not a file called footxt. Endings of
  // several parts such as tar.gz work too.
  return extensions.some(extension => name.toLowerCase().endsWith(`.${extension.toLowerCase()}`))
}

async function describe(path: string, extensions: string[] | null): Promise<FolderEntry | undefined> {
  // A link that leads nowhere, or a file that has just gone, isn't there to choose.
  const found = await statOf(path)
  // The ending is tested again because links skipped that test in listFolder.
  if (!found || (!found.isDirectory() && !fits(path, extensions))) return undefined
  return { name: basename(path), path, isFolder: found.isDirectory(), size: found.size, modified: found.mtimeMs }
}

/** Made when it is needed: loading the order of Chinese names would hold up every start. */
function foldersThenNames() {
  // Numbers within names compare by value, so file2 comes before file10.
  const { compare } = new Intl.Collator('zh', { numeric: true })
  // When just one of the two is a folder the difference is 1 or -1 and decides; otherwise it is 0
  // and the names do.
  return (a: FolderEntry, b: FolderEntry) => Number(b.isFolder) - Number(a.isFolder) || compare(a.name, b.name)
}

/** Windows puts copied paths in quotes, file managers elsewhere copy them as addresses. */
function pathsIn(text: string): string[] {
  // One quoted path is enough to make everything outside quotes be ignored. Without quotes each
  // line is a path, so spaces within a path do no harm.
  const quoted = [...text.matchAll(/"([^"]+)"/g)].map(([, path]) => path!)
  const paths = quoted.length > 0 ? quoted : text.split(/[\r\n]+/)
  return paths
    .map(path => path.trim())
    .filter(Boolean)
    .map(path => (path.startsWith('file:///') ? fileURLToPath(path) : path))
}

function absolute(typed: string, folder: string): string {
  // Only a tilde that stands alone or before a slash means home; ~$draft.docx remains an ordinary
  // name. A path that is already absolute ignores the folder.
  const fromHome = /^~(?=$|[\\/])/.test(typed) ? join(homedir(), typed.slice(1)) : typed
  return nodePath.resolve(folder, fromHome)
}

/**
 * Callers must go on with the result, not with what they passed in: the spaces around it are gone.
 */
function checkedName(name: string): string {
  const trimmed = name.trim()
  if (!isFileName(trimmed)) throw new Error('名称不能为空，也不能包含 \\ / : * ? " < > | 等字符')
  return trimmed
}

/** Turns what the file system says into a sentence. */
const explain =
  (path: string) =>
  (error: NodeJS.ErrnoException): never => {
    const reasons: Record<string, string> = {
      ENOENT: '不存在',
      ENOTDIR: '不是文件夹',
      EACCES: '没有访问权限',
      EPERM: '没有访问权限',
      EEXIST: '已存在',
    }
    // An unlisted code falls back to the system's own message. As this never returns, a call that
    // ends in catch(explain(path)) keeps its plain result type.
    throw new Error(`${reasons[error.code ?? ''] ?? error.message}：${path}`)
  }
