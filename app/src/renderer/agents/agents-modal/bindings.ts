/** What an agent can be bound to, a list of boxes for each kind. */

import type { KbStatus } from '../../../shared/knowledge/documents'
import type { TavrinKbSummary } from '../../../shared/knowledge/triples'
import type { SkillRecord, SkillView } from '../../../shared/skills'
import type { ToolView } from '../../../shared/tools'
import { html, listed, state, verbatim } from '../../common'
import type { Choices, ListName, Option, OptionGroup } from './choices'
import { externalGroups } from './external'

/**
 * These are field names of the agent record as well as the values of data-binding in the form.
 */
export type BindingField = 'skillIds' | 'kbIds' | 'tvKbIds' | 'pluginIds' | 'toolIds'

export interface Binding {
  /**
   * The list whose arrival or failure decides whether missing entries count as deleted and whether
   * whenEmpty may be shown.
   */
  list: ListName
  label: string
  whenEmpty: string
  hint?: string
  /**
   * Called at each draw and not kept, because loading a list puts a new value in place of the old
   * one.
   */
  groups(choices: Choices): OptionGroup[]
}

export const BINDINGS: Record<BindingField, Binding> = {
  skillIds: {
    list: 'skills',
    label: '技能选择（勾选已安装可用技能）',
    whenEmpty: '暂无可用技能',
    // Awaited skills are marked as off, so they show up only for agents that are bound to them.
    groups: () => [{ options: [...state.skills.map(skillOption), ...state.awaitedSkills.flatMap(awaitedOptions)] }],
  },
  kbIds: {
    list: 'kb',
    label: '绑定本地知识库（可选，多选；Agent 执行时优先用这些库检索，不选则跟随聊天区全局选择）',
    whenEmpty: '尚无知识库（可到「本地知识库」先创建）',
    // Before the list has arrived there may be no state.kb, which gives no boxes rather than an
    // error.
    groups: () => [{ options: (state.kb?.kbs ?? []).map(documentKbOption) }],
  },
  tvKbIds: {
    list: 'tavrin',
    label:
      '绑定三元组知识库（Tavrin，可选，多选；勾了本 Agent 就能直接查/写这些关系库，0 token 全本地，不需要外部数据库）',
    whenEmpty: '尚无三元组知识库（可点左侧菜单「🕸️ 三元组知识库」先建一个，或在「本地知识库」弹窗里打开 Tavrin 新建）',
    groups: ({ tavrin }) => [{ options: tavrin.kbs.map(tripleKbOption) }],
  },
  pluginIds: {
    list: 'external',
    label: '绑定外部接口 / 插件（可多选：既能调 MCP 插件，也能启动本地软件，执行过程逐条可见）',
    whenEmpty: '还没有配置外部资源，请先到「其他接口」登记本地软件 / HTTP 服务 / MCP 插件',
    hint: '同时勾选「MCP 插件」+「本地软件」：Agent 既能调用插件工具，也能真实启动那个软件；每次工具调用都会显示在「执行过程」里。',
    // The titles are matched by position: services, programs, plug-ins. Changing their order would
    // put entries under the wrong heading.
    groups: () => externalGroups(['🌐 HTTP 服务连接（本机 API 服务）', '🖥️ 本地软件调用', '🔌 MCP 插件']),
  },
  toolIds: {
    list: 'tools',
    label: '绑定工具（Tool，可选多选：你开发的业务函数 / 导入的外部工具，执行时模型会真实调用它）',
    whenEmpty:
      '还没有可用工具。先到「🔧 工具管理」新建或导入工具（例如“查询物资指导价”“读取项目目录清单”），再回来这里勾选。',
    hint: '工具与技能的区别：技能=做事方法（提示词/流程），工具=具体动作（函数或接口）。绑定的工具会作为可调用函数交给模型，模型需要时自己调用、拿到真实结果再继续。仅「独立直连」模型支持自定义工具。',
    groups: ({ tools }) => [{ options: tools.map(toolOption) }],
  },
}

const SWITCHED_OFF = '（已停用）'

/**
 * Leaving off undefined is what offers the skill to everybody; any text there hides it from agents
 * that don't have it.
 */
const skillOption = ({ id, name, enabled }: SkillView): Option => ({
  id,
  name,
  off: enabled ? undefined : SWITCHED_OFF,
})

/** Agents are bound to such a skill by its id, or by its name. */
const awaitedOptions = ({ id, name }: SkillRecord): Option[] =>
  [id, name].map(bound => ({ id: bound, name, off: '（本机未安装，装上后自动使用）' }))

/**
 * Being closed in the chat is a note and not an off, so such a store can still be ticked for an
 * agent.
 */
const documentKbOption = ({ id, name, closedTo }: KbStatus): Option => ({
  id,
  name,
  icon: '📚',
  note: closedTo === 'everybody' ? html`（已在聊天区关闭检索）` : undefined,
})

const tripleKbOption = ({ id, name, entities, triples }: TavrinKbSummary): Option => ({
  id,
  name,
  icon: '🕸️',
  note: html`（实体 ${entities} / 关系 ${triples}）`,
})

/**
 * Only an explicit false in exists rules a tool out. An enabled tool without that field, and with
 * no needsImpl, is usable.
 */
const isUsable = ({ enabled, exists, needsImpl }: ToolView) => enabled && exists !== false && !needsImpl

const toolOption = (tool: ToolView): Option => {
  const { id, name, desc, params } = tool
  // Required parameters get a star: a required 地区 reads 地区*.
  const names = listed(params.map(param => `${param.name}${param.required ? '*' : ''}`))
  return {
    id,
    name,
    icon: '🧰',
    off: isUsable(tool) ? undefined : SWITCHED_OFF,
    note: html`${verbatim(__i18n.translateRemarks(desc))}｜参数：${names ? verbatim(names) : '无参数'}`,
  }
}
