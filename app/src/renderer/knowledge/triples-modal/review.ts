/** The extracted triples that wait for a person to approve, correct or delete them. */
import { $, pressed } from '../../../drawing/dom'
import { html, setMarkup, verbatim } from '../../../drawing/html'
import type { ReviewAction, ReviewItem } from '../../../shared/knowledge/triples'
import { API } from '../../common/api'
import { button } from '../../common/controls'
import { actsOn } from '../../common/groups'
import { dictionary, isLitRelation } from './extraction-choices'
import { arrow, emptyNote, field, heading, onPress, suggestions, valuesOf } from './parts'
import { answerOf, complain, confirmDone, currentKb, type Frame, neededKb, storeSays, UI, whileCurrent } from './state'

/**
 * The count and the list are left bare here: reviewList finds them by the classes tv-pending and
 * list and fills them, so both classes have to stay.
 */
export const reviewView = () => html`
  ${heading('④ 逐条复核', html`（待复核 <b class="tv-pending">0</b> 条；通过=保留，修改=改完保留，删除=从库里删掉）`)}
  <div class="row">${button('refresh', '刷新')}${button('approveAll', '全部通过')}${button('clear', '清理已处理记录')}</div>
  <div class="list"></div>`

/**
 * Title and label take the literal where there is one, else the object. For p "最大限值" with lit
 * "1.8m", the title ends in 1.8m and has the tag 文字值 behind it. An empty snippet asks the reader
 * to check the source themselves.
 */
const row = ({ id, s, p, o, lit, source, file, chunk, snippet }: ReviewItem) => html`
  <div class="card with-actions" ${actsOn(id, `${s} ${p} ${lit || o}`)}>
    <div class="card-title">${verbatim(s)} ${arrow(p)} ${verbatim(lit || o)}${lit && html`<span class="tag">文字值</span>`}</div>
    <div class="card-text">来源：${verbatim(`${source} · ${file}`)}<span> 第 ${chunk || '-'} 段</span><br>${snippet ? html`原文：${verbatim(snippet)}` : '原文里没有找到对应的句子，请核对'}</div>
    <div class="row">
      ${button('approve', '✓ 通过', 'small main')}${button('edit', '✎ 修改', 'small')}${button('delete', '✕ 删除', 'small danger')}
    </div>
  </div>`

/**
 * Object and literal share the one field "value". Which of the two it becomes is decided on submit
 * in openReviewEdit, by the relation typed then, so changing the relation can turn one into the
 * other.
 */
const editView = ({ s, p, o, lit }: ReviewItem) => html`
  <form class="stack" id="tv-review-form">
    ${field('s', '主语（实体）', s)}
    ${field('p', '关系（必须是词典里的关系名）', p, '', 'tv-relation-keys')}
    ${field('value', '宾语 / 文字值', lit || o)}
    ${suggestions(
      'tv-relation-keys',
      dictionary.relations.map(({ key }) => key),
    )}
    <div class="hint">改成原文里的准确说法即可。值型关系（最大限值等）的宾语直接填数值，例如 1.8m。</div>
    <div class="notice bad" role="alert" hidden></div>
  </form>`

/**
 * The section must already hold the markup of reviewView, since the list is looked up once, right
 * here.
 */
