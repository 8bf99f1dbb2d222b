/** How models call the fields of what a team's managers answer, where they translate them or take other words. */

import type { JsonObject } from '../../system/model-replies'
import { inOwnKeys, type Translations } from '../../system/own-keys'

/**
 * Each value is one list of accepted words set apart by spaces, so no accepted word may contain a
 * space itself. A reply with 负责人 is thereby meant to count as one with memberId. A word stands
 * under one name only; listed under two, it would be ambiguous.
 */
const OTHER_NAMES: Translations = {
  plan: '计划 方案 思路 总体思路 整体思路 总体安排',
  pmFirst: '项目经理先做 前置成果',
  memberFirst: '成员先做 锁定契约 契约',
  changedAttachment: '修改的附件 要修改的附件',
  report: '报告 执行报告 任务执行报告',
  assignments: '分工 任务分工 任务分配 任务列表 子任务 子任务列表 步骤 执行步骤 tasks subtasks',
  assignment: '单项任务',
  dispatches: '派发 派发列表 任务派发',
  memberId: '成员 成员id 成员ID 成员编号 负责人 执行人 主业务Agent member',
  teamId: '群 团队 群id 群ID',
  task: '任务 任务内容 子任务内容 任务说明 指令',
  changes: '改动 改动处 修改处',
  dependsOn: '依赖 依赖成员 前置 前置成员',
  deliverables: '交付物 成果 产出',
  deliverable: '文件名 契约文件名',
  scope: '范围 工作范围',
  forbidden: '禁止 禁止项 禁止事项 禁止操作',
  estimate: '预计耗时 预计时间 耗时',
  note: '备注',
  openQuestions: '不明确项 待确认 待确认事项 待确认问题 问题',
  targetMemberIds: '目标成员 调整成员 需要调整的成员',
  correction: '修改指令 调整指令',
  newMemberId: '接手成员 接手的成员 新成员',
}

/**
 * Null goes through as null, so a caller can hand on a reply that may be absent without checking
 * first.
 */
export const inOurNames = (reply: JsonObject | null): JsonObject | null => reply && inOwnKeys(reply, OTHER_NAMES)
