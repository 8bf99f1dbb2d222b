/** What the chat says about a task's main document and about what its knowledge bases gave. */
import { shownScore } from '../../../shared/knowledge/documents'
import type { MainDocumentRef, StepFileCheck, StepKbHit } from '../../../shared/tasks'
import { doerOf, html, isEnglish, type Markup, numbered, verbatim } from '../../common'

export const aboutMainFile = ({ mode, name, path }: MainDocumentRef): Markup =>
  mode === 'generate'
    ? html`📄 主载体文件已设置：第一步 Agent 将生成「${verbatim(name)}」（${verbatim(path)}），后续步骤将按序在该文件内容基础上修改`
    : html`📄 主载体文件已设置：${verbatim(path)}，各步骤将按序在该文件内容基础上修改`

export function aboutFileCheck({ stepNo, agentName, name, status, before, after }: StepFileCheck): Markup {
  // All three texts are built on each call, whatever the status, so the sizes must be read with a
  // fallback even when there is no `before` or `after`.
  const results: Record<StepFileCheck['status'], string> = {
    已创建: '✅ 已创建',
    已修改: `✅ 已修改（大小 ${before?.size ?? 0} → ${after?.size ?? 0} 字节）`,
    未修改: '⚠️ 未修改（若本步不修改主载体则属正常；如需手工标注请先保存并关闭文件再继续）',
  }
  // A status outside the table is told as unchanged.
  return html`【主载体文件校验】${stepNo && numbered('task.checked', stepNo)}${agentName && html`（${verbatim(doerOf(agentName))}）`}${isEnglish() && ' – '}${verbatim(name)}：${results[status] ?? results.未修改}`
}

/** Nothing when the step has searched no knowledge base, and nothing kept it from that. */
export function aboutHits(found: StepKbHit[] = [], folders = '', notes: string[] = []): Markup | null {
  // Notes are shown even when no passage was found. Without either the answer is null, and
  // `tellInChat` then adds nothing to the answer.
  const hits = aboutFound(found, folders)
  if (notes.length === 0) return hits
  return html`${notes.map(note => html`<div translate="no">⚠️ ${__i18n.translateSentence(note)}</div>`)}${hits}`
}

function aboutFound(found: StepKbHit[], folders: string): Markup | null {
  // Hits that name no file are dropped first, so the count and the numbering cover only what is
  // listed.
  const hits = found.filter(({ file }) => file)
  if (hits.length > 0) {
    return html`📚 知识库先回片段${folders && html`（本机知识库目录：${verbatim(folders)}）`}（${hits.length} 段，答案正在生成…）<div class="found-passages">${hits.map(aboutHit)}</div>`
  }
  // An empty search is reported only if a folder is known; otherwise nothing is said.
  return folders ? html`📚 本机知识库目录：${verbatim(folders)} —— 本次检索未命中相关片段（未改用其它目录）` : null
}

function aboutHit(hit: StepKbHit, index: number): Markup {
  const { file, scoreType, headingPath, text, parent } = hit
  const place = headingPath?.length ? ` @${headingPath.join('/')}` : ''
  const found = text && html`：${verbatim(excerpt(text, 90))}`
  const section =
    parent?.text &&
    html`\n   ↳ 父层：${verbatim(parent.path?.join('/') || parent.heading)}：${verbatim(excerpt(parent.text, 60))}`
  return html`<div>${index + 1}. ${verbatim(file)}（${scoreType || '相关度'} ${shownScore(hit)}）${verbatim(place)}${found}${section}</div>`
}

/**
 * Whitespace is collapsed before the cut, so line breaks and indents don't use up the length. A
 * text of 200 characters without such runs gives 90 plus the ellipsis, which short texts get as
 * well.
 */
const excerpt = (text: string, most: number) => `${text.replace(/\s+/g, ' ').slice(0, most)}…`
