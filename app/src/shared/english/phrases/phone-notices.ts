/** What robots tell a phone past the chat, as the application begins or ends. */
import type { Forms } from '../phrase'

export const phoneNotices: Forms = [
  [
    '本群已解散，重新启用之前不再接收任务。',
    'This team was dissolved. It takes no more tasks until it is enabled again.',
  ],
  ['本群已删除，不再接收任务。', 'This team was deleted. It takes no more tasks.'],
  ['本管理群已删除，不再接收目标。', 'This management group was deleted. It takes no more goals.'],
  [
    '软件正在退出，目标还没有派发。下次打开软件后，请重新发送。',
    'The application is closing before the goal was handed out. Please send it again once it is open.',
  ],
  [
    '软件正在退出，「{text}」已中断。下次打开软件后，回复「继续执行」即从中断处继续。',
    'The application is closing, and "{1}" is interrupted. Once it is open again, reply "continue" to go on from there.',
  ],
  [
    '多Agent群「{name}」：软件正在退出，「{text}」已中断。下次打开软件后，回复「继续执行」即从中断处继续。',
    'Team "{1}": The application is closing, and "{2}" is interrupted. Once it is open again, reply "continue" to go on from there.',
  ],
  // The goal, above what the chat says of it too.
  ['多Agent群「{name}」：「{text}」', 'Team "{1}": "{2}"'],
  ['「{text}」', '"{1}"'],
]
