import type { FlowDefinition, FlowValues } from '../../shared/flows'
import type { FlowRepairRequest, PlanRequest } from '../flows/ai'
import { forPage } from '../flows/run/for-page'
import type { Services } from '../services'

export interface RunRequest {
  id?: string
  inputs?: FlowValues
}

export const flowRequests = ({ flows, flowAi, skillTools }: Pick<Services, 'flows' | 'flowAi' | 'skillTools'>) => ({
  flowList: () => flows.list(),
  flowGet: (id: string) => flows.get(id),
  flowSave: async (definition: FlowDefinition = {}) => {
    const flow = flows.save(definition)
    return { ...flow, editedSkills: await flows.updateSkills(flow.id) }
  },
  flowRemove: (id: string) => flows.remove(id),
  flowRun: ({ id = '', inputs }: RunRequest = {}) => flows.run(id, inputs, { source: 'ui' }),
  flowsRunning: () => flows.running(),
  flowStop: (id: string) => flows.stop(id),
  flowTest: ({ id = '', inputs }: RunRequest = {}) => flows.test(id, inputs).then(forPage),
  flowExportSkill: ({ id = '', skillName }: { id?: string; skillName?: string } = {}) =>
    flows.exportSkill(id, { skillName }),
  flowAudit: (count?: number) => flows.auditTail(Number(count) || 50),
  flowInputs: (id: string) => flows.inputs(id),

  flowPlan: (request: PlanRequest = {}) => flowAi.plan(request),
  flowAiRepair: async (request: FlowRepairRequest = {}) => {
    const repair = await flowAi.repair({ ...request, round: Number(request.round) || 0 })
    const editedSkills = repair.flow ? await flows.updateSkills(repair.flow.id) : []
    return { ...repair, result: forPage(repair.result), editedSkills }
  },
  flowActingSteps: (id: string) => flowAi.actingSteps(id),
  flowCatalog: () => flowAi.catalog(),

  skillToolsList: () => skillTools.list(),
  skillToolsRead: (name: string) => skillTools.read(name),
  skillToolsSave: ({ skillName = '', nodes }: { skillName?: string; nodes?: readonly unknown[] } = {}) =>
    skillTools.save(skillName, nodes),
  skillToolsClear: (name: string) => skillTools.clear(name),
  skillToolsScan: (name: string) => skillTools.scanInterfaces(name),
  skillToolsDescribe: (name: string) => ({ skillName: name, text: skillTools.describe(name) }),
  skillProgramsToTools: ({ skill = '', scripts }: { skill?: string; scripts?: string[] } = {}) =>
    skillTools.programsToTools(skill, scripts),
})
