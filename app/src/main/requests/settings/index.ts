import { readFile, stat } from 'node:fs/promises'
import { extname } from 'node:path'
import type { ScriptGuardAuditLine } from '../../../shared/guard'
import type { Settings } from '../../../shared/settings'
import { clamp } from '../../../system/util'
import { auditLogPath, readGuardRecords } from '../../guard/script-guard'
import type { Services } from '../../services'
import type { ListAnswer } from '../../settings/lists'
import type { RuleInput } from '../../settings/local-commands'

const IMAGE_TYPES = ['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp', 'ico']
const MAX_IMAGE_BYTES = 3 * 1024 * 1024

export const settingsRequests = ({ settings, remote }: Pick<Services, 'settings' | 'remote'>) => ({
  settingsGet: () => settings.get(),
  settingsSet: (patch: Partial<Settings>) => {
    const { cloudServerUrl, remoteToken } = settings.getRaw()
    const shown = settings.set(patch)
    const saved = settings.getRaw()
    if (saved.cloudServerUrl !== cloudServerUrl || saved.remoteToken !== remoteToken) {
      remote.stop()
      remote.start()
    }
    return shown
  },
  settingsReadImage: readImage,

  scriptWhitelist: () => settings.scriptWhitelistList(),
  scriptWhitelistAdd: (entry: { path?: string; note?: string } = {}) => listOf(settings.scriptWhitelistAdd(entry)),
  scriptWhitelistRemove: (path: string) => listOf(settings.scriptWhitelistRemove(path)),
  scriptWhitelistToggle: (path: string, enabled: boolean) => listOf(settings.scriptWhitelistToggle(path, enabled)),
  scriptWhitelistReconfirm: (path: string) => listOf(settings.scriptWhitelistReconfirm(path)),
  scriptGuardAudit: (limit?: number) => {
    const file = auditLogPath(settings.getUserDataDir)
    const records = readGuardRecords<ScriptGuardAuditLine>(file)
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

async function readImage(path: string): Promise<string> {
  const type = extname(path ?? '')
    .slice(1)
    .toLowerCase()
  if (!IMAGE_TYPES.includes(type)) throw new Error('仅支持图片文件（png/jpg/gif/webp/bmp/ico）')
  if ((await stat(path)).size > MAX_IMAGE_BYTES) throw new Error('图片过大（限制 3MB 以内）')
  const bytes = await readFile(path)
  return `data:image/${type === 'jpg' ? 'jpeg' : type};base64,${bytes.toString('base64')}`
}
