/**
 * Ready-made rules for scripts that skills are known to carry. A row exists only where the sentence alone says what to
 * do and with which arguments; whatever needs understanding goes to a model.
 */
import nodePath, { type PlatformPath } from 'node:path'
import type { LocalCommand } from '../../shared/settings'
import { bilingual } from '../../system/user-language'
import { SCREEN_RECORDER } from '../guard/known-skills'

export const PRESET_FOLDER = 'scripts'

interface PresetRule extends LocalCommand {
  /** Relative to the skill's folder. */
  matchScript: string
  name: string
}

const MINUTE = 60_000

/** One of the verbs must come soon, so that a sentence that only mentions a file doesn't match. */
const lead = (...verbs: string[]): string => `(?=[\\s\\S]{0,30}?(?:${verbs.join('|')}))[\\s\\S]{0,30}?`

/** Between the words of a Chinese command: little, and within one sentence. */
const GAP = '[^\\r\\n，。]{0,12}?'
const ADDRESS = `(https?://[^\\s"'，。；]+)`

/** English puts the verb first. Such a command is the whole request. */
const begun = (words: string): string => `(?<=^(?:please )?${words}[^\\r\\n]*)`
const END = '["\\s.!]*$'

const TAKE = '(?:extract|export|get|save) (?:all )?(?:the )?'
const PICTURES = '(?:pictures|images|photos)'
const FROM = ' (?:of|from|in) '
const MAKE = '(?:convert|turn|change|make|save|put|add|combine)'

