/** Calls of batch files, which Windows leaves to its command shell. That one reads their arguments in ways of its own. */
import type { SpawnOptions } from 'node:child_process'
import { win32 } from 'node:path'
import crossSpawn from 'cross-spawn'

/**
 * Windows runs `.cmd` and `.bat` files, and nothing else, through its command shell. A program from its Store is an
 * alias that can't be looked at, so it seems to be missing, but it starts like any other.
 */
export function shellFor(command: string, args: readonly string[], settings: SpawnOptions): ShellCall | undefined {
  const { _parse: parse } = crossSpawn as unknown as {
    _parse(command: string, args: readonly string[], settings: SpawnOptions): ShellCall
  }
  const call = parse(command, args, settings)
  if (call.file === undefined || !call.options.windowsVerbatimArguments) return undefined
  return { ...call, args: inQuotes(command, call.args, parse(command, [], settings).args) }
}

interface ShellCall {
  /** What it would run, if that is there. */
  file?: string
  command: string
  args: string[]
  options: SpawnOptions
}

/**
 * The shell takes what stands before "=", "," or ";" for the whole path, also behind its sign for an escape. Only in
 * quotes it doesn't; but there it would fill in a variable. `alone` is the same call without arguments.
 */
export function inQuotes(path: string, call: readonly string[], alone: readonly string[]): string[] {
  if (/%[^%]+%/.test(path)) return [...call]
  const given = call.at(-1)!.slice(alone.at(-1)!.length - 1)
  return [...call.slice(0, -1), `""${win32.normalize(path)}"${given}`]
}

/** Cuts a piece out of a variable's text, which may be a quote: `%CMDCMDLINE:~-1%`. */
const PART_OF_VARIABLE = /%[^%]+:~|%[^%][^%:]*:[^%]*=/

/**
 * Such a file reads its arguments a second time, without their escapes. A quote then ends the quoted text, and what
 * follows could run as a command; behind a line break everything is lost.
 */
export function refuseTraps(args: readonly string[]): void {
  const trap = args.find(
    argument =>
      /[\r\n]/.test(argument) ||
      (argument.includes('"') && /[&|<>^]/.test(argument)) ||
      PART_OF_VARIABLE.test(argument),
  )
  if (trap !== undefined) throw new Error(`这个参数无法安全地传给批处理脚本：${trap.slice(0, 100)}`)
}
