/**
 * A model drafts and repairs tools for users who don't program, and answers the questions of flows. `question.ts` asks
 * it with the texts of `prompts.ts`; `draft.ts` and `repair.ts` read its answers, whose code is never run here.
 * `probe.ts` looks whether addresses answer.
 */
import type { ModelConfig, ModelList } from '../../../shared/connections/chat-models'
import { modelForTools, type ToolDraft, type ToolRepair } from '../../../shared/tools'
import type { Log } from '../../../system/common'
import { asText, ensureDir, trimmed } from '../../../system/util'
import type { BackendClient } from '../../connections/backend/dsh-client'
import type { ToolsService } from '..'
import { readDraft, whyDoubtful } from './draft'
import { checkTools, probe } from './probe'
import { draftSystemPrompt, draftUserPrompt, type RepairCase, repairSystemPrompt, repairUserPrompt } from './prompts'
import { ask, type Question } from './question'
import { readRepair } from './repair'
import { UselessAnswer } from './replies'

export { normParamName, normType } from './replies'

/**
 * Only `repairStored` and `_repairable` use `tools`, and only `_ask` uses `dsh` and `getWorkDir`.
 * Drafts and repairs of a tool that the caller hands over need no more than the models and the
 * log.
 */
interface ToolAiDependencies {
  models: { get(id: string): ModelConfig | null; list(): ModelList }
  tools: Pick<ToolsService, 'get' | 'readCode' | 'install'>
  dsh?: BackendClient
  /** Where a model of the backend may write. */
  getWorkDir(): string
  log: Log
}

/**
 * Every field may be missing, and `draft` does the checking: after trimming, `hint` must have 4 to
 * 4000 characters, and `_cfg` insists on a model.
 */
export interface DraftRequest {
  modelId?: string
  name?: string
  desc?: string
  /** What the tool is to do, in the user's words. */
  hint?: string
  /**
   * Any value other than 'http' counts as 'node'.
   */
  runtime?: string
}

/**
 * Leaves out `tool`, since `repairStored` reads the record and its code from the registry by `id`.
 */
export interface RepairRequest extends Omit<RepairCase, 'tool'> {
  id?: string
  modelId?: string
}

export class ToolAiService {
  readonly probe = probe
  readonly checkTools = checkTools

  constructor(private readonly _deps: ToolAiDependencies) {}

  /**
   * Puts a free question and returns the answer as it came, without the second attempt that
   * `draft` and `repair` make for unusable ones. It alone falls back on a default model when no id
   * is given.
   */
  async ask(question: {
    modelId?: string
    system?: string
    user?: string
    signal?: AbortSignal
  }): Promise<{ text: string; model: string; modelId: string }> {
    // Trimmed only for the check for emptiness; the model gets the text with its blanks and line
    // breaks.
    const user = asText(question.user)
    if (!user.trim()) throw new Error('提示词是空的：请写清楚要让 AI 做什么')
    const modelId = trimmed(question.modelId) || this._defaultModelId()
    if (!modelId) throw new Error('还没有可用的大模型：请先到「🔌 大模型设置」里添加一个（独立直连或后台同步都行）')
    const config = this._cfg(modelId)
    const system = trimmed(question.system) || '你是严谨的业务助手，直接给出结论，不要客套话。'
    const text = await this._ask({ config, system, user, signal: question.signal })
    this._deps.log(`[tool-ai] ask model=${config.model} in=${user.length} out=${text.length}`)
    return { text, model: config.model, modelId: config.id }
  }

  /** Saves nothing. */
  async draft(request: DraftRequest): Promise<ToolDraft> {
    const hint = trimmed(request.hint)
    if (hint.length < 4) throw new Error('请先用一句话说清这个工具要干什么（至少 4 个字）')
    if (hint.length > 4000) throw new Error('要求写得太长了（超过 4000 字），请精简后重试')
    const config = this._cfg(request.modelId)
    const runtime = request.runtime === 'http' ? 'http' : 'node'
    const asked = { name: trimmed(request.name), desc: trimmed(request.desc), hint, runtime } as const
    const question = { config, system: draftSystemPrompt(), user: draftUserPrompt(asked) }
    // Problems listed in the draft don't lead to a second question by themselves, as the user can
    // mend them in the form. A parameter that the code never reads is just reported, while a
    // syntax error is also a doubt for `whyDoubtful` and is asked about again.
    const draft = await this._askForUse(question, answer => readDraft(answer, asked), whyDoubtful)
    const { params, code, problems, renamed } = draft
    this._deps.log(
      `[tool-ai] draft ok model=${nameOf(config)} params=${params.length} codeLen=${code.length} ` +
        `problems=${problems.length} renamed=${renamed.length}`,
    )
    return draft
  }

