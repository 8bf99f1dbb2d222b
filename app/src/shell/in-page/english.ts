/**
 * The overlay in English. The phrases that it needs are larger than all of the rest, which every document runs first of
 * all, so they are left out of the Chinese one.
 */
import '../../shared/english'
import { setLang, translateText } from '../../shared/english/texts'
import { startOverlay } from '.'

export function startEnglishOverlay(): void {
  setLang('en')
  startOverlay('en', translateText)
}
