/** What the three ways to run a tool have in common. */
import type { Readable } from 'node:stream'
import type { ToolInvokeResult } from '../../shared/tools'
import { printedText } from '../../system/encodings'
import { truncate } from '../../system/util'

export interface InvokeContext {
  workDir?: string
  taskId?: string | null
  /** Who calls, also for the audit log: "agent", "flow", "flow-test" or "test". */
  source?: string
  /** Where files lie that a service sends, for a caller without a folder of its own. */
  filesDir?: string
  /** Ends a running script or request. */
  signal?: AbortSignal
}

const SHOWN_CHARS = 8000

export const STOPPED = '工具调用已被停止'

export const failure = (error: string, more?: Partial<ToolInvokeResult>): ToolInvokeResult => ({
  success: false,
  error,
  ...more,
})

export const cut = (text: string): string => truncate(text, SHOWN_CHARS, '\n…（已截断）')

export const secondsOf = (ms: number): number => Math.round(ms / 1000)

/** Collects what a program prints until there is so much of it. What comes later is read and dropped. */
export function beginningOf(stream: Readable, maxChars: number): () => string {
  const chunks: Buffer[] = []
  let room = 3 * maxChars
  stream.on('data', (chunk: Buffer) => {
    if (room > 0) chunks.push(chunk)
    room -= chunk.length
  })
  return () => printedText(Buffer.concat(chunks), true)
}
