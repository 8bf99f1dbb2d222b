/**
 * Skill development in the page. `modal.ts` or the chat starts the one session, and `session.ts` takes its events into
 * its record, shown or not. It shows in three places: `card.ts` in the task list, `panel.ts` and `chat-mirror.ts`.
 */
import { $, API, pressed, whileBusy } from '../../common'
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
  $('#panel-process').addEventListener('click', async event => {
    const session = shownSession()
    if (!session) return
    const { action } = pressed(event)
    const dir = session.result?.dir ?? ''
    if (action === 'stop') await stopSkillDev()
    else if (action === 'install') await whileBusy(event.target as HTMLButtonElement, () => installDevelopedSkill(dir))
    else if (action === 'open') await API.openPath(dir)
    else if (action === 'again') await openSkillDevModal(session)
    else if (action === 'clear') clearSkdevRecord()
  })
}
