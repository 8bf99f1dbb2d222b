/**
 * The settings of this machine: one record for every scope. Other services read it whole, the page gets a copy without
 * secrets.
 *
 * `fields.ts` knows each setting; the two lists of scripts have their rules in `local-commands.ts` and
 * `script-whitelist.ts`. `projects-service.ts` keeps a record of its own: the folders that work is written into.
 */
import { readFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { MASKED_KEY } from '../../shared/connections/providers'
import type { LocalCommandView, ScriptWhitelistEntry, ScriptWhitelistView, Settings } from '../../shared/settings'
import type { Common } from '../../system/common'
import { decodeText } from '../../system/encodings'
import { resourcesDir } from '../../system/folders'
import { isBelow } from '../../system/paths'
import { type ScopedRecord, sharedRecord } from '../../system/scoped-record'
import { trimmed } from '../../system/util'
import { appendAuditLog, auditLogPath } from '../guard/script-guard'
import { FIELDS, type KnownSettings, SETTING_NAMES } from './fields'
import type { ListAnswer, Refusal } from './lists'
import { type RuleInput, saveRule, saveRules, viewRule } from './local-commands'
import { addEntry, reconfirmEntry, removeEntry, toggleEntry, viewEntry, type WhitelistChange } from './script-whitelist'

const SECRETS = ['vectorApiKey', 'remoteToken'] as const

interface SettingsDependencies extends Common {
  getUserDataDir(): string
}

export class SettingsService {
  readonly getUserDataDir: () => string
  private readonly _stored: ScopedRecord<Settings>

  constructor(deps: SettingsDependencies) {
    this.getUserDataDir = deps.getUserDataDir
    this._stored = sharedRecord(deps, 'settings', {
      open: stored => withBranding(shaped(stored)),
      stored: settings => settings,
    })
  }

  /** The page's copy. */
  get(): Settings {
    const copy = this.getRaw()
    for (const name of SECRETS) copy[name] = copy[name] ? MASKED_KEY : ''
    return copy
  }

  getRaw(): Settings {
    return { ...this._settings }
  }

  /** Takes the settings that it knows from the patch, each brought into shape. */
  set(patch: Partial<Record<keyof Settings, unknown>> = {}): Settings {
    const changed = Object.fromEntries(
      SETTING_NAMES.filter(name => patch[name] !== undefined && !isKeptSecret(name, patch[name])).map(name => [
        name,
        FIELDS[name].onSet(patch[name]),
      ]),
    )
    this._stored.save({ ...this._settings, ...changed })
    return this.get()
  }

  localCommandsList(): LocalCommandView[] {
    return this._settings.localCommands.map(viewRule)
  }

  localCommandsSave(rule: RuleInput): ListAnswer<LocalCommandView> {
    const answer = saveRule(this._settings.localCommands, rule)
    return 'message' in answer ? answer : this._setRules(answer.rules)
  }

  localCommandsSaveMany(rules: RuleInput[]): ListAnswer<LocalCommandView> & { added?: number; updated?: number } {
    const answer = saveRules(this._settings.localCommands, rules)
    if ('message' in answer) return answer
    const { added, updated } = answer
    return { ...this._setRules(answer.rules), added, updated }
  }

  localCommandsRemove(id: string): ListAnswer<LocalCommandView> {
    return this._setRules(this._settings.localCommands.filter(rule => rule.id !== String(id)))
  }

  localCommandsToggle(id: string, enabled: boolean): ListAnswer<LocalCommandView> {
    return this._setRules(
      this._settings.localCommands.map(rule =>
        rule.id === String(id) ? { ...rule, enabled: Boolean(enabled) } : rule,
      ),
    )
  }

  scriptWhitelistList(): ScriptWhitelistView[] {
    return this._settings.scriptWhitelist.map(viewEntry)
  }

  scriptWhitelistAdd(input: { path?: string; note?: string }): ListAnswer<ScriptWhitelistView> {
    return this._changeWhitelist(entries => addEntry(entries, input))
  }

  scriptWhitelistRemove(path: string): ListAnswer<ScriptWhitelistView> {
    return this._changeWhitelist(entries => removeEntry(entries, path))
  }

  scriptWhitelistToggle(path: string, enabled: boolean): ListAnswer<ScriptWhitelistView> {
    return this._changeWhitelist(entries => toggleEntry(entries, path, Boolean(enabled)))
  }

  scriptWhitelistReconfirm(path: string): ListAnswer<ScriptWhitelistView> {
    return this._changeWhitelist(entries => reconfirmEntry(entries, path))
  }

  /** Both lists know scripts by their paths. Fingerprints stay, so nothing is allowed that wasn't before. */
  followSkillRename(from: string, to: string, skillsFolders: readonly string[]): void {
    const moved = (path: string) => {
      const folder = skillsFolders.find(each => isBelow(join(each, from), path))
      return folder ? join(folder, to, relative(join(folder, from), path)) : path
    }
    const { localCommands, scriptWhitelist } = this._settings
    this.set({
      localCommands: localCommands.map(rule => ({
        ...rule,
        script: moved(rule.script),
        cwd: moved(rule.cwd),
        sourceSkill: rule.sourceSkill === from ? to : rule.sourceSkill,
      })),
      scriptWhitelist: scriptWhitelist.map(entry => ({ ...entry, path: moved(entry.path) })),
    })
  }

  private get _settings(): Settings {
    return this._stored.value
  }

  private _setRules(localCommands: Settings['localCommands']): ListAnswer<LocalCommandView> {
    this.set({ localCommands })
    return { ok: true, list: this.localCommandsList() }
  }

  private _changeWhitelist(
    change: (entries: ScriptWhitelistEntry[]) => WhitelistChange | Refusal,
  ): ListAnswer<ScriptWhitelistView> {
    const answer = change(this._settings.scriptWhitelist)
    if ('message' in answer) return answer
    this.set({ scriptWhitelist: answer.entries })
    appendAuditLog(auditLogPath(this.getUserDataDir), { kind: 'whitelist', ...answer.audit })
    return { ok: true, list: this.scriptWhitelistList() }
  }
}

/** The page never has a secret, so it sends the mask back with everything else. */
const isKeptSecret = (name: keyof Settings, sent: unknown): boolean =>
  SECRETS.includes(name as (typeof SECRETS)[number]) && sent === MASKED_KEY

/** The stored record in shape. Settings that we don't know come along untouched. */
function shaped(stored: Partial<Settings>): Settings {
  const known = Object.fromEntries(
    SETTING_NAMES.map(name => {
      const { initial, onLoad } = FIELDS[name]
      if (onLoad) return [name, onLoad(stored[name])]
      return [name, stored[name] === undefined ? initial : stored[name]]
    }),
  ) as unknown as KnownSettings
  return { ...stored, ...known }
}

/** An installed copy may bring a title and a logo, for users who haven't chosen their own. */
function withBranding(settings: Settings): Settings {
  try {
    const brand = JSON.parse(decodeText(readFileSync(join(resourcesDir(), 'brand.json'))))
    return {
      ...settings,
      appTitle: settings.appTitle || trimmed(brand.appTitle),
      appBrand: settings.appBrand || trimmed(brand.appBrand),
    }
  } catch {
    return settings
  }
}
