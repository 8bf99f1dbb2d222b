/** What a parameter takes by its service's description, in the interface language. Empty where nothing is said. */
import { formatOf, isChoice } from '../../shared/service-descriptions'
import type { ToolParam } from '../../shared/tools'
import { say } from './say'

const EXAMPLES: Record<string, string> = { date: '2026-12-31', 'date-time': '2026-12-31T09:00:00Z', time: '09:00:00' }

export function limitsOf(param: Pick<ToolParam, 'options' | 'schema'>): string {
  const { options = [] } = param
  const format = formatOf(param)
  if (options.length > 0)
    return `${say(isChoice(param) ? '只能填' : '可以填')} ${options.join(' / ')}${isChoice(param) ? '' : ' …'}`
  return format && `${say('格式')} ${EXAMPLES[format] ?? format}`
}