  /** Saves nothing. */
  async repair(request: RepairCase & { modelId?: string }): Promise<ToolRepair> {
    const { tool } = request
    // Both checks come before the model is looked up, so a tool that can't be repaired costs no
    // request.
    if (!tool.code.trim()) throw new Error('这个工具没有可修复的代码（可能是 HTTP 接口工具）')
    if (tool.runtime === 'http') throw new Error('HTTP 接口工具没法自动改代码，请检查接口地址是否正确')
    const config = this._cfg(request.modelId)
    const question = { config, system: repairSystemPrompt(), user: repairUserPrompt(request) }
    const read = await this._askForUse(question, answer => readRepair(answer, tool))
    const repair = { ...read, model: nameOf(config) }
    this._deps.log(
      `[tool-ai] repair model=${repair.model} codeLen=${tool.code.length}→${repair.code.length} ` +
        `changed=${repair.changed} why=${repair.why.slice(0, 40)}`,
    )
    return repair
  }

  /** Repairs a tool of the registry, and saves its code where that has changed. */
  async repairStored({ id = '', ...request }: RepairRequest): Promise<ToolRepair & { id: string }> {
    const { tools, log } = this._deps
    const tool = this._repairable(id)
    const code = tools.readCode(id)
    const repair = await this.repair({ ...request, tool: { ...tool, code } })
    // `changed` ignores descriptions and blanks in the code. If the model only rewords a `desc`,
    // nothing is installed, and the stored table and code are returned in place of the reply's.
    if (!repair.changed) return { ...repair, id, params: tool.params, code }
    // As it is now: while the model thought, the user may have renamed it, or removed it.
    const now = this._repairable(id)
    // Builds on `now` and not on `tool`, so that a name changed during the wait survives. The
    // caller gets the parameters that `install` returns, not those of the reply.
    const { params } = tools.install({ ...now, params: repair.params, code: repair.code, needsImpl: false }, { id })
    log(`[tool-ai] repair saved id=${id}`)
    return { ...repair, id, params }
  }

  /**
   * Called before the model is asked and again before saving, because the tool may have gone in
   * between.
   */
  private _repairable(id: string) {
    const tool = this._deps.tools.get(id)
    if (!tool) throw new Error('工具不存在（可能已被删除）')
    if (tool.runtime === 'http') throw new Error('这是 HTTP 接口工具，没有代码可以自动修，请检查接口地址是否正确')
    return tool
  }

  /**
   * Finds the settings of a model or throws a message for the user, before any request is made.
   * Address and key are demanded of standalone models alone; others go through the backend.
   */
  private _cfg(modelId: string | undefined): ModelConfig {
    const id = trimmed(modelId)
    if (!id) throw new Error('请先选择一个大模型')
    const config = this._deps.models.get(id)
    if (!config) throw new Error('选中的模型不存在或已被删除，请重新选择')
    if (!config.model) throw new Error('该模型配置不完整（缺少模型名）')
    if (config.standalone && !config.baseURL) throw new Error('该模型是独立直连，但没填接口地址（baseURL）')
    if (config.standalone && !config.apiKey) throw new Error('该模型是独立直连，但没填密钥（API Key）')
    return config
  }

  /**
   * An empty string when no model fits, which `ask` turns into its own message.
   */
  private _defaultModelId(): string {
    return modelForTools(this._deps.models.list())?.id ?? ''
  }

  /** An answer that can't be used is asked for once more, with the reason. What is only doubtful serves where that fails. */
  private async _askForUse<Read extends object>(
    question: Question,
    read: (answer: string) => Read | Promise<Read>,
    doubtIn: (read: Read) => string = () => '',
  ): Promise<Read> {
    // Being async, it also turns an error thrown by a synchronous `read` such as `readDraft` into
    // a rejection, which the `catch` calls below rely on.
    const attempt = async (asked: Question) => read(await this._ask(asked))
    // A useless answer is kept as a value, to be weighed below. Other errors, such as a refused
    // request or a reply that was cut off, end the matter without a second attempt.
    const first = await attempt(question).catch(error => {
      if (error instanceof UselessAnswer) return error
      throw error
    })
    const why = first instanceof UselessAnswer ? first.message : doubtIn(first)
    const again = { ...question, user: `${question.user}\n\n上一次的回答没有用：${why}` }
    // If the second attempt fails for whatever reason, the first result stands: a doubtful draft
    // is returned, and a useless answer is thrown with its first reason. A second answer that can
    // be read is taken without asking `doubtIn` again. As `ask` may itself repeat a request once,
    // one call can make up to four.
    const last = why ? await attempt(again).catch(() => first) : first
    if (last instanceof UselessAnswer) throw last
    return last
  }

  private _ask(question: Question): Promise<string> {
    const { dsh, getWorkDir } = this._deps
    // The working directory is made ready only for a model of the backend; a standalone one gets
    // none.
    return ask(question, dsh, question.config.standalone ? undefined : ensureDir(getWorkDir()))
  }
}

const nameOf = ({ name, model }: ModelConfig): string => name || model
