/** The page script of the triple knowledge bases' dialog. */
import { openTavrinModal } from './knowledge/triples-modal'

Object.assign(window, { openTavrinModal })
