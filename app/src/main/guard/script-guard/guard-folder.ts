/**
 * The folder from which Python loads the watchdog: Python imports a module named `sitecustomize` before a script's
 * first line. What the watchdog records during a run lies there too.
 */
import { lstatSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { assetsDir } from '../../../system/folders'
import { textInFile } from '../../../system/lenient-files'

const PY_GUARD_FILE = 'sitecustomize.py'

export const temporaryGuardDir = (): string => join(tmpdir(), 'quorvane-script-guard')

const guardAssetPath = (): string => join(assetsDir(), 'py-guard', PY_GUARD_FILE)

const readPyGuardSource = (): string => readFileSync(guardAssetPath(), 'utf8')

/** Each user has one of their own: in a folder that all share, the first to come would keep the others from it. */
export const guardFolderIn = (userDataDir: string): string =>
  process.env.QV_GUARD_DIR || join(userDataDir, 'script-guard')

/** Puts the watchdog where Python finds it. Fails when it can't be relied on. */
export function ensurePyGuard(folder: string): string {
  const source = readPyGuardSource()
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  refuseForeignFolder(folder)
  const file = join(folder, PY_GUARD_FILE)
  if (source !== textInFile(file)) {
    // Scripts that start at this moment read the file, so it is never seen half written.
    const draft = `${file}.${process.pid}`
    writeFileSync(draft, source)
    renameSync(draft, file)
  }
  return folder
}

/** Whoever owns the folder decides what runs in our scripts. */
function refuseForeignFolder(folder: string): void {
  const own = process.getuid?.()
  const { uid, mode } = lstatSync(folder)
  if (own !== undefined && (uid !== own || (mode & 0o002) !== 0)) throw new Error(`目录不属于当前用户：${folder}`)
}

interface GuardedRun {
  guardDir: string
  roots: readonly string[]
  /** Where files may get another name, whoever they belong to. */
  renamesIn: readonly string[]
  /** What the user has asked for. Its paths name further folders of that kind. */
  taskText: string
  logFile: string
  mode: 'block' | 'warn'
  scriptPath: string
  /** The document that nobody may write over unseen, with the version that is known. */
  document?: readonly [path: string, version: unknown]
}

/** Windows takes no variable of any length. */
const MAX_TYPED = 30
const MAX_PATH_CHARS = 250
const PATH_BEGINNING = /(?<![\w.:/\\~-])(?:[A-Za-z]:[\\/]|\\\\|\/(?!\/))/g

/** Each with what stands behind it, since the text doesn't say where a path ends. */
const pathBeginningsIn = (text: string): string[] =>
  [...text.matchAll(PATH_BEGINNING)].slice(0, MAX_TYPED).map(({ index }) => text.slice(index, index + MAX_PATH_CHARS))

/** The environment that makes Python load the watchdog, in the script and in whatever Python it starts. */
export function buildGuardEnv(run: GuardedRun, baseEnv: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  return {
    ...baseEnv,
    QV_GUARD_ROOTS: JSON.stringify(run.roots),
    QV_GUARD_RENAMES: JSON.stringify(run.renamesIn),
    QV_GUARD_TYPED: JSON.stringify(pathBeginningsIn(run.taskText)),
    QV_GUARD_LOG: run.logFile,
    QV_GUARD_MODE: run.mode,
    QV_GUARD_SCRIPT: run.scriptPath,
    QV_GUARD_DOCUMENT: JSON.stringify(run.document ?? null),
    PYTHONPATH: [run.guardDir, baseEnv.PYTHONPATH].filter(Boolean).join(delimiter),
  }
}
