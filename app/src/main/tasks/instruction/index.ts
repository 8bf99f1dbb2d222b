/**
 * The instruction of a step: who the model is, what it can use, and which rules bind it.
 *
 * This file puts the blocks in their order. Each file beside it words those of one topic.
 */
import { type AgentRecord, NO_PROGRAM } from '../../../shared/agents'
import type { ModelConfig } from '../../../shared/connections/chat-models'
import type { KbAnswer } from '../../../shared/knowledge/documents'
import type { StepKbHit } from '../../../shared/tasks'
import { getLang } from '../../../system/edition'
import { bilingual, today } from '../../../system/user-language'
import { estimateTokens } from '../../../system/util'
import { isDocx } from '../../documents/file-kinds'
import { identityBlock, roleLine } from '../../model-loop/platform'
import { outOfReachBlock } from '../bindings/out-of-reach'
import { removedBlock } from '../bindings/removed-resources'
import { hasTools, type StepTools } from '../bindings/step-tools'
import type { RunContext } from '../context'
import type { KnowledgeBases, RunDependencies } from '../dependencies'
import { PICTURE_INPUTS, pictureDutyBlock } from '../pictures/instructions'
import { pictureRoleOf } from '../pictures/roles'
import type { WorkflowMemory } from '../plans'
import { KB_NOT_CONFIGURED, kbResultsBlock, kbScopeRule, keptHit, missingBasesNote, warning } from './knowledge-blocks'
import { neutralizeLegacyKbPaths } from './legacy-paths'
import { type MainDocument, mainDocumentBlock } from './main-document-block'
import { agentMemoryBlock, workflowMemoryBlock } from './memory-blocks'
import {
  httpServicesBlock,
  imageSearchBlock,
  localAppsBlock,
  mcpPluginsBlock,
  programPathBlock,
} from './resource-blocks'
import { skillsBlock } from './skills-block'
import { backendBlocks, directToolsBlock, ONLY_RUN_SCRIPT } from './tool-blocks'
import { tripleKnowledgeBlock } from './triple-knowledge-block'

/** With less than this left, in tokens, no skill would be of use. */
const MIN_SKILL_BUDGET = 500

export interface InstructionRequest {
  /** Nobody in steps that only name a model and skills. */
  agent: AgentRecord | null
  modelConfig: ModelConfig | null
  tools: StepTools
  /** The request in a round's first step, then what the step before has answered. */
  input: string
  /** What it goes on from: what the user has asked before, the last first. */
  before?: readonly string[]
  kbEnabled: boolean
  kbIds: string[]
  /** In tokens. */
  budget: number
  /** What the steps of a workflow share. */
  memory: WorkflowMemory | null
  mainFile: MainDocument | null
  outDir: string
  /** Whether the step may run one prepared script and nothing else. */
  isConfined?: boolean
}

export interface StepInstruction {
  instruction: string
  kbHits: StepKbHit[]
  /** The folders of the selected knowledge bases. */
  kbRoot: string
  /** Whether knowledge bases were searched, with or without success. */
  kbUsed: boolean
  /** Why the hits may lack something. */
  kbNotes: string[]
}

