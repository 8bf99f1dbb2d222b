/** Connections to well-known providers. The standalone ones need only the key. */
import { PROVIDER_ADDRESSES } from '../../../shared/connections/providers'

/**
 * One entry of the drop-down of quick presets. Several entries may share provider, model and
 * address: the two GLM coding entries differ in key, label, name and standalone.
 */
interface Preset {
  /**
   * Value of the option in the drop-down, so it has to be unique. The provider wouldn't do, since
   * zai-coding-cn stands in two entries.
   */
  key: string
  label: string
  name: string
  /**
   * Needn't be listed in PROVIDERS: the provider field takes free text, and that list merely makes
   * suggestions.
   */
  provider: string
  model: string
  baseURL: string
  /**
   * False marks an entry that goes through the backend. presetsFor leaves it out when isClient is
   * true.
   */
  standalone: boolean
  /**
   * In tokens. Left out where a preset has no window of its own to state; the Ollama entry sets
   * 32_768.
   */
  contextWindow?: number
}

const { zhipuCoding, zhipuPaas, deepseek, openai, qwen, kimi, ollama } = PROVIDER_ADDRESSES

/**
 * The order here is the order in the drop-down, because filtering keeps it. With isClient false
 * all eight entries are offered, with isClient true seven, as zai-coding-cn-harness drops out.
 */
const PRESETS: Preset[] = [
  {
    key: 'zai-coding-cn',
    label: '智谱 GLM 编码套餐（独立直连）',
    name: 'GLM 编码套餐（glm-4.7）',
    provider: 'zai-coding-cn',
    model: 'glm-4.7',
    baseURL: zhipuCoding,
    standalone: true,
  },
  {
    key: 'zai-coding-cn-harness',
    label: '智谱 GLM 编码套餐（后台同步，密钥已在后台）',
    name: 'GLM 编码套餐（后台同步）',
    provider: 'zai-coding-cn',
    model: 'glm-4.7',
    baseURL: zhipuCoding,
    standalone: false,
  },
  {
    key: 'zai-paas',
    label: '智谱 GLM 普通按量（独立直连）',
    name: 'GLM 普通按量（glm-4.5）',
    provider: 'glm',
    model: 'glm-4.5',
    baseURL: zhipuPaas,
    standalone: true,
  },
  {
    key: 'deepseek',
    label: 'DeepSeek 官方',
    name: 'DeepSeek 官方（deepseek-chat）',
    provider: 'deepseek-official',
    model: 'deepseek-chat',
    baseURL: deepseek,
    standalone: true,
  },
  {
    key: 'openai',
    label: 'OpenAI',
    name: 'OpenAI（gpt-4o）',
    provider: 'openai',
    model: 'gpt-4o',
    baseURL: openai,
    standalone: true,
  },
  {
    key: 'qwen',
    label: '通义千问',
    name: '通义千问（qwen-plus）',
    provider: 'qwen',
    model: 'qwen-plus',
    baseURL: qwen,
    standalone: true,
  },
  {
    key: 'kimi',
    label: 'Kimi',
    name: 'Kimi（kimi-latest）',
    provider: 'kimi',
    model: 'kimi-latest',
    baseURL: kimi,
    standalone: true,
  },
  {
    key: 'ollama',
    label: 'Ollama 本地（OpenAI 兼容，无需后台）',
    name: 'Ollama 本地',
    provider: 'ollama',
    model: 'qwen2.5:7b',
    baseURL: ollama,
    standalone: true,
    contextWindow: 32_768,
  },
]

/** The client edition calls every model itself. */
export const presetsFor = (isClient: boolean): Preset[] => PRESETS.filter(({ standalone }) => standalone || !isClient)

/** What the provider field suggests. */
export const PROVIDERS: [id: string, label: string][] = [
  ['zai-coding-cn', '智谱 GLM 编码套餐'],
  ['glm', '智谱 GLM（普通按量）'],
  ['deepseek-official', 'DeepSeek 官方'],
  ['openai', 'OpenAI 兼容'],
  ['deepseek', 'DeepSeek(OpenAI兼容)'],
  ['ollama', 'Ollama 本地'],
]
