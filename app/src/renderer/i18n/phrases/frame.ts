/** The window's frame, what every dialog uses, and messages of the main process that can appear anywhere. */
import type { Phrases } from '.'

export const frame: Phrases = [
  ['独立直连', 'Direct connection'],
  ['后台运行中 :', 'Backend running :'],
  ['后台启动中…', 'Backend starting…'],
  ['后台异常', 'Backend error'],
  ['后台未连接', 'Backend offline'],
  ['正在连接后台…', 'Connecting to the backend…'],
  [
    '客户版：大模型均以「独立直连」方式使用（接口地址与密钥保存在本机，直接调用官方接口，不经后台）。',
    'Client edition: every model is called directly at its provider. Address and key stay on this computer, and no backend takes part.',
  ],
  ['📱 手机已连接', '📱 Phone connected'],
  ['📱 手机连接中…', '📱 Phone connecting…'],
  ['📱 手机未连接', '📱 Phone not connected'],

  ['项目：', 'Project: '],
  ['未创建', 'none'],
  ['知识库：未配置', 'KB: not set'],
  ['知识库：', 'KB: '],
  [' 个 · 关键词', ' · keywords'],
  [' 个 · 向量预热中', ' · vectors warming up'],
  [' 个 · 向量', ' · vectors'],

  ['暂无任务', 'No tasks yet'],
  ['暂无执行过程', 'No process yet'],
  ['该功能尚未提供', 'This is not available yet'],
  ['」功能尚未提供', '" is not available yet'],
  ['Tavrin 界面未加载，请重启软件', 'The Tavrin dialog did not load. Please restart the application.'],
  ['界面内部异常（已记录日志）：', 'Something went wrong in the window (logged): '],
  ['该区域渲染出现异常（已记录日志）：', 'This part could not be drawn (logged): '],
  ['未知错误', 'unknown error'],

  ['取消', 'Cancel'],
  ['确定', 'OK'],
  ['删除', 'Delete'],
  ['保存', 'Save'],
  ['编辑', 'Edit'],
  ['启用', 'Enable'],
  ['停用', 'Disable'],
  ['关闭', 'Close'],
  ['备注', 'Note'],
  ['操作失败', 'That did not work'],
  ['路径为空', 'The path is empty'],
  ['无法打开：', 'Cannot open: '],
  ['仅支持打开 http/https 链接', 'Only http and https addresses can be opened'],
]
