/** A server that runs as a process of ours: one message a line, over its standard input and output. */
import type { ChildProcess } from 'node:child_process'
import { setAwakeTimeout } from '../../../../system/awake-time'
import type { Log } from '../../../../system/common'
import { printedText } from '../../../../system/encodings'
import { endProcess, killTree } from '../../../../system/process-trees'
import { startProcess, tailOf } from '../../../../system/processes'
import { errorText } from '../../../../system/util'
import { OutputMask, withoutPrintedKeys, withoutSecretsOf } from '../masking'
import {
  type Channel,
  CLOSED,
  decode,
  encode,
  isAnswer,
  type McpSettings,
  type Message,
  type Request,
  reply,
  UnansweredError,
} from './channel'

/** In characters. */
const MAX_LINE = 8 * 1024 * 1024
const END_CHARS = 200

/** Of what a server prints before it ends. */
const END_BYTES = 16_384
const END_LINES = 10
const END_SHOWN = 1000

/** The last words of a process that has ended arrive within this time. */
const DRAIN_MS = 200
const GRACE_MS = 1000

export class StdioChannel implements Channel {
  isOpen = true
  private readonly _child: ChildProcess
  private readonly _waiting = new Map<unknown, (outcome: Message | Error) => void>()
  private _line = ''
  /** Both ends of a line that is too long, while the rest of it passes. */
  private _tooLong: { begin: string; end: string } | undefined
  private _hasAnswered = false
  private readonly _printed: () => Uint8Array

  constructor(
    private readonly _settings: McpSettings,
    private readonly _log: Log,
  ) {
    const child = startServer(_settings)
    this._child = child
    child.on('error', error => {
      this.isOpen = false
      this._giveUp(`MCP 进程错误：${errorText(error)}`)
    })
    child.once('exit', (code, signal) => this._onExit(code ?? signal))
    // A broken pipe: the end of the process says more about it.
    child.stdin?.on('error', () => {})
    child.stdout?.setEncoding('utf8').on('data', (text: string) => this._receive(text))
    const mask = new OutputMask(_settings)
    const logError = (text: string) => {
      if (text.trim()) _log(`[mcp:${_settings.name}] stderr: ${text.trim().slice(0, 500)}`)
    }
    this._printed = tailOf(child.stderr, END_BYTES)
    const decoder = new TextDecoder()
    child.stderr
      ?.on('data', (bytes: Buffer) => logError(mask.take(decoder.decode(bytes, { stream: true }))))
      .once('close', () => logError(mask.rest()))
  }

  ask(request: Request, timeoutMs: number): Promise<Message> {
    return new Promise((resolve, reject) => {
      if (!this._write(request)) throw new Error('MCP 进程未运行')
      const settle = (outcome: Message | Error) => {
        stopTimer()
        this._waiting.delete(request.id)
        if (outcome instanceof Error) reject(outcome)
        else resolve(outcome)
      }
      const stopTimer = setAwakeTimeout(() => {
        const reason = `MCP 请求超时（${request.method}，${Math.round(timeoutMs / 1000)}s）`
        settle(new UnansweredError(reason + this._whyNotStarted()))
      }, timeoutMs)
      this._waiting.set(request.id, settle)
    })
  }

  async tell(message: Message): Promise<void> {
    this._write(message)
  }

  async close(): Promise<void> {
    this._failAll(CLOSED)
    if (!this.isOpen) return
    this.isOpen = false
    await endProcess(this._child, GRACE_MS)
  }

  private _write(message: Message): boolean {
    const { stdin } = this._child
    if (!this.isOpen || !stdin?.writable) return false
    stdin.write(`${encode(message)}\n`)
    return true
  }

  private _receive(text: string): void {
    for (const [index, piece] of text.split('\n').entries()) {
      if (index > 0) this._endLine()
      if (this._tooLong) this._tooLong.end = (this._tooLong.end + piece).slice(-END_CHARS)
      else this._line += piece
      if (this._line.length <= MAX_LINE) continue
      this._tooLong = { begin: this._line.slice(0, END_CHARS), end: this._line.slice(-END_CHARS) }
      this._line = ''
      this._log('MCP 输出超长已丢弃（单行 > 8MB）')
    }
  }

  private _endLine(): void {
    if (this._tooLong) this._refuse(this._tooLong)
    this._tooLong = undefined
    const message = decode(this._line.trim())
    this._line = ''
    if (!message) return
    if (isAnswer(message)) {
      this._hasAnswered = true
      this._waiting.get(message.id)?.(message)
    } else reply(this, message)
  }

  /** Half of a result would be a wrong one. Its number stands at one end of the message, wherever the server puts it. */
  private _refuse({ begin, end }: { begin: string; end: string }): void {
    const [, id] = /^\s*\{[^{[]{0,40}"id":\s*(\d+)/.exec(begin) ?? /"id":\s*(\d+)[^}\]]{0,40}\}\s*$/.exec(end) ?? []
    this._waiting.get(Number(id))?.(new Error('MCP 返回的内容超过 8 MB，没有采用：请缩小范围，分几次取'))
  }

  private _onExit(code: number | string | null): void {
    // The server is often the child of a launcher. It is still found by its group, which Windows doesn't have.
    if (process.platform !== 'win32') killTree(this._child.pid)
    if (!this.isOpen) return
    this.isOpen = false
    const giveUp = () => {
      clearTimeout(timer)
      this._child.off('close', giveUp)
      this._giveUp(`MCP 进程意外退出（退出码 ${code}）${this._whyNotStarted()}`)
    }
    const timer = setTimeout(giveUp, DRAIN_MS)
    this._child.once('close', giveUp)
  }

  /** The last lines that it has printed, without those that only say where in the code it was. */
  private _whyNotStarted(): string {
    if (this._hasAnswered) return ''
    const bytes = this._printed()
    const lines = printedText(bytes).split(/\r?\n/)
    // Of a line that is cut off, half a key may be left.
    const whole = bytes.length < END_BYTES ? lines : lines.slice(1)
    const said = whole.filter(line => line.trim() && !/^\s+at /.test(line)).slice(-END_LINES)
    const text = withoutPrintedKeys(this._settings, said.join('\n'))
    return text && `。它最后输出的是：\n${text.slice(-END_SHOWN)}`
  }

  private _giveUp(reason: string): void {
    this._log(reason)
    this._failAll(reason)
  }

  private _failAll(reason: string): void {
    for (const settle of this._waiting.values()) settle(new UnansweredError(reason))
  }
}

function startServer(settings: McpSettings): ChildProcess {
  const { command, args, env, cwd } = settings
  if (!command) throw new Error('MCP stdio 服务未填写启动命令（如 python / npx / node）')
  try {
    return startProcess(command, Array.isArray(args) ? args : [], {
      cwd: cwd || undefined,
      env: { ...process.env, ...env },
      openInput: true,
    })
  } catch (error) {
    throw new Error(`启动 MCP 服务失败：${withoutSecretsOf(settings, errorText(error))}（命令：${command}）`)
  }
}
