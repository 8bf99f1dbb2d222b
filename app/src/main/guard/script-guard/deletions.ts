/** Finds the places in a script's text where it deletes or moves files, and the paths that it names there. */
import nodePath, { type PlatformPath } from 'node:path'

export interface DeletionFinding {
  op: string
  /** The arguments as they stand there; of Python nothing, because the watchdog sees the real ones. */
  raw: string
  /** The first path that they name, if any. */
  literal: string
  /** The line in a Python script. */
  line: number
}

const PY_DELETE_RE = /\bos\s*\.\s*(?:remove|unlink|rmdir|removedirs)\s*\(|\bshutil\s*\.\s*rmtree\s*\(/g
const PY_MOVE_RE = /\bos\s*\.\s*(?:rename|replace)\s*\(|\bshutil\s*\.\s*move\s*\(/g
/** Modules often import these functions by themselves; with "Sync" behind them the names are plain enough. */
const NODE_DELETE_RE =
  /\b(?:fs\s*\.\s*(?:promises\s*\.\s*)?(?:unlink|rm|rmdir|rename)(?:Sync)?|(?:unlink|rm|rmdir|rename)Sync)\s*\(([^\r\n)]{0,200})/gi
const SHELL_DELETE_RE =
  /(?<![\w.-])(Remove-Item|Move-Item|del|erase|rmdir|ri|rd|rm|mv)(?![\w.-])\s+([^\r\n;|]{0,200})/gi

const QUOTED = /["']([^"']{2,260})["']/
const BARE_WINDOWS = /(?:^|\s)([a-z]:[\\/][^\s;|)'"]{1,260}|\\\\[^\s;|)'"]{1,260}|\$env:[^\s;|)'"]{1,120})/i
const BARE_ELSEWHERE = /(?:^|\s)(\/[^\s;|)'"]{1,260}|\$env:[^\s;|)'"]{1,120})/i

export function scanDeletions(text: string, extension: string, path: PlatformPath = nodePath): DeletionFinding[] {
  if (extension === '.py') return [...pythonCalls(text, PY_DELETE_RE), ...pythonCalls(text, PY_MOVE_RE)]
  const finding = (op: string, args: string) => {
    const raw = args.trim()
    return { op, raw, literal: firstLiteralPath(raw, path), line: 0 }
  }
  if (extension === '.js' || extension === '.mjs') {
    return [...text.matchAll(NODE_DELETE_RE)].map(([, args]) => finding('fs.delete', args))
  }
  return [...text.matchAll(SHELL_DELETE_RE)].map(([, op, args]) => finding(op, args)).filter(({ raw }) => raw)
}

function pythonCalls(text: string, pattern: RegExp): DeletionFinding[] {
  let line = 1
  let counted = 0
  return [...text.matchAll(pattern)].map(({ 0: call, index }) => {
    line += text.slice(counted, index).split('\n').length - 1
    counted = index
    return { op: call.replace(/\s/g, ''), raw: '', literal: '', line }
  })
}

const bareToken = (path: PlatformPath): RegExp => (path.sep === '\\' ? BARE_WINDOWS : BARE_ELSEWHERE)

export const firstLiteralPath = (args: string, path: PlatformPath = nodePath): string =>
  (QUOTED.exec(args) ?? bareToken(path).exec(args))?.[1] ?? ''

/** A delete command takes several paths, and another command may follow on its line. */
export function absolutePathsIn(args: string, path: PlatformPath = nodePath): string[] {
  const quoted = [...args.matchAll(new RegExp(QUOTED, 'g'))].map(([, literal]) => literal)
  const bare = [...args.replaceAll(new RegExp(QUOTED, 'g'), ' ').matchAll(new RegExp(bareToken(path), 'gi'))]
  return [...quoted, ...bare.map(([, literal]) => literal)].filter(literal => path.isAbsolute(literal))
}
