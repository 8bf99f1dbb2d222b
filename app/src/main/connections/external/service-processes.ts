/** Starts HTTP services by their commands. They outlive the platform, which knows only those of its present run. */
import type { ChildProcess } from 'node:child_process'
import http from 'node:http'
import https from 'node:https'
import { setTimeout as wait } from 'node:timers/promises'
import type { HttpService, HttpStartResult } from '../../../shared/connections/external'
import { killTree } from '../../../system/process-trees'
import { startProcess } from '../../../system/processes'
import { errorText } from '../../../system/util'
import { maskAddress } from './masking'

/**
 * The failure message in `start` spells out these 20 seconds, so the two change together.
 */
const WAIT_MS = 20_000
const PAUSE_MS = 800

const NO_COMMAND =
  '该服务未配置启动命令，无法自动启动。请编辑登记，在"启动命令"中填写启动方式（例如：python "D:\\service\\server.py"）'

export class ServiceProcesses {
  private readonly _processes = new Map<string, ChildProcess>()

  constructor(private readonly _waitMs = WAIT_MS) {}

  async start({ id, baseUrl, startCommand }: HttpService): Promise<HttpStartResult> {
    // A live process is not enough: one that doesn't answer within two seconds is ended below and
    // started anew.
    if (this._running(id) && (await probeOnce(baseUrl, 2000))) {
      return { ok: true, started: false, alreadyRunning: true, reachable: true, baseUrl, message: '服务进程已在运行' }
    }
    // This comes before the command is looked at, so a process that no longer answers is ended
    // even when nothing can be started in its place.
    this.end(id)
    if (!startCommand) throw new Error(NO_COMMAND)
    const [command, ...args] = parseCommandLine(startCommand)
    if (!command) throw new Error('启动命令为空')

    let startError = ''
    // A program that can't be started is reported by this event, after `startProcess` has
    // returned. Without a listener the event would be thrown as an uncaught exception.
    const child = startProcess(command, args, { detached: true }).on('error', error => {
      startError = errorText(error)
    })
    this._processes.set(id, child)
    // Only the address decides, not the child: a launcher may exit while the service it started
    // goes on.
    if (await this._comesUp(baseUrl)) {
      return {
        ok: true,
        started: true,
        alreadyRunning: false,
        reachable: true,
        baseUrl,
        message: '服务已启动并连接成功',
      }
    }
    const message = startError
      ? `启动命令执行失败：${startError}。请填写完整的解释器/程序路径，例如：python "C:\\Python312\\python.exe" "D:\\service\\server.py"`
      : `已执行启动命令，但 20 秒内服务未就绪。请确认：启动命令正确（解释器路径/脚本路径）、接口地址与端口一致（${maskAddress(baseUrl)}）、服务无报错退出。`
    return { ok: false, started: !startError, reachable: false, baseUrl, message }
  }

  /** With all that it has started: the service is often the child of a launcher. */
  end(id: string): void {
    // An ended process yields no pid here, since the system may have given its number to another
    // program by now.
    killTree(this._running(id)?.pid)
    this._processes.delete(id)
  }

  private _running(id: string): ChildProcess | undefined {
    const child = this._processes.get(id)
    // Both stay null while the process runs. A normal exit sets the first and a signal the second.
    // Without a child the first is undefined, which isn't null either.
    return child?.exitCode === null && child.signalCode === null ? child : undefined
  }

  private async _comesUp(baseUrl: string): Promise<boolean> {
    // The pause stands in the loop's last clause, so it follows each failed probe and the first
    // probe comes at once.
    for (const deadline = performance.now() + this._waitMs; performance.now() < deadline; await wait(PAUSE_MS)) {
      if (await probeOnce(baseUrl, 1500)) return true
    }
    // The deadline may pass during a pause, hence one more look. With a wait of 0 this is the only
    // probe.
    return probeOnce(baseUrl, 1500)
  }
}

/** Quotes of either kind hold blanks together. No shell reads the line. */
export const parseCommandLine = (line: string): string[] =>
  (line.match(/(?:[^\s"']|"[^"]*"|'[^']*')+/g) ?? []).map(word => word.replace(/^["']|["']$/g, ''))

/** Any answer counts. */
function probeOnce(address: string, timeout: number): Promise<boolean> {
  return new Promise<boolean>((resolve, reject) => {
    const request = (/^https:/i.test(address) ? https : http).get(address, { timeout, agent: false }, response => {
      response.destroy()
      resolve(true)
    })
    // The time-out is only a notice and leaves the request open. Destroying it before an answer
    // raises the error that rejects, which the `catch` turns into false.
    request.on('timeout', () => request.destroy()).on('error', reject)
  }).catch(() => false)
}
