/** Steps without skills and tools, whose models can only answer, and requests that want more than an answer. */
import type { LiveTask } from '../records'

const MAKE = String.raw`生成|导出|创建|制作|存|(?:整理|输出)[成为到]|[写做][成入到一]|\b(?:save|export|create|generate|make|write)\b`
const A_FILE = String.raw`文件|文档|表格|word|excel|ppt|\b(?:file|document|spreadsheet)\b|pdf|\.(?:docx?|xlsx?|csv|md|txt)\b`
/** The plain cases of asking for a file. It only decides whether the user is told that there will be none; in doubt not. */
const FILE_REQUEST = new RegExp(`(?:${MAKE})[^。；.;\\n]{0,40}?(?:${A_FILE})`, 'i')

/** What a team's members answer is made into files by the team, and a main document by its first step. */
export const wantsFile = ({
  roundMsgs,
  mainFile,
  teamId,
}: Pick<LiveTask, 'roundMsgs' | 'mainFile' | 'teamId'>): boolean =>
  !mainFile && !teamId && FILE_REQUEST.test(roundMsgs.at(-1) ?? '')
