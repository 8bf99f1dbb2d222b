/**
 * Local direct commands: a task text that matches a rule's pattern runs the rule's script at once, without any model.
 * Here rules are only brought into shape. Whether one may run is decided when it is about to.
 */
import { existsSync } from 'node:fs'
import type { LocalCommand, LocalCommandRule, LocalCommandView } from '../../shared/settings'
import { isScript, SCRIPT_EXTS } from '../../system/interpreters'
import { isLocalAbsolute } from '../../system/paths'
import { isSilent } from '../../system/silent-disks'
import { asText, clamp, pastedPath, trimmed } from '../../system/util'
import { sha256File } from '../guard/script-guard'
import { type Refusal, refuse, sanitizeList } from './lists'

const MAX_RULES = 100
const MAX_PATTERN = 500

export type RuleInput = Partial<Record<keyof LocalCommandRule, unknown>>

export const sanitizeRules = (value: unknown): LocalCommandRule[] =>
  sanitizeList<LocalCommandRule>(value, MAX_RULES, (input, accepted) => toRule(input, accepted.length))

/** The rule as it is stored, or nothing when it could never run. The position tells new rules of one moment apart. */
function toRule(input: RuleInput, position: number): LocalCommandRule | undefined {
  const command = toCommand(input)
  const script = pastedPath(input.script)
  if (!command || !isLocalAbsolute(script) || !isScript(script)) return undefined

  const sourceSkill = asText(input.sourceSkill).slice(0, 120)
  const fingerprint = asText(input.sha256).toLowerCase()
  return {
    id: asText(input.id) || `lc_${Date.now()}_${position}`,
    name: (asText(input.name) || '本地命令').slice(0, 60),
    enabled: input.enabled !== false,
    ...command,
    script,
    cwd: pastedPath(input.cwd),
    sourceSkill,
    sha256: /^[0-9a-f]{64}$/.test(fingerprint) ? fingerprint : sourceSkill && sha256File(script),
    addedAt: asText(input.addedAt) || new Date().toISOString(),
  }
}

/** What a stored rule and one that a skill recommends have in common; nothing when the pattern is of no use. */
export function toCommand(input: RuleInput): LocalCommand | undefined {
  const pattern = trimmed(input.pattern)
  // A longer pattern isn't cut: what is left of it could match other texts.
  if (!pattern || pattern.length > MAX_PATTERN || !compiles(pattern)) return undefined
  return {
    pattern,
    argsTemplate: toArguments(input.argsTemplate),
    timeoutMs: clamp(input.timeoutMs, 10_000, 3_600_000, 900_000),
    note: asText(input.note).slice(0, 300),
  }
}

function compiles(pattern: string): boolean {
  try {
    new RegExp(pattern, 'i')
    return true
  } catch {
    return false
  }
}

function toArguments(template: unknown): string[] {
  const lines = Array.isArray(template) ? template.map(asText) : asText(template).split(/\r?\n/)
  return lines.filter(line => line.trim() !== '').slice(0, 30)
}

export function viewRule(rule: LocalCommandRule): LocalCommandView {
  if (isSilent(rule.script)) return { ...rule, exists: true, changed: false }
  const exists = existsSync(rule.script)
  return { ...rule, exists, changed: rule.sha256 !== '' && exists && sha256File(rule.script) !== rule.sha256 }
}

export function saveRule(rules: LocalCommandRule[], input: RuleInput): { rules: LocalCommandRule[] } | Refusal {
  const rule = toRule(input, rules.length)
  if (!rule) {
    return trimmed(input.pattern).length > MAX_PATTERN
      ? refuse(`触发正则过长：最多 ${MAX_PATTERN} 个字符`)
      : refuse(`规则不完整：需要「触发正则」+「本机脚本绝对路径（${SCRIPT_EXTS.join('/')}）」`)
  }
  const stored = rules.find(({ id }) => id === rule.id)
  return withinLimit(stored ? replace(rules, stored, rule) : [...rules, rule])
}

/** Enables the rules that a skill recommends. Doing it twice changes them, it doesn't double them. */
export function saveRules(
  rules: LocalCommandRule[],
  inputs: RuleInput[],
): { rules: LocalCommandRule[]; added: number; updated: number } | Refusal {
  const wanted = sanitizeList<LocalCommandRule>(inputs, Number.POSITIVE_INFINITY, (input, accepted) =>
    toRule(input, rules.length + accepted.length),
  )
  if (wanted.length === 0) return refuse('没有可启用的规则（脚本必须是本机已存在的绝对路径，且触发正则可编译）')

  let result = rules
  let updated = 0
  for (const rule of wanted) {
    const stored = result.find(
      ({ id, script, pattern }) => id === rule.id || (script === rule.script && pattern === rule.pattern),
    )
    result = stored
      ? replace(result, stored, { ...rule, id: stored.id, enabled: true })
      : [...result, { ...rule, enabled: true }]
    if (stored) updated++
  }
  const answer = withinLimit(result)
  return 'message' in answer ? answer : { ...answer, added: wanted.length - updated, updated }
}

const replace = (rules: LocalCommandRule[], stored: LocalCommandRule, rule: LocalCommandRule): LocalCommandRule[] =>
  rules.map(entry => (entry === stored ? { ...rule, addedAt: stored.addedAt || rule.addedAt } : entry))

const withinLimit = (rules: LocalCommandRule[]): { rules: LocalCommandRule[] } | Refusal =>
  rules.length > MAX_RULES ? refuse(`本地直呼规则最多 ${MAX_RULES} 条，请先删除不再需要的规则`) : { rules }
