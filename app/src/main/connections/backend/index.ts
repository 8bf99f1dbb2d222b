/**
 * Keeps the agent backend reachable: uses one that already runs, starts one otherwise, and watches it. One that it has
 * started is started again when it dies, also before it is up, or hangs for minutes. Failures are told in the status,
 * never thrown.
 *
 * `launch.ts` finds its command and starts it, `probe.ts` tells who holds its port, and `secret.ts` tells our own from a
 * stranger's. Everybody speaks to it through `dsh-client.ts`; whoever only wants a reply waits for it with `turn.ts`.
 *
 * Our own backend only keeps connections, which the application asks for and calls itself (`ownConnection`). Sessions and
 * events are those of outside backends.
 *
 * It ends only a backend that it has started. Events that were sent while the socket was down are lost, so whoever
 * waits for the end of a turn reads the session's history each time the socket opens (`subscribeMux` says when).
 */
import type { ChildProcess } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import { type BackendStatus, DEFAULT_BACKEND_PORT } from '../../../shared/connections/backend'
import type { Settings } from '../../../shared/settings'
import type { Log } from '../../../system/common'
import { builtFile } from '../../../system/folders'
import { endProcess } from '../../../system/process-trees'
import { errorText } from '../../../system/util'
import { type Launch, resolveLaunch, startBackend, thisMachine, USUAL_COMMAND } from './launch'
import { type Health, healthOf, isFree, isReserved, speaksAsBackend } from './probe'
import { type Admission, admissionTo } from './secret'

const TIMING = { startMs: 60_000, pollMs: 500, watchMs: 15_000, graceMs: 3000 }

/** Looks in a row that a backend may leave unanswered: a busy machine, or one that wakes, lets it stall. */
const MISSED_LOOKS = { stalled: 8, gone: 2 }
/** One that dies this often within an hour would go on doing so. */
const MOST_RESTARTS = 5
const HOUR_MS = 3_600_000

interface BackendDependencies {
  getSettings(): Partial<Settings>
  onStatus?(status: BackendStatus): void
  /** A backend that the platform had started has ended, and all its sessions with it. */
  onEnd?(): void
  log?: Log
  /** The backend's working folder, in which the platform's own one also keeps its files. */
  userDataDir?: string
  /** Tests have less patience. */
  timing?: Partial<typeof TIMING>
}

export class BackendManager {
  status: BackendStatus['status'] = 'stopped'
  private _port: number
  private _error = ''
  private _isExternalSilent = false
  private _startedAt: number | null = null
  private _child: ChildProcess | undefined
  private _spawnError = ''
  /** How the child has ended that was to come up. */
  private _earlyEnd = ''
  private _watch: NodeJS.Timeout | undefined
  private _missedLooks = 0
  /** When it was started again, within the last hour. */
  private _restarts: number[] = []
  private _starting: Promise<BackendStatus> | undefined
  private _stopping: Promise<BackendStatus> | undefined
  private _restarting: Promise<BackendStatus> | undefined
  private readonly _timing: typeof TIMING

  constructor(private readonly _deps: BackendDependencies) {
    this._timing = { ...TIMING, ..._deps.timing }
    this._port = this._configuredPort()
  }

  getPort(): number {
    return this._port
  }

  /**
   * The port for requests. What they carry is not for another program that may have taken it. Whoever asks while the
   * backend is coming up waits for it.
   */
  async portForRequests(): Promise<number> {
    while (this._restarting || this._starting) await (this._restarting ?? this._starting)
    if (this.status === 'running' || (await this._answers())) return this._port
    if (await isFree(this._port)) {
      throw new Error('平台后台没有运行。请点击窗口右上角的后台状态来启动它，变为“后台运行中”后再试。')
    }
    throw new Error(
      this._child ? '平台后台暂时没有应答。请稍候再试，或点击窗口右上角的后台状态重新启动它。' : portTaken(this._port),
    )
  }

  /** What requests to the port must carry. Fails when the platform's own backend belongs there, and another answers. */
  async admission(port: number): Promise<Admission> {
    const admission = await admissionTo(port, this._deps.userDataDir)
    if (!admission && this._isOurs()) throw new Error('该端口上应答的不是本软件的后台')
    return admission ?? {}
  }

  statusInfo(): BackendStatus {
    return {
      status: this.status,
      port: this._port,
      error: this._error,
      mode: this._settings().backendMode || 'managed',
      startedAt: this._startedAt,
    }
  }

  health(): Promise<Health> {
    return healthOf(this._port)
  }

