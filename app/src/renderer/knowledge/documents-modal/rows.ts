/** Each base with the state of its index and its vectors. */
import { isMakingVectors, type KbStatus } from '../../../shared/knowledge/documents'
import { actsOn, html, isEnglish, listed, type Markup, say, verbatim } from '../../common'

/**
 * Turns the status of each base into a card, and draws nothing else and calls nothing. A card's
 * buttons carry just the name of their action and the card the base's id, so the dialog's press
 * handler does the work. What is shown of the vectors depends on the switch for all bases as well
 * as on the base's own state.
 */
const CN_LEVEL = ['一', '二', '三', '四', '五', '六']
const TITLES_SHOWN = 6

export const kbRows = (kbs: KbStatus[], vectorEnabled: boolean, rebuilding: ReadonlySet<string>): Markup =>
  kbs.length > 0
    ? html`${kbs.map(kb => row(kb, vectorEnabled, rebuilding.has(kb.id)))}`
    : html`<div class="empty">尚未创建知识库</div>`

/**
 * The notes stand in an element marked as not to be translated, which the translation of the page
 * passes over, so they are translated here. A vector error gets its own line only while vectors
 * are enabled.
 */
const row = (kb: KbStatus, vectorEnabled: boolean, isRebuilding: boolean) => html`
  <div class="card with-actions" ${actsOn(kb.id, kb.name)}>
    <div class="card-title">
      ${verbatim(`📚\u00a0${kb.name}`)}<span class="tag">${kb.chunkCount} 块</span><span class="tag">TOPK ${kb.topK}</span>
      ${!kb.parentExpand && html`<span class="tag">父子层级关</span>`}
    </div>
    <div class="card-text" translate="no">${kb.root}</div>
    <div>${vecCompact(kb, vectorEnabled)}${kb.lastError && html`<span class="hint bad">｜${kb.lastError}</span>`}</div>
    ${vectorEnabled && kb.vector.state === 'failed' && kb.vector.error && html`<div class="hint bad">${kb.vector.error}</div>`}
    ${kb.notes.map(note => html`<div class="hint warn" translate="no">${__i18n.translateSentence(note)}</div>`)}
    ${kbHierarchyHtml(kb)}
    <div class="row">
      <button type="button" class="btn small" data-do="rebuild" ${isRebuilding && html`aria-busy="true"`}>重扫重建</button>
      <button type="button" class="btn small" data-do="edit">编辑</button>
      <button type="button" class="btn small danger" data-do="remove">删除</button>
    </div>
  </div>`

/**
 * The order decides: with vectors switched off, their state is not looked at, and a ready base is
 * never shown as in the making. What is left at the end is still waiting.
 */
function vecCompact(kb: KbStatus, vectorEnabled: boolean): Markup {
  const { vector, chunkCount } = kb
  const { done, total } = vector.progress
  const badge = (text: string, tone = '', title = '') =>
    html`<span class="badge ${tone}" title="${title}">${text}</span>`
  if (!vectorEnabled) return badge('关键词')
  // A total of 0 gives way to the number of chunks: with 120 chunks and 512 dimensions the badge
  // reads 120块×512维.
  if (vector.state === 'ready') return badge(`向量就绪 ${total || chunkCount}块×${vector.dim}维`, 'good')
  if (isMakingVectors(kb)) return badge(`编码中 ${done}/${total}`, 'busy')
  if (vector.state === 'failed') return badge('向量不可用', 'bad', say(vector.error ?? ''))
  return badge('待构建向量')
}

function kbHierarchyHtml({ hierarchy: { sections, totalSections, topTitles } }: KbStatus): Markup | undefined {
  // Level 1 has place 0 in the numerals. With 3 sections on level 1, none on 2 and 12 on 3, the
  // line reads 一级3节 / 三级12节, or H1: 3 / H3: 12 in English. Levels without sections are left out.
  const levels = CN_LEVEL.flatMap((numeral, place) => {
    const count = sections[place + 1]
    if (!count) return []
    return isEnglish() ? `H${place + 1}: ${count}` : `${numeral}级${count}节`
  })
  // A base without headings gets no line at all.
  if (levels.length === 0) return undefined
  // The dots appear from the seventh title on. Without titles the text is empty, and the part
  // about top chapters is dropped.
  const titles = listed(topTitles.slice(0, TITLES_SHOWN)) + (topTitles.length > TITLES_SHOWN ? '…' : '')
  const top = titles && html`｜顶级章节：${verbatim(titles)}`
  return html`<div class="card-text">📑 章节层级：${levels.join(' / ')}（共 ${totalSections} 节）${top}</div>`
}
