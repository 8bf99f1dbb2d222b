/*
 * Pairs the Chinese texts for creating, listing and switching projects with their English, along
 * with the messages for a missing folder, a bad name or an unknown project.
 */
import type { Phrases } from '../phrase'

/**
 * The angle brackets in "<folder>/<project name>" are shown to the user as they stand and are no
 * slots. "文件夹不存在：" is open at its end: the English keeps a colon and a space so that a path can
 * follow.
 */
export const projects: Phrases = [
  ['创建新文件 / 项目管理', 'New project / Projects'],
  ['选择本地磁盘文件夹（点击「选择」弹出文件夹选择器）', 'Folder on this computer (the button opens a folder dialog)'],
  ['选择文件夹', 'Choose folder'],
  ['选择项目所在文件夹', 'Folder in which to create the project'],
  ['项目名称', 'Project name'],
  [
    '将创建 <文件夹>/<项目名称> 目录；后续该 Agent 任务生成的所有输出文档，默认输出到此项目目录。',
    'Creates the folder <folder>/<project name>. Every document that later tasks produce goes there by default.',
  ],
  ['已创建项目（点击切换）', 'Your projects (click to switch)'],
  ['尚未创建项目', 'No project yet'],
  ['当前', 'Current'],
  ['创建项目文件夹', 'Create project folder'],
  ['项目创建成功', 'Project created'],
  ['已切换项目', 'Switched to the project'],
  ['请选择文件夹并填写项目名称', 'Please choose a folder and enter a project name'],
  ['项目名称包含非法字符', 'The project name holds characters that a folder cannot have'],
  ['文件夹不存在：', 'The folder does not exist: '],
  ['项目不存在', 'The project does not exist'],
]
