/** The page's main script. */
import { watchForErrors } from './common/errors'
import { watchCloseButtons } from './common/modal'

watchForErrors()
watchCloseButtons()
