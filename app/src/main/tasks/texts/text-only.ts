/** Steps without skills and tools, whose models can only answer, and requests that want more than an answer. */
import type { LiveTask } from '../records'

const MADE = String.raw`文件|文档|表格|幻灯片|演示文稿|word|excel|ppt|pdf|\.(?:docx?|xlsx?|pptx?|pdf|csv|md|txt)\b`
const FILE_REQUEST = new RegExp(
  [
    String.raw`(?:生成|导出|保存|另存|存[成为]|创建|新建|制作|编制|输出[成为到]|整理[成为]|写[成入到]|[写做出]一?[份个张])[^。；\n]{0,24}?(?:${MADE})`,
    String.raw`\b(?:save|export|create|generate|make|write|produce)\b[^.;\n]{0,50}?(?:\b(?:file|document|spreadsheet|presentation|word|excel|powerpoint|pdf)\b|\.(?:docx?|xlsx?|pptx?|pdf|csv|md|txt)\b)`,
  ].join('|'),
  'i',
)

/** What a team's members answer is made into files by the team, and a main document by its first step. */
export const wantsFile = ({
  roundMsgs,
  mainFile,
  teamId,
}: Pick<LiveTask, 'roundMsgs' | 'mainFile' | 'teamId'>): boolean =>
  !mainFile && !teamId && FILE_REQUEST.test(roundMsgs.at(-1) ?? '')
