/** What the files of a round are called. */
import { basename, extname } from 'node:path'
import { pathKey } from '../../../system/paths'
import { bilingual } from '../../../system/user-language'
import { trimmed } from '../../../system/util'
import { WORD_DRAFT } from '../../documents/draft-path'
import { isDocx, isPlainText } from '../../documents/file-kinds'
import type { TeamFile, TeamRound } from '../round'
import { defaultContractFileName } from '../team-presets'

const FORBIDDEN = /[\\/:*?"<>|]/g
/** Kinds of documents that a goal may name. In doubt the document is called after the team. */
const KINDS =
  /施工组织设计|施工方案|施组|技术标|商务标|投标文件|投标方案|投标书|标书|实施方案|科研方案|研究报告|论文方案/
const NAME_BEFORE_DOCX =
  /[\u4e00-\u9fffA-Za-z0-9]{2,20}?(?<=施工组织设计|技术标|商务标|方案|标书|设计|报告)(?=.{0,8}?\.?\s*docx)/i

const EARLIER_VERSION = ['（上一版）', ' (previous version)'] as const

/** Stands before the ending of a deliverable's earlier version. */
export const earlierVersion = (): string => bilingual(...EARLIER_VERSION)

/** An earlier version that the platform has kept, or what Word writes beside an open document. */
export const isNobodysWork = (name: string): boolean =>
  name.startsWith('~$') || EARLIER_VERSION.some(mark => name.includes(mark))

export const fileOf = (path: string): TeamFile => ({ path, name: basename(path) })

export const stemOf = (path: string): string => basename(path, extname(path))

export const wantsDocx = (goal: string): boolean => /docx|\.doc\b|\bword\b/i.test(goal)

/** As a form, not as a file that the goal speaks of. */
export const wantsPlainText = (goal: string): boolean => /(?<!\.)\b(?:txt|markdown)\b|纯文本|plain text/i.test(goal)

/** Whoever has given Word files gets one. */
export const wantsWord = ({ userText, attachments }: Pick<TeamRound, 'userText' | 'attachments'>): boolean =>
  wantsDocx(userText) || (!wantsPlainText(userText) && attachments.some(({ path }) => isDocx(path)))

export const safeFileName = (name: string): string =>
  name.replace(FORBIDDEN, '_').replace(/\s+/g, bilingual('', ' ')).trim()

const safeTeamName = (name: string): string =>
  (safeFileName(name) || bilingual('群交付', 'Team')).slice(0, 60).toWellFormed()

export const deliveryName = (teamName: string): string =>
  safeTeamName(teamName) + bilingual('-最终交付汇总', ' - Final delivery')

export function targetDocName(goal: string, teamName: string): string {
  const named = KINDS.exec(goal) ?? NAME_BEFORE_DOCX.exec(goal)
  return `${named?.[0] ?? deliveryName(teamName)}.docx`
}

/** Models pad a file's name with what is to be in it. */
const withoutRemark = (proposed: string): string => proposed.split(/[（(，,]/)[0]!.trim()

export function cleanContractFileName(proposed: unknown, fallback = defaultContractFileName()): string {
  const name = withoutRemark(trimmed(proposed))
    .replace(FORBIDDEN, '')
    .replace(/[\r\n\t]/g, '')
    .trim()
  if (!name) return fallback
  return (/\.[A-Za-z0-9]{1,8}$/.test(name) ? name : `${name}.txt`).slice(0, 120)
}

/** A plan may also name a chapter, or a letter that is to be sent. */
export const promisedFiles = (deliverables: readonly string[]): string[] =>
  deliverables.filter(name => /\.[a-z][a-z0-9]{1,7}(?![a-z0-9])/i.test(name))

/** What an answer is kept as: a text can't pass for a workbook or a picture. */
export const asText = (name: string): string => (isDocx(name) || isPlainText(name) ? name : `${stemOf(name)}.md`)

export const uniqueFiles = (files: readonly TeamFile[]): TeamFile[] => [
  ...new Map(files.map(file => [pathKey(file.path), file])).values(),
]

/** What a team leaves behind while it works. Whatever was delivered stays, also under such a name. */
export const isDraft = (name: string): boolean =>
  WORD_DRAFT.test(name) || /草稿|draft|\.tmp$|\.part$|\.temp|\.bak-/i.test(name)

export function isNamedLike(deliverables: readonly string[], fileName: string): boolean {
  const name = fileName.replace(WORD_DRAFT, '.docx').toLowerCase()
  return deliverables
    .flatMap(deliverable => [deliverable, withoutRemark(deliverable)])
    .map(deliverable => deliverable.split(/[\\/]/).at(-1)!.toLowerCase())
    .some(deliverable => deliverable === name || deliverable === stemOf(name))
}
