/**
 * What a script's text does, told from what it only says. Models write "please run: pip install …" into messages far
 * more often than they install anything. In doubt it does: a refusal names another way, and harm can't be undone.
 */
import { DELETING, MOVING } from './commands'

/** Of a longer call, or one that never ends, only the beginning is looked at. */
const MAX_CALL_CHARS = 2000

const PYTHON_SAYS =
  /\b(?:print|input|exit|quit|SystemExit|\w*(?:Error|Exception|Warning)|(?:logging|logger|log)\s{0,9}\.\s{0,9}\w+|warn|error|fail|abort|die|echo|write|add_argument|show(?:info|error|warning))\s{0,9}\(/g
const NODE_SAYS = /\b(?:console\s{0,9}\.\s{0,9}\w+|\w*Error|alert)\s{0,9}\(/g
const RUNS =
  /\bsubprocess\b|\b(?:system|popen|Popen|check_call|check_output|getoutput|exec\w*|spawn\w*|fork)\s{0,9}\(|child_process/
/** One that is never closed goes to the end. */
const DOCSTRING = /^[ \t]*("""|''')[\s\S]*?(?:\1|$(?![\s\S]))/gm

const BATCH_SAYS = /^[ \t]*@?(?:rem\b|::).*$|\b(?:echo|title)\b[^\r\n|&>]*/gim
/** A text in a variable is no command, unless the variable is run. */
const BATCH_SETS = /\bset[ \t]{1,9}(?:\/[ap][ \t]{1,9})?"?(\w{1,80})=[^\r\n|&>]*/gi
const BATCH_RUNS_VARIABLE = /(?:^|[&|(]|\b(?:do|call|start|else|\/c)\b)[ \t]{0,9}@?"?[%!](\w{1,80})[%!]/gim
const POWERSHELL_SAYS =
  /<#[\s\S]*?(?:#>|$(?![\s\S]))|(?<!\S)#.*$|\b(?:Write-(?:Host|Output|Error|Warning|Verbose|Information|Debug)|throw|Read-Host)\b(?:[ \t]+(?:"(?:[^"$\r\n]|\$(?!\())*"|'[^'\r\n]*'|[^\s;|&{}"'()]+)){0,20}/gim

const INSTALL_WORDS = '(?:install|uninstall|download|wheel)'
/** Blanks in a program's path need quotes. */
const PIP = '(?:"[^"\\r\\n]{0,260}[\\\\/]|[^\\s"\'<>|]{0,260}[\\\\/])?pip3?(?:\\.exe)?["\']?'
const AS_MODULE =
  '(?:(?:"[^"\\r\\n]{0,260}"|[^\\s"\']{0,260}["\']?)(?:\\s{1,9}-[\\w.]{1,20}){0,5}\\s{1,9})?-m\\s{1,9}pip\\b'
const COMMAND = `(?:${AS_MODULE}|${PIP}\\s{1,9}${INSTALL_WORDS}\\b)`
/** A command begins a text, a line, or what follows another command. In a sentence it does not. */
const IN_TEXT = new RegExp(`(?:["'\`]|&&|[;|])\\s{0,9}${COMMAND}`, 'i')
const IN_LINE = new RegExp(`(?:^[ \\t]*|[&|;({"'@]\\s{0,9})(?:(?:call|start|&)\\s{1,9})?${COMMAND}`, 'im')
const AS_LIST = new RegExp(
  `pip3?(?:\\.exe)?["']\\s*,\\s*["']${INSTALL_WORDS}["']|["']-m["']\\s*,\\s*["']pip["']|pip\\.main|ensurepip|easy_install`,
  'i',
)

/** Whether the script installs, or looks for, Python's packages. */
export function installsPackages(text: string, extension: string): boolean {
  if (!/pip|easy_install/i.test(text)) return false
  const acts = withoutMessages(text.replace(/#.*/g, ''), extension)
  if (AS_LIST.test(acts)) return true
  return isProgram(extension) ? RUNS.test(acts) && IN_TEXT.test(acts) : IN_LINE.test(acts)
}

const isProgram = (extension: string): boolean => ['.py', '.js', '.mjs'].includes(extension)

export function withoutMessages(text: string, extension: string): string {
  if (extension === '.ps1') return text.replace(POWERSHELL_SAYS, ' ')
  if (!isProgram(extension)) {
    const run = new Set([...text.matchAll(BATCH_RUNS_VARIABLE)].map(([, name]) => name!.toLowerCase()))
    const isRun = (name: string) => run.has(name.toLowerCase())
    return text.replace(BATCH_SAYS, ' ').replace(BATCH_SETS, (line, name) => (isRun(name) ? line : ' '))
  }
  const isPython = extension === '.py'
  const code = isPython ? text.replace(DOCSTRING, '') : text
  let rest = ''
  let position = 0
  for (const { from, to } of callsIn(code, isPython ? PYTHON_SAYS : NODE_SAYS)) {
    rest += code.slice(position, from)
    const said = code.slice(from, to)
    // It may print what a command answers.
    if (RUNS.test(said)) rest += said
    position = to
  }
  return rest + code.slice(position)
}

/** Commands that delete or move, and the shells that could be told to. */
const SHELL_WORDS = `(?:cmd|powershell|pwsh|sh|bash|${DELETING}|${MOVING})(?:\\.exe)?`
const RUNNING = /\b(?:subprocess\s{0,9}\.\s{0,9}[a-z_]+|os\s{0,9}\.\s{0,9}(?:system|popen))\s{0,9}\(/gi
const BEGINS_WITH_SHELL = new RegExp(`^["']\\s{0,9}${SHELL_WORDS}(?![\\w.-])`, 'i')
const IS_SHELL = new RegExp(`^["']${SHELL_WORDS}["']$`, 'i')
/** Without what only names an entry: `server['cmd']`, `server.get('cmd')`, `{'cmd': …}`. */
// Backtracks, but a call is looked at for no more than MAX_CALL_CHARS.
const TEXTS = /(?<![\w\])]\s{0,9}\[\s{0,9}|\.get\(\s{0,9})(["'])(?:(?!\1)[^\\]|\\[\s\S])*\1(?!\s{0,9}:)/g

/** Whether a Python script hands work to a command shell, where the watchdog can't follow. */
export function usesShell(text: string): boolean {
  return callsIn(text, RUNNING).some(({ from, to }) => {
    const texts = (text.slice(from, to).match(TEXTS) ?? []).map(String)
    return BEGINS_WITH_SHELL.test(texts[0] ?? '') || texts.some(each => IS_SHELL.test(each))
  })
}

/** What stands in the brackets of each call. One within another is part of that one. */
function callsIn(text: string, opening: RegExp): { from: number; to: number }[] {
  const calls: { from: number; to: number }[] = []
  for (const { 0: call, index } of text.matchAll(opening)) {
    const from = index + call.length
    if (from > (calls.at(-1)?.to ?? 0)) calls.push({ from, to: endOfCall(text, from) })
  }
  return calls
}

function endOfCall(text: string, from: number): number {
  const limit = Math.min(text.length, from + MAX_CALL_CHARS)
  let depth = 1
  let quote = ''
  for (let at = from; at < limit; at++) {
    const sign = text[at]!
    if (sign === '\\') at++
    else if (quote) quote = sign === quote ? '' : quote
    else if (`"'\``.includes(sign)) quote = sign
    else if (sign === '(') depth++
    else if (sign === ')' && --depth === 0) return at
  }
  return limit
}