export async function buildInstruction(context: RunContext, request: InstructionRequest): Promise<StepInstruction> {
  const { deps } = context
  const { modelConfig, tools, kbEnabled, mainFile, outDir, isConfined } = request
  const { skillIds, tvKbIds } = tools
  const direct = modelConfig?.standalone === true
  const canAct = !direct || hasTools(tools)
  const lang = getLang()
  const bases = request.kbIds.length > 0 ? deps.kb.rootsFor(request.kbIds) : []
  const roots = bases.map(({ root }) => root)
  const pictureRole = pictureRoleOf(deps.skills, request.agent?.name ?? '', skillIds)
  const clean = (text: string) =>
    neutralizeLegacyKbPaths(text, roots, kbEnabled && bases.length > 0 && pictureRole === null)
  const agent = request.agent && { ...request.agent, description: clean(request.agent.description) }

  // Providers keep the beginning that one request shares with the last: what a task's steps have in common comes first.
  const stable: string[] = []
  const varying: string[] = []
  const text = () => [...stable, ...varying].filter(Boolean).join('\n\n')
  const remaining = () => Math.max(0, request.budget - estimateTokens(text()))

  stable.push(roleLine(agent, lang), identityBlock(lang), today())
  if (direct) stable.push(isConfined ? ONLY_RUN_SCRIPT : directToolsBlock(tools, outDir, deps.tools))
  if (tvKbIds.length > 0) stable.push(tripleKnowledgeBlock(deps.tavrin.boundKbs(tvKbIds), deps.tavrin))

  varying.push(workflowMemoryBlock(request.memory, clean), agentMemoryBlock(agent))
  if (mainFile) {
    const document = { ...mainFile, isConfined }
    varying.push(await mainDocumentBlock(context.wordMarks, document, outDir, remaining(), canAct))
  }
  const found = kbEnabled && !pictureRole ? await searchKnowledge(deps, request, bases, remaining()) : undefined
  varying.push(...(pictureRole ? [PICTURE_INPUTS] : (found?.blocks ?? [])))

  stable.push(...(await resourceBlocks(context, request, direct, canAct)))
  if (pictureRole && mainFile && isDocx(mainFile.path)) varying.push(pictureDutyBlock(pictureRole, outDir))
  const budgetTokens = remaining()
  if (skillIds.length > 0 && budgetTokens > MIN_SKILL_BUDGET) {
    stable.push(skillsBlock({ deps, skillIds, budgetTokens, clean }))
  }
  if (modelConfig && !direct) stable.push(...backendBlocks(outDir))

  return {
    instruction: text(),
    kbHits: (found?.answer?.hits ?? []).map(keptHit),
    kbRoot: roots.join(bilingual('；', '; ')),
    kbUsed: found?.answer !== undefined,
    kbNotes: found?.notes ?? [],
  }
}

interface FoundKnowledge {
  blocks: string[]
  notes: string[]
  /** Nothing when there was no base to search. */
  answer?: KbAnswer
}

async function searchKnowledge(
  { kb }: Pick<RunDependencies, 'kb'>,
  { agent, kbIds, input, before }: InstructionRequest,
  bases: ReturnType<KnowledgeBases['rootsFor']>,
  room: number,
): Promise<FoundKnowledge> {
  const missing = kbIds.length - bases.length
  const lacking = missing > 0 ? [missingBasesNote(missing, agent)] : []
  if (bases.length === 0) return { blocks: [...lacking.map(warning), KB_NOT_CONFIGURED], notes: lacking }
  const found = await kb.search(input, kbIds, undefined, before)
  const notes = [...lacking, ...found.notes]
  const answer = { ...found, notes }
  return { blocks: [kbResultsBlock(bases, answer, room), kbScopeRule(bases)], notes, answer }
}

/** The services, programs and plug-ins that are bound to the step, or were. */
async function resourceBlocks(
  { httpProbeCache }: RunContext,
  { agent, tools, outDir }: InstructionRequest,
  direct: boolean,
  canAct: boolean,
): Promise<string[]> {
  const { services, apps, mcpPlugins, removed, outOfReach } = tools
  const known = services.map(async service => ({ ...service, reachable: await httpProbeCache.get(service.id) }))
  const programPath = agent?.pluginPath
  const isBoundByPath = programPath && programPath !== NO_PROGRAM && [...services, ...apps, ...mcpPlugins].length === 0
  return [
    httpServicesBlock(await Promise.all(known), direct),
    imageSearchBlock(services, agent, outDir),
    localAppsBlock(apps),
    mcpPluginsBlock(mcpPlugins, apps.length > 0),
    removedBlock(removed),
    outOfReachBlock(outOfReach ?? []),
    canAct && isBoundByPath ? programPathBlock(programPath) : '',
  ]
}
