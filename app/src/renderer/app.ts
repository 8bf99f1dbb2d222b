/** The page's main script. What an area offers by name to menu, toolbar and events is joined here. */
import { closeModal, esc, html, modalShell, openModal, toast } from './common'
import { watchForErrors } from './common/errors'
import { watchCloseButtons } from './common/modal'
import { offerPageFunctions } from './common/page-functions'
import { loadModels, openModelsModal } from './models-modal'
import { openProjectModal } from './projects-modal'
import { openSettingsModal } from './settings'
import { bootstrap } from './startup'

/** For the window's other scripts. */
const windowFunctions = { closeModal, esc, html, modalShell, openModal, toast }

declare global {
  interface Window extends Readonly<typeof windowFunctions> {
    /** The text of a key in the interface language. */
    t?: (key: string) => string
    openTavrinModal?: () => unknown
  }
}

Object.assign(window, windowFunctions)

offerPageFunctions({
  loadModels,
  openModelsModal,
  openProjectModal,
  openSettingsModal,
})

watchForErrors()
watchCloseButtons()
document.addEventListener('DOMContentLoaded', bootstrap)
