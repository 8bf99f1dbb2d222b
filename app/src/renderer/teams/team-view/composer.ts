/** Goals, follow-ups and remarks for the project manager, with their files. They come back as messages of the chat. */
import {
  $,
  API,
  actsOn,
  apiPickFiles,
  button,
  fileName,
  html,
  type Markup,
  pressed,
  redraw,
  say,
  startOrAsk,
  state,
  toast,
  verbatim,
} from '../../common'
import { composerHtml, watchComposer } from '../group-chat'

/**
 * Each key is both the label of a button and its `data-id`, so the click handler finds the text to
 * send by the label itself.
 */
const QUICK_TEXTS: Record<string, string> = {
  '🚀 开始': '请开始执行，先出任务执行报告给我确认。',
  '📈 汇报进展': '请汇报当前各主业务Agent的进展。',
  '⛔ 停止': '请停止本轮执行。',
}
const PLACEHOLDER =
  '在群里给项目经理Agent派发任务，例如：请按本群分工完成×××项目投标文件的编制……（Enter 发送，Shift+Enter 换行；执行中可直接发修改建议，说「停止」即终止）'
const NEW_IS_OFF = '点绿后发送=新建任务（跳过「是否修改上一轮」判定）'

export const teamComposerHtml = (): Markup =>
  composerHtml(PLACEHOLDER, {
    above: html`
      <div class="row">${Object.keys(QUICK_TEXTS).map(
        label => html`<button type="button" class="btn small" data-do="quick" data-id="${label}">${label}</button>`,
      )}</div>
      <div class="row team-attachments" hidden></div>`,
    tools: html`${button('attach', '📎 附件', 'small', '上传附件随要求发送给项目经理')}${button('new', '➕ 新建', 'small', NEW_IS_OFF)}`,
  })

/**
 * The chat's own listener in index.ts hears these clicks too, but finds none of the four names in
 * its table. A `data-do` used in both places would act twice.
 */
export function watchTeamComposer(chat: HTMLElement, teamId: string): void {
  const sendText = watchComposer(chat, {
    group: teamId,
    whenEmpty: '请输入要派发给项目经理的任务内容',
    // The boolean tells the composer whether the message was accepted.
    send: text => sendTeamMessage(chat, teamId, text),
  })
  $('.group-composer', chat).addEventListener('click', event => {
    const { action, id = '' } = pressed(event)
    // The ids of these buttons come from the keys of `QUICK_TEXTS`, so the text is there.
    if (action === 'quick') sendText(QUICK_TEXTS[id]!)
    if (action === 'attach') void addTeamAttachment(chat)
    // Here the id is the path of the file, which `actsOn` gave to the chip around the button.
    if (action === 'detach')
      setAttachments(
        chat,
        state.teamAttachments.filter(({ path }) => path !== id),
      )
    if (action === 'new') toggleTeamNew(chat)
  })
}

async function sendTeamMessage(chat: HTMLElement, teamId: string, text: string): Promise<boolean> {
  // Holds the list as it was at sending. Files added while the request runs aren't in it.
  const attachments = state.teamAttachments
  const goal = { teamId, text, attachments, forceNew: state.teamForceNew }
  // The goal is built once, so a second request, made with the user's answer such as `movedTo`,
  // carries the same text, files and switch.
  const answer = await startOrAsk(known => API.teamSubmit({ ...goal, ...known }))
  // A refused message keeps its files and its switch for the next try. If the chat was closed
  // meanwhile, the state may already serve another one and is left alone.
  if (!answer.ok) toast(answer.error.message, 'error', 5000)
  else if (chat.isConnected) {
    // Files are compared as objects, which works because the list is filtered and extended but its
    // entries are kept. When a and b were sent and c came later, c stays.
    setAttachments(
      chat,
      state.teamAttachments.filter(file => !attachments.includes(file)),
    )
    setForceNew(chat, false)
  }
  return answer.ok
}

async function addTeamAttachment(chat: HTMLElement): Promise<void> {
  const paths = await apiPickFiles('添加附件（随要求发送给项目经理）')
  // The set drops doubles within the choice, the filter what is already attached: with a attached,
  // choosing a, b and b adds one b. `detach` relies on paths being unique.
  const added = [...new Set(paths)].filter(path => !state.teamAttachments.some(file => file.path === path))
  if (chat.isConnected)
    setAttachments(chat, [...state.teamAttachments, ...added.map(path => ({ name: fileName(path), path }))])
}

function setAttachments(chat: HTMLElement, attachments: typeof state.teamAttachments): void {
  state.teamAttachments = attachments
  renderTeamAttachmentBar(chat)
}

function renderTeamAttachmentBar(chat: HTMLElement): void {
  const attachments = state.teamAttachments
  const bar = $('.team-attachments', chat)
  bar.hidden = attachments.length === 0
  const chips = attachments.map(
    ({ name, path }) => html`
      <span class="chip file" ${actsOn(path, name)} title="${path}">
        <span class="clip">📎 ${verbatim(name)}</span>
        <button type="button" class="btn-icon" data-do="detach" aria-label="${say('移除')}">✕</button>
      </span>`,
  )
  redraw(bar, html`${chips}`)
}

function toggleTeamNew(chat: HTMLElement): void {
  setForceNew(chat, !state.teamForceNew)
  // Read after the switch, so the notice tells the new state.
  const notice = state.teamForceNew
    ? '已开启「新建」：本次发送按新任务处理（不判上一轮）'
    : '已关闭「新建」：恢复自动判断新需求/修改'
  toast(notice, 'info', 2600)
}

/**
 * The composer is drawn with the switch off, which fits `closeTeamView` resetting the state to
 * false before a new chat opens.
 */
function setForceNew(chat: HTMLElement, isOn: boolean): void {
  state.teamForceNew = isOn
  const button = $('[data-do=new]', chat)
  button.ariaPressed = String(isOn)
  button.title = say(isOn ? '已开启：发送=新建任务' : NEW_IS_OFF)
}
