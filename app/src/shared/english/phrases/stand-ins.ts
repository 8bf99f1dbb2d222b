/** What the platform writes where somebody's own words mostly stand: a name, a note, a message of the makers. */
import type { Form, Forms } from '../phrase'
import { presetRules } from './preset-rules'

export const standIns: Forms = [
  ['手动模式', 'Manual'],
  ['手动组合', 'By hand'],
  ['本地直呼（未调用模型）', 'Local command (no model)'],
  ['本地直呼 · 0 token', 'Local command · 0 tokens'],
  ['默认模型', 'Default model'],
  ['🖼️ 生图', '🖼️ Pictures'],
  ['🎬 生视频', '🎬 Videos'],

  ['官方消息', 'Official news'],
  [
    'Oltrane 有更新版本（最新 v{name}，本机 v{name}）。用户根据需要去官网下载安装更新版本，会有更好的服务体验。',
    'There is a newer Oltrane (latest v{1}, yours v{2}). Download and install it from the web site whenever you like.',
  ],

  ...presetRules,
  // The rule knows only the words of its example.
  ...presetRules.map(([chinese, english]): Form => [`例：「{name}」。${chinese}`, `Example: "{1}". ${english}`]),
]
