/** The disk has refused what tasks have done, and the application is about to end with it. */
import type { MessageBox } from '../../shell/contract'
import type { Log } from '../../system/common'
import { errorText } from '../../system/util'

type Ask = (box: MessageBox) => Promise<number | undefined>

const BOX: MessageBox = {
  kind: 'warning',
  title: '任务记录还没有保存',
  message: '有任务记录还没有保存到磁盘，现在退出会丢失',
  detail: '通常是磁盘已满：请先腾出一些空间，再点「重试保存」。',
  buttons: ['重试保存', '不保存并退出'],
  defaultButton: 0,
  cancelButton: 0,
}

/** Returns as soon as all is stored, or the user gives it up. */
export async function askToMakeRoom(run: { flushSave(): boolean }, ask: Ask, log: Log): Promise<void> {
  if (process.argv.includes('--headless')) return
  try {
    while (!run.flushSave()) if ((await ask(BOX)) !== 0) return
  } catch (error) {
    log(`[main] 退出前无法询问未保存的任务记录：${errorText(error)}`)
  }
}
