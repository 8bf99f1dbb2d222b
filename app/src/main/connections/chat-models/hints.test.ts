/*
 * Runs tables of addresses and provider answers through the hint functions and compares the
 * Chinese wording that comes out. The first three tests call these functions directly; the last
 * two go through `httpErrorMessage`, where the order of its checks decides which hint wins.
 * Nothing is sent over the network and no state is shared, so rows may be added or moved freely.
 * Expected texts are fragments of the real messages, so rewording a hint means changing its rows
 * too.
 */
import { expect, test } from 'vitest'
import { ZHIPU_API_CODING, ZHIPU_API_PAAS } from '../../../shared/connections/providers'
import { httpErrorMessage } from './error-messages'
import { mistakenAddress, refusalHint, zhipuErrorHint } from './hints'
import { says } from './provider-words'

// A domain counts only as the whole host or after a dot: `notopenai.com` doesn't end in
// `.openai.com`, and in the proxy row the name stands in the path.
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
  // Every string contains the empty one, so `toContain('')` would pass whatever came back; rows
  // without a message need `toBe('')`.
  if (message) expect(mistakenAddress(address)).toContain(message)
  else expect(mistakenAddress(address)).toBe('')
})

// Code `x` is unknown, so that row is found by its words. The last row has a known code, but its
// host ends the search before the code is read.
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

// Several rows are near misses: a rate limit speaks of a window that is exceeded, and a schema
// error of a context that is too long, yet neither means a full context window.
test.each([
  ['{"error":{"message":"The model `gpt-9` does not exist or you do not have access to it."}}', '没有这个模型', false],
  ['{"error":{"message":"Model Not Exist"}}', '没有这个模型', false],
  ['{"error":{"message":"model \\"qwen9\\" not found, try pulling it first"}}', '没有这个模型', false],
  ['{"error":{"code":"model_not_found","message":"分组 default 下模型 x 无可用渠道"}}', '没有这个模型', false],
  ['{"error":{"message":"Not found the model moonshot-v2 or Permission denied"}}', '没有这个模型', false],
  ['{"error":{"type":"not_found_error","message":"model: sonnet-x"}}', '没有这个模型', false],
  ['{"error":{"message":"Your account has not activated the model doubao-x."}}', '没有这个模型', false],
  ['{"error":{"message":"Invalid model input: image_url is not supported"}}', '', false],
  ['{"error":{"message":"The input token count (1200000) exceeds the maximum number of tokens"}}', '', true],
  ['rpc error: code = DeadlineExceeded desc = context deadline exceeded', '超时', false],
  ["Invalid schema for function 'f': In context=('properties', 'a'), array schema missing items", '参数定义', false],
  ["{'loc': 'body'} In context=('properties',): too long", '参数定义', false],
  ['<html><title>404 Not Found</title></html>', '', false],
  ['{"detail":"Not Found"}', '', false],
  ['{"error":{"message":"Rate limit: 60 requests in a window of 60 s exceeded"}}', '', false],
  ["This model's maximum context length is 8192 tokens.", '', true],
  ['the request exceeds the available context', '', true],
  ['输入文本长度超过限制', '', true],
  ['Invalid parameter: input length 50000 exceeds the maximum of 32768', '', true],
])('a refusal is explained by its own words: %s', (refusal, hint, isFull) => {
  expect(refusalHint('https://api.openai.com/v1', refusal)).toEqual(hint ? expect.stringContaining(hint) : '')
  // A full window gets no text from `refusalHint`, so it is checked apart, on the same words.
  expect(says(refusal, 'window full')).toBe(isFull)
})

// A spent account answering 401 must be told so before the advice about a wrong key is reached.
test.each([
  [404, '{"error":{"message":"This model is only supported in v1/responses"}}', ''],
  [403, '{"error":{"message":"Country, region, or territory not supported"}}', ''],
  [404, '{"detail":"Not Found"}', '接口地址可能填错'],
  [403, '<html>Forbidden</html>', '接口地址可能填错'],
  [504, '<html><h1>504 Gateway Time-out</h1></html>', '网关等待模型回答超时'],
  [402, '{"error":{"message":"Insufficient Balance"}}', '账户的余额或额度已用完'],
  [403, '{"error":{"message":"用户额度不足"}}', '账户的余额或额度已用完'],
  [401, '{"error":{"message":"该令牌额度已用尽"}}', '账户的余额或额度已用完'],
  [400, 'auto tool choice requires --tool-call-parser', '这个模型的推理服务没有开启「自动工具调用」'],
  [400, 'bad request', 'HTTP 400 可能因接口不支持 tools'],
])('only what may be wrong is blamed: %s %s', (status, body, hint) => {
  // Without `withTools`, both rows with status 400 would come back with no hint.
  const message = httpErrorMessage({ status, body, baseURL: 'https://api.example/v1', withTools: true })
  expect(message).toEqual(hint ? expect.stringContaining(`（提示：${hint}`) : expect.not.stringContaining('提示'))
})

// `{"code":1}` holds no sentence and starts with a brace, so the message goes from the status
// straight to the advice, without a colon.
test.each([
  [
    'too many people',
    429,
    '{"error":{"message":"Rate limit reached"}}',
    /^接口返回 HTTP 429：Rate limit reached\n（提示：模型接口繁忙，/,
  ],
  ['a text', 429, 'Too Many Requests', /^接口返回 HTTP 429：Too Many Requests\n（提示：模型接口繁忙，/],
  ['no words', 429, '{"code":1}', /^接口返回 HTTP 429\n（提示：模型接口繁忙，/],
  [
    'a spent account',
    429,
    '{"error":{"code":"insufficient_quota","message":"exceeded"}}',
    /：exceeded\n（提示：账户的余额或额度已用完/,
  ],
  ['a server under load', 503, '{"error":"overloaded"}', /（HTTP 503）：overloaded\n（说明：/],
])('whoever meets a limit reads a sentence with advice: %s', (_what, status, body, message) => {
  const told = httpErrorMessage({ status, body, baseURL: 'https://api.example/v1' })
  expect(told).toMatch(message)
  // The patterns leave the end of the message open, so raw JSON further on would slip past them.
  expect(told).not.toContain('{')
})
