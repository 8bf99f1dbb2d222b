/** Most of the main process. It is loaded from a file of its own, while the browser starts. */
import { Agent, setGlobalDispatcher } from 'undici'

export { createRequests } from './requests'
export { createServices } from './services'

// A model may think for longer than five minutes before it says anything; those who ask set their own limits.
setGlobalDispatcher(new Agent({ headersTimeout: 0, bodyTimeout: 0 }))
