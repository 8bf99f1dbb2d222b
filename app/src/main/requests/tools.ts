import { existsSync } from 'node:fs'
import type { ToolDefinition, ToolValues } from '../../shared/tools'
import { isFileName } from '../../system/paths'
import type { Services } from '../services'
import type { DraftRequest, RepairRequest } from '../tools/ai'
import type { McpImport, OpenApiImport } from '../tools/imports'
import type { Desktop } from './desktop'

export const toolRequests = ({ tools, toolAi }: Pick<Services, 'tools' | 'toolAi'>, desktop: Desktop) => ({
  toolList: () => tools.list(),
  toolGet: (id: string) => tools.get(id),
  toolCode: (id: string) => tools.readCode(id),
  toolSave: (definition: ToolDefinition = {}) => tools.install(definition, { id: definition.id }),
  toolRemove: (id: string) => tools.remove(id),
  toolToggle: ({ id = '', enabled }: { id?: string; enabled?: boolean } = {}) => tools.setEnabled(id, Boolean(enabled)),
  toolTest: ({ id = '', params, definition }: { id?: string; params?: ToolValues; definition?: ToolDefinition } = {}) =>
    tools.test(id, params ?? {}, definition),
  toolTemplate: () => tools.template(),
  toolAudit: (count?: number) => tools.auditTail(Number(count) || 100),
  toolOpenDir: async (id?: string) => {
    const dir = id ? tools.toolDir(id) : tools.toolsRoot()
    // An id that is a path would have any file opened, or run.
    if ((id && !isFileName(id)) || !existsSync(dir)) throw new Error('工具目录还不存在（先新建一个工具）')
    const problem = await desktop.openPath(dir)
    if (problem) throw new Error(problem)
    return { ok: true, dir }
  },

  toolParseOpenApi: (text: string) => tools.parseOpenApi(text),
  toolImportMcp: (input: McpImport = {}) => tools.importFromMcp(input),
  toolImportOpenApi: (input: OpenApiImport = {}) => tools.importFromOpenApi(input),
  toolImportJson: (text: string) => tools.importFromJson(text),

  toolAiDraft: (request: DraftRequest = {}) => toolAi.draft(request),
  toolAiRepair: (request: RepairRequest = {}) => toolAi.repairStored(request),
  toolProbe: (url: string, method?: string, hasValues?: boolean) => toolAi.probe(url, method, hasValues),
  toolCheckUrls: () => toolAi.checkTools(tools.list()),
})
