/** What English mode knows. It is large, so it is loaded only there. */
import { PHRASES } from './phrases'
import { managerMessages } from './phrases/manager-messages'
import { phoneNotices } from './phrases/phone-notices'
import { remarks } from './phrases/remarks'
import { roundEndings } from './phrases/round-endings'
import { roundMessages } from './phrases/round-messages'
import { sentences } from './phrases/sentences'
import { standIns } from './phrases/stand-ins'
import { teamCalls } from './phrases/team-calls'
import { WORDS } from './words'

const english = {
  /** Longest first, so that no phrase is cut by a shorter one inside it; of equal phrases the first one counts. */
  phrases: PHRASES.toSorted(([one], [other]) => other.length - one.length),
  words: WORDS,
  managerMessages,
  phoneNotices,
  remarks,
  roundEndings,
  roundMessages,
  sentences,
  standIns,
  teamCalls,
}

declare global {
  var ENGLISH: typeof english | undefined
}

globalThis.ENGLISH = english
