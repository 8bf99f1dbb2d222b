/** The line under a request that says how it runs. */
import type { ModelConfig } from '../../../shared/connections/chat-models'
import type { StartTaskParams } from '../../../shared/tasks'
import { displayModelName, html, type Markup, modelOf, state, verbatim } from '../../common'
import { searchedIds } from './choice'

const waiting = () => (state.edition === 'client' ? '等待执行…' : '等待平台后台执行…')

export function submitHint(params: StartTaskParams): Markup {
  const knowledge = aboutKnowledge(searchedIds(params))
  if (params.mode === 'manual') {
    const model = modelOf(params.modelConfigId)
    if (!model) return html`任务已提交（手动模式）｜${knowledge}｜等待执行…`
    return html`任务已提交（手动模式）｜模型：${nameOf(model)}｜${knowledge}｜${executorOf(model)}`
  }
  if (params.mode === 'single') {
    const agent = state.agents.find(({ id }) => id === params.agentIds?.[0])
    const model = modelOf(agent?.modelConfigId)
    return html`任务已提交（单Agent：${verbatim(agent?.name ?? '?')}${model && html`｜模型 ${nameOf(model)}`}）｜${knowledge}｜${executorOf(model)}`
  }
  const document = aboutDocument(params.mainFile)
  if (params.mode === 'multi') return html`任务已提交（多Agent串行）${document}｜${knowledge}｜${waiting()}`
  const workflow = state.workflows.find(({ id }) => id === params.workflowId)
  if (!workflow) return html`任务已提交（多Agent编排）｜${document}｜${knowledge}｜${waiting()}`
  const { name, steps, memoryText, memoryFile } = workflow
  const memory = html`${memoryText && '📝'}${memoryFile && html`📄${verbatim(memoryFile.name)}`}`
  const hasMemory = memoryText || memoryFile
  return html`任务已提交（多Agent编排：${verbatim(name)}）｜${steps.length} 步串行｜记忆：${hasMemory ? memory : '无'}${document}｜${knowledge}｜${waiting()}`
}

const nameOf = (model: ModelConfig) => html`${verbatim(displayModelName(model))}${model.standalone && '【独立直连】'}`
const executorOf = (model?: ModelConfig) =>
  model?.standalone ? '由本软件直接调用该模型官方接口执行（不经后台）' : waiting()

function aboutDocument(document: StartTaskParams['mainFile']): Markup | null {
  if (!document) return null
  return html`｜主载体：${document.mode === 'generate' && '第一Agent生成 '}${verbatim(document.name ?? '')}`
}

function aboutKnowledge(ids: string[]): string {
  if (ids.length === 0) return '知识库检索未启用'
  const chosen = state.kb?.kbs.filter(({ id }) => ids.includes(id)) ?? []
  const gone = ids.length - chosen.length
  const missing = gone > 0 ? `⚠️ 绑定的知识库有 ${gone} 个已不存在，不检索` : ''
  if (chosen.length === 0) return missing
  const search = chosen.every(({ vector }) => vector.ready) ? '向量语义 + 关键词混合' : '关键词 BM25'
  return `知识库检索已启用（${chosen.length} 个库，${search}）${missing && `｜${missing}`}`
}
