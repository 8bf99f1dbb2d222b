import { state } from '../../common'
import { addChatSystem } from './log'
import { isTaskRunning } from './running'
import { chatKey, renderChatFor } from './view'

/** Empties the chat on screen. Its task goes on. */
export function clearChat(): void {
  state.chatLog[chatKey()] = []
  if (isTaskRunning(state.currentTaskId)) {
    addChatSystem(
      chatKey(),
      '已清空本任务的对话显示（任务仍在后台继续执行，可在右侧「执行过程」查看实时进度；需要询问情况可点右上「❓ 问进展」）',
    )
  }
  renderChatFor(state.currentTaskId)
}
