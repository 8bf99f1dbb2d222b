/** The line under a request that says how it runs. */
import type { WorkflowSummary } from '../../../shared/agents/workflows'
import type { ModelConfig } from '../../../shared/connections/chat-models'
import type { StartTaskParams } from '../../../shared/tasks'
import { displayModelName, html, type Markup, modelOf, state, verbatim } from '../../common'
import { searchedIds } from './choice'

const waiting = () => (state.edition === 'client' ? '等待执行…' : '等待平台后台执行…')

/**
 * The executor is taken from wayOf only where the way names one. The multi-agent and workflow ways
 * leave it out, so the default in the destructuring fills in waiting(), whose wording depends on
 * the edition.
 */
export function submitHint(params: StartTaskParams): Markup {
  const { how, details, executor = waiting() } = wayOf(params)
  return html`任务已提交（${how}）${details}｜${aboutKnowledge(searchedIds(params))}｜${executor}`
}

/**
 * A way without an executor gets the general waiting text from submitHint; details bring their own
 * leading ｜, so leaving them out leaves no stray separator.
 */
interface Way {
  how: Markup | string
  details?: Markup | null
  executor?: string
}

/**
 * The modes are tried in order, and whatever is not manual, single or multi is told as a workflow.
 * Agents, models and workflows are looked up by id in what the page holds, so each lookup can come
 * back empty and has a wording for that: an unknown agent reads as "?", an unknown workflow loses
 * its name, step count and memory but keeps the main document.
 */
function wayOf({ mode, modelConfigId, agentIds, workflowId, mainFile }: StartTaskParams): Way {
  if (mode === 'manual') {
    const model = modelOf(modelConfigId)
    return {
      how: '手动模式',
      details: model ? html`｜模型：${nameOf(model)}` : null,
      executor: model ? executorOf(model) : '等待执行…',
    }
  }
  if (mode === 'single') {
    const agent = state.agents.find(({ id }) => id === agentIds?.[0])
    const model = modelOf(agent?.modelConfigId)
    const how = html`单Agent：${verbatim(agent?.name ?? '?')}${model && html`｜模型 ${nameOf(model)}`}`
    return { how, executor: executorOf(model) }
  }
  const document = aboutDocument(mainFile)
  if (mode === 'multi') return { how: '多Agent串行', details: document }
  const workflow = state.workflows.find(({ id }) => id === workflowId)
  if (!workflow) return { how: '多Agent编排', details: document }
  const { name, steps } = workflow
  return {
    how: html`多Agent编排：${verbatim(name)}`,
    details: html`｜${steps.length} 步串行｜记忆：${aboutMemory(workflow)}${document}`,
  }
}

const aboutMemory = ({ memoryText, memoryFile }: WorkflowSummary): Markup | string =>
  memoryText || memoryFile ? html`${memoryText && '📝'}${memoryFile && html`📄${verbatim(memoryFile.name)}`}` : '无'

const nameOf = (model: ModelConfig) => html`${verbatim(displayModelName(model))}${model.standalone && '【独立直连】'}`
/**
 * Without a model, or with one that is not standalone, the task waits like the others.
 */
const executorOf = (model?: ModelConfig) =>
  model?.standalone ? '由本软件直接调用该模型官方接口执行（不经后台）' : waiting()

function aboutDocument(document: StartTaskParams['mainFile']): Markup | null {
  if (!document) return null
  return html`｜主载体：${document.mode === 'generate' && '第一Agent生成 '}${verbatim(document.name ?? '')}`
}

/**
 * Ids that the loaded list lacks are counted as gone. With three ids of which two are found, the
 * text tells of 2 libraries and then warns of 1 that no longer exists. If none is found, the
 * warning stands alone; it can't be empty there, because at least one id was asked for.
 */
function aboutKnowledge(ids: string[]): string {
  if (ids.length === 0) return '知识库检索未启用'
  const chosen = state.kb?.kbs.filter(({ id }) => ids.includes(id)) ?? []
  const gone = ids.length - chosen.length
  const missing = gone > 0 ? `⚠️ 绑定的知识库有 ${gone} 个已不存在，不检索` : ''
  if (chosen.length === 0) return missing
  // One library whose vectors are not ready is enough to make the whole line say keyword search.
  const search = chosen.every(({ vector }) => vector.ready) ? '向量语义 + 关键词混合' : '关键词 BM25'
  return `知识库检索已启用（${chosen.length} 个库，${search}）${missing && `｜${missing}`}`
}
