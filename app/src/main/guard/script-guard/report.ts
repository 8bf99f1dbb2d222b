/** What a watched script did or was kept from, told to the model and the user. */
import { basename } from 'node:path'
import type { DocumentAct, GuardRecord } from '../../../shared/guard'
import { scriptWhitelist } from '../../../system/user-language'

/**
 * Limits the names only; the counts in the text cover all records.
 */
const NAMED = 6

interface GuardReport {
  skipped: GuardRecord[]
  allowed: GuardRecord[]
  text: string
}

/**
 * The compiler doesn't check this list against the type, so a new kind of document act has to be
 * added here too.
 */
export const isDocumentAct = (record: GuardRecord | DocumentAct): record is DocumentAct =>
  ['read', 'written', 'kept'].includes(record.kind)

/** Told to a model in whose place nothing was written. */
export const changedByOthersText = (path: string): string =>
  `⚠️ 「${basename(path)}」在本步开始后被其他人或别的任务改动并保存过，因此没有写入它。请以它现在的内容为准：` +
  `会先打开该文件再修改的脚本，核对无误后可直接重新执行；整份重写的，先读取它，再把你的修改合并进去，不要用旧内容覆盖。文件：${path}`

/**
 * Records of other kinds, such as document acts, are left out. Without skipped or allowed ones the
 * text is empty.
 */
export function describeGuardRecords(records: readonly GuardRecord[]): GuardReport {
  const skipped = records.filter(({ kind }) => kind === 'skipped')
  const allowed = records.filter(({ kind }) => kind === 'allowed')
  const lines: string[] = []
  if (skipped.length > 0) {
    lines.push(
      `⚠️ 脚本安全看门狗：本次已【跳过 ${skipped.length} 处任务范围外的删除/移动】（这些文件都还在原处，没有被删除、移动或改名，不能算作完成）：${listed(skipped)}`,
      '允许范围：本任务输出目录、技能自身目录、系统临时目录。' +
        `若确实需要删除这些文件，请让用户在【${scriptWhitelist()}】里把该脚本加入白名单（按指纹放行，放行后照常删除并留痕）；` +
        '工作成果请改为保存在本任务输出目录内。',
    )
  }
  if (allowed.length > 0) {
    lines.push(
      `ℹ️ 脚本安全看门狗：该脚本已在白名单中，本次【放行 ${allowed.length} 处删除/移动】并已留痕：${listed(allowed)}`,
    )
  }
  return { skipped, allowed, text: lines.join('\n') }
}

/**
 * Eight records give six names joined by `、` and then ` 等 8 处`, the total and not the rest. An
 * empty detail adds nothing: `rmtree(/p/photos)`, but `move(/p/victim move->sub)`.
 */
function listed(records: readonly GuardRecord[]): string {
  const names = records.slice(0, NAMED).map(({ op, target, detail }) => `${op}(${target}${detail && ` ${detail}`})`)
  return names.join('、') + (records.length > NAMED ? ` 等 ${records.length} 处` : '')
}
