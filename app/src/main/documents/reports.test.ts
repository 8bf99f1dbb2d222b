import { expect, test } from 'vitest'
import { fileClaimsIn, isReport } from './reports'

const CONTRACT = '第二条 乙方应在六十日内交货。\n第四条 乙方已完成安装的，甲方应在六十日内付款。'

test.each([
  '已修改并保存',
  '好的，已按您的要求更新合同。',
  '已将第二条“乙方应在六十日内交货。”改为“乙方应在三十日内交货。”',
  '第二条已改为三十日内交货。',
  '第三章 施工部署已写完。',
  '都改好了，请查收。',
  '这一章共三节。\n\n文件已保存到 D:\\方案\\第三章.docx。',
  'Done.',
  'I have updated the contract.',
  'The report has been saved to report.docx.',
])('%s only tells what was done', answer => {
  expect(isReport(answer, { document: CONTRACT })).toBe(true)
})

test.each([
  '第四条 乙方已完成安装的，甲方应在三十日内付款。',
  '第二条 乙方应在三十日内交货。',
  '关于设备检修的通知\n\n各部门：\n\n一号泵已完成检修，明日起启用。',
  'The parties agree that changes are made in writing.',
])('%s is a text', answer => {
  expect(isReport(answer, { document: CONTRACT })).toBe(false)
})

test('only what is told of files is held against them', () => {
  const answer = '已更新订单状态。合同.docx 已修改，请核对！\n第二条改为三十日。'
  expect(fileClaimsIn(answer)).toEqual(['合同.docx 已修改，请核对'])
})
