/**
 * Decides, just before a script starts, whether it may run: not at all, freely, or watched. Two things nobody may do,
 * not even a script that the user trusts: install packages, and work through a whole drive.
 */
import nodePath, { type PlatformPath } from 'node:path'
import type { ScriptWhitelistEntry } from '../../../shared/settings'
import { isBelow } from '../../../system/paths'
import { scriptWhitelist } from '../../../system/user-language'
import { installsPackages, usesShell } from './acts'
import { MOVING, SHORT_MOVING } from './commands'
import { absolutePathsIn, type DeletionFinding, scanDeletions } from './deletions'
import { findWhitelistEntry } from './fingerprint'
import { allowedRoots, type ScriptPlace } from './roots'

interface ScriptInput extends ScriptPlace {
  /** The script's text, empty when it can't be read. */
  srcTxt: string
  whitelist: readonly ScriptWhitelistEntry[]
}

interface Judged {
  /** Where it may delete and move files. */
  roots: string[]
  deletions: DeletionFinding[]
}

export type ScriptPolicyDecision = {
  /** The user let this script through once, but it has changed since. */
  stale?: boolean
  /** Its entry in the whitelist is switched off. */
  disabled?: boolean
} & (
  | { action: 'reject'; message: string }
  | ({ action: 'allow' } & Judged)
  | ({ action: 'guard'; mode: 'block' | 'warn'; whitelisted?: true } & Judged)
)

const WALK_RE = /\bos\.(?:walk|listdir|remove|unlink|rmdir)\s*\(\s*(["'])([^"']{1,40})\1/gi
const MAX_DETAIL_LINES = 6
/** Of Node's functions it isn't told apart which one is called. */
const MOVES = new RegExp(`^(?:${MOVING}|${SHORT_MOVING}|fs\\.delete)$`, 'i')

export function evaluateScriptPolicy(script: ScriptInput, path: PlatformPath = nodePath): ScriptPolicyDecision {
  const { scriptPath, srcTxt, whitelist } = script
  const extension = path.extname(scriptPath).toLowerCase()
  if (installsPackages(srcTxt, extension)) return { action: 'reject', message: INSTALL_MESSAGE }
  if (worksThroughDrive(srcTxt, path)) return { action: 'reject', message: DRIVE_MESSAGE }

  const judged = { roots: allowedRoots(script, path), deletions: scanDeletions(srcTxt, extension, path) }
  const { entry, stale, disabled } = findWhitelistEntry(whitelist, scriptPath)
  if (entry) return { action: 'guard', mode: 'warn', whitelisted: true, ...judged }
  if (extension === '.py') {
    if (usesShell(srcTxt)) return { action: 'reject', message: SUBPROCESS_MESSAGE, stale, disabled }
    return { action: 'guard', mode: 'block', ...judged, stale, disabled }
  }
  const details = refusedTargets(judged, path)
  if (details.length > 0) return { action: 'reject', message: staticMessage(details), stale, disabled }
  return { action: 'allow', ...judged }
}

function worksThroughDrive(text: string, path: PlatformPath): boolean {
  return [...text.matchAll(WALK_RE)].some(([, , literal = '']) => {
    const folder = literal.trim().replace(/(?<![\\/])[\\/]+$/, '')
    return /^[a-z]:$/i.test(folder) || (folder === '' && path.sep === '/' && literal.includes('/'))
  })
}

/** A line for each deletion that reaches outside, then for each whose target can't be told. */
function refusedTargets({ roots, deletions }: Judged, path: PlatformPath): string[] {
  const outside: string[] = []
  const unresolved: string[] = []
  for (const { op, raw, literal } of deletions) {
    if (/^\$env:/i.test(literal) || !path.isAbsolute(literal)) {
      unresolved.push(`· ${op} → ${raw || '?'}（目标路径是变量，软件无法静态核对）`)
      continue
    }
    // What follows the source of a move is its destination, which may lie anywhere.
    const isMove = MOVES.test(op)
    const targets = isMove ? [literal] : [literal, ...absolutePathsIn(raw, path)]
    // By their spelling alone: links are for the watchdog, which sees the real paths.
    const stray = targets.find(target => !roots.some(root => isBelow(root, target, path)))
    if (stray !== undefined) outside.push(`· ${op} → ${stray}`)
  }
  return [...outside, ...unresolved]
}

const INSTALL_MESSAGE =
  '已【拒绝执行】稳定性红线拦截：检测到脚本包含“安装/升级 Python 依赖”的命令（pip install / -m pip / easy_install 等）。' +
  '脚本不允许安装依赖——执行安装会大量读写磁盘并触发杀毒软件实时扫描，可能造成电脑卡顿甚至系统不稳定。' +
  '请先不安装直接运行；若确实报错缺少某个模块，请把真实报错原文贴回，写明缺少哪个 Python 库（用户可自行在命令行执行 pip install 安装），' +
  '并在本步如实结束，由用户在确认弹窗中决定下一步。'

const DRIVE_MESSAGE =
  '已【拒绝执行】稳定性红线拦截：检测到脚本会对整个磁盘根目录进行遍历/删除（os.walk 等作用于磁盘根路径）。' +
  '文件操作只允许在本项目目录内进行，请修正脚本后重试。'

const SUBPROCESS_MESSAGE =
  '已【拒绝执行】保护红线拦截：该脚本通过 subprocess 调用系统命令（del / rmdir / Remove-Item / move 等）删除或移动文件，' +
  '软件无法在运行期核对其目标路径，因此先拒绝执行。\n' +
  `若这是技能自身的正常清理（只删它自己会话目录里的临时文件），请让用户在【${scriptWhitelist()}】里把该脚本加入白名单（按指纹放行）；` +
  '加白名单后软件会放行并逐条留痕。否则请把删除逻辑改为只操作本任务输出目录或技能自身目录。'

const staticMessage = (details: readonly string[]): string =>
  '已【拒绝执行】保护红线拦截：该脚本含删除/移动操作，且目标不在允许范围内（或无法静态判定）：\n' +
  `${details.slice(0, MAX_DETAIL_LINES).join('\n')}\n` +
  '允许范围：本任务输出目录、技能自身目录、系统临时目录。' +
  '原因：图片收集/插入场景只能【复制】(copy)——智能图片库与源素材必须原样保留，任何情况下都不得移走或删除。\n' +
  '处理办法：① 若只是清理技能自己的临时文件，请改用 Python 脚本（软件会按真实目标路径放行技能自身目录与任务目录内的删除）；' +
  `② 或让用户在【${scriptWhitelist()}】里把该脚本加入白名单（按指纹放行）；③ 或改为复制/保留（不删除）。`
