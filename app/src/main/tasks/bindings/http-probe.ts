/** Whether the HTTP services that a round needs can be reached. Those that can't are started, if we know how. */
import { addressBelow } from '../../../shared/addresses'
import { errorText } from '../../../system/util'
import { maskAddress } from '../../connections/external/masking'
import type { RunContext } from '../context'
import type { HttpServiceRef } from '../dependencies'
import type { StepPlan } from '../plans'
import { boundResources } from './removed-resources'

/**
 * For each request: a service that hangs at both addresses takes two of these.
 */
const PROBE_TIMEOUT_MS = 3000

/**
 * Marks probes that ended in false. The cache keeps the promise itself, whose outcome can't be
 * read without waiting. Being weak, the set doesn't keep replaced probes alive.
 */
const failedProbes = new WeakSet<Promise<boolean>>()

/** A service is looked at by each round until it has answered once; rounds that need it meanwhile wait for the outcome. */
export async function probeServices(context: RunContext, taskId: string, plans: StepPlan[]): Promise<void> {
  const { httpProbeCache, deps } = context
  // Plans may share a service; it is looked at once per round.
  const ids = [...new Set(plans.flatMap(boundResources))]
  const services = ids.flatMap(id => deps.external.resolveRef(id) ?? []).filter(ref => ref.kind === 'http')
  const probes = services.map(async service => {
    // Nothing is awaited between this look and the set below, so a round at the same time finds
    // the pending probe and joins it instead of starting the service twice.
    const earlier = httpProbeCache.get(service.id)
    const probe = earlier !== undefined && !failedProbes.has(earlier) ? earlier : probeFor(context, taskId, service)
    httpProbeCache.set(service.id, probe)
    if (!(await probe)) failedProbes.add(probe)
  })
  await Promise.all(probes)
}

async function probeFor(context: RunContext, taskId: string, service: HttpServiceRef): Promise<boolean> {
  const { name, baseUrl } = service
  const state = await reach(context, service)
  // Only a new probe reports; rounds that reuse one emit nothing.
  context.deps.emit('task', {
    taskId,
    stepIndex: -1,
    externalStatus: { name, baseUrl: maskAddress(baseUrl), ...state },
  })
  return state.reachable
}

async function reach({ deps }: RunContext, { id, baseUrl, startCommand }: HttpServiceRef) {
  if (await probeHttp(baseUrl)) return { reachable: true, autoStarted: false, startMessage: '' }
  if (!startCommand) return { reachable: false, autoStarted: false, startMessage: '' }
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
    // Reached when the root refuses, cuts or times out. A status of 500 throws nothing and is
    // final.
    return answers(addressBelow(baseUrl, '/api/health')).catch(() => false)
  }
}

async function answers(address: string): Promise<boolean> {
  const response = await fetch(address, { signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) })
  // The status is enough, so the body is dropped unread.
  await response.body?.cancel()
  // 404 or 401 still shows a running service; 500 and above doesn't count.
  return response.status < 500
}
