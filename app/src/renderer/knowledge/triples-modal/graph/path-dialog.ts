/** Asks for the shortest chain of relations between two entities. */
import { $ } from '../../../../drawing/dom'
import { html, setMarkup } from '../../../../drawing/html'
import { API } from '../../../common/api'
import { button } from '../../../common/controls'
import { numbered } from '../../../common/format'
import { titled } from '../../../common/titled'
import { control, onPress, relationLine } from '../parts'
import { complain, neededKb, storeSays, whileCurrent } from '../state'

export async function openPathDialog(pane: HTMLElement): Promise<void> {
  const kb = neededKb()
  const listed = kb && (await whileCurrent(API.tvEntities(kb.id, { limit: 1000 })))
  // The pane may have gone while the list was fetched.
  if (!listed || !pane.isConnected) return
  // A failed list still opens the dialog, with no options: both values are then empty and find
  // stops at its check for equal ends.
  const options = (listed.ok ? listed.value.rows : []).map(
    ({ id, name }) => html`<option value="${id}">${name}</option>`,
  )
  // Both selects share the same options and start on the first, so find complains until one is
  // changed. The hop options have no value attribute, so their text is the value.
  const body = html`
    <div class="hint">在知识库里找两个实体之间的最短关系链，用于「A 是怎么影响到 B 的」这类推理提问。</div>
    <div class="pair" data-passing>
      <label class="field"><span>起点实体</span><select name="from" translate="no">${options}</select></label>
      <label class="field"><span>终点实体</span><select name="to" translate="no">${options}</select></label>
    </div>
    <label class="field line" data-passing><span>最多几跳</span>
      <select name="hops">${[2, 3, 4, 5, 6].map(hops => html`<option ${hops === 3 && 'selected'}>${hops}</option>`)}</select>
    </label>
    <div class="notice" role="status" hidden></div>`
  const foot = html`<button type="button" class="btn" data-close>关闭</button>${button('find', '开始推理', 'main')}`
  const mask = window.openModal(
    window.modalShell(titled('🧭 路径推理（谁和谁有什么关系链）'), body, foot, { noClose: true }),
  )
  const output = $('.notice', mask)
  onPress(mask, {
    async find() {
      const from = control('from', mask).value
      const to = control('to', mask).value
      if (from === to) return complain('请选择两个不同实体')
      // Also replaces the result of an earlier search, which stays visible when the check above
      // refuses.
      Object.assign(output, { hidden: false, textContent: '推理中…' })
      const answer = await API.tvPath(kb.id, from, to, { maxDepth: Number(control('hops', mask).value) })
      // A failure is shown in the dialog, which stays open for another try.
      if (!answer.ok) return setMarkup(output, storeSays(answer.error.message))
      const { found, path, message } = answer.value
      // Each entry of path is one relation, so its length is the number of hops.
      setMarkup(
        output,
        found
          ? html`${numbered('triples.hops', path.length)}${path.map(relationLine)}`
          : storeSays(message || '未找到路径'),
      )
    },
  })
}
