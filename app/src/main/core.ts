/** Most of the main process. It is loaded from a file of its own, while the browser starts. */
import { setLang } from '../shared/english/texts'
import { fetchThroughCompany } from '../system/company-network'
import { getLang } from '../system/edition'

export { createRequests } from './requests'
export { createServices } from './services'

fetchThroughCompany()

// Robots and phones are told in English too, from the first notice on. Other starts needn't pay for all those texts.
if (getLang() === 'en') {
  require('../shared/english')
  setLang('en')
}

// Here, because these programs are bundled apart: another copy knows neither the processes and threads that the services
// have started, nor could it tell them of a sleep.
export { watchSleep } from '../system/awake-time'
export { leaveProcess } from '../system/workers'
export { quitSteps } from './application/quit'