/** The rows for the paths of a system. Their patterns know both languages. */
export function presetRules(path: PlatformPath = nodePath, lang = 'zh'): PresetRule[] {
  const isWindows = path.sep === '\\'
  const root = isWindows ? '[A-Za-z]:\\\\' : '(?<![\\w:/.])/'
  const file = (endings: string) => `(${root}[^\\r\\n"]*?\\.(?:${endings}))(?![a-z])`
  const P_WORD = file('docx?')
  const P_PDF = file('pdf')
  const P_DOC_ANY = file('docx?|xlsx?|pdf|md|html?')
  const P_DIR = `(${root}[^\\r\\n"，。]{2,120}?)"?\\s*`
  const INSIDE = '(?:文件夹|目录)?[里中下内]?的'
  const inLang = (chinese: string, english: string) => (lang === 'en' ? english : chinese)
  const example = (chinese: string, english: string) =>
    path.join(isWindows ? 'D:\\' : '/', inLang('资料', 'files'), inLang(chinese, english))
  const output = (chinese: string, english: string) => `{outDir}${path.sep}${inLang(chinese, english)}`
  /** What is in a file: the Chinese words stand on both sides of its path, the English ones before it. */
  const contentOf = (place: string, [before, after]: [string, string], english: string) =>
    `(?:${before}|^(?:please )?${english}${FROM}"?)${place}(?:${GAP}${after}|${begun(english + FROM)}${END})`
  const row = (
    script: string,
    name: string,
    minutes: number,
    {
      sentence,
      purpose,
      ...rule
    }: Pick<LocalCommand, 'pattern' | 'argsTemplate'> & Record<'sentence' | 'purpose', string>,
  ): PresetRule => ({
    matchScript: `${PRESET_FOLDER}/${script}`,
    name: `${name}（本地直呼）`,
    timeoutMs: minutes * MINUTE,
    note: `例：「${sentence}」。${purpose}`,
    ...rule,
  })
  const EXTRACT = lead('提取', '导出', '抽取')
  const word = example('方案.docx', 'plan.docx')
  const pdf = example('招标文件.pdf', 'tender.pdf')
  const list = example('清单.xlsx', 'list.xlsx')
  const photos = example('现场照片', 'site photos')
  const notes = example('笔记', 'notes')

  return [
    row(SCREEN_RECORDER.entryScript, '定时录屏', 30, {
      pattern:
        '^(?:(?:请|帮我|开始|现在|\\s)*(?:录屏|录制屏幕|屏幕录制)\\s*(?=\\d+\\s*秒)|' +
        '(?:please )?record (?:my|the) screen for (?=\\d+ ?s(?:ec(?:onds?)?)?[\\s.!]*$))(\\d{1,3})(?!\\d)',
      argsTemplate: ['record', '--seconds', '{1}', '--foreground', '--out', '{outDir}'],
      sentence: inLang('录屏 30 秒', 'Record my screen for 30 seconds'),
      purpose: '录制指定秒数，把视频放入输出目录；剪辑与配音仍需模型。',
    }),
    row(SCREEN_RECORDER.entryScript, '停止录屏', 10, {
      pattern:
        '^(?:请|帮我|现在|\\s)*(?:停止|结束)(?:录屏|录制屏幕|屏幕录制)|' +
        `^(?:please )?(?:stop|end) (?:(?:the )?(?:screen )?recording|recording (?:my|the) screen)${END}`,
      argsTemplate: ['stop', '--out', '{outDir}'],
      sentence: inLang('停止录屏', 'Stop recording'),
      purpose: '结束正在进行的录制并交付 MP4 文件；剪辑与配音仍需模型。',
    }),
    row('word_to_ppt.py', 'Word 转 PPT', 15, {
      pattern:
        `${P_WORD}(?:${GAP}(?:转换?|做|生成)[成为]?\\s*(?:pptx?|幻灯片|演示文稿)|` +
        `${begun(MAKE)}"? (?:in)?to (?:an? )?(?:pptx?|power ?point|slides|presentation)${END})`,
      argsTemplate: ['--input', '{1}', '--out-dir', '{outDir}'],
      sentence: inLang(`把 ${word} 转成 PPT`, `Turn ${word} into slides`),
      purpose: '按标题层级生成幻灯片；提炼与改写内容仍需模型。',
    }),
    row('pdf_tools.py', 'PDF 提取文字', 10, {
      pattern: contentOf(P_PDF, [EXTRACT, '(?:文字|文本)'], `${TAKE}text`),
      argsTemplate: ['text', '--input', '{1}', '--output', output('提取文字_{date}.docx', 'Text_{date}.docx')],
      sentence: inLang(`提取 ${pdf} 的文字`, `Extract the text from ${pdf}`),
      purpose: '把文字存为 Word 文档；总结与校对仍需模型。',
    }),
    row('pdf_tools.py', 'PDF 提取图片', 10, {
      pattern: contentOf(P_PDF, [EXTRACT, '图片'], TAKE + PICTURES),
      argsTemplate: ['images', '--input', '{1}', '--out-dir', output('PDF图片', 'PDF pictures')],
      sentence: inLang(`提取 ${pdf} 里的图片`, `Extract the pictures from ${pdf}`),
      purpose: '导出全部图片；挑选与说明图片仍需模型。',
    }),
    row('pdf_tools.py', 'PDF 按页拆分', 10, {
      pattern:
        `${P_PDF}"?\\s*(?:按(?:页码)?\\s*第?|${begun('split')}(?:in)?to pages|by pages)\\s*(\\d[\\d,\\-\\s]{0,60}?)` +
        `\\s*(?:页?\\s*(?:拆分|拆开|分割)|${begun('split')}${END})`,
      argsTemplate: ['split', '--input', '{1}', '--pages', '{2}', '--out-dir', '{outDir}'],
      sentence: inLang(`把 ${pdf} 按 1-3,4-10 页拆分`, `Split ${pdf} into pages 1-3,4-10`),
      purpose: '每个页码范围得到一个文件；按章节拆分仍需模型。',
    }),
    row('web_to_docx.py', '网页存为 Word', 10, {
      pattern:
        `${ADDRESS}["'，\\s]+(?:${GAP}(?:保存|另存|存|转换?|导出)[成为]\\s*(?:word|docx)|` +
        `${begun(MAKE)}(?:as|to|into) (?:an? )?(?:word|docx)(?: document| file)?${END})`,
      argsTemplate: ['--url', '{1}', '--output', output('网页_{date}.docx', 'Web page_{date}.docx')],
      sentence: inLang('把 https://example.com/news 保存为 Word', 'Save https://example.com/news as Word'),
      purpose: '抓取网页正文存为文档；摘要与翻译仍需模型。',
    }),
    row('rebuild_tables.py', '重建表格', 15, {
      pattern: contentOf(
        P_DOC_ANY,
        [lead('重建', '还原', '重制'), '表格'],
        '(?:rebuild|restore) (?:all )?(?:the )?tables',
      ),
      argsTemplate: ['--input', '{1}', '--output', output('表格_{date}.docx', 'Tables_{date}.docx')],
      sentence: inLang(`重建 ${list} 里的表格`, `Rebuild the tables in ${list}`),
      purpose: '把全部表格放入新的 Word 文档；填写与核对数据仍需模型。',
    }),
    row('images_to_docx.py', '图片合成 Word', 15, {
      pattern:
        `${P_DIR}(?:${INSIDE}${GAP}(?:图片|照片)${GAP}(?:合成|生成|做成|汇总成|整理成)${GAP}(?:word|docx)|` +
        `${begun(`${MAKE} (?:all )?(?:the )?${PICTURES}${FROM}`)}(?:in)?to (?:an? |one )?(?:word|docx)(?: document| file)?${END})`,
      argsTemplate: ['--images', '{1}', '--output', output('图片文档_{date}.docx', 'Pictures_{date}.docx')],
      sentence: inLang(`把 ${photos} 里的图片合成 Word`, `Put the pictures in ${photos} into a Word document`),
      purpose: '按文件名顺序排入文档；图注与说明仍需模型。',
    }),
    row('extract_docx_images.py', 'Word 提取图片', 10, {
      pattern: contentOf(P_WORD, [EXTRACT, '图片'], TAKE + PICTURES),
      argsTemplate: ['--input', '{1}', '--out-dir', output('Word图片', 'Word pictures')],
      sentence: inLang(`提取 ${word} 里的图片`, `Extract the pictures from ${word}`),
      purpose: '导出全部图片；挑选与说明图片仍需模型。',
    }),
    row('vector_kb.py', 'Markdown 加入向量库', 30, {
      pattern:
        `${P_DIR}(?:${INSIDE}\\s*(?:markdown|md)${GAP}(?:加入|导入|添加到|写入)${GAP}向量(?:知识)?库|` +
        `${begun(`${MAKE} (?:all )?(?:the )?markdown${FROM}`)}(?:in)?to (?:the|a|my) vector (?:store|database|knowledge base)${END})`,
      argsTemplate: ['add', '--source', '{1}', '--store', output('向量知识库', 'Vector store')],
      sentence: inLang(`把 ${notes} 里的 Markdown 加入向量知识库`, `Add the Markdown in ${notes} to the vector store`),
      purpose: '切分并写入向量库；问答仍需模型。',
    }),
  ]
}

export const PRESET_RULES: readonly PresetRule[] = presetRules()
const ENGLISH_RULES: readonly PresetRule[] = presetRules(nodePath, 'en')

/** Every list of skills asks for them, once for each skill. */
export const offeredPresets = (): readonly PresetRule[] => bilingual(PRESET_RULES, ENGLISH_RULES)
