/** Where tasks leave their files, and what models are told about it. */
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { ensureDir } from '../util'
import type { RunDependencies } from './dependencies'
import type { LiveTask } from './records'

type Projects = Pick<RunDependencies, 'projects'>

/** Where output goes while no project is chosen. */
export const defaultOutDir = (): string => tryEnsureDir(join(homedir(), 'Documents', 'Oltrane输出文件'))

export const projectRootDir = ({ projects }: Projects): string => projects.current()?.dir || defaultOutDir()

/** The folder that a round writes into; it may have been deleted since the last one. */
export const taskWorkDir = (deps: Projects, task?: Pick<LiveTask, 'projectDir'>): string =>
  tryEnsureDir(task?.projectDir || projectRootDir(deps))

/** What keeps a folder from being made shows as soon as somebody writes into it. */
export function tryEnsureDir(folder: string): string {
  try {
    return ensureDir(folder)
  } catch {
    return folder
  }
}

/** The path of a folder that doesn't exist yet, named after the request and the time. */
export function newTaskFolder(root: string, request: string, now = new Date()): string {
  const name = safeFolderName(request, now)
  let folder = join(root, name)
  for (let number = 2; existsSync(folder); number++) folder = join(root, `${name}_${number}`)
  return folder
}

export function safeFolderName(request: string, now = new Date()): string {
  const text = request
    .replace(/[\\/:*?"<>|\u0000-\u001f]+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 40)
    // The cut may have gone through an emoji.
    .replace(/[\uD800-\uDBFF]$/, '')
  const two = (value: number) => String(value).padStart(2, '0')
  const date = `${now.getFullYear()}${two(now.getMonth() + 1)}${two(now.getDate())}`
  return `${text || '任务'}_${date}_${two(now.getHours())}${two(now.getMinutes())}${two(now.getSeconds())}`
}

export const fileOutputRuleText = (outDir: string): string =>
  [
    `1) 所有新建/生成的文件（Word、PPT、Excel、PDF 等）必须保存到本任务输出目录：${outDir} 。该目录已存在；` +
      '如需子目录，请先在其中创建。严禁保存到此目录以外的任何位置，目录外的路径会被软件拒绝。',
    '1-补) 调用 save_file 时，path 可以只写文件名（例如「技术标.docx」），软件会自动放进上述输出目录。' +
      '不要为了“保险”而手写一长串目录：多一个空格、一个不可见字符，或把全角标点写成半角，都会变成另一个不存在的目录而被拒绝。',
    '2) 成果文件使用简短、固定的文件名，不带时间戳、日期，也不加“副本/修订/v1/v2/第N版”等后缀或序号' +
      '（例如「技术标.docx」「投标文件.docx」），以便后续各轮持续在同一文件上修改。',
    '3) 若本任务此前各轮已生成成果文件（见后文的已有文件清单），本轮必须打开原文件，在原文件上添加或更新内容，' +
      '并按【同一路径、同一文件名】覆盖保存；严禁另存为新文件、严禁改名、严禁写入新的副本。',
    '4) 保存后必须核实文件确实已变化（重新读取，或列出目录核对内容、大小、修改时间），' +
      '再如实报告文件的真实绝对路径；严禁在没有真正保存的情况下声称已保存。',
  ].join('\n')
