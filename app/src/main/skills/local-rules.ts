/** The local commands that a skill recommends: those of its own manifest, then the presets whose script it carries. */
import { existsSync, readFileSync, statSync } from 'node:fs'
import { join, resolve, sep } from 'node:path'
import type { LocalRuleCandidate } from '../../shared/settings'
import { decodeText } from '../../system/encodings'
import { isScript } from '../../system/interpreters'
import { namesInSync } from '../../system/lenient-files'
import { nameKey } from '../../system/paths'
import { asText, trimmed } from '../../system/util'
import { type RuleInput, toCommand } from '../settings/local-commands'
import { offeredPresets, PRESET_FOLDER } from './local-command-presets'

const MANIFEST_NAME = 'local-commands.json'
const MAX_PER_SKILL = 20

type Candidate = Omit<LocalRuleCandidate, 'sourceSkill'>

/** Only reads, and never fails: what can't be used isn't offered. */
export function scanSkillLocalRules(skillDir: string): { rules: Candidate[] } {
  if (!skillDir) return { rules: [] }
  const rules = new Map<string, Candidate>()
  const offer = (raw: RuleInput, script: unknown, origin: Candidate['origin']) => {
    if (rules.size === MAX_PER_SKILL) return
    const rule = normalizeRule(raw, resolveInsideSkill(skillDir, script), origin)
    const key = `${rule?.script}\n${rule?.pattern}`
    if (rule && !rules.has(key)) rules.set(key, rule)
  }
  for (const raw of manifestRules(skillDir)) offer(raw, raw.script, 'manifest')
  for (const row of presetsOf(skillDir)) offer(row, row.matchScript, 'preset')
  return { rules: [...rules.values()] }
}

function manifestRules(skillDir: string): RuleInput[] {
  const file = join(skillDir, MANIFEST_NAME)
  if (!existsSync(file)) return []
  try {
    const manifest = JSON.parse(decodeText(readFileSync(file)))
    const rules = Array.isArray(manifest) ? manifest : manifest.rules
    return rules.filter((rule: unknown) => rule && typeof rule === 'object')
  } catch {
    return []
  }
}

/** One look into the folder, not one for each row: every list asks this of hundreds of skills. */
function presetsOf(skillDir: string) {
  const folder = join(skillDir, PRESET_FOLDER)
  if (!existsSync(folder)) return []
  const scripts = new Set(namesInSync(folder).map(name => nameKey(`${PRESET_FOLDER}/${name}`)))
  return offeredPresets().filter(({ matchScript }) => scripts.has(nameKey(matchScript)))
}

/** The absolute path of a script that lies in the skill's folder; empty for any other. */
function resolveInsideSkill(skillDir: string, rel: unknown): string {
  try {
    const relative = trimmed(rel)
    if (!relative || /^(?:[A-Za-z]:[\\/]|\\\\|\/)/.test(relative)) return ''
    const folder = resolve(skillDir)
    const script = resolve(folder, relative.replace(/[\\/]+/g, sep))
    return script.startsWith(folder + sep) && isScript(script) && statSync(script).isFile() ? script : ''
  } catch {
    return ''
  }
}

function normalizeRule(raw: RuleInput, script: string, origin: Candidate['origin']): Candidate | undefined {
  try {
    const command = script && toCommand(raw)
    return command ? { name: (asText(raw.name) || '推荐规则').slice(0, 60), ...command, script, origin } : undefined
  } catch {
    // JSON can hold objects that no text can be made of.
    return undefined
  }
}
