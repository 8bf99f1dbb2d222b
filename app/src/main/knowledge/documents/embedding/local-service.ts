/** Where the resident service is found, how it is launched, and how it is spoken to. */
import { existsSync, readFileSync, statSync } from 'node:fs'
import { request } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { decodeText } from '../../../../system/encodings'
import { PYTHON_MISSING, startProcess } from '../../../../system/processes'
import { introduce } from '../../../../system/proof'
import { findPython, firstPython } from '../../../../system/python'

/** Both lie in the user's home folder. */
const STATE_FILE = '.torlin_service.json'
export const LOG_FILE = '.torlin_service.log'
const SCRIPT = 'embed_service.py'
const IDLE_SECONDS = 3600

interface Address {
  host?: string
  port: number
}

export interface ServiceState extends Address {
  secret: string
}

interface Places {
  resourcesPath?: string
  appRoot: string
  home: string
}

export const resolveServiceScript = ({ resourcesPath, appRoot, home }: Places): string | undefined =>
  [
    resourcesPath && join(resourcesPath, 'torlin', SCRIPT),
    join(appRoot, 'extra-resources', 'torlin', SCRIPT),
    join(home, '.dsh', 'skills', 'torlin-embedding', 'scripts', SCRIPT),
  ].find(file => file && existsSync(file))

const HAS_LIBRARIES =
  'import importlib.util as u; all(map(u.find_spec, ("numpy", "sentence_transformers"))) and print("yes")'

/** The first that has the libraries. Where none has, the service says what to install. */
export async function resolvePython(): Promise<string> {
  const { QUORVANE_PYTHON } = process.env
  if (QUORVANE_PYTHON && existsSync(QUORVANE_PYTHON)) return QUORVANE_PYTHON
  return (await firstPython(HAS_LIBRARIES)) ?? findPython()
}

/**
 * Nothing when no service has left its address. One of an older version has left no secret, so nobody can tell whether
 * it is the one that answers there: it counts as none, and ends by itself.
 */
export function readState(home: string): ServiceState | undefined {
  try {
    const { host, port, secret } = JSON.parse(readFileSync(join(home, STATE_FILE), 'utf8'))
    return port && secret ? { host: host || undefined, port, secret } : undefined
  } catch {
    return undefined
  }
}

/**
 * The program outlives the platform. Should it end before, the answer is the last thing that it has said; or nothing,
 * when it has served and ended in good order.
 */
export function launch(python: string, script: string, model: string, port: number, home: string) {
  const outputFile = join(home, LOG_FILE)
  const announcedBefore = announcedAt(home)
  const saidBefore = statSync(outputFile, { throwIfNoEntry: false })?.size ?? 0
  const args = [script, '--model', model, '--port', String(port), '--idle-timeout', String(IDLE_SECONDS)]
  const child = startProcess(python, args, { detached: true, outputFile })
  return new Promise<string | undefined>(resolve => {
    child.once('error', (error: NodeJS.ErrnoException) =>
      resolve(error.code === 'ENOENT' ? PYTHON_MISSING : `无法运行 Python（${error.message}）`),
    )
    child.once('exit', (code, signal) => {
      if (code === 0 && announcedAt(home) !== announcedBefore) resolve(undefined)
      else resolve(lastLine(outputFile, saidBefore) || `进程已退出（${code ?? signal}）`)
    })
  })
}

/** When a service has last left its address. */
function announcedAt(home: string): number | undefined {
  try {
    return statSync(join(home, STATE_FILE)).mtimeMs
  } catch {
    return undefined
  }
}

function lastLine(file: string, from: number): string {
  try {
    return decodeText(readFileSync(file).subarray(from))
      .trim()
      .split(/[\r\n]/)
      .at(-1)!
  } catch {
    return ''
  }
}

interface JsonRequest {
  urlPath: string
  /** Makes it a POST. */
  body?: object
  /** Of silence. */
  timeout: number
}

const NOT_READY = '向量服务未就绪'

/** Only the user's own service is told anything. Its answer is read whatever the status. */
export async function askService<Answer>(
  state: ServiceState | undefined,
  { urlPath, body, timeout }: JsonRequest,
): Promise<(Answer & { ok?: boolean; error?: string }) | null> {
  const admission = state && (await introduce({ ...state, path: '/health' }, timeout).catch(() => undefined))
  if (!admission) throw new Error(NOT_READY)
  const { host = '127.0.0.1', port } = state
  const sent = body && JSON.stringify(body)
  const headers = {
    ...admission,
    ...(sent && { 'Content-Type': 'application/json; charset=utf-8', 'Content-Length': Buffer.byteLength(sent) }),
  }
  const [status, answer] = await new Promise<[number | undefined, string]>((resolve, reject) => {
    const options = { host, port, path: urlPath, method: sent ? 'POST' : 'GET', headers, timeout, agent: false }
    const asking = request(options, response => {
      text(response).then(whole => resolve([response.statusCode, whole]), reject)
    })
    asking.on('timeout', () => asking.destroy(new Error('请求超时')))
    asking.on('error', reject).end(sent)
  })
  try {
    return JSON.parse(answer)
  } catch {
    throw new Error(`服务返回非 JSON（HTTP ${status}）：${answer.slice(0, 200)}`)
  }
}
