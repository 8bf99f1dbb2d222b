/** The life of the page's session: its start, its events, its end. */
import type { SkillDevData, SkillDevNews } from '../../../shared/skills/development'
import { $, API, bracketed, closeDialogs, closeModal, modelOf, noteSent, state, toast } from '../../common'
import { activateTask, renderChatFor } from '../../tasks/chat'
import { NO_TASK } from '../../tasks/chat/view'
import { renderProcessEmpty, renderTaskList, switchPanelTab, switchSubTab } from '../../tasks/panel'
import { mirrorRequest, skdevChatMirror, tellEnd } from './chat-mirror'
import { autoInstallDevelopedSkill } from './install'
import {
  renderSkdevHead,
  renderSkdevPanel,
  renderSkdevProcessBody,
  renderSkdevResultBody,
  skdevAddLine,
  skdevViewActive,
} from './panel'
import { type LogLine, type SkillDevState, skdevToolText } from './record'

/**
 * `baseSkill` is required but may be '', which means a skill from scratch. `newSession` fills in
 * whatever else is left out.
 */
type Choices = Pick<SkillDevState, 'modelId' | 'modelLabel' | 'requirement'> &
  Partial<Pick<SkillDevState, 'name' | 'outDir' | 'continueDir' | 'round'>> & { baseSkill: string }

/** Answers whether it has started. */
export async function beginSkillDevSession(choices: Choices): Promise<boolean> {
  // Nothing has been changed when a refusal returns, so the caller's dialog or typed text can stay
  // as it is.
  const refusal =
    state.skdev?.status === 'running'
      ? '已有技能开发进行中：请先等待其完成，或在右侧任务列表停止后再开始新的开发'
      : state.running && '已有任务运行中：请先等待完成或停止该任务，再进行技能开发'
  if (refusal) {
    toast(refusal, 'error', 6000)
    return false
  }
  const session = newSession(choices)
  // Set before the request goes out: `showSkdevProcess` reads it, events that overtake the answer
  // are recorded in it, and its 'running' status refuses a second start meanwhile.
  state.skdev = session
  closeModal()
  closeDialogs()
  showSkdevProcess()
  mirrorRequest(session)

  const { modelId, name, requirement, baseName, outDir, continueDir } = session
  // Empty strings and null become undefined, so that they count as not given. The catch turns a
  // rejected call into the same shape as a refused one, and one branch below handles both.
  const answer = await API.skillDevStart({
    modelId,
    requirement,
    name: name || undefined,
    baseSkill: baseName || undefined,
    outputDir: outDir ?? undefined,
    continueDir: continueDir ?? undefined,
  }).catch((error: Error) => ({ ok: false as const, error }))
  if (!answer.ok) {
    skdevFailLocal(session, answer.error.message || '启动生成失败')
    return false
  }
  // From here on the session can be stopped; until then `stopSkillDev` answers false.
  session.sessionId = answer.value.sessionId
  session.dir = answer.value.dir
  // The first events may have come together with the answer.
  const early = session.lines.splice(0)
  // The early lines were taken out so that these two can stand first. If one tool line had come
  // already, the order becomes folder, beginning, tool line.
  skdevAddLine(session, 'status', `📁 输出目录：${session.dir}${outDir ? '（您指定的位置）' : ''}`)
  skdevAddLine(session, 'status', BEGUN)
  session.lines.push(...early)
  // The lines have moved, and a flush would refresh only the last drawn element and those after
  // it. So the log is rebuilt.
  renderSkdevProcessBody()
  return true
}

const BEGUN =
  '—— 生成会话开始：AI 构思 → 生成 SKILL.md / 脚本 → 保存到输出目录（独立直连约 1~5 分钟；后台同步视模型与后台排队而定）——'

/**
 * The order of the spread matters: `choices` may replace the four defaults above it but none of
 * the fields below. An empty `baseSkill` gives the mode 'create', any other 'improve'. When
 * continuing, `dir` holds the earlier folder until the start answers.
 */
const newSession = ({ baseSkill, ...choices }: Choices): SkillDevState => ({
  name: '',
  outDir: null,
  continueDir: null,
  round: 1,
  ...choices,
  sessionId: null,
  status: 'running',
  mode: baseSkill ? 'improve' : 'create',
  baseName: baseSkill,
  dir: choices.continueDir ?? null,
  startedAt: Date.now(),
  finishedAt: null,
  lines: [],
  result: null,
  errorMsg: null,
  tokens: null,
})

export async function sendSkillDevFromChat(requirement: string): Promise<void> {
  const modelId = $<HTMLSelectElement>('#tb-model').value
  if (!modelId) return toast('请先在工具栏选择大模型（技能开发模式）', 'error')
  const model = modelOf(modelId)
  const modelLabel = model ? model.name + bracketed(model.model) : ''
  const baseSkill = $<HTMLSelectElement>('#tb-skdev-base').value.trim()
  const input = $<HTMLTextAreaElement>('#chat-input')
  const typed = input.value
  input.value = ''
  noteSent()
  // The input was emptied before the start. If that fails, the text is put back only if the field
  // is still empty, so anything typed in the meantime is kept.
  if (!(await beginSkillDevSession({ modelId, modelLabel, baseSkill, requirement }))) input.value ||= typed
}

export async function continueSkillDev(): Promise<void> {
  if (!state.skdev) return
  // The folder that was written to becomes `continueDir`, and round 2 is followed by round 3. If
  // the last start failed before it answered, `dir` may be null and the new round has no folder to
  // build on. A running session is refused in `beginSkillDevSession`.
  const { modelId, modelLabel, name, baseName, requirement, outDir, dir, round } = state.skdev
  if (!modelId) return toast('上次会话缺少模型信息，请用「开发技能」重新发起', 'error')
  const same = { modelId, modelLabel, name, baseSkill: baseName, requirement, outDir }
  await beginSkillDevSession({ ...same, continueDir: dir, round: round + 1 })
}

