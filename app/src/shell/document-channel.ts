/**
 * The main process's end of the way to the window: answers requests and pushes events. There are two of them, one to
 * the page and one to the shell's own part in the window; neither can use the other's.
 */
import type { IpcResult } from '../shared/ipc-result'
import type { Session } from './connection'

interface Context {
  id: number
  uniqueId: string
  name: string
  auxData: { frameId: string; isDefault: boolean }
}

type Delivery = ['answer', id: number, answer: unknown] | ['event', name: string, payload: unknown]

/** Scripts' view of one loaded document. What was meant for an earlier one is never delivered to a later one. */
interface LoadedDocument {
  context: Context
  queue: string[]
  delivering: boolean
}

/** Written down at once: a record may change before it is sent. */
const writeDown = (delivery: Delivery): string => JSON.stringify(delivery)

/** A larger batch would hold the page up for longer than a frame. */
const BATCH = 500

/** In characters. The browser ends when a message takes 100 MB, and a page that gets much at once seems to hang. */
const LONGEST_PIECE = 8_000_000

interface ChannelOptions {
  page: Session
  frameId: string
  /** The shell's own world beside the page's scripts; the page's when not given. */
  world?: string
  answer(request: string, args: unknown[]): Promise<IpcResult>
  onNewDocument?(): void
}

export class DocumentChannel {
  private _document: LoadedDocument | undefined

  constructor(private readonly _options: ChannelOptions) {
    const { page, frameId, world, onNewDocument } = _options
    page.on<{ context: Context }>('Runtime.executionContextCreated', ({ context }) => {
      const { auxData, name } = context
      if (auxData.frameId !== frameId || (world ? name !== world : !auxData.isDefault)) return
      this._document = { context, queue: [], delivering: false }
      onNewDocument?.()
    })
    page.on<{ payload: string; executionContextId: number }>('Runtime.bindingCalled', call => {
      const document = this._document
      if (document && call.executionContextId === document.context.id) void this._answer(document, call.payload)
    })
    page.tell('Runtime.addBinding', { name: 'oltraneSend', executionContextName: world })
  }

  /** Answers whether there is a document to hear of it. */
  push(event: string, payload: unknown): boolean {
    if (!this._document) return false
    this._deliver(this._document, writeDown(['event', event, payload]))
    return true
  }

  private async _answer(document: LoadedDocument, message: string): Promise<void> {
    const [id, request, args] = JSON.parse(message)
    const answer = await this._options.answer(request, args)
    try {
      this._deliver(document, writeDown(['answer', id, answer]))
    } catch (error) {
      // Something that JSON can't carry; without an answer the page would wait for ever.
      const failure: IpcResult = { ok: false, error: { message: (error as Error).message, code: 'error' } }
      this._deliver(document, writeDown(['answer', id, failure]))
    }
  }

  private _deliver(document: LoadedDocument, delivery: string): void {
    document.queue.push(delivery)
    if (document.delivering) return
    document.delivering = true
    // What is pushed within one turn of the event loop goes together, and so does what gathers until that has arrived.
    setImmediate(() => void this._drain(document))
  }

  private async _drain(document: LoadedDocument): Promise<void> {
    while (document.queue.length > 0 && document === this._document) {
      const deliveries = takeBatch(document.queue)
      try {
        for (let start = 0; start < deliveries.length; start += LONGEST_PIECE) {
          const end = start + LONGEST_PIECE
          await this._options.page.send('Runtime.evaluate', {
            expression: `oltraneReceive(${JSON.stringify(deliveries.slice(start, end))}, ${end >= deliveries.length})`,
            uniqueContextId: document.context.uniqueId,
            silent: true,
            // Otherwise the browser remembers the source of each script for a while, gigabytes of them on a busy day.
            replMode: true,
          })
        }
      } catch {
        // The document has gone, and with it whoever waited for this.
        return
      }
    }
    document.delivering = false
  }
}

function takeBatch(queue: string[]): string {
  let count = 0
  for (let length = 0; count < Math.min(queue.length, BATCH) && length < LONGEST_PIECE; count++) {
    length += queue[count]!.length
  }
  return `[${queue.splice(0, count).join()}]`
}