export function reviewList(section: HTMLElement, frame: Frame) {
  const list = $('.list', section)
  // What show drew last. The edit form takes its values from here by id, without asking the store
  // again.
  let items: ReviewItem[] = []

  // Rows, items and count change together here. The count comes from the store and not from the
  // length of the list, so the two may differ.
  function show(shown: ReviewItem[], pending: number, instead: string): void {
    items = shown
    $('.tv-pending', section).textContent = String(pending)
    setMarkup(list, items.length > 0 ? html`${items.map(row)}` : emptyNote(instead))
  }

  async function renderReview(): Promise<void> {
    const kb = currentKb()
    if (!kb) return show([], 0, '请先选择知识库')
    const answer = await whileCurrent(API.tvReviewList(kb.id, { status: 'pending' }))
    // The user went to another base meanwhile, and this answer must not overwrite what belongs to
    // the new one.
    if (!answer) return
    // A failure replaces the drawn rows alone; items and the count stay as they were.
    if (!answer.ok) return setMarkup(list, emptyNote(storeSays(answer.error.message || '读取复核列表失败')))
    show(answer.value.items, answer.value.counts.pending, '暂无待复核数据。抽取完成后，新抽到的三元组会出现在这里。')
  }

  async function reload(): Promise<void> {
    await renderReview()
    await frame.reloadAll()
  }

  // False means that the request failed as a whole. Where single triples fail, the toast gives
  // their number and the first reason, and the lists are still reloaded, as the other triples may
  // have changed.
  async function actReview(kbId: string, ids: string[], action: ReviewAction): Promise<boolean> {
    const result = await answerOf(API.tvReviewAct(kbId, ids, action, {}), '操作失败')
    if (!result) return false
    const [firstFailure] = result.fails
    if (firstFailure) complain(`${result.fails.length} 条操作失败：${firstFailure.reason}`)
    await reload()
    return true
  }

  // The base is fixed before the question is put, so a yes applies to the base that was asked
  // about. The list of ids is empty: the action alone tells the store what is meant.
  async function actOnAll(action: ReviewAction, question: string, done: string): Promise<void> {
    const kb = neededKb()
    if (kb && (await window.confirmBox(question)) && (await actReview(kb.id, [], action))) confirmDone(done)
  }

  // Precondition: the id belongs to a row in items, as it does for a press on a drawn card. The
  // base is remembered at opening and used again on saving.
  function openReviewEdit(id: string): void {
    const { kbRef } = UI
    // The button lies in the dialog's foot, outside the form, and submits it through the form's
    // id, which has to match the one in editView.
    const foot = html`<button class="btn main" form="tv-review-form">保存并标记通过</button>`
    const view = editView(items.find(item => item.id === id)!)
    const mask = window.openModal(window.modalShell('✎ 修改这条三元组', view, foot), { sm: true })
    const form = $<HTMLFormElement>('form', mask)
    form.addEventListener('submit', async event => {
      event.preventDefault()
      const { s, p, value } = valuesOf(form)
      if (!s || !p || !value) return complain('主语、关系、宾语都要填')
      // Exactly one of o and lit is filled. Where the relation takes a literal, "1.5m" gives o ""
      // and lit "1.5m"; for others it is the reverse.
      const isValue = isLitRelation(p)
      const patch = { s, p, o: isValue ? '' : value, lit: isValue ? value : '' }
      const result = await answerOf(API.tvReviewAct(kbRef, [id], 'update', patch), '保存失败')
      if (!result) return
      const [failure] = result.fails
      // The reason appears in the form, which stays open with what was typed. A single id was
      // sent, so the first failure is the one that counts.
      if (failure) return void Object.assign($('.notice', form), { textContent: failure.reason, hidden: false })
      window.closeModal(mask)
      confirmDone('已修改并通过')
      await reload()
    })
  }

  // Deleting doesn't ask, and by the second press of a double click the next triple has moved under the pointer.
  list.addEventListener('click', event => {
    // The detail of a click is its count in a quick series, 2 for the second press. The list lies
    // inside the section, so stopping here keeps the event from bubbling up to it.
    if (event.detail > 1 && pressed(event).action === 'delete') event.stopPropagation()
  })
  onPress(section, {
    refresh: renderReview,
    approve: id => actReview(UI.kbRef, [id], 'approve'),
    delete: id => actReview(UI.kbRef, [id], 'delete'),
    edit: openReviewEdit,
    approveAll: () => actOnAll('approveAll', '把当前所有待复核的三元组都标记为「通过」？', '已全部通过'),
    clear: () => actOnAll('clear', '清理已通过 / 已删除的复核记录？（只删记录，不动知识库数据）', '已清理'),
  })
  // Empties items and count as well as the rows, so nothing of the former base can be pressed
  // while the next list loads.
  return { renderReview, forget: () => show([], 0, '加载中…') }
}
