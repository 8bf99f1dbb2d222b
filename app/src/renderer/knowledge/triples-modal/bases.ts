/** The choice of the current base above the tabs, and the tab in which bases are made, renamed and deleted. */
import { $, $$ } from '../../../drawing/dom'
import { html, setMarkup, verbatim } from '../../../drawing/html'
import { fmtDate } from '../../../drawing/times'
import type { TavrinKbSummary } from '../../../shared/knowledge/triples'
import { API } from '../../common/api'
import { button } from '../../common/controls'
import { actsOn } from '../../common/groups'
import { say } from '../../common/say'
import { titled } from '../../common/titled'
import { control, emptyNote, field, onPress, openForm } from './parts'
import { answerOf, chooseKb, complain, confirmDone, currentKb, type Frame, neededKb, type Pane, UI } from './state'

/**
 * The select and the line below it are empty here. `basesPane` looks them up through `frame.mask`
 * and fills them, so this markup must be in the mask before that function runs.
 */
export const kbChoice = () => html`
  <div class="field tv-choice">
    <label for="tv-kb">${titled('当前知识库（可建 1 个或多个；全部保存在本机，不依赖任何外部数据库服务）')}</label>
    <div class="with-button">
      <select id="tv-kb" name="kb" data-passing translate="no"></select>
      ${button('new', '＋ 新建')}${button('rename', '重命名')}${button('remove', '删除', 'danger')}
    </div>
    <div class="hint clip tv-meta"></div>
  </div>`

/**
 * A time of 0 or a missing one shows the present moment instead of 1970.
 */
const timeOf = (time: number) => fmtDate(time || Date.now())

const option = ({ id, name, entities, triples }: TavrinKbSummary) =>
  html`<option value="${id}">${name}${say(`（${entities} 实体 / ${triples} 关系）`)}</option>`

const metaLine = ({ desc, updatedAt, file }: TavrinKbSummary) =>
  html`${desc && verbatim(`${desc} · `)}更新于 ${timeOf(updatedAt)} · 文件 ${verbatim(file)}`

/**
 * `actsOn` ties the card to the base's id, which is what the handlers of `switch`, `edit` and
 * `remove` take as their argument. A base without `updatedAt` shows `createdAt`.
 */
const row = ({ id, name, desc, entities, triples, createdAt, updatedAt, file }: TavrinKbSummary) => html`
  <div class="card with-actions ${id === UI.kbRef && 'on'}" ${actsOn(id, name)}>
    <div class="card-title">${verbatim(`🗂️\u00a0${name}`)}<span class="tag">${entities} 实体</span><span class="tag">${triples} 关系</span></div>
    <div class="card-text">${desc ? verbatim(desc) : '无描述'} · ${timeOf(updatedAt || createdAt)}</div>
    <div class="card-text" translate="no">${file}</div>
    <div class="row">
      ${button('switch', id === UI.kbRef ? '当前' : '切换', 'small')}
      ${button('edit', '编辑', 'small')}${button('remove', '删除', 'small danger')}
    </div>
  </div>`

const NO_BASES = '还没有 Tavrin 知识库。点上方「＋ 新建」，给它起个名字（如「项目A关系库」）即可开始录入实体与关系。'

