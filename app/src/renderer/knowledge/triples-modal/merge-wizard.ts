/** Folds an entity that was entered twice into the right one, and suggests which these may be. */
import { html, verbatim } from '../../../drawing/html'
import type { EntityView } from '../../../shared/knowledge/triples'
import { API } from '../../common/api'
import { button } from '../../common/controls'
import { actsOn } from '../../common/groups'
import { say } from '../../common/say'
import { titled } from '../../common/titled'
import { control, onPress, typeName } from './parts'
import { answerOf, complain, confirmDone, type Frame, neededKb, whileCurrent } from './state'

/**
 * 'Open Source' and 'opensource' become equal.
 */
const plain = (text: string): string => text.toLowerCase().replace(/\s/g, '')

/** Each is compared with the first of a group alone. */
function likelyDuplicates(entities: EntityView[]): EntityView[][] {
  // A Set, because entries deleted during the loop are not visited any more: each entity ends up
  // in at most one group.
  const left = new Set(
    entities.map(entity => ({ entity, name: plain(entity.name), aliases: entity.aliases.map(plain) })),
  )
  const groups: EntityView[][] = []
  // 'Paris', 'Paris City' and 'City' give one group, the first two: 'City' is no part of 'Paris',
  // and when its own turn comes nothing is left to compare it with.
  for (const first of left) {
    left.delete(first)
    // Aliases count in both directions. Names of one character match through aliases alone, and
    // the length check also keeps an empty name from being found inside every other.
    const alike = [...left].filter(
      ({ name, aliases }) =>
        aliases.includes(first.name) ||
        first.aliases.includes(name) ||
        (name.length > 1 && first.name.length > 1 && (name.includes(first.name) || first.name.includes(name))),
    )
    // A group has two or more entities, which use relies on to find a source.
    if (alike.length > 0) groups.push([first, ...alike].map(({ entity }) => entity))
    for (const other of alike) left.delete(other)
  }
  return groups
}

const groupRow = (group: EntityView[], index: number) => html`
  <div class="card with-actions" ${actsOn(index, group.map(({ name }) => name).join(' ⇄ '))}>
    <div class="path" translate="no">${group.map(({ name }) => name).join(' ⇄ ')}</div>
    <div class="row">${button('use', '用它', 'small')}</div>
  </div>`

const option = ({ id, name, type, degree }: EntityView) =>
  html`<option value="${id}">${name}${say('（')}${typeName(type)} · ${say(`${degree} 条关系）`)}</option>`

export async function openMergeWizard(frame: Frame): Promise<void> {
  const kb = neededKb()
  const listed = kb && (await whileCurrent(answerOf(API.tvEntities(kb.id, { limit: 1000 }))))
  // The dialog behind may have been closed during the request.
  if (!listed || !frame.mask.isConnected) return
  if (listed.rows.length < 2) return window.toast('实体不足 2 个，无需合并', 'info')
  const groups = likelyDuplicates(listed.rows)
  const choice = (name: string, label: string) =>
    html`<label class="field"><span>${titled(label)}</span><select name="${name}" translate="no">${listed.rows.map(option)}</select></label>`
  const found = html`
    <div class="field">
      <span>${titled(`系统发现 ${groups.length} 组疑似重复（点一下直接填入下方）`)}</span>
      <div class="list scrolling">${groups.map(groupRow)}</div>
    </div>`
  const body = html`
    <div class="hint">把「重复/写错的那个实体」合并进「正确的实体」：原来指向重复实体的所有关系会自动改指到正确实体，重复实体变成一个别名，不会丢数据。</div>
    ${groups.length > 0 ? found : html`<div class="hint">没有自动发现疑似重复，可手动从下面选择。</div>`}
    ${choice('source', '重复的实体（会被合并掉）')}${choice('target', '合并到（保留这个）')}`
  const foot = html`<button type="button" class="btn" data-close>取消</button>${button('merge', '开始合并', 'main')}`
  const mask = window.openModal(window.modalShell('🧩 合并重复实体', body, foot, { noClose: true }))
  const [source, target] = [control('source', mask), control('target', mask)]
  onPress(mask, {
    use(index) {
      const group = groups[Number(index)]!
      // The best connected entity is kept, and on a tie the first of them: degrees 2, 5 and 5 keep
      // the second.
      const kept = group.reduce((best, entity) => (entity.degree > best.degree ? entity : best))
      target.value = kept.id
      // Only the first of the others is filled in, as a merge takes one source; a group of three
      // needs a second run.
      source.value = group.find(entity => entity !== kept)!.id
    },
    async merge() {
      if (source.value === target.value) return complain('请选择两个不同的实体')
      const merged = await answerOf(API.tvEntityMerge(kb.id, source.value, target.value))
      // After a failure the dialog stays open with both choices. After success it closes, and the
      // confirmation waits for reloadAll.
      if (!merged) return
      window.closeModal(mask)
      await frame.reloadAll()
      confirmDone(html`已合并：${verbatim(`${merged.src} → ${merged.dst}`)}（改指 ${merged.triplesRepointed} 条关系）`)
    },
  })
}
