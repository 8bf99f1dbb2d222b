/** Tries a question on all bases, and shows what a task would be given. */
import { type KbHit, shownScore } from '../../../shared/knowledge/documents'
import { $, API, html, say, setMarkup, shortened, state, titled, toast, verbatim, whileBusy } from '../../common'

/**
 * Sends a typed question to the search over all known bases and draws a card for each hit.
 * Pressing the button checks the question first, then whether there is a base at all, and only
 * then calls the backend. Hits or an error message replace whatever the last search left.
 */
const PARENT_CHARS_SHOWN = 160

export const searchSection = () => html`
  <section class="section kb-search" data-passing>
    <h3 id="kb-search">${titled('检索测试（对全部已建索引知识库）')}</h3>
    <div class="field"><div class="with-button">
      <input aria-labelledby="kb-search" placeholder="${say('输入问题，测试知识库检索')}">
      <button type="button" class="btn">检索</button>
    </div></div>
    <div class="list"></div>
  </section>`

export function watchSearch(section: HTMLElement): void {
  const button = $<HTMLButtonElement>('.btn', section)
  const results = $('.list', section)
  button.addEventListener('click', async () => {
    const query = $<HTMLInputElement>('input', section).value.trim()
    // Read at each press, so bases created or removed while the dialog is open are taken into
    // account.
    const ids = (state.kb?.kbs ?? []).map(({ id }) => id)
    // An empty question ends quietly and leaves the earlier results in place.
    if (!query) return
    if (ids.length === 0) return toast('请先创建知识库', 'error')
    const answer = await whileBusy(button, () => API.kbSearch(query, ids))
    setMarkup(results, answer.ok ? hitCards(answer.value) : html`<div class="hint bad">${answer.error.message}</div>`)
    // The results stand at the end of their section, perhaps out of sight. An empty result also
    // has a first element, its notice.
    results.firstElementChild?.scrollIntoView({ block: 'nearest' })
  })
}

const hitCards = (hits: KbHit[]) =>
  hits.length > 0
    ? html`${hits.map(hitCard)}`
    : html`<div class="empty">无命中（请确认已建立索引，或更换问题关键词）</div>`

/**
 * Prefers the full path: 3 Safety and 3.2 Fire give "3 Safety / 3.2 Fire". A missing or empty path
 * falls back to the heading, and without either the result is empty.
 */
const chainOf = (path: string[] | undefined, heading = '') => (Array.isArray(path) && path.join(' / ')) || heading

function hitCard(hit: KbHit) {
  const { kbName, file, text, heading, headingPath, parent, scoreType } = hit
  const chain = chainOf(headingPath, heading)
  return html`
    <div class="card">
      <div class="card-title">
        ${verbatim(`${kbName ? `【${kbName}】` : ''}${file}`)}
        <span class="tag">${scoreType || '关键词相关度'} ${shownScore(hit)}</span>
        ${chain && html`<span class="tag" translate="no">${chain}</span>`}
      </div>
      <div class="kb-hit-text" translate="no">${text}</div>
      ${parent?.text && parentLine(parent)}
    </div>`
}

/**
 * The parent's text can be far longer than the hit, so just its beginning is shown.
 */
function parentLine({ heading, path, text }: NonNullable<KbHit['parent']>) {
  const beginning = shortened(text, PARENT_CHARS_SHOWN)
  return html`<div class="card-text">↳ 父层范围（不占名额）：${verbatim(`${chainOf(path, heading)} —— ${beginning}`)}</div>`
}
