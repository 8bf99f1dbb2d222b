/**
 * Finds the places in a script's text where it deletes or moves files, and the paths that it names there. In doubt a place
 * is one: a refusal names another way, and a file that is gone doesn't come back.
 */

import nodePath, { type PlatformPath } from 'node:path'
import { escapeRegExp } from '../../../system/util'
import { withoutMessages } from './acts'
import { DELETING, MOVING, SHORT_DELETING, SHORT_MOVING } from './commands'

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
const NODE_DELETERS = '(?:unlink|rm|rmdir|rename)'
const FS_NAME = `["'](?:node:)?fs(?:/promises|-extra)?["']`
const FS_LOADED = `(?:require|import)\\s*\\(\\s*${FS_NAME}\\s*\\)`
/** What stands left of it, names or a pattern in braces, comes from the file system's module. */
const FS_BINDING = new RegExp(
  `\\b(?:import|const|let|var)\\b([^=;'"()]{1,400})(?:from\\s*${FS_NAME}|=\\s*\\(?\\s*(?:await\\s+)?(?:${FS_LOADED}|fs\\b(?:\\s*\\.\\s*promises)?(?!\\s*[.\\w])))`,
  'g',
)
/** A command line that begins with such a command, or a program of that name. */
const NODE_COMMAND_RE = new RegExp(
  `\\b(?:exec|spawn)(?:File)?(?:Sync)?\\s*\\(\\s*["'\`]\\s*(?:cmd(?:\\.exe)?\\s+/c\\s+)?(${DELETING}|${MOVING})(?![\\w.-])([^\\r\\n)]{0,200})`,
  'gi',
)
const SHELL_DELETE_RE = new RegExp(
  `(?<![\\w.$-])(${DELETING}|${MOVING}|${SHORT_DELETING}|${SHORT_MOVING})(?![\\w.-])(?:\\s+([^\\r\\n;|]{0,200}))?`,
  'gi',
)
const RUNS_TEXT = /\/[ck]\b|\s-(?:c|command|argumentlist)\b|\b(?:iex|invoke-expression|powershell|pwsh)\b/i
/** Batch files hand it whole lines. */
const CALLS_POWERSHELL = /\b(?:powershell|pwsh)\b/i
const CONTINUED_LINE = /[`^][ \t]{0,9}\r?\n/g
/** PowerShell takes it before the source too. */
const DESTINATION = /(?<!\S)-dest[a-z]{0,7}[\s:]{1,9}(?:"[^"]{0,260}"|'[^']{0,260}'|\S{1,260})/i
/** What PowerShell hands on through a pipe is known only when it runs. */
const PIPED = '管道传来的文件'
const AFTER_PIPE = /\|\s{0,50}(?:[\w.]{1,60}\\)?$/
/** Of one file by its name they are no deletion, but of whatever a pipe brings they change as much. */
const PIPED_CHANGE_RE = /(?<![\w.$-])(Clear-Content|Rename-Item|clc|rni|ren)(?![\w.-])(?:[ \t]+([^\r\n;|}]{0,200}))?/gi
const PIPED_FILE = /^(?:-(?:literal)?path[\s:]{1,9})?["'(]{0,2}(?:\$\(\s{0,9})?\$(?:_|PSItem)\b/i
/** By .NET's classes, or by an object of the system's for scripts. */
const DOTNET_DELETE_RE =
  /(?:\b(?:IO\.(?:File|Directory)|FileSystem)\]\s{0,9}::\s{0,9}(Delete|Move)(?:File|Directory)?|\.\s{0,9}(Delete|Move)(?:File|Folder))\s{0,9}\(([^\r\n)]{0,200})/gi
/** What answers files and folders as objects, each of which can delete itself. */
const FILE_OBJECTS = String.raw`(?:(?:Get-(?:Child)?Item|gc?i|dir|ls)\b|(?:\[|New-Object\s{1,9})(?:System\.)?IO\.(?:File|Directory)Info\b)`
const FILE_VARIABLE_RE = new RegExp(
  String.raw`\$(\w{1,80})\s{0,9}(?:=|\bin\b)[\s@(]{0,9}(?:${FILE_OBJECTS}|\$(\w{1,80}))`,
  'gi',
)
/** PowerShell calls a method of each by its name alone. */
const EACH_DELETE_RE =
  /[|.]\s{0,50}((?:%|ForEach(?:-Object)?)(?:\s{1,9}(?:-MemberName\s{1,9})?|\s{0,9}\(\s{0,9}["']))(Delete|MoveTo)\b/gi
/** With these it deletes what the source doesn't have, or the source. They may come from a variable. */
const ROBOCOPY_DELETES = /^.*(?<![\w:\\/.])\/(?:MIR|PURGE|MOVE?)\b/gim

const QUOTED = /["']([^"']{2,260})["']/
const BARE_WINDOWS = /(?:^|\s)([a-z]:[\\/][^\s;|)'"]{1,260}|\\\\[^\s;|)'"]{1,260}|\$env:[^\s;|)'"]{1,120})/i
const BARE_ELSEWHERE = /(?:^|\s)(\/[^\s;|)'"]{1,260}|\$env:[^\s;|)'"]{1,120})/i

export function scanDeletions(text: string, extension: string, path: PlatformPath = nodePath): DeletionFinding[] {
  if (extension === '.py') return [...pythonCalls(text, PY_DELETE_RE), ...pythonCalls(text, PY_MOVE_RE)]
  if (extension === '.js' || extension === '.mjs') {
    const calls = [...text.matchAll(nodeDeletions(text))].map(([, args = '']) => named('fs.delete', args, path))
    const commands = text.includes('child_process') ? [...text.matchAll(NODE_COMMAND_RE)] : []
    return [...calls, ...commands.map(([, op = '', args = '']) => named(op, args, path))]
  }
  const code = withoutMessages(text, extension).replace(CONTINUED_LINE, ' ')
  const quotes = extension === '.ps1' ? `"'` : '"'
  const isPowerShell = extension === '.ps1' || CALLS_POWERSHELL.test(code)
  const commands = commandsIn(code, SHELL_DELETE_RE, quotes).flatMap(({ op, args, isPiped }) => {
    if (isPowerShell && isPiped) return unknown(op, args || PIPED)
    return args ? named(op, args, path) : []
  })
  const others = isPowerShell ? powerShellDeletions(code, quotes, path) : []
  return [...commands, ...copiesThatDelete(code), ...others]
}

const named = (op: string, args: string, path: PlatformPath): DeletionFinding => {
  const raw = args.trim()
  return { op, raw, literal: firstLiteralPath(raw.replace(DESTINATION, ' '), path), line: 0 }
}

/** Only a run shows which file it is. */
const unknown = (op: string, raw: string): DeletionFinding => ({
  op,
  raw: raw.trim().slice(0, 200),
  literal: '',
  line: 0,
})

/** Commands that stand there as such, and not in a text. */
function commandsIn(code: string, pattern: RegExp, quotes: string) {
  return [...code.matchAll(pattern)].flatMap(({ 1: op = '', 2: args = '', index }) => {
    const before = code.slice(Math.max(0, index - 400), index)
    return isWithinText(before, quotes) ? [] : { op, args: args.trim(), isPiped: AFTER_PIPE.test(before) }
  })
}

const copiesThatDelete = (code: string): DeletionFinding[] =>
  /\brobocopy\b/i.test(code)
    ? [...code.matchAll(ROBOCOPY_DELETES)].map(([copy]) => unknown('robocopy', copy.split(/\brobocopy\b/i).at(-1)!))
    : []

/** What PowerShell has beside the commands of every shell. */
function powerShellDeletions(code: string, quotes: string, path: PlatformPath): DeletionFinding[] {
  const changes = commandsIn(code, PIPED_CHANGE_RE, quotes).filter(
    ({ args, isPiped }) => isPiped || PIPED_FILE.test(args),
  )
  return [
    ...changes.map(({ op, args }) => unknown(op, args || PIPED)),
    ...[...code.matchAll(DOTNET_DELETE_RE)].map(([, op, other = '', args = '']) => named(op ?? other, args, path)),
    ...[deletionsByFiles(code), EACH_DELETE_RE].flatMap(pattern =>
      [...code.matchAll(pattern)].map(([, file = '', op = '']) => unknown(op, file)),
    ),
  ]
}

/** Files and folders that PowerShell has as objects are asked to delete themselves, as Office's rows and shapes are. */
function deletionsByFiles(code: string): RegExp {
  const variables = new Set<string>()
  for (const [, name = '', source] of code.matchAll(FILE_VARIABLE_RE)) {
    if (!source || variables.has(source.toLowerCase())) variables.add(name.toLowerCase())
  }
  const names = ['_', 'PSItem', 'f', 'd', '\\w{0,40}(?:file|dir|folder|item)\\w{0,40}', ...variables].join('|')
  const files = `\\$(?:${names})(?:\\[[^\\]\\r\\n]{0,80}\\])?|\\(?${FILE_OBJECTS}[^\\r\\n;|]{0,300}?\\)`
  return new RegExp(`(${files})\\s{0,9}\\.\\s{0,9}(Delete|MoveTo)\\s{0,9}\\(`, 'gi')
}

/** In quotes a word is no command, unless the text is handed to something that runs it. */
function isWithinText(before: string, quotes: string): boolean {
  const line = before.slice(before.lastIndexOf('\n') + 1)
  let quote = ''
  for (const sign of line) {
    if (quote) quote = sign === quote ? '' : quote
    else if (quotes.includes(sign)) quote = sign
  }
  return quote !== '' && !RUNS_TEXT.test(line)
}

/** The calls by which this script deletes or moves, under whatever names it has given to module and functions. */
function nodeDeletions(text: string): RegExp {
  const bound = [...text.matchAll(FS_BINDING)].map(([, names]) => names).join(',')
  const anyOf = (names: string[]) => [...new Set(names)].map(escapeRegExp).join('|')
  const modules = anyOf(['fs', 'fsp', ...(bound.match(/[\w$]+/g) ?? [])])
  const imported = [
    ...bound.matchAll(new RegExp(`\\b(${NODE_DELETERS}(?:Sync)?)\\b(?:\\s*(?:as\\b|:)\\s*([\\w$]+))?`, 'g')),
  ]
  const calls = [
    `(?:(?<![\\w$])(?:${modules})|${FS_LOADED}\\)?)\\s*\\.\\s*(?:promises\\s*\\.\\s*)?${NODE_DELETERS}(?:Sync)?`,
    // With "Sync" behind them the names are plain enough.
    `\\b${NODE_DELETERS}Sync`,
    ...(imported.length > 0 ? [`(?<![\\w$.])(?:${anyOf(imported.map(([, name = '', alias = name]) => alias))})`] : []),
  ]
  return new RegExp(`(?:${calls.join('|')})\\s*\\(([^\\r\\n)]{0,200})`, 'gi')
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

const firstLiteralPath = (args: string, path: PlatformPath = nodePath): string =>
  (QUOTED.exec(args) ?? bareToken(path).exec(args))?.[1] ?? ''

/** A delete command takes several paths, and another command may follow on its line. */
export function absolutePathsIn(args: string, path: PlatformPath = nodePath): string[] {
  const quoted = [...args.matchAll(new RegExp(QUOTED, 'g'))].map(([, literal = '']) => literal)
  const bare = [...args.replaceAll(new RegExp(QUOTED, 'g'), ' ').matchAll(new RegExp(bareToken(path), 'gi'))]
  return [...quoted, ...bare.map(([, literal = '']) => literal)].filter(literal => path.isAbsolute(literal))
}
