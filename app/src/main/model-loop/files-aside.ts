/**
 * Files and scripts for work that will most likely do without them. Described in full they would cost more than a short
 * request with its answer, so the model hears of them in a few words, and how to work with files with the first result.
 */
import { HOW_TO_READ } from './platform'
import type { StepFunction } from './work'
import { workFolder } from './work-folder'

const BRIEF: Record<string, { description: string; properties: object; required: string[] }> = {
  save_file: {
    description: '把文本保存为任务文件夹里的文件（.docx 会排成 Word 文档）',
    properties: { path: { type: 'string' }, content: { type: 'string' } },
    required: ['path', 'content'],
  },
  run_script: {
    description: '运行一个已保存的脚本文件',
    properties: { script: { type: 'string' }, args: { type: 'array', items: { type: 'string' } } },
    required: ['script'],
  },
}

const rules = (): string =>
  '文件只能保存在任务文件夹里，path 只写文件名即可；单次内容不超过约 3000 字，更长的用 append=true 分次追加。' +
  '.xlsx、.pdf、.pptx 要用脚本生成。修改已有文件时按原路径、原文件名保存。' +
  `只为完成任务而写的脚本存到子目录「${workFolder()}」，成果和用户要的脚本直接放在任务文件夹里。` +
  `${HOW_TO_READ}。` +
  '脚本不得安装依赖、扫描整个磁盘、启动 Word 等办公软件，2 分钟内要结束；只能删除或移动任务文件夹和临时文件夹里的文件。' +
  '只报告工具确认过的结果和真实的绝对路径。'

/** `before` is waited for before the first use. */
export function setAside(functions: readonly StepFunction[], before: () => Promise<void>): StepFunction[] {
  let isTold = false
  return functions.map(fn => {
    const { name } = fn.definition.function
    const { description, ...parameters } = BRIEF[name]!
    return {
      ...fn,
      definition: { type: 'function', function: { name, description, parameters: { type: 'object', ...parameters } } },
      async run(...call) {
        if (isTold) return fn.run(...call)
        await before()
        const result = await fn.run(...call)
        isTold = true
        return { ...result, rules: rules() }
      },
    }
  })
}