  /** Whoever asks while a start is under way gets its outcome. */
  start(): Promise<BackendStatus> {
    if (this._stopping !== undefined) return this._stopping.then(() => this.start())
    this._starting ??= this._start().finally(() => {
      this._starting = undefined
    })
    return this._starting
  }

  /** A backend that the platform only found keeps running. */
  stop(): Promise<BackendStatus> {
    this._stopping ??= this._stop().finally(() => {
      this._stopping = undefined
    })
    return this._stopping
  }

  restart(): Promise<BackendStatus> {
    const restart = this._restart().finally(() => {
      if (this._restarting === restart) this._restarting = undefined
    })
    this._restarting = restart
    return restart
  }

  /** Then it is only away for a moment, whatever its status says. */
  get isRestarting(): boolean {
    return this._restarting !== undefined
  }

  private async _restart(): Promise<BackendStatus> {
    await this.stop()
    await wait(300)
    return this.start()
  }

  private async _start(): Promise<BackendStatus> {
    this._port = this._configuredPort()
    this._isExternalSilent = false
    if (this._settings().backendMode === 'external') await this._leaveSilentPort()
    // One that is left from a start that ran out of time may be what holds the port.
    if (this._child && !(await this._answers())) await this._endChild()
    return (await this._settleForOther()) ?? this._startChild()
  }

  /** Where the user's own backend doesn't answer, the platform starts one on the usual port. */
  private async _leaveSilentPort(): Promise<void> {
    const { ok, status, error } = await this.health()
    if (ok) return
    this._log(
      `外部后台（端口 ${this._port}）没有应答（${error ?? `HTTP ${status}`}），改为在端口 ${DEFAULT_BACKEND_PORT} 启动托管后台`,
    )
    this._port = DEFAULT_BACKEND_PORT
    this._isExternalSilent = true
  }

  /** Uses a backend that somebody else has started, or gives up on a port that isn't free. */
  private async _settleForOther(): Promise<BackendStatus | undefined> {
    if (await this._answers()) return this._becomeRunning()
    if (!(await isFree(this._port))) return this._become('error', portTaken(this._port))
    const reserved = `端口 ${this._port} 被系统保留，平台后台无法使用。请在系统设置中更换后台端口。`
    return (await isReserved(this._port)) ? this._become('error', reserved) : undefined
  }

  private async _startChild(): Promise<BackendStatus> {
    if (this._stopping !== undefined) return this.statusInfo()
    this._spawnError = ''
    this._earlyEnd = ''
    this._startedAt = Date.now()
    this._become('starting')
    let child: ChildProcess
    try {
      child = this._spawn()
    } catch (error) {
      const command = this._settings().dshCommand || USUAL_COMMAND
      return this._become('error', `无法启动 平台后台（${command}）：${errorText(error)}`)
    }
    if (await this._comesUp(child)) return this._becomeRunning()
    if (this._stopping !== undefined) return this.statusInfo()
    // A child that has ended may have lost the port to a program that was quicker.
    const other = this._child === child ? undefined : await this._settleForOther()
    if (other) return other
    if (!this._earlyEnd) return this._become('error', notUp(this._spawnError))
    if (!this._mayRestart()) return this._become('error', this._earlyEnd)
    this._log(`${this._earlyEnd} while starting, starting again`)
    return this._startChild()
  }

  private _spawn(): ChildProcess {
    const launch = this._launch()
    const home = this._settings().dshHome || process.env.QUOR_VANE_DSH_HOME || process.env.DSH_HOME
    const child = startBackend(launch, { port: this._port, home, userDataDir: this._deps.userDataDir })
    if (child.pid) this._log(`started (${launch.kind}) pid=${child.pid} port=${this._port} command=${launch.command}`)
    this._child = child
    child.once('exit', (code, signal) => {
      this._log(`exited code=${code}${signal ? ` signal=${signal}` : ''}`)
      this._onExit(child, code)
      this._deps.onEnd?.()
    })
    child.on('error', error => this._onError(child, error))
    return child
  }

  private async _comesUp(child: ChildProcess): Promise<boolean> {
    const deadline = performance.now() + this._timing.startMs
    while (this._child === child && performance.now() < deadline) {
      await wait(this._timing.pollMs)
      if ((await this._answers()) && this._child === child) return true
    }
    return false
  }

  private _onExit(child: ChildProcess, code: number | null): void {
    if (this._child !== child) return
    this._child = undefined
    const reason = `平台后台进程已退出（code=${code}）`
    if (this.status === 'running') void this._startAgain(reason)
    else if (this._starting !== undefined) this._earlyEnd = reason
    else this._become('error', reason)
  }

