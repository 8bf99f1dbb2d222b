/*
 * Serves requests about tools: their records, tests, imports, folders and the help of a model in
 * drafting and repairing them. Saving and repairing share one path: the old parameters are read,
 * the tool is changed, and followParams then adapts the flows and skills that call it. Both answer
 * with the changed tool and, as lostBy, the names of those whose steps fill a parameter that is
 * gone. Removing a tool also brings the skills of the flows up to date.
 */
import { existsSync } from 'node:fs'
import type { ToolDefinition, ToolParam, ToolValues } from '../../shared/tools'
import { isFileName } from '../../system/paths'
import { pastedValues } from '../../system/util'
import { fillsLost } from '../flows/tool-params'
import type { Services } from '../services'
import type { DraftRequest, RepairRequest } from '../tools/ai'
import { renamedParams } from '../tools/edits'
import type { McpImport, OpenApiImport } from '../tools/imports'
import type { Desktop } from './desktop'

type Callers = Pick<Services, 'flows' | 'skillTools'>

/** The steps that call a tool follow it when its parameters change. Answers whose steps can't. */
async function followParams({ flows, skillTools }: Callers, id: string, before: ToolParam[], after: ToolParam[]) {
  // Maps old names to new ones. An empty map means that no step has to be rewritten, though
  // parameters may still have been lost.
  const renamed = renamedParams(before, after)
  if (renamed.size > 0) {
    flows.followParams(id, renamed)
    skillTools.followParams(id, renamed)
    // Comes after the steps have been renamed, so that the skills of the flows are updated from
    // the new parameter names.
    for (const flow of flows.list()) await flows.updateSkills(flow.id)
  }
  // A parameter is lost when it was neither renamed nor kept. With a, b and c before, a and x
  // after, and b renamed to x, only c is lost.
  const lost = before.flatMap(({ name }) => (renamed.has(name) || after.some(param => param.name === name) ? [] : name))
  return [
    ...flows
      .list()
      .filter(({ nodes }) => fillsLost(nodes, id, lost))
      .map(({ name }) => name),
    ...skillTools
      .list()
      .filter(({ nodes }) => fillsLost(nodes, id, lost))
      .map(({ skillName }) => skillName),
  ]
}

export const toolRequests = (
  { tools, toolAi, ...callers }: Callers & Pick<Services, 'tools' | 'toolAi'>,
  desktop: Desktop,
) => ({
  toolList: () => tools.list(),
  toolGet: (id: string) => tools.get(id),
  toolCode: (id: string) => tools.readCode(id),
  toolSave: async (definition: ToolDefinition = {}) => {
    // Read before the installation, which may replace the record under this id. A new tool has no
    // earlier parameters, so nothing counts as renamed or lost.
    const before = tools.get(definition.id ?? '')?.params ?? []
    const tool = tools.install(definition, { id: definition.id })
    return { ...tool, lostBy: await followParams(callers, tool.id, before, tool.params) }
  },
  toolRemove: async (id: string) => {
    const removed = tools.remove(id)
    // Every flow is updated, one after the other, whether or not it used the tool. The answer
    // waits for all of them, and a failure here rejects the request although the tool is already
    // removed.
    for (const flow of callers.flows.list()) await callers.flows.updateSkills(flow.id)
    return removed
  },
  // A request that doesn't say which state it wants switches the tool off, since undefined becomes
  // false.
  toolToggle: ({ id = '', enabled }: { id?: string; enabled?: boolean } = {}) => tools.setEnabled(id, Boolean(enabled)),
  toolTest: ({ id = '', params, definition }: { id?: string; params?: ToolValues; definition?: ToolDefinition } = {}) =>
    tools.test(id, pastedValues(params ?? {}), definition),
  toolTemplate: () => tools.template(),
  toolAudit: (count?: number) => tools.auditTail(Number(count) || 100),
  toolOpenDir: async (id?: string) => {
    // Without an id the folder that holds all tools is opened.
    const dir = id ? tools.toolDir(id) : tools.toolsRoot()
    // An id that is a path would have any file opened, or run.
    if ((id && !isFileName(id)) || !existsSync(dir)) throw new Error('工具目录还不存在（先新建一个工具）')
    // The desktop reports a failure as text instead of throwing, so a non-empty answer has to be
    // turned into an error here.
    const problem = await desktop.openPath(dir)
    if (problem) throw new Error(problem)
    return { ok: true, dir }
  },

  toolParseOpenApi: (text: string) => tools.parseOpenApi(text),
  toolImportMcp: (input: McpImport = {}) => tools.importFromMcp(input),
  toolImportOpenApi: (input: OpenApiImport = {}) => tools.importFromOpenApi(input),
  toolImportJson: (text: string) => tools.importFromJson(text),

  toolAiDraft: (request: DraftRequest = {}) => toolAi.draft(request),
  toolAiRepair: async (request: RepairRequest = {}) => {
    // The same order as in toolSave: once the repair is stored, the old parameters can no longer
    // be compared with the new ones.
    const before = tools.get(request.id ?? '')?.params ?? []
    const repair = await toolAi.repairStored(request)
    return { ...repair, lostBy: await followParams(callers, repair.id, before, repair.params) }
  },
  // The stored request settings of the tool go along when an id is given and known; a probe of a
  // bare address works without them.
  toolProbe: (url: string, method?: string, hasValues?: boolean, id = '') =>
    toolAi.probe(url, method, hasValues, tools.get(id)?.http),
  toolCheckUrls: () => toolAi.checkTools(tools.list()),
})
