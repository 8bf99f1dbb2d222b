/** The button that says which knowledge bases the next tasks search, and the dialog to choose them. */
import type { KbClosedTo, KbStatus } from '../../../shared/knowledge/documents'
import {
  $,
  $$,
  API,
  closeModal,
  html,
  listed,
  modalShell,
  openModal,
  say,
  setMarkup,
  state,
  toast,
  verbatim,
} from '../../common'
import { allBases, basesForEverybody, boundAgents, isClosed, isOpenToAll } from '../searched-bases'

/**
 * Bases for everybody win the label. Only when there are none does it tell whether agents still
 * have bases of their own that aren't closed, or whether nothing is searched.
 */
export function updateKbToggleLabel(): void {
  const chosen = basesForEverybody()
  const isLeftToAgents = allBases().some(base => boundAgents(base).length > 0 && !isClosed(base))
  const button = $('#tb-kb-toggle')
  const others = isLeftToAgents ? '知识库：按 Agent 绑定' : '知识库：关'
  button.textContent = chosen.length > 0 ? `知识库：${chosen.length} 个` : others
  button.title = listed(chosen.map(({ name }) => name)) || say('点击选择本次要启用的知识库')
}

type Choice = 'everybody' | 'agents' | 'nobody'

const ABOUT_CHOICE: Record<Choice, string> = {
  everybody: '所有任务都检索，也绑定给了 Agent：',
  agents: '只供绑定它的 Agent 检索：',
  nobody: '已关闭，绑定它的 Agent 也不检索：',
}
/**
 * What is stored for each choice. Null lifts a closure; 'others' keeps a base from everybody but
 * not from its agents, as isClosed asks for 'everybody' alone.
 */
const CLOSED_TO: Record<Choice, KbClosedTo | null> = { everybody: null, agents: 'others', nobody: 'everybody' }

/**
 * A base with its checkbox and the choice made in the dialog so far. Nothing of it reaches the
 * state before the user confirms.
 */
interface Row {
  base: KbStatus
  box: HTMLInputElement
  choice: Choice
  isChanged: boolean
}

const body = () =>
  html`${allBases().map(
    ({ id, name, root }) => html`
      <label class="check">
        <input type="checkbox" value="${id}">
        <span class="grow path"><span translate="no">📚 ${name} <small class="clamp" title="${root}">${root}</small></span> <small class="bound-to clamp"></small></span>
      </label>`,
  )}`

const foot = html`
  <button type="button" class="btn all">全开</button>
  <button type="button" class="btn none">全关</button>
  <button type="button" class="btn main">确定</button>`

/**
 * A checkbox has two states and a choice three: 'agents' and 'nobody' both look unticked, and only
 * the words about bound agents tell them apart. A base without agents shows no such words.
 */
function show({ base, box, choice }: Row): void {
  box.checked = choice === 'everybody'
  const agents = listed(boundAgents(base).map(({ name }) => name))
  const about = $('.bound-to', box.parentElement!)
  about.title = agents
  setMarkup(about, html`${agents && html`${ABOUT_CHOICE[choice]}${verbatim(agents)}`}`)
}

export function openKbSelectModal() {
  if (allBases().length === 0) return toast('尚未创建知识库，请先到「本地知识库」创建', 'warn')
  const mask = openModal(modalShell('选择本次使用的知识库（可单个 / 全开 / 全关）', body(), foot))
  const boxes = $$<HTMLInputElement>('input', mask)
  const forEverybody = basesForEverybody()
  const rows = allBases().map((base, index): Row => {
    // Being for everybody is asked first, since a base noted in kbShared counts as such whatever
    // its closedTo says. The comparison by object works because both lists come from the same
    // state.kb.
    const choice = forEverybody.includes(base) ? 'everybody' : isClosed(base) ? 'nobody' : 'agents'
    // Box and base belong together by position: body has drawn the boxes in the order of allBases.
    return { base, box: boxes[index]!, choice, isChanged: false }
  })
  const choose = (choice: Choice, chosen = rows) => {
    for (const row of chosen) {
      // Once set it stays, even if the user returns to the first choice; the base is then stored
      // once more with its old value.
      row.isChanged ||= row.choice !== choice
      row.choice = choice
      show(row)
    }
  }
  for (const row of rows) {
    show(row)
    // Unticking a single base leaves it to its agents. Closing it to them as well takes the button
    // that closes all.
    row.box.addEventListener('change', () => choose(row.box.checked ? 'everybody' : 'agents', [row]))
  }
  $('.all', mask).addEventListener('click', () => choose('everybody'))
  $('.none', mask).addEventListener('click', () => choose('nobody'))
  $('.main', mask).addEventListener('click', async () => {
    const failure = await store(rows)
    if (failure) return toast(failure, 'error')
    closeModal(mask)
    updateKbToggleLabel()
  })
}

/** Answers the reason of a failure. */
async function store(rows: readonly Row[]): Promise<string | undefined> {
  // One after another, as each answer replaces state.kb. If the second of three fails, the first
  // stays stored, kbShared is left as it was and the dialog remains open; another try sends all
  // changed rows again.
  for (const { base, choice } of rows.filter(({ isChanged }) => isChanged)) {
    const answer = await API.kbUpdate(base.id, { closedTo: CLOSED_TO[choice] })
    if (!answer.ok) return answer.error.message
    state.kb = answer.value
  }
  // What is open to all anyway isn't noted: bound to an agent later on, it is to become that agent's.
  state.kbShared = allBases().flatMap(base => {
    // Matched by id, because the rows still hold the objects from when the dialog opened, while
    // state.kb may have been replaced since.
    const row = rows.find(({ base: { id } }) => id === base.id)
    // An unbound base with no closure is open to all anyway and isn't noted, as long as searching
    // isn't switched off in the settings. One bound to an agent and ticked here is noted, or it
    // would fall back to that agent alone.
    return row?.choice === 'everybody' && !isOpenToAll(base) ? base.id : []
  })
  return undefined
}
