/** The tab of entities: their list, their form, and one of them with all its relations. */
import { html, setMarkup, verbatim } from '../../../drawing/html'
import type { EntityView } from '../../../shared/knowledge/triples'
import { API } from '../../common/api'
import { button } from '../../common/controls'
import { actsOn } from '../../common/groups'
import { titled } from '../../common/titled'
import { openMergeWizard } from './merge-wizard'
import { emptyNote, entityHead, field, onPress, openForm, relationLine } from './parts'
import { searchedList } from './searched-list'
import { answerOf, complain, confirmDone, type Frame, neededKb, type Pane, storeSays, UI, whileCurrent } from './state'

/**
 * An empty line is returned as it is, so an entity without a description or properties gets no
 * empty block.
 */
const text = (line: string) => line && html`<div class="card-text" translate="no">${line}</div>`

/**
 * Turns `{ a: '1', b: '2' }` with the sign `=` into `['a=1', 'b=2']`. Missing properties give an
 * empty array.
 */
const pairs = (props: Record<string, string> = {}, sign: string) => Object.entries(props).map(pair => pair.join(sign))

const row = (entity: EntityView) => html`
  <div class="card with-actions" ${actsOn(entity.id, entity.name)}>
    <div class="card-title">${entityHead(entity, '🔹\u00a0')}
      ${entity.aliases.length > 0 && html`<span class="chip">别名：${verbatim(entity.aliases.join('、'))}</span>`}
    </div>
    ${text(entity.desc)}${text(pairs(entity.props, ': ').join('｜'))}
    <div class="row">${button('detail', '详情', 'small')}${button('edit', '编辑', 'small')}${button('remove', '删除', 'small danger')}</div>
  </div>`

/**
 * Aliases are joined with `,` and properties with `=` and line breaks. `changesOf` builds the same
 * strings to see whether a field was touched, so a new way of joining must be made in both places.
 */
const formFields = (entity?: EntityView) => html`
  <div class="pair">
    ${field('name', '实体名称', entity?.name, '例如 张三 / 塔吊1号 / 3号楼')}
    ${field('type', '类型（自由填写，用于图谱着色）', entity?.type, '例如 人 / 单位 / 设备 / 工序 / 规范')}
  </div>
  ${field('aliases', '别名（多个用逗号分隔，避免重复建实体）', entity?.aliases.join(','), '例如 张工,老张')}
  <label class="field"><span>${titled('属性（每行一条：属性名=值）')}</span>
    <textarea name="props" rows="3">${pairs(entity?.props, '=').join('\n')}</textarea>
  </label>
  ${field('desc', '描述', entity?.desc, '一句话说明')}`

/** The first sign parts name and value, so a value may hold more of them. A line that was there keeps its meaning. */
function propertiesIn(lines: string, known: Record<string, string> = {}): Record<string, string> {
  // Maps each line as the form showed it to the pair it came from. A property named `a=b` with the
  // value `c` is shown as `a=b=c`, which the pattern below would split into `a` and `b=c`; an
  // untouched line finds its true pair here.
  const old = new Map(Object.entries(known).map(pair => [pair.join('='), pair]))
  const pairs = lines.split(/\r?\n/).flatMap(line => {
    // The first item is skipped, as it is the whole match of the pattern; the empty string fills
    // that place for a known pair. A new line `size=3:4` gives `size` and `3:4`, because the name
    // ends at the first sign. A line without a sign gives nothing and is dropped.
    const [, name, value] = old.get(line) ? ['', ...old.get(line)!] : (/^([^=:：]+)[=:：](.+)$/.exec(line) ?? [])
    return name && value ? [[name.trim(), value.trim()]] : []
  })
  // When two lines have the same name, the later one wins.
  return Object.fromEntries(pairs)
}

/** What the form shows in one field isn't always what it was made of, so a field that nobody touched isn't sent. */
function changesOf(values: Record<string, string>, entity?: EntityView) {
  // These two are taken out of `others` so that they go back in only when changed. The remaining
  // fields are sent every time.
  const { aliases = '', props = '', ...others } = values
  // For a new entity everything counts as changed. Otherwise the shown text is trimmed before
  // comparing, so that blanks at the ends of stored data don't look like an edit when the value
  // comes in without them.
  const isChanged = (shown: string, now: string) => !entity || now !== shown.trim()
  return {
    ...others,
    ...(isChanged(entity?.aliases.join(',') ?? '', aliases) && { aliases }),
    ...(isChanged(pairs(entity?.props, '=').join('\n'), props.replaceAll('\r\n', '\n')) && {
      props: propertiesIn(props, entity?.props),
    }),
  }
}

