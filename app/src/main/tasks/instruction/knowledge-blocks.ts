/**
 * The user's own knowledge: passages of the selected knowledge bases, found for this step, and the rule that nothing
 * else on this machine counts as one.
 */

import type { AgentRecord } from '../../../shared/agents'
import { type KbAnswer, type KbHit, shownScore } from '../../../shared/knowledge/documents'
import type { StepKbHit } from '../../../shared/tasks'
import { knowledgeSettings } from '../../../system/user-language'
import { truncateToBudget } from '../../model-loop/cut-texts'

type Root = string | { name: string; root: string }

const named = (roots: readonly Root[]): string =>
  roots.map(root => (typeof root === 'string' ? root : `${root.name}（${root.root}）`)).join('、')

const oneLine = (text: string, maxChars: number): string => text.replace(/\s+/g, ' ').slice(0, maxChars)

/** What the task keeps of a hit: whole, so that it can be shown later what an answer rests on. */
export const keptHit = ({ file, text, lead, headingPath, parent, score, scoreType, vecScore }: KbHit): StepKbHit => ({
  file,
  score,
  scoreType,
  vecScore,
  headingPath: headingPath ?? [],
  parent: parent ? { heading: parent.heading, path: parent.path, text: oneLine(parent.text, 300) } : null,
  text: lead ? `${lead}\n${text}` : text,
})

export const warning = (note: string): string => `⚠️ ${note}`

/** Other bases are never searched in their place, so the answer may lack what the user expects. */
export const missingBasesNote = (count: number, agent: Pick<AgentRecord, 'name' | 'kbIds'> | null): string =>
  agent?.kbIds?.length
    ? `Agent「${agent.name}」绑定的知识库有 ${count} 个已不存在，本步没有检索它们，也没有改用其它知识库。请在「Agent项」中重新选择`
    : `所选知识库有 ${count} 个已不存在，本步没有检索它们`

const NOTHING_SEEN = '本次没有检索到内容。上述情况可能使资料没有被检索，不能据此认为资料中没有；请如实告知用户。'

const MOST_NAMED = 30

/** Else a model says of a price list that there is none, and asks for the file that lies there. */
function passedOverNote({ outOf }: KbAnswer): string {
  const files = outOf?.passedOver ?? []
  if (files.length === 0) return ''
  const named = files.slice(0, MOST_NAMED).join('、') + (files.length > MOST_NAMED ? '…' : '')
  return (
    `\n这些目录里还有 ${files.length} 个文件因格式不能检索：${named}。` +
    '检索结果中没有而可能写在其中的内容，能读取文件时请直接读取；否则请告诉用户这个文件没有被检索，可以另存为 .docx 或 .csv 放回该目录，或随任务添加。'
  )
}

/** Models take what they are shown for all there is. */
function shareNote({ hits, outOf }: KbAnswer): string {
  if (!outOf || outOf.passages <= hits.length) return ''
  return (
    `\n⚠️ 这里只有最相关的 ${hits.length} 个片段，所选知识库共有 ${outOf.files} 个文件、${outOf.passages} 个片段。` +
    '凡是问“有哪些、有几个、谁有、是否都有”的，不能只凭这几个片段作答：能读取文件时，请逐个读取上述目录内的相关文件；否则请说明只看到了其中一部分。'
  )
}