  /** Whoever has work for it waits while its status is "starting". */
  private async _startAgain(reason: string): Promise<void> {
    // Should it come up later than a start waits, it is found.
    this._missedLooks ||= 1
    this._become('error', reason)
    while (this.status === 'error' && this._mayRestart()) {
      this._log(`${this._error}, starting again`)
      this._become('starting')
      await this.start()
    }
  }

  private _mayRestart(): boolean {
    const now = performance.now()
    this._restarts = this._restarts.filter(at => now - at < HOUR_MS)
    return this._restarts.length < MOST_RESTARTS && this._restarts.push(now) > 0
  }

  private _onError(child: ChildProcess, error: Error): void {
    if (this._child !== child) return
    const message = errorText(error)
    this._log(`process error: ${message}`)
    this._spawnError = message
    // One that never ran can't answer any more.
    if (!child.pid) this._child = undefined
    this._become('error', `平台后台进程错误：${message}`)
  }

  private async _stop(): Promise<BackendStatus> {
    const child = this._child
    if (child) {
      clearInterval(this._watch)
      this._become('stopping', this._error)
      await this._endChild()
    }
    // A start that is still under way sees that it was overtaken.
    await this._starting
    return child ? this._become('stopped', this._error) : this.statusInfo()
  }

  private async _endChild(): Promise<void> {
    const child = this._child
    // Forgotten first, so that its end changes nothing any more.
    this._child = undefined
    if (child) await endProcess(child, this._timing.graceMs)
  }

  /** Whether a backend does, and not just any program. */
  private async _answers(): Promise<boolean> {
    // Where nobody listens, the start needn't load what asks.
    if ((await isFree(this._port)) || !(await this.health()).ok) return false
    const admission = await this.admission(this._port).catch(() => undefined)
    return admission !== undefined && speaksAsBackend(this._port, admission)
  }

  /** Whether the backend is the platform's own. An outside one has no login, and can't prove who it is. */
  private _isOurs(): boolean {
    const isExternal = this._settings().backendMode === 'external' && !this._isExternalSilent
    return !isExternal && this._launch().kind === 'built-in'
  }

  private _launch(): Launch {
    return resolveLaunch(this._settings().dshCommand || USUAL_COMMAND, thisMachine(builtFile('backend/index.js')))
  }

  private _becomeRunning(): BackendStatus {
    clearInterval(this._watch)
    this._missedLooks = 0
    let isLooking = false
    this._watch = setInterval(async () => {
      if (isLooking) return
      isLooking = true
      await this._look()
      isLooking = false
    }, this._timing.watchMs).unref()
    return this._become('running')
  }

  private async _look(): Promise<void> {
    const isWatched = () => this.status === 'running' || this._missedLooks > 0
    if (!isWatched()) return
    const answers = await this._answers()
    const isGone = !answers && (await isFree(this._port))
    if (!isWatched() || this._starting || this._stopping) return
    if (!answers) return this._miss(isGone ? 'gone' : 'stalled')
    this._missedLooks = 0
    // One that was given up is used again when it answers.
    if (this.status !== 'running') this._become('running')
  }

  private _miss(state: keyof typeof MISSED_LOOKS): void {
    this._missedLooks++
    if (this.status !== 'running' || this._missedLooks < MISSED_LOOKS[state]) return
    if (this._child) void this._startAgain('后台连接中断')
    else this._become('error', '后台连接中断')
  }

  private _become(status: BackendStatus['status'], error = ''): BackendStatus {
    this.status = status
    this._error = error
    const info = this.statusInfo()
    this._deps.onStatus?.(info)
    return info
  }

  private _settings(): Partial<Settings> {
    try {
      return this._deps.getSettings()
    } catch {
      return {}
    }
  }

  private _configuredPort(): number {
    return Number(this._settings().backendPort) || DEFAULT_BACKEND_PORT
  }

  private _log(message: string): void {
    const { log = console.log } = this._deps
    log(`[backend] ${message}`)
  }
}

function portTaken(port: number): string {
  if (!Number.isInteger(port) || port < 1 || port > 65_535) {
    return `后台端口 ${port} 无效。请在系统设置中填写 1 到 65535 之间的端口。`
  }
  return `端口 ${port} 已被其他程序占用，平台后台无法启动。请关闭占用该端口的程序，或在系统设置中更换后台端口。`
}

const notUp = (spawnError: string): string =>
  spawnError
    ? `平台后台启动失败：${spawnError}（请确认已部署平台后台与 Node.js）`
    : '平台后台启动超时（60s）。若为首次运行，后台可能在初始化依赖，请稍候重试；也可先在命令行手动执行 dsh web --port <端口> 验证后台可用后，再打开本软件。'
