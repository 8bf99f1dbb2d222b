/**
 * Before any service reads its records, it must be clear whose they are. Where their key doesn't open, the user is told
 * why, and nothing is written until they have chosen to start empty.
 */
import type { AppWindow, EmptyWindow, MessageBox } from '../../shell/contract'
import type { Log, SecretProtector } from '../../system/common'
import { bringBack, findOpenable, forget, gatherReplaced, keyOf, startEmpty } from '../../system/set-aside'
import { type ClosedRecord, closedText } from '../../system/storage'
import { errorText } from '../../system/util'
import { openStartWindow } from './start-window'

interface RecordsAtStart {
  userDataDir: string
  protector: SecretProtector
  log: Log
  ask(box: MessageBox): Promise<number>
}

/** Answers false when the user would rather quit. */
export async function settleRecords({ userDataDir, protector, log, ask }: RecordsAtStart): Promise<boolean> {
  try {
    gatherReplaced(userDataDir, protector)
  } catch (error) {
    log(`[main] earlier records can't be gathered now: ${errorText(error)}`)
  }
  for (;;) {
    const key = keyOf(userDataDir, protector)
    const aside = findOpenable(userDataDir, protector)
    if (aside && (key.state !== 'open' || (await wantsBack(ask)))) {
      bringBack(userDataDir, aside, key.state === 'open' ? 'open' : 'closed')
      log(`[main] records are back from ${aside}`)
      continue
    }
    if (aside) forget(userDataDir, aside)
    if (key.state !== 'closed') return true

    log(`[main] records can't be opened: ${key.reason}`)
    const answer = await ask(closedBox(key.reason))
    if (answer === 2) return false
    if (answer === 1) await tryEmpty(userDataDir, protector, ask)
  }
}

const closedBox = (reason: string): MessageBox => ({
  kind: 'warning',
  title: '数据打不开',
  message: '这里已有的数据现在打不开，所以软件没有继续启动',
  detail: [
    reason,
    '数据只能由加密它们的账户在原来的电脑上打开。如果数据文件夹是从别处复制来的，请用原来的账户登录，或把原来的密钥文件放回后重试。',
    '也可以从空白开始：已有的数据会另外保留，密钥恢复后可以换回。',
  ].join('\n\n'),
  buttons: ['重试', '从空白开始', '退出'],
})

async function tryEmpty(userDataDir: string, protector: SecretProtector, ask: RecordsAtStart['ask']): Promise<void> {
  try {
    startEmpty(userDataDir, protector)
  } catch (error) {
    await ask({
      kind: 'error',
      title: '数据打不开',
      message: '现在还不能从空白开始',
      detail: errorText(error),
      buttons: ['返回'],
    })
  }
}

const wantsBack = async (ask: RecordsAtStart['ask']): Promise<boolean> =>
  (await ask({
    kind: 'info',
    title: '原来的数据可以打开了',
    message: '以前打不开、另外保留的数据现在可以打开了。要换回吗？',
    detail: '没有选用的那一份仍会保留在数据文件夹里。',
    buttons: ['换回原来的数据', '继续用现在的数据'],
  })) === 0

/** Asks in a window of its own, which `close` ends; it answers whether there was one. */
export function questionsAtStart(userDataDir: string, empty: Promise<EmptyWindow>, log: Log) {
  let window: AppWindow | undefined
  let isDone = false
  return {
    async ask(box: MessageBox): Promise<number> {
      if (!window) {
        window = await openStartWindow({ userDataDir, empty, onClosed: () => isDone || process.exit(0) })
        log('[main] window created for a question')
      }
      return window.messageBox(box)
    },
    async close(): Promise<boolean> {
      isDone = true
      await window?.close()
      return window !== undefined
    },
  }
}

/** Single records that were refused or damaged keep nobody from the rest. */
export async function tellClosedRecords(window: AppWindow, closed: readonly ClosedRecord[]): Promise<void> {
  if (closed.length === 0) return
  await window.messageBox({
    kind: 'warning',
    title: '部分数据打不开',
    message: '有些数据现在打不开，暂时看不到',
    detail: [...new Set(closed.map(closedText))].join('\n'),
    buttons: ['知道了'],
  })
}
