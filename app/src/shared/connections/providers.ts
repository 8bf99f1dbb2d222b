/**
 * Where well-known providers answer OpenAI-compatible requests. The connection test, its hints and the dialog's presets
 * read this one table.
 */
export const ZHIPU_API_PAAS = 'https://open.bigmodel.cn/api/paas/v4'
export const ZHIPU_API_CODING = 'https://open.bigmodel.cn/api/coding/paas/v4'

export const PROVIDER_ADDRESSES = {
  zhipuPaas: ZHIPU_API_PAAS,
  zhipuCoding: ZHIPU_API_CODING,
  deepseek: 'https://api.deepseek.com/v1',
  openai: 'https://api.openai.com/v1',
  qwen: 'https://dashscope.aliyuncs.com/compatible-mode/v1',
  kimi: 'https://api.moonshot.cn/v1',
  ollama: 'http://127.0.0.1:11434/v1',
} as const

/** What the page receives in place of a stored key, and sends back when the key was left alone. */
export const MASKED_KEY = '******'

/** In tokens, for models of which nobody has said more. */
export const DEFAULT_CONTEXT_WINDOW = 128_000
export const MAX_CONTEXT_WINDOW = 4_000_000
