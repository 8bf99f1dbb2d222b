/*
 * Builds the request handlers behind the settings page out of the settings and remote services.
 * Reads go straight to the settings service, while changes to the script whitelist and the local
 * commands pass through listOf, which turns a refusal into a thrown error. Saving settings can
 * also restart the remote service, and the guard's audit log is read from its file on each
 * request.
 */
import type { ScriptGuardAuditLine } from '../../../shared/guard'
import type { Settings } from '../../../shared/settings'
import { clamp } from '../../../system/util'
import { auditLogPath, readGuardRecords } from '../../guard/script-guard'
import type { Services } from '../../services'
import type { ListAnswer } from '../../settings/lists'
import type { RuleInput } from '../../settings/local-commands'
import { pictureAddress } from '../../settings/pictures'

export const settingsRequests = ({ settings, remote }: Pick<Services, 'settings' | 'remote'>) => ({
  settingsGet: () => settings.get(),
  settingsSet: (patch: Partial<Settings>) => {
    // Taken before the save and as plain values, so the comparison below still has the old ones
    // even if getRaw hands out one and the same object.
    const { cloudServerUrl, remoteToken } = settings.getRaw()
    const shown = settings.set(patch)
    const saved = settings.getRaw()
    // Compares what is stored before and after, not what the patch names: a patch that repeats the
    // current address or token leaves the remote service running.
    if (saved.cloudServerUrl !== cloudServerUrl || saved.remoteToken !== remoteToken) {
      remote.stop()
      remote.start()
    }
    return shown
  },
  settingsReadImage: (path = '') => pictureAddress(path),

  scriptWhitelist: () => settings.scriptWhitelistList(),
  scriptWhitelistAdd: (entry: { path?: string; note?: string } = {}) => listOf(settings.scriptWhitelistAdd(entry)),
  scriptWhitelistRemove: (path: string) => listOf(settings.scriptWhitelistRemove(path)),
  scriptWhitelistToggle: (path: string, enabled: boolean) => listOf(settings.scriptWhitelistToggle(path, enabled)),
  scriptWhitelistReconfirm: (path: string) => listOf(settings.scriptWhitelistReconfirm(path)),
  scriptGuardAudit: (limit?: number) => {
    const file = auditLogPath(settings.getUserDataDir)
    const records = readGuardRecords<ScriptGuardAuditLine>(file)
    // A missing, zero or non-numeric limit counts as 100. The slice takes the end of the file and
    // reverse puts its last record first: of three records, a limit of 2 gives the third, then the
    // second. The total still counts all three.
    return { file, total: records.length, records: records.slice(-clamp(Number(limit) || 100, 1, 500, 100)).reverse() }
  },

  localCommands: () => settings.localCommandsList(),
  localCommandsSave: (rule: RuleInput = {}) => listOf(settings.localCommandsSave(rule)),
  localCommandsSaveMany: (rules: RuleInput[] = []) => listOf(settings.localCommandsSaveMany(rules)),
  localCommandsRemove: (id: string) => listOf(settings.localCommandsRemove(id)),
  localCommandsToggle: (id: string, enabled: boolean) => listOf(settings.localCommandsToggle(id, enabled)),
})

/** The page gets the list alone; a refusal fails the request with its message. */
function listOf<View>(answer: ListAnswer<View>): View[] {
  if (!answer.ok) throw new Error(answer.message || '操作失败')
  return answer.list
}
