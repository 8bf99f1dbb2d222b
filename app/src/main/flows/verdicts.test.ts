import { expect, test } from 'vitest'
import { isYes } from './verdicts'

test.each([
  '否。',
  'No.',
  '不合格',
  '不合格：第 3 页缺少签字',
  '**不合格**，缺少签字。',
  '答案：否',
  '是否合格：不合格',
  '是否合格？否',
  '「否」',
  '❌ 缺少附件',
  'No, the signature is missing.',
  'Not compliant.',
  'FAILED: two pages are missing',
  '没有。',
  '未通过审核',
  '未通过',
  '不合格——缺少签字',
  '不合格 缺少签字',
  'No - two pages are missing',
  '不，报告缺少附件',
  '不及格',
  '暂不同意',
  '不具备投标资格',
  '不建议录用',
  '没有风险。',
  '暂无',
  '很遗憾，该报告不合格',
  'I would say no.',
  '不需要，都在附件里',
  '不符合要求',
  '不需要修改',
  '该报告缺少签字，不合格。',
  '这份合同不符合招标要求。',
  'The report does not meet the requirements.',
  '<think>看起来可以通过</think>不通过',
  '逐条核对如下：\n1. 封面完整\n2. 附件缺失\n结论：不合格。',
  '先看封面，再看附件，均已核对。因此，不予通过。',
  ' No ',
  '继续',
  '0',
  '',
])('%s is no', answer => expect(isYes(answer)).toBe(false))

test.each([
  '是。',
  'Yes.',
  '合格',
  '合格，但建议补充附件',
  '符合要求。',
  '没有问题。',
  '不需要修改，合格',
  '上海无线电厂',
  '未名湖',
  '没有不合格项',
  '无误',
  '无锡分公司',
  '不锈钢管道采购',
  '未来三年规划',
  '非标设备',
  '0.5',
  '1,250',
  '✅ 通过',
  '逐条核对如下：\n1. 附件 2 不完整，已补齐\n结论：合格。',
  `关于不合格品的处理办法。${'仓库每月清点一次，'.repeat(20)}其余不符合要求`,
  'report.docx',
  'ok',
])('%s is yes', answer => expect(isYes(answer)).toBe(true))

test('a text of words that could all end a verdict is no hard work', () => {
  const start = performance.now()
  for (const words of ['要求通过标准', '通过', '不需要', '符合要求的']) isYes(`不符合${words.repeat(50).slice(0, 56)}x`)
  isYes(`不符合${'要求通过标准'.repeat(20_000)}x`)
  expect(performance.now() - start).toBeLessThan(500)
})
