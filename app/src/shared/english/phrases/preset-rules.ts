/** The names of the ready-made local commands, and what their notes say behind the example. */
import type { Phrases } from '../phrase'

/**
 * A name comes first and its note after it. The notes keep one pattern: first what the command
 * does by itself, then which work still needs a model, so that nobody expects a summary or a
 * translation from a local command. The two commands that extract pictures, from a PDF and from
 * Word, share the single note "导出全部图片…", so its English must suit both and names neither format.
 * Some notes lean on the name above them: "Puts them into a document" means the pictures in
 * "Pictures to Word". The ending "（本地直呼）" is "(local command)" throughout, and is part of the text
 * to be matched.
 */
export const presetRules: Phrases = [
  ['定时录屏（本地直呼）', 'Record the screen (local command)'],
  [
    '录制指定秒数，把视频放入输出目录；剪辑与配音仍需模型。',
    'Records for so many seconds and puts the video into the output folder. Cutting and dubbing need a model.',
  ],
  ['停止录屏（本地直呼）', 'Stop recording (local command)'],
  [
    '结束正在进行的录制并交付 MP4 文件；剪辑与配音仍需模型。',
    'Ends the recording and delivers an MP4 file. Cutting and dubbing need a model.',
  ],
  ['Word 转 PPT（本地直呼）', 'Word to slides (local command)'],
  [
    '按标题层级生成幻灯片；提炼与改写内容仍需模型。',
    'Makes slides along the headings. Condensing and rewriting need a model.',
  ],
  ['PDF 提取文字（本地直呼）', 'Text of a PDF (local command)'],
  [
    '把文字存为 Word 文档；总结与校对仍需模型。',
    'Saves the text as a Word document. Summing up and proofreading need a model.',
  ],
  ['PDF 提取图片（本地直呼）', 'Pictures of a PDF (local command)'],
  ['Word 提取图片（本地直呼）', 'Pictures of a Word file (local command)'],
  ['导出全部图片；挑选与说明图片仍需模型。', 'Saves all pictures. Choosing and describing them needs a model.'],
  ['PDF 按页拆分（本地直呼）', 'Split a PDF by pages (local command)'],
  [
    '每个页码范围得到一个文件；按章节拆分仍需模型。',
    'Each range of pages becomes a file. Splitting by chapters needs a model.',
  ],
  ['网页存为 Word（本地直呼）', 'Web page to Word (local command)'],
  [
    '抓取网页正文存为文档；摘要与翻译仍需模型。',
    'Saves the text of the page as a document. Summing up and translating need a model.',
  ],
  ['重建表格（本地直呼）', 'Rebuild tables (local command)'],
  [
    '把全部表格放入新的 Word 文档；填写与核对数据仍需模型。',
    'Puts all tables into a new Word document. Filling in and checking them needs a model.',
  ],
  ['图片合成 Word（本地直呼）', 'Pictures to Word (local command)'],
  [
    '按文件名顺序排入文档；图注与说明仍需模型。',
    'Puts them into a document in the order of their names. Captions need a model.',
  ],
  ['Markdown 加入向量库（本地直呼）', 'Markdown to a vector store (local command)'],
  [
    '切分并写入向量库；问答仍需模型。',
    'Splits the texts and adds them to the store. Answering questions needs a model.',
  ],
]
