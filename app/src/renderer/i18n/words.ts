/** Replaced only where they are the whole text: inside a longer one such common words may belong to a name or a path. */
export const WORDS: Record<string, string> = {
  文档: 'Documents',
  表格: 'Spreadsheets',
  演示文稿: 'Presentations',
  图片: 'Pictures',
  压缩包: 'Archives',
  '数据/代码': 'Data and code',
  脚本文件: 'Scripts',
  记忆文件: 'Files with rules',
  所有文件: 'All files',
  全部支持的文件: 'All files that can be read',
  选择文件: 'Choose files',
}
