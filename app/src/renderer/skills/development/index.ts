/**
 * Skill development in the page. `modal.ts` or the chat starts the one session, and `session.ts` takes its events into
 * its record, shown or not. It shows in three places: `card.ts` in the task list, `panel.ts` and `chat-mirror.ts`.
 */
import { $, API, onPress, whileBusy } from '../../common'
import { installDevelopedSkill } from './install'
import { openSkillDevModal } from './modal'
import { shownSession } from './panel'
import { clearSkdevRecord, continueSkillDev, sendSkillDevFromChat, showSkdevProcess, stopSkillDev } from './session'

export const skillDevFunctions = {
  clearSkdevRecord,
  continueSkillDev,
  openSkillDevModal,
  sendSkillDevFromChat,
  showSkdevProcess,
  stopSkillDev,
}

/** Once, when the page starts. The stop button in the head is among them. */
export function bindSkdevResultButtons(): void {
  const folder = () => shownSession()?.result?.dir ?? ''
  onPress($('#panel-process'), {
    stop: stopSkillDev,
    install: (_, button) => whileBusy(button, () => installDevelopedSkill(folder())),
    open: () => API.openPath(folder()),
    again: () => openSkillDevModal(shownSession()),
    clear: clearSkdevRecord,
  })
}
