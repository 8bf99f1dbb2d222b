/** The user's own services, programs and plug-ins, as agents and steps are bound to them. */
import { nameOfAbsentTool } from '../../../shared/agents'
import type { ExternalResources } from '../../../shared/connections/external'
import { bracketed, say, state } from '../../common'
import type { OptionGroup } from './choices'

/** Titles of the groups: HTTP services, local programs, MCP plug-ins. A group without entries is left out. */
export function externalGroups(titles: readonly [string, string, string]): OptionGroup[] {
  const { httpServices = [], apps = [], plugins = [] } = state.external ?? {}
  const services = httpServices.map(({ id, name, baseUrl }) => ({ id, name: name + bracketed(baseUrl) }))
  return [services, apps, plugins]
    .map((entries, index) => ({ title: titles[index], options: entries.map(({ id, name }) => ({ id, name })) }))
    .filter(({ options }) => options.length > 0)
}

/** Stands for an entry that is gone. */
export const DELETED = '（已删除）'

/** The same among names that no translation touches. */
export const deleted = (): string => say(DELETED)

/** Of a tool that isn't here, as it is shown behind its name. */
export const whyAbsent = (id: string): string => (nameOfAbsentTool(id) ? '（本机未安装）' : DELETED)

export function externalLabel({ httpServices, apps, plugins }: ExternalResources, id: string): string {
  const kinds = [
    ['🌐', httpServices],
    ['🖥️', apps],
    ['🔌', plugins],
  ] as const
  for (const [icon, entries] of kinds) {
    const found = entries.find(entry => entry.id === id)
    if (found) return `${icon} ${found.name}`
  }
  return deleted()
}
