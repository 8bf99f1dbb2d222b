/** The session in the chat that belongs to no task. It is written whether or not that chat is on screen. */
import type { SkillDevNews } from '../../../shared/skills/development'
import { html, numbered, say, speak, state, verbatim } from '../../common'
import { addChatSystem, appendEntryText, chatLogOf, chatProcLine, chatPush } from '../../tasks/chat/log'
import { chatKey, NO_TASK, scheduleChatFlush, scrollChatBottom } from '../../tasks/chat/view'
import type { SpokenEntry } from '../../tasks/records'
import { countFiles, type SkillDevState, skdevToolText } from './record'

/**
 * The entries that the current session is writing in the chat, one for the answer and one for the
 * reasoning. `mirrorPiece` fills them and `mirrorEnd` closes them.
 */
let spoken: { assistant?: SpokenEntry; reason?: SpokenEntry } = {}

/**
 * Forgetting the entries of the last session comes first. Otherwise the first piece of this one
 * would be appended to the old answer.
 */
export function mirrorRequest({ requirement, baseName, name, round, modelLabel }: SkillDevState): void {
  spoken = {}
  const lines = [
    say('【🧪 技能开发请求】请开发 / 改进一个技能'),
    requirement,
    baseName && say('（参考 / 改进已有技能：') + baseName + say('）'),
    name && say('（期望技能名称：') + name + say('）'),
    round > 1 && numbered('skdev.round.request', round),
  ]
  // Lines without content are '' or false and drop out here. A first round without a base skill or
  // a wanted name leaves two lines: the opening one and the requirement.
  chatPush(NO_TASK, { kind: 'user', text: lines.filter(Boolean).join('\n'), meta: __i18n.t('chat.me') })
  addChatSystem(
    NO_TASK,
    html`🧪 技能开发已提交（模型：${verbatim(modelLabel)}${round > 1 && numbered('skdev.round.notice', round)}）。AI 构思与输出将实时显示，右侧「任务列表 → 🧪 技能开发」可随时查看执行过程与结果；生成期间可自由操作其它窗口。`,
  )
  scrollChatBottom()
}

/** The session has taken the event into its record already. */
export function skdevChatMirror(session: SkillDevState, { type, data }: SkillDevNews): void {
  if (type === 'delta') mirrorPiece(data.kind === 'reasoning' ? 'reason' : 'assistant', data.text)
  else if (type === 'status') mirrorLine(data.text)
  else if (type === 'tool') mirrorLine(skdevToolText(data))
  else {
    // `onSkdevEvent` lets through only the kinds in its table, so what remains here is 'done' or
    // 'error'. It has updated the record before this call, which is why `errorMsg` can be read
    // from the session.
    if (type === 'done') mirrorLine(data.ok ? '✅ 技能包生成完成' : '⚠️ 生成完成但未通过校验')
    else if (data.cancelled) mirrorLine('⏹ 生成已停止')
    else mirrorLine(`❌ ${session.errorMsg}`, true)
    mirrorEnd(session)
  }
}

function mirrorPiece(kind: 'assistant' | 'reason', text: string): void {
  if (!text) return
  // The first piece of the answer ends the reasoning's streaming state. The entry stays in
  // `spoken`, so reasoning that comes later is added to it and not to a new one.
  if (kind === 'assistant' && spoken.reason) spoken.reason.streaming = false
  let entry = spoken[kind]
  // The chat may have been emptied.
  if (!entry || !chatLogOf(NO_TASK).includes(entry)) {
    // Starts empty, because the piece that caused it is added below in the same way as those that
    // follow.
    entry = chatPush<SpokenEntry>(NO_TASK, { kind, text: '', streaming: true, meta: '🧪 AI 技能开发助手' })
    spoken[kind] = entry
  }
  appendEntryText(entry, text)
  scheduleChatFlush(NO_TASK)
}

/**
 * An empty text adds no line. `skdevToolText` answers '' for a call without a name.
 */
function mirrorLine(text: string, isError = false): void {
  if (!text) return
  chatProcLine(
    NO_TASK,
    html`<div class="event ${isError && 'error'}"><span translate="no">${__i18n.translateSentence(text)}</span></div>`,
  )
}

/** The verdict takes the place of what the model has said, which the log keeps. */
function mirrorEnd({ status, mode, result, errorMsg }: SkillDevState): void {
  const { assistant, reason } = spoken
  // Needed for a session that ends while the model is still reasoning, when no answer piece has
  // closed this entry.
  if (reason) reason.streaming = false
  // A status that is not in the table, such as 'error', falls back to the ❌ text below, with a
  // general phrase if there is no message.
  const verdicts: Partial<Record<SkillDevState['status'], string>> = {
    done: result?.ok
      ? `✅ 技能包生成完成${mode === 'improve' ? '（详见右侧「执行结果」）' : '（文件清单与【安装】按钮见右侧「执行结果」）'}`
      : '⚠️ 生成完成但未通过校验（详见右侧「执行结果」）',
    stopped: '⏹ 技能开发已停止（可到右侧「执行结果」重新提交）',
  }
  const text = say(verdicts[status] ?? `❌ ${errorMsg || '技能开发失败'}`)
  // If the model gave no answer text there is no entry to overwrite, and the verdict is dropped.
  // `skdevChatMirror` has already written a line about the end.
  if (assistant) Object.assign(assistant, { text, streaming: false, truncated: false })
  scheduleChatFlush(NO_TASK)
  // Null means that the chat without a task is the current one. With a task open, the log is still
  // written but the view is not moved.
  if (state.currentTaskId === null) scrollChatBottom()
}

/** Into whichever chat is on screen. Answers a function that makes it say that the skill has installed itself. */
export function tellEnd(session: SkillDevState): () => void {
  // Kept for the function returned below. The user may have gone to another chat when the
  // installation answers, and the notice has to be redrawn where it was put.
  const key = chatKey()
  const notice = addChatSystem(key, endMessage(session))
  speak(notice.text)
  return () => {
    // The caller must set `session.installed` before this runs. If the skill kept the name of its
    // base, the text tells of a replacement; under a new name it is the message of the
    // installation itself.
    notice.text = session.result?.name === session.baseName ? replaced(session) : session.installed!
    scheduleChatFlush(key)
  }
}

function endMessage({ status, result, errorMsg }: SkillDevState): string {
  // Must come before the test for a result: a stopped session has none either and would be told as
  // failed.
  if (status === 'stopped') return '⏹ 技能开发已停止（右侧「执行结果」可重新提交）。'
  if (!result) return `❌ 技能开发失败：${errorMsg}（右侧「执行结果」可重新提交）。`
  return result.ok
    ? `✅ 技能包生成完成：共 ${countFiles(result)} 个文件。右侧「过程/结果 → 执行结果」可查看清单并一键【安装到技能列表】。`
    : `⚠️ 技能包生成完成但未通过校验：${result.message}（详见右侧「执行结果」，可人工修正后上传安装，或修改要求重新生成）。`
}

/**
 * Reached when the result's name equals `baseName`, which is a string, so the result is there.
 */
const replaced = ({ baseName, result }: SkillDevState): string =>
  `✅ 技能更新完成：已自动覆盖安装原技能「${baseName}」（共 ${countFiles(result!)} 个文件），可直接到「技能项」测试；如需查看文件清单可看右侧「执行结果」。`
