/**
 * What is bound to a step and means nothing to an outside agent backend: that has no functions of ours, and is told no
 * keys. The model is asked for none of it, and the user reads what wasn't used.
 */
import { maskAddress } from '../../connections/external/masking'
import type { HttpServiceRef } from '../dependencies'
import type { StepTools } from './step-tools'

const needsKey = ({ headers = {}, baseUrl }: HttpServiceRef): boolean =>
  Object.keys(headers).length > 0 || maskAddress(baseUrl) !== baseUrl

export function withinReach(tools: StepTools): StepTools {
  const { services, apps, boundTools, skillTools } = tools
  const lost = [...services.filter(needsKey), ...apps, ...boundTools, ...skillTools]
  return {
    ...tools,
    services: services.filter(service => !needsKey(service)),
    apps: [],
    boundTools: [],
    skillTools: [],
    outOfReach: lost.map(({ name }) => name),
  }
}

/** For the model. */
export const outOfReachBlock = (names: readonly string[]): string =>
  names.length > 0
    ? `【本步不能使用的绑定内容】${names.join('、')}：本环境没有调用它们的工具。任务中要靠它们完成的操作不要做，也不要用别的代替，请如实告诉用户哪些操作因此没有做，不得说成已完成。`
    : ''