export function entitiesPane(pane: HTMLElement, frame: Frame): Pane {
  const { render: renderEntities, ...list } = searchedList<EntityView>(pane, {
    placeholder: '搜索实体：名称 / 别名 / 类型 / 属性 / 描述',
    buttons: html`${button('new', '＋ 新增实体', 'main')}${button('merge', '合并重复实体')}`,
    // Asks for at most 200 entities, so in a large base the search is the way to the others.
    ask: (kbId, q) => API.tvEntities(kbId, { q, limit: 200 }),
    row,
    noMatch: '没有匹配的实体',
    noRows: '这个库还没有实体。可以在「三元组」页签直接加关系，实体会自动创建；也可以点右上「＋ 新增实体」。',
    // Shares the rows of the latest answer through `UI.entities`. They are the result of the
    // current search, not necessarily the whole base.
    onRows: entities => Object.assign(UI, { entities }),
  })

  // The base is looked up when the form is saved, not when it opens. For a new entity the id is
  // undefined, and the message at the end follows the `created` flag of the answer.
  function openEntityForm(entity?: EntityView): Promise<void> {
    return openForm(list.formPlace, formFields(entity), async (values, close) => {
      const kb = neededKb()
      if (!kb) return
      if (!values.name) return complain('请填写实体名称')
      const saved = await answerOf(API.tvEntityUpsert(kb.id, { id: entity?.id, ...changesOf(values, entity) }))
      if (!saved) return
      close()
      await frame.reloadAll()
      confirmDone(saved.created ? '实体已创建' : '实体已更新')
    })
  }

  async function remove(id: string): Promise<void> {
    // The base and the row are read before the question, so the deletion goes to the base that the
    // question was about, even if another becomes current while it is open.
    const { kbRef } = UI
    const { name, degree } = list.rowOf(id)!
    const question = html`<div>删除实体「${verbatim(name)}」？与它相关的 ${degree} 条关系也会一起删除。</div>`
    if (!(await window.confirmBox(question))) return
    const removed = await answerOf(API.tvEntityRemove(kbRef, id))
    if (!removed) return
    await frame.reloadAll()
    confirmDone(`已删除，连带移除 ${removed.triplesRemoved} 条关系`)
  }

  // Draws into a place beside the list. An error of the store is shown in that same place instead
  // of the card, and with no answer from `whileCurrent` the place stays as it was.
  async function showEntityDetail(id: string): Promise<void> {
    const answer = await whileCurrent(API.tvEntityDetail(UI.kbRef, id))
    if (!answer) return
    if (!answer.ok) return setMarkup(list.detailPlace, emptyNote(storeSays(answer.error.message)))
    const { entity, out, in: incoming } = answer.value
    // The card is tied to the entity's name and not to its id, because its `graph` button hands
    // that value to `frame.showInGraph`. The rows of the list are tied to ids.
    setMarkup(
      list.detailPlace,
      html`
        <div class="card on" ${actsOn(entity.name, entity.name)}>
          <div class="card-title">${entityHead(entity)}</div>
          ${text(entity.desc)}
          <div class="hint">出边 ${out.length} 条 / 入边 ${incoming.length} 条</div>
          <div class="scrolling">${[...out, ...incoming].map(relationLine)}</div>
          <div class="row">${button('graph', '在谱图中查看', 'small')}${button('fold', '收起', 'small')}</div>
        </div>`,
    )
    // With `nearest` the view moves only if the card isn't fully in sight.
    list.detailPlace.scrollIntoView({ block: 'nearest' })
  }

  // `remove` and `detail` get the id of the row they are pressed in, while `graph` gets the name
  // that the detail card carries. `edit` first looks up the row, since the form needs the whole
  // entity.
  onPress(pane, {
    new: () => openEntityForm(),
    edit: id => openEntityForm(list.rowOf(id)),
    remove,
    detail: showEntityDetail,
    graph: frame.showInGraph,
    fold: () => list.detailPlace.replaceChildren(),
    merge: () => openMergeWizard(frame),
  })
  return { reload: renderEntities, reset: list.reset }
}
