/** Whether the HTTP services that a round needs can be reached. Those that can't are started, if we know how. */
import { errorText } from '../../system/util'
import type { RunContext } from './context'
import type { HttpServiceRef } from './dependencies'
import type { StepPlan } from './plans'

const PROBE_TIMEOUT_MS = 3000

/** Each service is looked at once in the life of the application; tasks that need it meanwhile wait for the answer. */
export async function probeServices(context: RunContext, taskId: string, plans: StepPlan[]): Promise<void> {
  const { httpProbeCache, deps } = context
  for (const { pluginId } of plans) {
    const service = pluginId ? deps.external?.resolveRef(pluginId) : null
    if (service?.kind !== 'http') continue
    const probe = httpProbeCache.get(service.id) ?? probeFor(context, taskId, service)
    httpProbeCache.set(service.id, probe)
    await probe
  }
}

async function probeFor(context: RunContext, taskId: string, service: HttpServiceRef): Promise<boolean> {
  const { name, baseUrl } = service
  const state = await reach(context, service)
  context.deps.emit('task', { taskId, stepIndex: -1, externalStatus: { name, baseUrl, ...state } })
  return state.reachable
}

async function reach({ deps }: RunContext, { id, baseUrl, startCommand }: HttpServiceRef) {
  if (await probeHttp(baseUrl)) return { reachable: true, autoStarted: false, startMessage: '' }
  if (!startCommand || !deps.external) return { reachable: false, autoStarted: false, startMessage: '' }
  try {
    const { reachable, started, message } = await deps.external.startHttpService(id)
    return { reachable, autoStarted: started, startMessage: message }
  } catch (error) {
    return { reachable: false, autoStarted: false, startMessage: errorText(error) }
  }
}

export async function probeHttp(baseUrl: string): Promise<boolean> {
  try {
    return await answers(baseUrl)
  } catch {
    return answers(`${baseUrl}/api/health`).catch(() => false)
  }
}

async function answers(address: string): Promise<boolean> {
  const response = await fetch(address, { signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) })
  await response.body?.cancel()
  return response.status < 500
}
