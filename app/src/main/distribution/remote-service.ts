/** The desktop's end of the makers' relay, over which a phone drives it: one socket, which comes back by itself. */
import { hostname } from 'node:os'
import WebSocket from 'ws'
import { MASKED_KEY } from '../../shared/connections/providers'
import { cloudBase, type RemoteStatus } from '../../shared/distribution'
import { fieldsOf } from '../../shared/json'
import type { Settings } from '../../shared/settings'
import type { StartTaskParams, TaskEvent } from '../../shared/tasks'
import type { Log } from '../../system/common'
import { agentFor } from '../../system/company-network'
import { errorText } from '../../system/util'
import { answerCommand, newsOf, type RemoteRunner } from './remote-commands'

const RECONNECT_MIN_MS = 5000
const RECONNECT_MAX_MS = 30_000
const LONGEST_ATTEMPT_MS = 30_000
const NORMAL_CLOSURE = 1000
/** A line that died silently is noticed within three of these. */
const LINE_CHECK_MS = 15_000
const REPEATS_WITHIN_CHECKS = 40

interface RemoteDependencies {
  run: RemoteRunner
  getSettings(): Pick<Settings, 'cloudServerUrl' | 'remoteToken'>
  getScope(): string
  getMachineId(): string
  log: Log
}

interface RemoteMessage {
  type: string
  reply_id?: unknown
  data: object
}

interface StartedTask {
  command: string
  taskId: string
  /** Line checks since then. Nothing grows old while the line is down: the relay repeats itself once it is back. */
  age: number
}

export class RemoteService {
  private _status: RemoteStatus['status'] = 'off'
  private _lastError: string | null = null
  /** What happens to any other socket changes nothing. */
  private _socket: WebSocket | undefined
  /** Ends the attempt that is under way, looks after the open line, or begins the next attempt. */
  private _timer: NodeJS.Timeout | undefined
  private _pause = RECONNECT_MIN_MS
  private _unansweredChecks = 0
  private _started: StartedTask[] = []

  constructor(private readonly _deps: RemoteDependencies) {}

  serverUrl(): string {
    return this._deps.getSettings().cloudServerUrl
  }

  canStart(): boolean {
    return Boolean(cloudBase(this.serverUrl()) && this._deps.getSettings().remoteToken)
  }

  /** Leaves a link alone that is open or opening; one that waits for its next attempt makes it now. */
  start(): void {
    if (!this.canStart()) this.stop()
    else if (!this._socket) this._connect()
  }

  stop(): void {
    this._status = 'off'
    // The relay is told that this is no fault of the line. Its answer isn't waited for.
    this._socket?.close(NORMAL_CLOSURE)
    this._drop()
  }

  getStatus(): RemoteStatus {
    const serverUrl = this.serverUrl()
    return { status: this._status, serverUrl, enabled: Boolean(serverUrl), error: this._lastError }
  }

  /** Dropped while the link isn't open; nothing is sent later. */
  send(message: RemoteMessage): void {
    if (this._socket?.readyState !== WebSocket.OPEN) return
    this._socket.send(JSON.stringify(message), error => error && this._deps.log(`发送失败: ${this._told(error)}`))
  }

  forwardTaskEvent(event: TaskEvent): void {
    const data = this._status === 'online' && newsOf(this._deps.run, event)
    if (data) this.send({ type: 'task:event', data })
  }

  private _connect(): void {
    clearTimeout(this._timer)
    if (!this.canStart()) return
    this._status = 'connecting'
    try {
      const base = cloudBase(this.serverUrl()).replace(/^https?/i, scheme => (scheme.length > 4 ? 'wss' : 'ws'))
      const token = encodeURIComponent(this._deps.getSettings().remoteToken)
      const address = `${base}/api/v1/ws/remote?token=${token}`
      const url = URL.parse(address)
      this._listen(new WebSocket(address, { agent: url ? agentFor(url) : undefined }))
    } catch (error) {
      this._fail(error)
    }
  }

  private _listen(socket: WebSocket): void {
    this._socket = socket
    this._timer = setTimeout(() => this._fail(new Error('连接超时')), LONGEST_ATTEMPT_MS)
    const on = (event: string, listener: (given: unknown) => void) =>
      socket.on(event, given => socket === this._socket && listener(given))
    on('open', () => this._greet())
    on('message', frame => this._receive(String(frame)))
    for (const sign of ['message', 'ping', 'pong']) on(sign, () => (this._unansweredChecks = 0))
    on('error', error => this._fail(error))
    on('close', () => this._fail())
  }

  private _greet(): void {
    try {
      const { getMachineId, getScope } = this._deps
      const data = { machine_id: getMachineId(), account: getScope(), client_type: 'pc', hostname: hostName() }
      clearTimeout(this._timer)
      this._status = 'online'
      this._lastError = null
      this._pause = RECONNECT_MIN_MS
      this.send({ type: 'client:hello', data })
      this._unansweredChecks = 0
      this._timer = setInterval(() => this._checkLine(), LINE_CHECK_MS)
    } catch (error) {
      this._fail(error)
    }
  }

  /** One check may go unanswered: the pong of a busy moment can still wait to be read. */
  private _checkLine(): void {
    this._started = this._started.filter(task => ++task.age < REPEATS_WITHIN_CHECKS)
    if (this._unansweredChecks++ < 2) this._socket?.ping()
    else this._fail(new Error('连接已中断：云端服务没有回应'))
  }

  /** A relay that got no answer sends its command again. Phones may count their commands anew each time they open. */
  private _startOnce(replyId: unknown, params: StartTaskParams): string {
    const command = JSON.stringify([replyId, params])
    const known = this._started.find(task => task.command === command)
    if (known) return known.taskId
    const taskId = this._deps.run.startTask(params).id
    if (replyId != null) this._started.push({ command, taskId, age: 0 })
    return taskId
  }

  private _receive(frame: string): void {
    try {
      const { type, data, reply_id } = fieldsOf(JSON.parse(frame))
      const answer = answerCommand(this._deps.run, type, fieldsOf(data), params => this._startOnce(reply_id, params))
      if (answer) this.send({ type: 'client:reply', reply_id, data: answer })
      else if (type === 'server:ping') this.send({ type: 'client:pong', data: { ts: Date.now() } })
    } catch (error) {
      this._deps.log(`消息解析失败: ${this._told(error)}`)
    }
  }

  private _fail(error?: unknown): void {
    if (error) this._lastError = this._told(error)
    this._status = 'error'
    this._drop()
    this._timer = setTimeout(() => this._connect(), this._pause)
    this._pause = Math.min(2 * this._pause, RECONNECT_MAX_MS)
  }

  private _drop(): void {
    clearTimeout(this._timer)
    const socket = this._socket
    this._socket = undefined
    socket?.terminate()
  }

  /** The message about a malformed address quotes the whole of it. */
  private _told(error: unknown): string {
    const token = this._deps.getSettings().remoteToken.toWellFormed()
    const text = errorText(error)
    return token ? text.replaceAll(encodeURIComponent(token), MASKED_KEY).replaceAll(token, MASKED_KEY) : text
  }
}

function hostName(): string {
  try {
    return hostname()
  } catch {
    return ''
  }
}
