/** The tab of triples: their list and their form. */

import { html, verbatim } from '../../../drawing/html'
import type { TripleView } from '../../../shared/knowledge/triples'
import { API } from '../../common/api'
import { button } from '../../common/controls'
import { actsOn } from '../../common/groups'
import { say } from '../../common/say'
import { titled } from '../../common/titled'
import { arrow, field, onPress, openForm, suggestions } from './parts'
import { searchedList } from './searched-list'
import { answerOf, confirmDone, type Frame, neededKb, type Pane, UI } from './state'

/**
 * A triple without an object id has a literal, and oText is the text shown in either case.
 */
const row = ({ id, sName, p, o, oText, source, note }: TripleView) => html`
  <div class="card with-actions" ${actsOn(id, `${sName} ${p} ${oText}`)}>
    <div class="card-title">${verbatim(sName)} ${arrow(p)} ${verbatim(oText)}
      ${!o && html`<span class="tag">文字值</span>`}
      ${source && html`<span class="chip">来源：${verbatim(source)}</span>`}
    </div>
    ${note && html`<div class="card-text" translate="no">${note}</div>`}
    <div class="row">${button('edit', '编辑', 'small')}${button('remove', '删除', 'small danger')}</div>
  </div>`

/**
 * Without a triple the same fields come up empty for a new one. Subject and object share the
 * suggestions "tv-entities", which are as recent as the last list in UI.entities.
 */
const formFields = (triple?: TripleView) => html`
  <div class="pair">
    ${field('s', '主语（实体名，不存在会自动创建）', triple?.sName, '例如 张三', 'tv-entities')}
    ${field('p', '关系 / 谓词', triple?.p, '例如 负责 / 属于 / 位于 / 包含')}
    ${field('o', '宾语（实体名）', triple?.oName, '例如 项目A', 'tv-entities')}
    ${field('lit', '文字值（宾语留空时用，例如「南侧」「2026-01-01」）', triple?.lit)}
  </div>
  <div class="field"><span>${titled('来源 / 备注（可选）')}</span>
    <div class="pair">
      <input name="source" value="${triple?.source}" placeholder="${say('会议纪要 / 施工日志')}">
      <input name="note" value="${triple?.note}" placeholder="${say('备注')}">
    </div>
  </div>
  ${suggestions(
    'tv-entities',
    UI.entities.map(({ name }) => name),
  )}`

export function triplesPane(pane: HTMLElement, frame: Frame): Pane {
  // The list draws itself and keeps its rows; this pane adds the form and the changes. Its render
  // is taken out under another name, and the rest gives the place for the form, the lookup and the
  // reset.
  const { render: renderTriples, ...list } = searchedList<TripleView>(pane, {
    placeholder: '搜索三元组：主语 / 关系 / 宾语 / 来源 / 备注',
    buttons: button('new', '＋ 新增三元组', 'main'),
    // At most 300 triples are asked for, so in a larger base the search is the way to the others.
    ask: (kbId, q) => API.tvTriples(kbId, { q, limit: 300 }),
    row,
    noMatch: '没有匹配的关系',
    noRows: '还没有三元组。点「＋ 新增三元组」，例如：张三 —负责→ 项目A。',
  })

  /** Each answers what the user is told, and nothing after a failure. */
  async function add(kbId: string, values: Record<string, string>) {
    // Adding a triple that is there already isn't a failure: created is then false, and the
    // message says that it was updated.
    const added = await answerOf(API.tvTripleAdd(kbId, values))
    return added && (added.created ? '已新增关系' : '这条关系已存在，已更新')
  }

  // Changing a triple with the literal "1.5m" by typing the object 门 sends o "门" and lit "". With
  // an empty object the literal goes as typed.
  async function update(kbId: string, id: string, values: Record<string, string>) {
    // A literal that is left from before must not win over an object that was typed just now.
    return (await answerOf(API.tvTripleUpdate(kbId, id, { ...values, lit: values.o ? '' : values.lit }))) && '已保存'
  }

  // One form for both cases: with a triple it updates that one, without it adds.
  function openTripleForm(triple?: TripleView): Promise<void> {
    return openForm(list.formPlace, formFields(triple), async (values, close) => {
      const kb = neededKb()
      const done = kb && (await (triple ? update(kb.id, triple.id, values) : add(kb.id, values)))
      // Without a base or after a failure the form stays open with its values, and the user has
      // been told why.
      if (!done) return
      close()
      await frame.reloadAll()
      confirmDone(done)
    })
  }

  onPress(pane, {
    new: () => openTripleForm(),
    edit: id => openTripleForm(list.rowOf(id)),
    async remove(id) {
      // Remembered before the question, so the deletion goes to the base in which it was asked
      // for, even if another is chosen meanwhile.
      const { kbRef } = UI
      if (!(await window.confirmBox('删除这条关系？')) || !(await answerOf(API.tvTripleRemove(kbRef, id)))) return
      await frame.reloadAll()
      confirmDone('已删除')
    },
  })
  // A reload searches again with what the field holds; a reset drops rows and open form and asks
  // without a query.
  return { reload: renderTriples, reset: list.reset }
}
