/** The ground under every module of the page. */

export { $, $$, pressed } from '../../drawing/dom'
export { elementOf, esc, html, type Markup, sameMarkup, setMarkup, verbatim } from '../../drawing/html'
export { fmtDate, fmtTime } from '../../drawing/times'
export { answerOf } from './answers'
export { API } from './api'
export { onSubmit, whileBusy, whileReading } from './busy'
export { copyText } from './clipboard'
export { button, field, nameOption } from './controls'
export { keepDraft } from './drafts'
export { fillIn, forgetEdits, hasEdits, noteEdit } from './edits'
export { reportUiError, safeRender } from './errors'
export {
  bracketed,
  displayModelLabel,
  displayModelName,
  doerOf,
  fileName,
  isEnglish,
  listed,
  numbered,
  shortened,
} from './format'
export { actsOn, namedGroup } from './groups'
export { showText, showWriting, wordsOfWriting, writing, writingAside } from './growing-text'
export { limitsOf } from './limits'
export {
  choiceBox,
  closeDialogs,
  closeModal,
  confirmBox,
  frontDialog,
  mayDiscard,
  modalShell,
  openModal,
} from './modal'
export { startOrAsk } from './moved-work'
export { openNamingDialog } from './naming-dialog'
export { callPage } from './page-functions'
export { beforeNextPaint, followEnd, scrollToEnd } from './painting'
export { apiPickFile, apiPickFiles, apiPickFolder } from './pickers'
export { type Actions, onPress } from './pressing'
export { placeChildren, redraw, redrawList } from './redraw'
export { say } from './say'
export { speak } from './speaking'
export { awaitedSkill, currentProjectDir, enabledSkills, modelOf, state } from './state'
export { panelOf, showChosen, showTab, tabs, watchTabs } from './tabs'
export { briefly, titled } from './titled'
export { toast } from './toast'
export { noteSent, wasJustSent } from './twice'
export { confirmRemoval } from './uses'
