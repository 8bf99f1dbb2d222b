/** Most of the main process. It is loaded from a file of its own, while the browser starts. */
import { fetchThroughCompany } from '../system/company-network'

export { createRequests } from './requests'
export { createServices } from './services'

fetchThroughCompany()
