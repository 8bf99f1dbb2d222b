import { expect, test } from 'vitest'
import { ZHIPU_API_CODING, ZHIPU_API_PAAS } from '../../../shared/connections/providers'
import { mistakenAddress, zhipuErrorHint } from './hints'

test.each([
  ['https://open.bigmodel.cn', '智谱官网网页地址'],
  ['BigModel.cn/console', '智谱官网网页地址'],
  [ZHIPU_API_CODING, ''],
  ['https://platform.openai.com/docs', 'OpenAI 官方 API'],
  ['https://api.deepseek.com', 'DeepSeek 官方 API'],
  ['https://dashscope.aliyuncs.com/api', '通义千问官方 API'],
  ['https://kimi.moonshot.cn:443', 'Kimi 官方 API'],
  ['https://proxy.example/openai.com', ''],
  ['https://notopenai.com', ''],
])('mistakenAddress: %s', (address, message) => {
  if (message) expect(mistakenAddress(address)).toContain(message)
  else expect(mistakenAddress(address)).toBe('')
})

test.each([
  ['the code as a number', ZHIPU_API_PAAS, '{"error":{"code":1113}}', '余额不足或无可用资源包'],
  ['words', ZHIPU_API_PAAS, '{"error":{"code":"x","message":"当前访问量过大"}}', '触发限流'],
  ['the international domain', 'https://API.Z.AI/api/paas/v4', '{"error":{"code":"1211"}}', '模型名不在'],
  ['no JSON', ZHIPU_API_PAAS, '余额不足', ''],
  ['an unknown code', ZHIPU_API_PAAS, '{"error":{"code":"9"}}', ''],
  ['another provider', 'https://api.openai.com/v1', '{"error":{"code":"1113"}}', ''],
])('zhipuErrorHint: %s', (_what, address, answer, hint) => {
  if (hint) expect(zhipuErrorHint(address, answer)).toContain(hint)
  else expect(zhipuErrorHint(address, answer)).toBe('')
})
