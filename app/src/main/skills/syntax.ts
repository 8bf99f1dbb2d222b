/** Whether scripts can run as far as their syntax goes. None is started. */
import { readFile } from 'node:fs/promises'
import { extname, join, relative, sep } from 'node:path'
import { decodeText } from '../../system/encodings'
import { runProcess } from '../../system/processes'
import { findPython } from '../../system/python'
import { askWorker } from '../../system/workers'
import type { ScriptFacts } from './script-syntax.worker'

const TIMEOUT_MS = 30_000

interface Fault {
  path: string
  line?: number
  message: string
}

/** What lies there is to be filled in or read. */
const NOT_RUN = /(?:^|\/)(?:templates?|assets|examples?|references?)\//i

/** Each with its first fault, by paths below the folder. A language that nothing here can read has none. */
export async function syntaxFaults(folder: string, files: readonly string[]): Promise<string[]> {
  const scripts = files.filter(file => !NOT_RUN.test(file))
  const ofKind = (kind: RegExp) => scripts.filter(file => kind.test(extname(file))).map(file => join(folder, file))
  const found = await Promise.all([
    inPython(ofKind(/^\.py$/i)),
    inJavaScript(ofKind(/^\.[cm]?js$/i)),
    inPowerShell(ofKind(/^\.ps1$/i)),
  ])
  return found.flat().map(({ path, line, message }) => {
    const file = relative(folder, path).replaceAll(sep, '/')
    return `${file}（${line ? `第 ${line} 行：` : ''}${message}）`
  })
}

/** The current folder leaves the search path first: a file there could pass for one of Python's own modules. */
const PYTHON = `
import sys; sys.path[:] = [p for p in sys.path if p]
import json, warnings
warnings.simplefilter("ignore")
found = []
for path in sys.argv[1:]:
    try:
        with open(path, "rb") as file: compile(file.read(), path, "exec", dont_inherit=True)
    except (SyntaxError, ValueError) as error:
        found.append(dict(path=path, line=getattr(error, "lineno", None), message=getattr(error, "msg", None) or str(error)))
print(json.dumps(found))`

const inPython = (paths: string[]) => faultsFrom(paths, findPython(), ['-c', PYTHON, ...paths])

/** As text, because Windows' own PowerShell reads a file without a mark in the machine's encoding. */
const POWERSHELL = `
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$found = @(foreach ($path in $env:SCRIPTS_TO_READ -split '\\|') {
  $tokens = $null; $errors = $null
  $null = [Management.Automation.Language.Parser]::ParseInput([IO.File]::ReadAllText($path), [ref]$tokens, [ref]$errors)
  if ($errors) { @{ path = $path; line = $errors[0].Extent.StartLineNumber; message = $errors[0].Message } }
})
ConvertTo-Json -Compress -InputObject $found`

function inPowerShell(paths: string[]): Promise<Fault[]> {
  const command = Buffer.from(POWERSHELL, 'utf16le').toString('base64')
  return faultsFrom(paths, 'powershell', ['-NoProfile', '-NonInteractive', '-EncodedCommand', command], {
    SCRIPTS_TO_READ: paths.join('|'),
  })
}

/** None where the program is missing or answers nothing. */
async function faultsFrom(paths: string[], program: string, args: string[], more = {}): Promise<Fault[]> {
  if (paths.length === 0) return []
  try {
    const { stdout } = await runProcess(program, args, { env: { ...process.env, ...more }, timeoutMs: TIMEOUT_MS })
    return JSON.parse(stdout.toString().trim() || '[]')
  } catch {
    return []
  }
}

const factsOf = (codes: string[]): Promise<ScriptFacts[]> =>
  askWorker<ScriptFacts[]>('script-syntax', codes, { timeoutMs: TIMEOUT_MS }).catch(() => [])

async function inJavaScript(paths: string[]): Promise<Fault[]> {
  if (paths.length === 0) return []
  const found = await factsOf(await Promise.all(paths.map(async path => decodeText(await readFile(path)))))
  return paths.flatMap((path, index) => {
    const message = found[index]?.fault
    return message ? { path, message } : []
  })
}

/** What a new version of a script in JavaScript still uses, though only the old one defines it. */
export async function lostNames(code: string, old: string): Promise<string[]> {
  const [now, before] = await factsOf([code, old])
  // Some scripts load what every other one has, such as URL.
  const isLost = (name: string) =>
    before?.defined.includes(name) && !now?.defined.includes(name) && !(name in globalThis)
  return now?.used.filter(isLost) ?? []
}
