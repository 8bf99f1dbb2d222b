/** Requests that want more than an answer. Steps without skills and tools have models that can only answer. */
import { type Round, wishOf } from '../round'

const MAKE = String.raw`生成|导出|创建|制作|存|(?:整理|输出)[成为到]|[写做][成入到一]|\b(?:save|export|create|generate|make|write)\b`
const A_FILE = String.raw`文件|文档|表格|word|excel|ppt|\b(?:file|document|spreadsheet)\b|pdf|\.(?:docx?|xlsx?|csv|md|txt)\b`
/**
 * The plain cases of asking for a file. They only decide whether the user is told that there will be none, or the model
 * asked whether its answer is one.
 */
const FILE_REQUEST = new RegExp(`(?:${MAKE})[^。；.;\\n]{0,40}?(?:${A_FILE})|另存|存一份|\\bsave a copy\\b`, 'i')

export const asksForFile = (request: string): boolean => FILE_REQUEST.test(request)

/** What a team's members answer is made into files by the team, and a main document by its first step. */
export const wantsFile = (round: Round): boolean =>
  !round.task.mainFile && !round.task.teamId && asksForFile(wishOf(round))
