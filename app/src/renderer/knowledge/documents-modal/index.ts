/**
 * The dialog of the document knowledge bases: their list (`rows.ts`) with its form, what concerns all of them
 * (`settings.ts`), and a search to try them.
 */

import type { IpcResult } from '../../../shared/ipc-result'
import { isMakingVectors, type KnowledgeBaseOverview } from '../../../shared/knowledge/documents'
import {
  $,
  API,
  confirmBox,
  html,
  modalShell,
  onPress,
  openModal,
  redraw,
  state,
  titled,
  toast,
  verbatim,
} from '../../common'
import { updateSidebarChips } from '../../startup/side-chips'
import { updateKbToggleLabel } from '../../tasks/toolbar'
import { openKbForm } from './form'
import { kbRows } from './rows'
import { searchSection, watchSearch } from './search'
import { modelSection, sharingSection, watchModel, watchSharing } from './settings'

/**
 * Opens the dialog and keeps its list in step with the backend. Each successful change answers
 * with a full overview, which replaces state.kb and is then drawn, so the list, the sidebar and
 * the toolbar show the same data. Vectors are made in the background after such a change, which is
 * why the actions that set this off also start a poll. The marks of running rebuilds live beside
 * the list, since redrawing would wipe them from the buttons. The sections for search and settings
 * are only placed and wired here.
 */
const POLL_MS = 2500

const body = () => html`
  <div class="notice stack">
    <div class="row">
      <b class="grow">🕸️ Tavrin 轻量化私有维基 · 三元组知识库</b>
      <button type="button" class="btn main small" data-do="triples">打开 Tavrin 三元组库</button>
    </div>
    <div>内置组件，<b>无需单独部署任何外部数据库</b>：可创建 1 个或多个知识库，把人物/单位/设备/工序/规范等存成「实体 —关系→ 实体」三元组，点开即可看轻量图谱与多跳关系推理。与下面的文档知识库互补：文档库按段落相似度找原文，三元组库按实体关系做推理。</div>
  </div>
  <section class="section">
    <h3>${titled('我的知识库（可创建多个；聊天区底部可单个/全开/全关选用，Agent 也可单独绑定）')}</h3>
    <div class="list kb-list"></div>
    <div class="row"><button type="button" class="btn main" data-do="new">＋ 新建知识库</button></div>
    <div class="kb-form" hidden></div>
    <div class="hint"><b>新增/更新知识</b>：把 .md/.docx/.txt 等文件放进某个知识库目录即可，检索时会自动收录新增、改动和删除的文件（只重读有变化的）；点该库的「重扫重建」可立即收录。</div>
  </section>
  <section class="section">
    <div class="row">
      <label class="check grow" data-passing>
        <input type="checkbox" name="vectorEnabled" ${state.kb?.vectorEnabled !== false && 'checked'}>
        <span>${titled('启用向量语义检索（同义/换问法也能检索到）')}</span>
      </label>
      <button type="button" class="btn" data-do="warm">预热 / 继续构建向量</button>
    </div>
    <div class="hint">向量检索默认由本机常驻向量服务完成（模型只加载一次）；也可切换到「外部 OpenAI 兼容接口」。未启用或服务不可用时自动退回关键词检索，软件功能不受影响。</div>
  </section>
  ${modelSection()}${sharingSection()}${searchSection()}`

/** The list of bases, kept up with every change and, while vectors are made, by asking. */
function liveList(mask: HTMLElement) {
  // At most one timer for each opened dialog, however many actions ask for it.
  let poll: ReturnType<typeof setInterval> | undefined

  /** Not left to their buttons, which each poll draws anew. */
  const rebuilding = new Set<string>()

  // Draws from state.kb alone. Before the first overview there the list is empty, and vectors
  // count as enabled unless it says false.
  const renderList = () =>
    redraw($('.kb-list', mask), kbRows(state.kb?.kbs ?? [], state.kb?.vectorEnabled !== false, rebuilding))

  // The one place here that replaces state.kb. It comes first because the list is drawn from it.
  function show(overview: KnowledgeBaseOverview): void {
    state.kb = overview
    renderList()
    updateSidebarChips()
    updateKbToggleLabel()
  }

  // A failed answer is passed over in silence: the list keeps its last state, and a running poll
  // asks again.
  async function reload(how = {}): Promise<void> {
    const answer = await API.kbGet(how)
    if (answer.ok) show(answer.value)
  }

  function startVecPoll(): void {
    // Each tick first looks whether the dialog is still in the page. Once it has been closed, the
    // next tick ends the timer, so closing needs no cleanup of its own.
    poll ??= setInterval(() => (mask.isConnected ? void reload() : stopVecPoll()), POLL_MS)
  }

  const stopVecPoll = () => clearInterval(poll)

  /** Answers whether it has succeeded. */
  async function change(request: Promise<IpcResult<KnowledgeBaseOverview>>, done: string): Promise<boolean> {
    // The request is already under way when it is passed in, so callers must ask for confirmation
    // before they build it. On failure the list stays untouched and the backend's message is
    // shown.
    const answer = await request
    if (answer.ok) show(answer.value)
    toast(answer.ok ? done : answer.error.message, answer.ok ? 'success' : 'error')
    return answer.ok
  }

  return { rebuilding, renderList, reload, startVecPoll, change }
}

