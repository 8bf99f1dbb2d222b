/** Tasks: their progress, their resumption and their errors. */
import type { Phrases } from '.'

/**
 * Pairs Chinese phrases about tasks with English ones, some of them pieces around a number: the
 * two for reasoning turn a count of 120 into "🧠 Reasoning (120 chars, click to expand)".
 */
export const tasks: Phrases = [
  [
    '因单次请求达到 20 分钟上限被中断（已自动保存已生成部分）',
    'interrupted at the 20-minute per-request limit (generated part already kept)',
  ],
  ['【软件自动续接 ', '[Auto-resume '],
  [' 次后完成，无需人工点击续接。', ' time(s), with no manual clicking.'],
  ['🧠 思考过程（', '🧠 Reasoning ('],
  ['字，点击展开/收起）', ' chars, click to expand)'],
  ['主载体文件', 'Main file'],
  ['多Agent群团队', 'Multi-Agent Team'],
  ['共', 'total '],
  ['大模型接口返回服务端错误', 'LLM API returned a server error'],
  ['已停止回答', 'Answer stopped'],
  ['Agent：', 'Agent: '],
  ['并行任务：', 'Parallel tasks: '],
]
