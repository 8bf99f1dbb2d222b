/**
 * The overlay in English. The phrases that it needs are larger than all of the rest, which every document runs first of
 * all, so they are left out of the Chinese one.
 */
import '../../renderer/i18n/english'
import { setLang, translateText } from '../../renderer/i18n/translate'
import { startOverlay } from '.'

export function startEnglishOverlay(): void {
  setLang('en')
  startOverlay('en', translateText)
}