export function openKbModal(): void {
  const foot = html`<button type="button" class="btn danger" data-do="reset">恢复软件默认目录</button>`
  const mask = openModal(modalShell('本地知识库（多知识库）', body(), foot), {
    lg: true,
    onReturn: () => reload({ looks: true }),
  })
  // Needs the dialog's markup in place, since the list is looked up within the mask at each
  // drawing.
  const { rebuilding, renderList, reload, startVecPoll, change } = liveList(mask)

  // With an id the form edits that base, without one it makes a new base. The result of change
  // goes back to the form, which closes on true.
  function renderCreateForm(id?: string): Promise<void> {
    const kb = state.kb?.kbs.find(other => other.id === id)
    return openKbForm($('.kb-form', mask), kb, async input => {
      const isSaved = await (id
        ? change(API.kbUpdate(id, input), '知识库已更新并重建索引')
        : change(API.kbCreate(input), '知识库已创建并建立索引（向量后台构建中）'))
      // The vectors of a saved base are still being made, so its badge has to be followed.
      if (isSaved) startVecPoll()
      return isSaved
    })
  }

  onPress(mask, {
    triples: () =>
      window.openTavrinModal ? window.openTavrinModal() : toast('Tavrin 界面未加载，请重启软件', 'error'),
    new: () => renderCreateForm(),
    edit: renderCreateForm,
    async rebuild(id) {
      // Marked and drawn before the request, so that the button shows as busy from the press on,
      // also through redraws by the poll.
      rebuilding.add(id)
      renderList()
      const answer = await API.kbRebuildAll(id)
      // Taken away before the answer is looked at, so a failed rebuild doesn't leave its button
      // busy.
      rebuilding.delete(id)
      renderList()
      if (!answer.ok) return toast(answer.error.message, 'error')
      await reload()
      const { name, chunkCount, lastError } = answer.value
      // An answer that is ok can still carry an error of the base itself. It is shown in place of
      // the success, and no poll starts.
      if (lastError) return toast(lastError, 'error')
      toast(html`「${verbatim(name)}」已重扫重建：${chunkCount} 个文本块（向量后台重建中）`, 'success')
      startVecPoll()
    },
    async remove(id) {
      // The backend keeps the shared index and vectors of such a base for other computers, so the
      // question promises something else.
      const isShared = state.kb?.kbs.find(kb => kb.id === id)?.isShared
      const fate = isShared
        ? '确定删除该知识库？（其文件夹在服务器上，共享缓存中的索引与向量会保留，供其他电脑使用）'
        : '确定删除该知识库？（其索引与向量缓存会一并删除）'
      if (await confirmBox(fate)) await change(API.kbRemove(id), '知识库已删除')
    },
    async warm() {
      await API.kbWarm()
      toast('已开始后台预热/构建向量', 'success')
      startVecPoll()
    },
    async reset() {
      // One shared base among them is enough for the longer question.
      const fate = state.kb?.kbs.some(({ isShared }) => isShared)
        ? '确定恢复为软件默认知识库目录？（将删除现有全部知识库的索引与向量缓存；服务器上文件夹的共享缓存会保留，供其他电脑使用）'
        : '确定恢复为软件默认知识库目录？（将删除现有全部知识库的索引与向量缓存）'
      const isSure = await confirmBox(fate)
      if (isSure) await change(API.kbClear(), '已恢复软件默认知识库目录')
    },
  })
  $('[name=vectorEnabled]', mask).addEventListener('change', async ({ target }) => {
    // Read before the wait, so message, request and poll all go by the state at the moment of the
    // click. Switching off starts no poll.
    const { checked } = target as HTMLInputElement
    const done = checked ? '已启用向量语义检索，后台开始构建' : '已关闭向量检索，改用关键词检索'
    if ((await change(API.kbSetVectors(checked), done)) && checked) startVecPoll()
  })
  watchModel($('.kb-model', mask))
  watchSharing($('.kb-sharing', mask))
  watchSearch($('.kb-search', mask))
  // Shows at once what is known already; the reloads below bring it up to date.
  renderList()
  // What the page has heard at its start is from before the indexes were restored: every base would seem empty.
  if (state.kb?.kbs.some(kb => kb.indexedAt === null || isMakingVectors(kb))) void reload()
  // Vectors may have been in the making before the dialog was opened.
  if (state.kb?.kbs.some(isMakingVectors)) startVecPoll()
  // Folders may have been moved since, or have other files.
  void reload({ looks: true })
}
