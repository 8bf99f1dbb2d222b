/*
 * Checks that a briefing on one subject isn't found in another written after the same form, while
 * a polished or embedded copy counts in full.
 */
import { expect, test } from 'vitest'
import { KeptText } from './kept-text'

/**
 * The subject stands in four of the five lines; from three on, a text lacking it is refused.
 */
const briefing = (subject: string): string =>
  [
    `# ${subject}安全技术交底`,
    `${subject}作业人员进场前须接受三级安全教育，考试合格后方可上岗。`,
    '作业人员须正确佩戴安全帽、系好安全带，严禁酒后作业。',
    `${subject}材料须按平面图分类堆放，高度不得超过 1.5 米。`,
    `遇六级以上大风时停止${subject}作业，人员撤离到安全地带。`,
  ].join('\n')

test.each([
  ['a chapter about something else, after the same form', briefing('钢筋'), 0],
  ['the same for another building', briefing('模板').replaceAll('模板', '2号楼'), 0],
  ['a polished version', `一、${briefing('模板').replaceAll('须', '必须').replace('严禁酒后作业', '禁止酒后上岗')}`, 1],
  ['a document that holds both', `${briefing('钢筋')}\n${briefing('模板')}`, 1],
])('%s', (_what, text, share) => {
  expect(new KeptText(text).shareOf(briefing('模板'))).toBe(share)
  if (share === 0) expect(new KeptText(text).hasAllOf(briefing('模板'))).toBe(false)
})
