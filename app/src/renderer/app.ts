/** The page's main script. Modules that need each other are joined here. */

import {
  closeModal,
  confirmBox,
  esc,
  forgetEdits,
  html,
  mayDiscard,
  modalShell,
  noteEdit,
  openModal,
  toast,
} from './common'
import { watchForErrors } from './common/errors'
import { watchWritings } from './common/growing-text'
import { watchCloseButtons, watchLeaving } from './common/modal'
import { offerPageFunctions } from './common/page-functions'
import { watchTyping } from './common/painting'
import { loadModels } from './connections/chat-models-modal'
import type { EditorOptions } from './flows/parts'
import { openKbModal } from './knowledge/documents-modal'
import { bindSkdevResultButtons, skillDevFunctions } from './skills/development'
import { bootstrap } from './startup'
import { openAskPanel, renderAskPanel } from './tasks/ask-panel'
import {
  activateTask,
  clearTaskPanelIfCurrent,
  flushBufferedEvents,
  goOnWith,
  renderChatFor,
  syncRunUI,
  updateContBar,
  watchChat,
} from './tasks/chat'
import { renderTaskList, watchTaskPanel } from './tasks/panel'

/** For the window's other scripts. */
const windowFunctions = {
  closeModal,
  confirmBox,
  esc,
  forgetEdits,
  html,
  mayDiscard,
  modalShell,
  noteEdit,
  openModal,
  toast,
  openKbModal,
}

declare global {
  interface Window extends Readonly<typeof windowFunctions> {
    /** The text of a key in the interface language. */
    t?: (key: string) => string
    openTavrinModal?: () => unknown
    openFlowEditModal(flowId: string, onSaved?: () => unknown, options?: EditorOptions): unknown
    openFlowTestModal(flowId: string): unknown
  }
}

Object.assign(window, windowFunctions)

// The canvas' own script puts the real ones in their place.
window.openFlowEditModal = () => toast('编排画布没加载成功：请重启软件再试', 'error')
// Until it is replaced, a press answers with a toast instead of failing on a missing function.
window.openFlowTestModal = () => toast('测试台没加载成功：请重启软件再试', 'error')

offerPageFunctions({
  loadModels,
  ...skillDevFunctions,

  activateTask,
  clearTaskPanelIfCurrent,
  flushBufferedEvents,
  goOnWith,
  renderChatFor,
  syncRunUI,
  updateContBar,

  openAskPanel,
  renderAskPanel,

  renderTaskList,
})

// Stands first, so that an error thrown while the following watchers are set up is already logged
// and told.
watchForErrors()
watchCloseButtons()
watchLeaving()
watchTyping()
watchWritings()
watchChat()
watchTaskPanel()
bindSkdevResultButtons()
// The listener has to be in place before the event fires. Anything that delayed this script beyond
// it would leave `bootstrap` uncalled.
document.addEventListener('DOMContentLoaded', bootstrap)
