/**
 * Every setting that we know: what it is at first, and how stored and sent values are brought into shape. Nothing here
 * refuses a value; what makes no sense becomes the default or the nearest value in range.
 */
import { DEFAULT_BACKEND_PORT } from '../../shared/connections/backend'
import { MAX_VECTOR_CHUNKS } from '../../shared/knowledge/documents'
import type { Settings } from '../../shared/settings'
import { clamp, pastedPath, trimmed } from '../../system/util'
import { sanitizeRules } from './local-commands'
import { sanitizeWhitelist } from './script-whitelist'

export type KnownSettings = Omit<Settings, 'tavrinDir'>

interface Field<Value> {
  initial: Value
  /** For a value from the page. */
  onSet(sent: unknown): Value
  /** For a value from the store, which otherwise stays as it is. */
  onLoad?(stored: unknown): Value
}

const text = (): Field<string> => ({ initial: '', onSet: trimmed })
const asSent = (initial: string): Field<string> => ({ initial, onSet: sent => sent as string })
const flag = (initial: boolean): Field<boolean> => ({ initial, onSet: Boolean })
const always = <Value>(initial: Value, shape: (value: unknown) => Value): Field<Value> => ({
  initial,
  onSet: shape,
  onLoad: shape,
})
const count = (initial: number, low: number, high: number) => always(initial, value => clamp(value, low, high, initial))
/** For amounts of which none at all makes no sense. */
const amount = (initial: number, low: number, high: number) =>
  always(initial, value => (Number(value) <= 0 ? initial : clamp(value, low, high, initial)))

export const FIELDS: { [Key in keyof KnownSettings]: Field<KnownSettings[Key]> } = {
  backendMode: asSent('managed'),
  backendPort: { initial: DEFAULT_BACKEND_PORT, onSet: sent => Number(sent) || DEFAULT_BACKEND_PORT },
  dshCommand: asSent('dsh'),
  dshHome: asSent(''),
  kbEnabled: flag(true),
  autoStartBackend: flag(true),
  appTitle: text(),
  appBrand: text(),
  skillMarketUrl: text(),
  scriptWhitelist: always([], sanitizeWhitelist),
  localCommands: always([], sanitizeRules),
  toolResultMaxChars: amount(3000, 800, 20_000),
  maxToolRounds: amount(30, 1, 200),
  toolResultCompactAfter: count(0, 0, 100),
  taskDetailKeepCount: count(30, 1, 500),
  taskDetailKeepDays: count(30, 1, 3650),
  vectorMode: { initial: 'local', onSet: sent => (sent === 'openai' ? 'openai' : 'local') },
  vectorBaseURL: text(),
  vectorApiKey: text(),
  vectorModel: text(),
  vectorDim: { initial: 0, onSet: sent => clamp(sent, 0, 100_000, 0) },
  kbCacheDir: always('', pastedPath),
  kbRemoteSearchUrl: always('', trimmed),
  kbMaxVectorChunks: count(MAX_VECTOR_CHUNKS, 1000, 1_000_000),
  cloudServerUrl: text(),
  remoteToken: text(),
}

export const SETTING_NAMES = Object.keys(FIELDS) as (keyof KnownSettings)[]
