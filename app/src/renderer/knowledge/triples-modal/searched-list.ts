/** What the tabs of entities and triples have in common: a search field, the rows that it finds, and a form. */

import { $ } from '../../../drawing/dom'
import { html, type Markup, setMarkup } from '../../../drawing/html'
import type { IpcResult } from '../../../shared/ipc-result'
import { button } from '../../common/controls'
import { say } from '../../common/say'
import { control, emptyNote, onEnter, onPress } from './parts'
import { currentKb, storeSays, whileCurrent } from './state'

/**
 * What a tab brings along: how to ask for rows, how to draw one, and what to say when none come.
 * noMatch is for a search with a query, noRows for one without.
 */
interface Listing<Row> {
  placeholder: string
  buttons: Markup
  ask(kbId: string, query: string): Promise<IpcResult<{ rows: Row[] }>>
  row(row: Row): Markup
  noMatch: string
  noRows: string
  /**
   * Gets the rows of successful answers, also when there are none, and isn't called after a
   * failure.
   */
  onRows?(rows: Row[]): void
}

export function searchedList<Row extends { id: string }>(pane: HTMLElement, listing: Listing<Row>) {
  setMarkup(
    pane,
    html`
      <div class="with-button">
        <input class="input" name="search" data-passing placeholder="${say(listing.placeholder)}" aria-label="${say('检索')}">
        ${button('search', '检索')}${listing.buttons}
      </div>
      <div class="tv-form-place"></div>
      <div class="tv-detail-place"></div>
      <div class="list"></div>`,
  )
  const list = $('.list', pane)
  const search = control('search', pane)
  const formPlace = $('.tv-form-place', pane)
  const detailPlace = $('.tv-detail-place', pane)
  // Kept beside the markup so that rowOf can give a pressed card's data back.
  let rows: Row[] = []

  async function render(query = search.value.trim()): Promise<void> {
    const kb = currentKb()
    // Rows that are there stay until the new ones come, and the reader keeps their place.
    if (!kb || rows.length === 0) setMarkup(list, emptyNote(kb ? '加载中…' : '请先创建/选择知识库'))
    // Without a base nothing is asked, and the note drawn above stays. An answer for a base that
    // was left is dropped, too.
    const answer = kb && (await whileCurrent(listing.ask(kb.id, query)))
    if (!answer) return
    // A failure empties the rows, so the message of the store takes their place in the list.
    rows = answer.ok ? answer.value.rows : []
    if (answer.ok) listing.onRows?.(rows)
    const instead = !answer.ok ? storeSays(answer.error.message) : query ? listing.noMatch : listing.noRows
    setMarkup(list, rows.length > 0 ? html`${rows.map(listing.row)}` : emptyNote(instead))
  }

  onEnter(search, render)
  // Wrapped, so that nothing a press hands over is taken for the query.
  onPress(pane, { search: () => render() })
  return {
    formPlace,
    detailPlace,
    rowOf: (id: string) => rows.find(row => row.id === id),
    render,
    // The rows go first: render keeps the old ones on screen while any are left, and here they
    // belong to another base.
    reset() {
      rows = []
      formPlace.replaceChildren()
      detailPlace.replaceChildren()
      return render('')
    },
  }
}