/** Answers whether the session is stopping. It ends with its own event. */
export async function stopSkillDev(): Promise<boolean> {
  // Kept across the wait, so that the mark is set and taken back on the same session.
  const session = state.skdev
  if (!session?.sessionId) return false
  const mark = (stopping: boolean) => {
    session.stopping = stopping
    renderSkdevHead()
    renderTaskList()
  }
  // Marked before the request, which disables the stop buttons while the answer is awaited.
  mark(true)
  const answer = await API.skillDevStop(session.sessionId)
  // The mark stays. The session ends later through an 'error' event with `cancelled`, which sets
  // the status to 'stopped'.
  if (answer.ok && answer.value.ok) return true
  // Covers a failed call as well as an answer that declines. The message comes from whichever of
  // the two there is.
  mark(false)
  toast((answer.ok ? answer.value : answer.error).message || '停止失败', 'error')
  return false
}

export function onSkdevEvent(event: SkillDevNews): void {
  const session = state.skdev
  if (!session || !event) return
  // Kinds without an entry of their own are ignored. `hasOwn` also keeps out inherited names such
  // as 'toString', which a plain lookup would find.
  if (!Object.hasOwn(TAKING, event.type)) return
  const take = TAKING[event.type] as (session: SkillDevState, data: typeof event.data) => void
  // The record is updated first, because `skdevChatMirror` and `afterSkdevEnds` read the status,
  // the result and the error message from it.
  take(session, event.data)
  skdevChatMirror(session, event)
  if (event.type === 'done' || event.type === 'error') afterSkdevEnds(session)
}

/** What each kind of event changes in the session's record. */
const TAKING: { [Type in keyof SkillDevData]: (session: SkillDevState, data: SkillDevData[Type]) => void } = {
  status: (session, { text }) => log(session, 'status', text),
  tool: (session, call) => log(session, 'tool', skdevToolText(call)),
  // A piece without a kind counts as 'text', so that it joins the pieces marked that way.
  delta: (session, { text, kind = 'text' }) => skdevAddLine(session, 'delta', text, kind),
  done(session, result) {
    // 'done' says only that the session came to its end; whether the package passed is in
    // `result.ok`. The wanted name remains if the result brings none.
    const { ok, name, tokens } = result
    Object.assign(session, { status: 'done', result, name: name || session.name, tokens })
    log(session, 'status', ok ? '✅ 技能包生成完成' : '⚠️ 生成完成但未通过校验（详见右侧「执行结果」）')
  },
  error(session, { cancelled, message, tokens }) {
    // A cancelled session reads as stopped by the user, even if a message came with the event.
    const errorMsg = cancelled ? '用户已停止' : message || '生成失败'
    Object.assign(session, { status: cancelled ? 'stopped' : 'error', errorMsg, tokens })
    if (cancelled) log(session, 'status', '⏹ 生成已停止')
    else log(session, 'err', `❌ ${errorMsg}`)
  },
}

function log(session: SkillDevState, kind: LogLine['type'], text: string): void {
  if (text) skdevAddLine(session, kind, text)
}

/** The main process has no session that could tell of it. */
function skdevFailLocal(session: SkillDevState, message: string): void {
  // No event passes through `onSkdevEvent` in this case, so the chat learns of the failure from
  // `tellEnd` in `afterSkdevEnds`.
  Object.assign(session, { status: 'error', errorMsg: message })
  skdevAddLine(session, 'err', `❌ ${message}`)
  afterSkdevEnds(session)
}

function afterSkdevEnds(session: SkillDevState): void {
  session.finishedAt = Date.now()
  renderTaskList()
  // Called before the installation starts, so the notice lands in the chat that is on screen at
  // the end. The function it returns rewrites that notice later.
  const tellInstalled = tellEnd(session)
  if (skdevViewActive()) switchSubTab('result')
  renderSkdevPanel()
  const { mode, result, baseName } = session
  // An improved skill that passed the check installs itself. A new one waits for the user to press
  // the button.
  if (mode !== 'improve' || !result?.ok) return
  autoInstallDevelopedSkill(result, baseName).then(
    installed => {
      // An empty answer means that the installation was refused and the user has been told. The
      // notice and the install button stay as they are.
      if (!installed) return
      // Has to precede the next two calls, which read it for the notice and the result.
      session.installed = installed
      tellInstalled()
      renderSkdevResultBody()
    },
    // The result keeps its button.
    () => {},
  )
}

export function showSkdevProcess(): void {
  if (!state.skdev) return
  // Set first, since the panel's functions draw the session only under this kind. The tab is
  // chosen before the panel is drawn, because log lines are drawn only while `processSub` is
  // 'process'.
  state.processViewKind = 'skdev'
  activateTask(null)
  renderChatFor(NO_TASK)
  switchPanelTab('process')
  switchSubTab(state.skdev.status === 'running' ? 'process' : 'result')
  renderSkdevPanel()
}

export function clearSkdevRecord(): void {
  if (state.skdev?.status === 'running') {
    toast('技能开发正在运行：请先停止（⏹ 停止生成）再清除记录', 'warn')
    return
  }
  // Asked before the record is dropped, because `skdevViewActive` is false without one, and the
  // panel would go on showing the cleared session.
  if (skdevViewActive()) {
    state.processViewKind = 'task'
    switchSubTab('process')
    renderProcessEmpty('技能开发记录已清除')
  }
  state.skdev = null
  renderTaskList()
}
