/**
 * Multi-agent workflows: ordered steps with a memory that all of them share. Every scope sees the same ones.
 */
import type {
  WorkflowInput,
  WorkflowMemoryFile,
  WorkflowRecord,
  WorkflowStep,
  WorkflowSummary,
} from '../../shared/agents/workflows'
import type { Common } from '../../system/common'
import { decodeText } from '../../system/encodings'
import { listForm, type ScopedRecord, sharedRecord } from '../../system/scoped-record'
import { asText, iconOf, put, readBeginning, trimmed, uuid } from '../../system/util'

const MAX_MEMORY_CHARS = 50_000
/** No character of a text takes more bytes for each of its UTF-16 units. */
const MAX_BYTES_PER_CHAR = 3

export class WorkflowsService {
  private readonly _stored: ScopedRecord<WorkflowRecord[]>

  constructor(common: Common) {
    this._stored = sharedRecord(common, 'workflows', listForm('workflows'))
  }

  /**
   * Leaves out the text of each memory file, which may be long; get answers it. The clone keeps
   * callers from changing stored steps through the result.
   */
  list(): WorkflowSummary[] {
    return structuredClone(
      this._workflows.map(workflow => ({
        ...workflow,
        memoryFile: workflow.memoryFile && { name: workflow.memoryFile.name },
      })),
    )
  }

  get(id: string): WorkflowRecord | null {
    return structuredClone(this._workflows.find(workflow => workflow.id === id) ?? null)
  }

  /**
   * Creates or replaces a workflow. Whatever can throw, reading the memory file included, comes
   * before the record is saved, so a refused input changes nothing.
   */
  save(input: WorkflowInput): WorkflowSummary[] {
    const name = trimmed(input.name)
    if (!name) throw new Error('多Agent编排名称不能为空')
    // Anything but an array counts as no steps and is refused below.
    const steps = Array.isArray(input.steps) ? input.steps : []
    if (steps.length === 0) throw new Error('请至少添加一个执行步骤')
    steps.forEach(checkStep)

    // Nothing is found for a new workflow or an unknown id. The latter is then created under the
    // id that was sent.
    const stored = this._workflows.find(workflow => workflow.id === input.id)
    const now = Date.now()
    const workflow: WorkflowRecord = {
      id: input.id || uuid(),
      name,
      icon: iconOf(asText(input.icon)),
      description: trimmed(input.description),
      steps: structuredClone(steps),
      memoryText: trimmed(input.memoryText),
      memoryFile: memoryFileOf(input.memoryFile, stored?.memoryFile),
      createdAt: stored?.createdAt || now,
      updatedAt: now,
    }
    // Passing the stored entry lets an edited workflow keep its place in the list.
    this._stored.save(put(this._workflows, workflow, stored))
    return this.list()
  }

  remove(id: string): WorkflowSummary[] {
    this._stored.save(this._workflows.filter(workflow => workflow.id !== id))
    return this.list()
  }

  private get _workflows(): WorkflowRecord[] {
    return this._stored.value
  }
}

/** Agents and models are not looked up: they may be missing now and there again when the workflow runs. */
function checkStep(step: WorkflowStep | null): void {
  // Only the field that the type needs is checked. Others, such as an agentId in a manual step,
  // are stored along with it.
  if (step?.type === 'agent') {
    if (!step.agentId) throw new Error('步骤未选择 Agent')
  } else if (step?.type === 'manual') {
    if (!step.modelConfigId) throw new Error('手动组合步骤未选择模型')
  } else {
    throw new Error('步骤类型无效')
  }
}

/**
 * Text that is sent wins over a path, and a path over what is stored. A path is read once, here,
 * and only the name and text are kept.
 */
function memoryFileOf(
  input: WorkflowInput['memoryFile'],
  stored: WorkflowMemoryFile | null | undefined,
): WorkflowMemoryFile | null {
  // Nothing sent means no memory file, so an edit that omits it removes the stored one.
  if (!input?.name && !input?.content && !input?.path) return null
  const name = input.name || 'memory.md'
  if (!/\.(md|markdown)$/i.test(name)) throw new Error('记忆文件必须为 MD 格式（.md / .markdown）')
  if (input.content) return { name, content: String(input.content).slice(0, MAX_MEMORY_CHARS) }
  if (input.path) {
    // 50,000 × 3 = 150,000 bytes are enough for the longest text kept. In UTF-8 a Chinese
    // character takes three bytes for one unit, an emoji four for two.
    const text = decodeText(readBeginning(input.path, MAX_MEMORY_CHARS * MAX_BYTES_PER_CHAR), true)
    return { name, content: text.slice(0, MAX_MEMORY_CHARS) }
  }
  // Summaries carry only the name, so a bare name that matches keeps the stored text. Another name
  // starts an empty file.
  return stored?.name === name ? stored : { name, content: '' }
}
