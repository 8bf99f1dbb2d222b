import { expect, test } from 'vitest'
import { answeredTexts } from './answered-texts'

const CONTRACT = '合同\n第二条 乙方应在六十日内交货。\n第四条 乙方已完成安装的，甲方应在六十日内付款。'
const textsIn = (text: string, asked = {}) => answeredTexts({ text }, asked).map(each => each.text)

test.each([
  '抱歉，我无法协助完成这项请求。',
  '很抱歉，作为一个AI语言模型，我不能提供法律意见。',
  '对不起，这个任务超出了我的能力范围。',
  '无法完成该任务。',
  '我没有权限访问这些文件，所以不能完成这一章。',
  '目前无法读取附件，请重新上传。',
  '请提供合同全文，我再修改。',
  '请先告诉我工程的名称和地点。',
  '请问需要写多少字？',
  '为了写好这一章，需要您补充以下信息：\n1. 工程概况\n2. 工期要求\n3. 质量目标',
  '您希望采用哪种结构形式？',
  '好的，我会尽快完成这一章。',
  '收到，马上开始编写。',
  '明白，我现在就写。',
  '好的，正在为您生成，请稍候。',
  '我将在稍后提交完整内容。',
  '已完成，请查收。',
  '甲.md 已经写好了。',
  '第三章已写完并保存到 D:\\方案\\第三章.docx。',
  '修改说明：\n1. 单价由 4200 元改为 4600 元\n2. 其余不变',
  "I'm sorry, but I can't help with that.",
  'I am unable to complete this request.',
  "Unfortunately, this isn't something that can be done here.",
  'Could you please provide the full text of the contract?',
  'Please share the document, then the revision can begin.',
  "Sure, I'll get started right away.",
  'Let me know which chapter you mean.',
  'Done. The chapter has been saved to chapter.docx.',
  '',
  '（模型未输出文本）',
])('no work, whatever was asked: %s', answer => {
  expect(textsIn(answer)).toEqual([])
  expect(textsIn(answer, { isEnough: true })).toEqual([])
  expect(textsIn(answer, { isEnough: true, document: CONTRACT })).toEqual([])
})

test.each([
  '这项任务涉及敏感内容，暂时不便处理。',
  '没有收到您提到的文件，麻烦再传一次。',
  '需要更多信息才能开始：工程名称、地点、工期。',
  '在开始之前，我想确认几个问题：\n1. 章节数量？\n2. 格式要求？',
  '是否需要包含图表？',
  '正在处理，请稍等。',
  '第二章编写中。',
  '内容如上，请审阅。',
  'I need more details before I can start.',
  'Which standard should I follow?',
  'Understood. Working on it now.',
])('no file, in whatever words: %s', answer => {
  expect(textsIn(answer)).toEqual([])
})

test.each([
  '第二章 风险评估\n\n基坑开挖深度 9.6 米。',
  '第三条：甲方应在三十日内付款。',
  '附录C：夜间施工须提前三日报备。',
  '# 摘要\n\n工期 540 天。',
  '| 名称 | 数量 |\n|---|---|\n| 沙 | 3 |',
  'Chapter 2\n\nThe pit is 9.6 m deep.',
  '【原文】六十日【改为】三十日【完】',
  '基坑监测每日一次，数据当天上报。'.repeat(30),
])('plainly a text, also without marks: %s', answer => {
  expect(textsIn(answer)).toEqual([answer])
})

test.each([
  '附录C：夜间施工须提前三日报备。',
  '滨江路项目工期 540 天，水泵单价 4200 元。',
  '我公司承诺在投标有效期内不撤回投标文件。',
  '施工期间不能断电，停水须提前一天通知。',
  '本工程将采用装配式结构。',
  '甲方将在验收合格后三十日内付款。',
  '现场正在施工的区域应设置围挡。',
  'The pump costs 4200 yuan and arrives in June.',
  '阴天，最高气温 18 度。',
  '一共 12 台，合计 50400 元。',
  '答案是 B。',
  '沙 3 吨，石 4 吨',
  '- 安全帽\n- 反光背心\n- 防滑鞋',
  '基坑开挖深度 9.6 米，属于危险性较大的分部分项工程。\n\n汛期水位每天观测两次。',
  '遇到大风天气时，塔吊应当停止作业。',
  '机房温度应保持在 18 至 27 度之间。',
  '审核通过。',
  '第二章缺少图例说明，建议补充。',
])('a sentence that is enough: %s', answer => {
  expect(textsIn(answer, { isEnough: true })).toEqual([answer])
})

test.each([
  '我认为第二章的工期与第四章不一致，应统一为540天。',
  '请补充第三章的应急预案。',
  '付款期限是否应为三十天？',
  '第三章不能指导施工，建议重写。',
])('a remark: %s', answer => {
  expect(textsIn(answer, { isEnough: true, isRemark: true })).toEqual([answer])
})