export function kbResultsBlock(bases: readonly Root[], answer: KbAnswer, budgetTokens: number): string {
  const { hits, notes } = answer
  const searched = `【本地知识库检索结果】本机本地知识库目录（软件「${knowledgeSettings()}」中配置，唯一允许检索/引用的资料目录）：${named(bases)}`
  const head = [searched, ...notes.map(warning)].join('\n')
  if (hits.length === 0)
    return `${head}\n${notes.length > 0 ? NOTHING_SEEN : '本次检索未命中相关内容。'}${passedOverNote(answer)}`
  const share = Math.max(200, Math.floor(budgetTokens / hits.length))
  const passages = hits.map((hit, index) => {
    const source = `${hit.kbName ? `【${hit.kbName}】` : ''}来源文件：${hit.file}（${hit.scoreType || '相关度'} ${shownScore(hit)}）`
    const headings = hit.headingPath?.length ? `\n所属章节：${hit.headingPath.join(' / ')}` : ''
    // A row of a long table says nothing without the heads of its columns.
    const lead = hit.lead ? `\n（承接上文）${hit.lead}` : ''
    return `[${index + 1}] ${source}${headings}${lead}\n${truncateToBudget(hit.text, share)}`
  })
  const sections = parentSections(hits).map(
    ({ file, path, text }, index) =>
      `〔父${index + 1}〕${file} 的章节「${path.join(' / ')}」：\n${truncateToBudget(text, Math.max(120, Math.floor(0.6 * share)))}`,
  )
  const context =
    sections.length > 0 ? `\n\n命中所属父层章节范围（整体上下文，不占检索名额）：\n${sections.join('\n\n')}` : ''
  return `${head}${shareNote(answer)}\n以下片段均来自这些目录内的文件：\n${passages.join('\n\n')}${context}${passedOverNote(answer)}`
}

/** Hits of one section share it; they stand in the order of their best hit. Contracts of two clients have the same headings. */
function parentSections(hits: readonly KbHit[]): { file: string; path: string[]; text: string }[] {
  const sections = new Map<string, { file: string; path: string[]; text: string }>()
  for (const { file, parent } of hits) {
    if (!parent?.path?.length || !parent.text) continue
    const key = JSON.stringify([file, parent.path])
    if (!sections.has(key)) sections.set(key, { ...parent, file })
  }
  return [...sections.values()]
}

export function kbScopeRule(roots: Root | readonly Root[]): string {
  const folders = named([roots].flat() as Root[])
  return [
    '【本地知识库范围约束（最高优先级，覆盖技能说明/执行记忆/工作流描述里的一切相反说法）】',
    `1) 本机唯一允许检索/引用的知识库目录就是：${folders}；知识库资料【只能】来自上方检索结果与这些目录内的文件（用户的附件、主载体文件和前面步骤的成果不是知识库资料，照常使用）。`,
    '2) 严禁用命令行/脚本去读取这些目录之外的其它“资料库/素材库/图库/旧软件目录”来充当知识库依据（例如 D:/Tessivar/… 、C:/Users/<用户名>/.tessivar/… 之类）。这些目录即使在本机真实存在，也不属于本软件的知识库，不得检索、引用、复制或整理其内容。',
    '3) 技能说明、执行记忆、工作流描述里写到的资料库/方案库路径，凡与上述目录不一致的一律【过期失效】：以上述目录为准，也不要把旧路径当作本机知识库配置复述给用户。',
    '4) 汇报检索来源时，只能列出上方检索结果里真实出现的文件，以及你在上述目录内真实读取过的文件；没有命中就如实说明“本地知识库未检索到相关内容”，严禁编造上述目录之外的文件名或路径。',
    `5) 若用户要求改用别的目录检索，请提示用户在软件「${knowledgeSettings()}」中增改知识库目录后再执行，不要自行改用其它目录。`,
  ].join('\n')
}

export const KB_NOT_CONFIGURED = [
  '【本地知识库检索结果】本步骤【尚未配置】可用的知识库目录（没有建立、没有选用，或已不存在），没有进行任何知识库检索。',
  '不得假设或使用任何“资料库/方案库/工艺库/技术标库/图库”目录：技能说明、执行记忆、工作流描述里出现的此类路径（例如旧软件的 Tessivar 资料库目录）一律【已失效】，不得读取、引用或整理其内容，也不得把它们当作本机知识库配置复述给用户。',
  `若本步确实需要检索资料，请如实告知用户：请先在软件「${knowledgeSettings()}」中配置知识库目录，并在聊天区的「知识库」按钮中选用，再重新执行本步骤。`,
].join('\n')