/** `showData` brings every pane to the current base at once, without waiting for an answer. */
export function basesPane(pane: HTMLElement, frame: Frame, showData: () => Promise<void>): Pane {
  // Drawn once. The list and the form have places of their own, so `renderKbList` can replace the
  // cards while an open form keeps what was typed.
  setMarkup(
    pane,
    html`
      <div class="list"></div>
      <div class="tv-form-place"></div>
      <div class="notice stack">
        <div class="row"><span class="grow">数据目录：${verbatim(UI.root)}</span>${button('folder', '打开目录', 'small')}</div>
        <div>每个知识库就是一个 <b>JSON 文件</b>：可直接复制给别人、放到内网共享盘做多机共享，或打包备份。</div>
      </div>`,
  )
  // Looked up in the mask, because the choice lies above the tabs and not within this pane.
  const choice = $('.tv-choice', frame.mask)
  const select = control('kb', choice)
  const formPlace = $('.tv-form-place', pane)
  const kbOf = (id: string) => UI.kbs.find(kb => kb.id === id)

  // The options have to be in place before `value` is set, since a select takes only a value that
  // one of its options has. Without bases the single option has an empty value.
  function renderKbSelect(): void {
    const none = html`<option value="">${say('（还没有知识库，点右边「＋ 新建」）')}</option>`
    setMarkup(select, UI.kbs.length > 0 ? html`${UI.kbs.map(option)}` : none)
    select.value = UI.kbRef
    renderKbMeta()
  }

  function renderKbMeta(): void {
    const kb = currentKb()
    setMarkup($('.tv-meta', choice), kb ? metaLine(kb) : html`先新建一个知识库，例如「项目A关系库」。`)
  }

  function renderKbList(): void {
    setMarkup($('.list', pane), UI.kbs.length > 0 ? html`${UI.kbs.map(row)}` : emptyNote(NO_BASES))
  }

  function draw(): void {
    renderKbSelect()
    renderKbList()
  }

  // The base is chosen first, because `showData` brings the panes to whatever base is current by
  // then.
  function switchTo(id: string): Promise<void> {
    chooseKb(id)
    return showData()
  }

  // One form for two tasks: with `kb` it starts from the old name and description and renames,
  // without it the fields are empty and a base is created.
  function openKbForm(kb?: TavrinKbSummary): Promise<void> {
    const fields = html`
      ${field('name', '知识库名称', kb?.name, '例如 项目A关系库')}
      ${field('desc', '说明（可选）', kb?.desc, '例如 项目A的人、设备、工序关系')}`
    // The form closes only after the store has accepted the values, so a missing name or a failed
    // call leaves the text there to be corrected. The id of the saved base goes to `reloadAll`, as
    // a new base has no id before that.
    const save = async ({ name, desc }: Record<string, string>, close: () => void) => {
      if (!name) return complain('请填写知识库名称')
      const saved = await answerOf(kb ? API.tvRename(kb.id, { name, desc }) : API.tvCreate({ name, desc }))
      if (!saved) return
      close()
      await frame.reloadAll(saved.id)
      confirmDone(kb ? '已保存' : '知识库已创建')
    }
    return openForm(formPlace, fields, save, kb ? '保存' : '创建')
  }

  // Nothing happens for an id that is no longer in `UI.kbs`, or when the question is declined.
  // `reloadAll` gets no id here, since the base that was acted on is gone.
  async function remove(kb: TavrinKbSummary | undefined, warning: string, done: string): Promise<void> {
    if (!kb || !(await window.confirmBox(html`<div>确定删除知识库「${verbatim(kb.name)}」？${warning}</div>`))) return
    if (!(await answerOf(API.tvRemove(kb.id)))) return
    await frame.reloadAll()
    confirmDone(done)
  }

  select.addEventListener('change', async () => {
    // Kept before the first wait, because `renderKbSelect` may set the select back to `UI.kbRef`
    // while a question is open.
    const wanted = select.value
    // The forms of all tabs belong to the base that is left.
    for (const form of $$('.tv-form', frame.mask)) {
      if (await window.mayDiscard(form)) continue
      // The browser has already changed the select by the time of the event, while `UI.kbRef`
      // still names the old base. One refusal puts the old choice back and ends the loop, so no
      // switch takes place.
      select.value = UI.kbRef
      return
    }
    return switchTo(wanted)
  })
  onPress(choice, {
    new: () => openKbForm(),
    // The check comes first, because `openKbForm` without a base would open the form for creating
    // one.
    rename: () => neededKb() && openKbForm(currentKb()),
    remove: () => remove(neededKb(), '其中所有实体与三元组会一并删除（不可恢复）。', '知识库已删除'),
  })
  onPress(pane, {
    switch: switchTo,
    edit: id => openKbForm(kbOf(id)),
    remove: id => remove(kbOf(id), '不可恢复。', '已删除'),
    folder: () => answerOf(API.tvOpenDataDir()),
  })
  return {
    reload: draw,
    // Unlike `reload`, this also removes an open form, which belonged to the state before the
    // reset.
    reset() {
      formPlace.replaceChildren()
      draw()
    },
  }
}
