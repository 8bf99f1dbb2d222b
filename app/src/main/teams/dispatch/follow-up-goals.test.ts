/*
 * Runs isPlainlyFollowUp over two tables of goals: those in the first must come out true, as
 * remarks on delivered work, those in the second false, as new projects that merely contain words
 * of change.
 */
import { expect, test } from 'vitest'
import { isPlainlyFollowUp } from './follow-up-goals'

test.each([
  '把刚才的施工方案改短一点',
  '封面换成蓝色',
  '补充应急预案',
  '重新编写第二章',
  '优化施工方案',
  '上次编制的技术标里工期不对',
  '为什么没有应急预案？',
  '以后都用宋体',
  'Make it shorter',
])('"%s" goes on with what was delivered', goal => expect(isPlainlyFollowUp(goal)).toBe(true))

test.each([
  '编制城西小学改造项目的施工方案，月底之前交',
  '城北老旧小区更新，其中含加装电梯，出施工方案',
  '按上次的格式，出城南医院的技术标',
  '根据这份招标文件，准备技术标',
  '能准备城西小学的技术标吗？',
  '今后五年发展规划',
  '优化营商环境调研报告',
  'Prepare the tender for this school, change orders included',
])('"%s" is a new project', goal => expect(isPlainlyFollowUp(goal)).toBe(false))
