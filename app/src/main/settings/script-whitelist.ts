/**
 * The script whitelist: scripts whose deletions and moves the script guard lets through, each by its path and by what
 * it held when the user confirmed it. A script that has changed since must be confirmed again.
 */
import { existsSync } from 'node:fs'
import { extname, isAbsolute } from 'node:path'
import type { WhitelistAuditLine } from '../../shared/guard'
import type { ScriptWhitelistEntry, ScriptWhitelistView } from '../../shared/settings'
import { isScript, SCRIPT_EXTS } from '../../system/interpreters'
import { isSilent } from '../../system/silent-disks'
import { asText, pastedPath, trimmed } from '../../system/util'
import { normalizePathKey, sha256File } from '../guard/script-guard'
import { type Refusal, refuse, sanitizeList } from './lists'

const MAX_ENTRIES = 200

/**
 * A change that is worked out but not yet saved. The service stores the entries and then logs the
 * audit part, adding its `kind`.
 */
export interface WhitelistChange {
  entries: ScriptWhitelistEntry[]
  audit: Omit<WhitelistAuditLine, 'time' | 'kind'>
}

/**
 * Runs on load and again on every save of the list, so it must leave entries alone that are
 * already in shape. Of two entries for one path the first stays.
 */
export const sanitizeWhitelist = (value: unknown): ScriptWhitelistEntry[] =>
  sanitizeList<ScriptWhitelistEntry>(value, MAX_ENTRIES, (input, accepted) => {
    const path = trimmed(input.path)
    const sha256 = trimmed(input.sha256).toLowerCase()
    // Without a whole fingerprint, 64 hex digits, there is nothing to compare the script with, so
    // the entry is dropped.
    if (!path || !/^[0-9a-f]{64}$/.test(sha256) || findEntry(accepted, path)) return undefined
    return {
      path,
      sha256,
      note: asText(input.note).slice(0, 200),
      addedAt: asText(input.addedAt) || new Date().toISOString(),
      enabled: input.enabled !== false,
    }
  })

export function viewEntry(entry: ScriptWhitelistEntry): ScriptWhitelistView {
  // A path on a silent disk is not read here. The entry is shown as present and unchanged, which
  // is assumed and not checked.
  if (isSilent(entry.path)) return { ...entry, exists: true, currentSha256: entry.sha256, fingerprintOk: true }
  const currentSha256 = sha256File(entry.path)
  return {
    ...entry,
    exists: existsSync(entry.path),
    currentSha256,
    fingerprintOk: currentSha256 !== '' && currentSha256 === entry.sha256,
  }
}

/**
 * Adding a listed script again confirms it anew: fingerprint, note and date are replaced, and it
 * is enabled even if it was switched off.
 */
export function addEntry(
  entries: ScriptWhitelistEntry[],
  input: { path?: string; note?: string },
): WhitelistChange | Refusal {
  const path = pastedPath(input.path)
  if (!path) return refuse('请选择要放行的脚本文件')
  if (!isAbsolute(path)) return refuse('脚本路径必须是绝对路径')
  if (!isScript(path)) {
    return refuse(`只支持脚本文件（${SCRIPT_EXTS.join(' / ')}），当前是 ${extname(path).toLowerCase() || '未知类型'}`)
  }
  if (!existsSync(path)) return refuse(`文件不存在：${path}`)
  const known = findEntry(entries, path)
  // The limit holds for new paths only. With 200 entries a listed script can still be added again,
  // as the count stays the same.
  if (!known && entries.length >= MAX_ENTRIES) return refuse(`白名单最多 ${MAX_ENTRIES} 条，请先删除不再需要的条目`)
  // A folder named like a script passes the checks above and is stopped here, because it has no
  // content to hash.
  const sha256 = sha256File(path)
  if (!sha256) return refuse(`无法读取脚本内容（计算指纹失败）：${path}`)

  const note = asText(input.note).slice(0, 200)
  const entry = { path, sha256, note, addedAt: new Date().toISOString(), enabled: true }
  // The old entry is taken out and the new one goes to the end, so a path never appears twice. For
  // a new path `known` is undefined and the filter keeps everything.
  return {
    entries: [...entries.filter(other => other !== known), entry],
    audit: { action: 'add', path, sha256, note },
  }
}

export function removeEntry(entries: ScriptWhitelistEntry[], path: string): WhitelistChange | Refusal {
  if (!trimmed(path)) return refuse('缺少脚本路径')
  const entry = findEntry(entries, path)
  if (!entry) return refuse('该脚本不在白名单中')
  // The audit names the path as it was stored, which may be spelled differently from the one
  // passed in.
  return {
    entries: entries.filter(other => other !== entry),
    audit: { action: 'remove', path: entry.path, sha256: entry.sha256 },
  }
}

export function toggleEntry(
  entries: ScriptWhitelistEntry[],
  path: string,
  enabled: boolean,
): WhitelistChange | Refusal {
  const entry = findEntry(entries, path)
  if (!entry) return refuse('该脚本不在白名单中')
  // Only enabling compares the content; a changed or missing script can still be switched off.
  if (enabled && sha256File(entry.path) !== entry.sha256) {
    return refuse('脚本内容已改动，指纹不一致：请先「重新确认」再启用')
  }
  return {
    entries: entries.map(other => (other === entry ? { ...entry, enabled } : other)),
    audit: { action: enabled ? 'enable' : 'disable', path: entry.path, sha256: entry.sha256 },
  }
}

/**
 * Takes the present content as the confirmed one. `enabled` stays as it was, so a disabled script
 * needs a separate toggle afterwards.
 */
export function reconfirmEntry(entries: ScriptWhitelistEntry[], path: string): WhitelistChange | Refusal {
  const entry = findEntry(entries, path)
  if (!entry) return refuse('该脚本不在白名单中')
  const sha256 = sha256File(entry.path)
  if (!sha256) return refuse(`无法读取脚本内容：${entry.path}`)
  const confirmed = { ...entry, sha256, addedAt: new Date().toISOString() }
  return {
    entries: entries.map(other => (other === entry ? confirmed : other)),
    audit: { action: 'reconfirm', path: entry.path, oldSha256: entry.sha256, sha256 },
  }
}

/**
 * Compares normalized keys, so different spellings of a path find the same entry. It returns the
 * element itself, which callers rely on when they pick it out with `===`.
 */
function findEntry(entries: ScriptWhitelistEntry[], path: string): ScriptWhitelistEntry | undefined {
  const key = normalizePathKey(trimmed(path))
  return entries.find(entry => normalizePathKey(entry.path) === key)
}
