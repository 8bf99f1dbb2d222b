/** What services refuse where the page lets it come to that only rarely: with imported, stale or hand-made input. */
import type { Phrases } from '../phrase'

/**
 * Some of these are halves around a value. "主业务 Agent「", a name and "」的主要任务不能为空" become: The
 * member "Editor" needs its main tasks. The quotation mark therefore opens in one pair and closes
 * in the next, and both halves must change together. "查询任务失败（HTTP " likewise leaves its bracket
 * open in both languages, for the status that follows. A file type of "未知" has a whole sentence of
 * its own, since there is no ending to name.
 */
export const refusals: Phrases = [
  [
    '请至少添加一个主业务 Agent（在【Agent 项】里创建好主业务角色 Agent 后再选择）',
    'Add at least one member (first create its agent under "Agents")',
  ],
  ['存在未选择 Agent 的主业务 Agent 行，请补全或删除该行', 'A member has no agent. Choose one, or remove the row'],
  ['主业务 Agent「', 'The member "'],
  ['」的角色职责不能为空', '" needs a duty'],
  ['」的主要任务不能为空', '" needs its main tasks'],
  ['接入类型仅支持 feishu / wecom', 'A channel is either Feishu or WeCom'],
  ['请指定要绑定的目标（群项目经理或管理群管理者）', 'Choose the team or management group that the channel leads to'],
  ['请填写渠道名称', 'Give the channel a name'],
  ['查询任务失败（HTTP ', 'Asking after the job failed (HTTP '],
  ['状态映射不是合法 JSON', 'The status table is no valid JSON'],
  ['附加请求头不是合法 JSON', 'The extra headers are no valid JSON'],
  ['暂不支持的文件类型：未知', "A file without an ending can't be read"],
  [
    'PDF 导出需要 JPEG 图像数据（界面已自动改用 JPEG），请升级软件或改用 PNG 导出',
    'A PDF needs a JPEG picture. Export a PNG instead',
  ],
  [
    '选择技能：可直接选 .zip 压缩包，或选 SKILL.md 文件，或选整个技能文件夹',
    'Choose a skill: a .zip archive, a SKILL.md file or a whole folder',
  ],
]
