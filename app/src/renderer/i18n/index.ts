/** The window's first script: the interface language, for every script after it. */
import * as forms from '../../shared/english/forms'
import * as texts from '../../shared/english/texts'
import { KEYS } from './keys'
import * as translation from './translate'

const column = (index: 0 | 1) => Object.fromEntries(Object.entries(KEYS).map(([key, texts]) => [key, texts[index]]))

declare global {
  var __i18n: typeof translation & typeof texts & typeof forms
  var I18N: Record<texts.Lang, Record<string, string>>
}

globalThis.__i18n = { ...translation, ...texts, ...forms }
globalThis.I18N = { zh: column(0), en: column(1) }
