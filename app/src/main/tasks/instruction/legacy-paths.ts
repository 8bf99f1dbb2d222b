/**
 * Texts written for the older Tessivar agent tool still name its data folders, which a model would take for the user's
 * knowledge base.
 */
import { knowledgeSettings } from '../../../system/user-language'

const DRIVE_PATH = /[A-Za-z]:[\\/][^\s"'`)\]<>|,，。；;：:]*/g
const EXPIRED = `\u26A0\uFE0F（历史资料库路径，已失效：本机知识库目录以软件「${knowledgeSettings()}」为准`

const comparable = (folder: string): string =>
  folder
    .replaceAll('/', '\\')
    .replace(/(?<![\\\s])[\\\s]+$/, '')
    .toLowerCase()

/** Marks such folders as expired, except those that the user has selected. Skill folders stay as they are. */
export function neutralizeLegacyKbPaths(text: string, kbRoots: readonly string[], isSearched: boolean): string {
  const mark = `${EXPIRED}，${isSearched ? '请改用下方检索结果' : '不要读取或引用'}）`
  const roots = kbRoots.map(comparable).filter(Boolean)
  return text.replace(DRIVE_PATH, match => {
    const path = match.replace(/(?<![.。，、；;,])[.。，、；;,]+$/, '')
    const key = path.replaceAll('/', '\\').toLowerCase()
    const isLegacy = /\\tessivar\\/.test(key) && !/\\tessivar\\skills\\/.test(key)
    if (!isLegacy || roots.some(root => key === root || key.startsWith(`${root}\\`))) return match
    return mark + match.slice(path.length)
  })
}
