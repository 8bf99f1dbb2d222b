/**
 * Ready-made rules for scripts that skills are known to carry. A row exists only where the sentence alone says what to
 * do and with which arguments; whatever needs understanding goes to a model.
 */
import nodePath, { type PlatformPath } from 'node:path'
import type { LocalCommand } from '../../shared/settings'
import { SCREEN_RECORDER } from '../guard/known-skills'

export const PRESET_FOLDER = 'scripts'

interface PresetRule extends LocalCommand {
  /** Relative to the skill's folder. */
  matchScript: string
  name: string
}

const MINUTE = 60_000

/** One of the verbs must come soon, so that a sentence that only mentions a file doesn't match. */
const lead = (...verbs: string[]): string => `(?=[\\s\\S]{0,30}?(?:${verbs.join('|')}))`

/** Between the words of a command: little, and within one sentence. */
const GAP = '[^\\r\\n，。]{0,12}?'
const ADDRESS = `(https?://[^\\s"'，。；]+)`

/** The rows for the paths of a system. */
export function presetRules(path: PlatformPath = nodePath): PresetRule[] {
  const isWindows = path.sep === '\\'
  const root = isWindows ? '[A-Za-z]:\\\\' : '(?<![\\w:/.])/'
  const file = (endings: string) => `(${root}[^\\r\\n"]*?\\.(?:${endings}))(?![a-z])`
  const P_WORD = file('docx?')
  const P_PDF = file('pdf')
  const P_DOC_ANY = file('docx?|xlsx?|pdf|md|html?')
  const P_DIR = `(${root}[^\\r\\n"，。]{2,120}?)"?\\s*(?:文件夹|目录)?[里中下内]?的`
  const example = (name: string) => path.join(isWindows ? 'D:\\资料' : '/资料', name)
  const output = (name: string) => `{outDir}${path.sep}${name}`
  const row = (script: string, name: string, minutes: number, rule: Omit<LocalCommand, 'timeoutMs'>): PresetRule => ({
    matchScript: `${PRESET_FOLDER}/${script}`,
    name: `${name}（本地直呼）`,
    timeoutMs: minutes * MINUTE,
    ...rule,
  })

  return [
    row(SCREEN_RECORDER.entryScript, '定时录屏', 30, {
      pattern: '^(?:请|帮我|开始|现在|\\s)*(?:录屏|录制屏幕|屏幕录制)\\s*(\\d{1,3})\\s*秒',
      argsTemplate: ['record', '--seconds', '{1}', '--foreground', '--out', '{outDir}'],
      note: '例：「录屏 30 秒」。录制指定秒数，把视频放入输出目录；剪辑与配音仍需模型。',
    }),
    row(SCREEN_RECORDER.entryScript, '停止录屏', 10, {
      pattern: '^(?:请|帮我|现在|\\s)*(?:停止|结束)(?:录屏|录制屏幕|屏幕录制)',
      argsTemplate: ['stop', '--out', '{outDir}'],
      note: '例：「停止录屏」。结束正在进行的录制并交付 MP4 文件；剪辑与配音仍需模型。',
    }),
    row('word_to_ppt.py', 'Word 转 PPT', 15, {
      pattern: `${P_WORD}${GAP}(?:转换?|做|生成)[成为]?\\s*(?:pptx?|幻灯片|演示文稿)`,
      argsTemplate: ['--input', '{1}', '--out-dir', '{outDir}'],
      note: `例：「把 ${example('方案.docx')} 转成 PPT」。按标题层级生成幻灯片；提炼与改写内容仍需模型。`,
    }),
    row('pdf_tools.py', 'PDF 提取文字', 10, {
      pattern: `${lead('提取', '导出', '抽取')}[\\s\\S]{0,30}?${P_PDF}${GAP}(?:文字|文本)`,
      argsTemplate: ['text', '--input', '{1}', '--output', output('提取文字_{date}.docx')],
      note: `例：「提取 ${example('招标文件.pdf')} 的文字」。把文字存为 Word 文档；总结与校对仍需模型。`,
    }),
    row('pdf_tools.py', 'PDF 提取图片', 10, {
      pattern: `${lead('提取', '导出', '抽取')}[\\s\\S]{0,30}?${P_PDF}${GAP}图片`,
      argsTemplate: ['images', '--input', '{1}', '--out-dir', output('PDF图片')],
      note: `例：「提取 ${example('招标文件.pdf')} 里的图片」。导出全部图片；挑选与说明图片仍需模型。`,
    }),
    row('pdf_tools.py', 'PDF 按页拆分', 10, {
      pattern: `${P_PDF}"?\\s*按(?:页码)?\\s*第?\\s*(\\d[\\d,\\-\\s]{0,60}?)\\s*页?\\s*(?:拆分|拆开|分割)`,
      argsTemplate: ['split', '--input', '{1}', '--pages', '{2}', '--out-dir', '{outDir}'],
      note: `例：「把 ${example('招标文件.pdf')} 按 1-3,4-10 页拆分」。每个页码范围得到一个文件；按章节拆分仍需模型。`,
    }),
    row('web_to_docx.py', '网页存为 Word', 10, {
      pattern: `${ADDRESS}["'，\\s]+${GAP}(?:保存|另存|存|转换?|导出)[成为]\\s*(?:word|docx)`,
      argsTemplate: ['--url', '{1}', '--output', output('网页_{date}.docx')],
      note: '例：「把 https://example.com/news 保存为 Word」。抓取网页正文存为文档；摘要与翻译仍需模型。',
    }),
    row('rebuild_tables.py', '重建表格', 15, {
      pattern: `${lead('重建', '还原', '重制')}[\\s\\S]{0,30}?${P_DOC_ANY}${GAP}表格`,
      argsTemplate: ['--input', '{1}', '--output', output('表格_{date}.docx')],
      note: `例：「重建 ${example('清单.xlsx')} 里的表格」。把全部表格放入新的 Word 文档；填写与核对数据仍需模型。`,
    }),
    row('images_to_docx.py', '图片合成 Word', 15, {
      pattern: `${P_DIR}${GAP}(?:图片|照片)${GAP}(?:合成|生成|做成|汇总成|整理成)${GAP}(?:word|docx)`,
      argsTemplate: ['--images', '{1}', '--output', output('图片文档_{date}.docx')],
      note: `例：「把 ${example('现场照片')} 里的图片合成 Word」。按文件名顺序排入文档；图注与说明仍需模型。`,
    }),
    row('extract_docx_images.py', 'Word 提取图片', 10, {
      pattern: `${lead('提取', '导出', '抽取')}[\\s\\S]{0,30}?${P_WORD}${GAP}图片`,
      argsTemplate: ['--input', '{1}', '--out-dir', output('Word图片')],
      note: `例：「提取 ${example('方案.docx')} 里的图片」。导出全部图片；挑选与说明图片仍需模型。`,
    }),
    row('vector_kb.py', 'Markdown 加入向量库', 30, {
      pattern: `${P_DIR}\\s*(?:markdown|md)${GAP}(?:加入|导入|添加到|写入)${GAP}向量(?:知识)?库`,
      argsTemplate: ['add', '--source', '{1}', '--store', output('向量知识库')],
      note: `例：「把 ${example('笔记')} 里的 Markdown 加入向量知识库」。切分并写入向量库；问答仍需模型。`,
    }),
  ]
}

export const PRESET_RULES: readonly PresetRule[] = presetRules()
