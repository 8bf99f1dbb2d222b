/** The events of a step that has been stored: what a model has streamed is joined to texts, the rest are lines. */
import type { StepEvent } from '../../../shared/tasks'
import { fmtTime, html, type Markup, writingAside } from '../../common'
import { chunkOf } from '../chunks'
import { renderEventLine } from './event-line'
import { said } from './parts'

const EVENT_TEXT_KEEP = 20_000
const EVENT_REASON_KEEP = 20_000
/**
 * Counts blocks, not events: a thousand deltas joined to one text take up one of the 400.
 */
const EVENT_ROWS_MAX = 400

type Stream = 'text-delta' | 'reasoning-delta'

type EventBlock = { stream: Stream; text: string; time: number } | { stream?: undefined; line: Markup }

export function eventBlocks(events: readonly StepEvent[]): EventBlock[] {
  const blocks: EventBlock[] = []
  let open: { stream: Stream; pieces: string[]; time: number } | undefined
  // Does nothing when no stream is open, so it can be called before each other event and once more
  // at the end. The block carries the time of its first piece.
  const close = () => {
    if (open) blocks.push({ stream: open.stream, text: open.pieces.join(''), time: open.time })
    open = undefined
  }
  for (const event of events) {
    const { type, text } = chunkOf(event)
    if (type === 'text-delta' || type === 'reasoning-delta') {
      if (open?.stream !== type) {
        close()
        open = { stream: type, pieces: [], time: event.time }
      }
      open!.pieces.push(text)
      continue
    }
    // Comes before the line is rendered, so that the text streamed earlier stands above it. An
    // event that yields no line still ends the stream.
    close()
    const line = renderEventLine(event)
    if (line) blocks.push({ line })
  }
  // Without this a text that ends the step would be lost.
  close()
  return blocks
}

export function renderEventsHtml(events: readonly StepEvent[]): Markup {
  const blocks = eventBlocks(events)
  const omitted = blocks.length > EVENT_ROWS_MAX
  return html`
    ${omitted && html`<div class="hint">（更早的过程行已省略，仅显示最近 ${EVENT_ROWS_MAX} 块）</div>`}
    ${blocks.slice(-EVENT_ROWS_MAX).map(block => (block.stream ? streamBlock(block) : block.line))}`
}

function streamBlock({ stream, text, time }: Exclude<EventBlock, { line: Markup }>): Markup {
  // Only the end of a long text is kept, while the label counts all of it: of 25,000 characters
  // the last 20,000 are shown under a label that says 25000.
  const most = stream === 'text-delta' ? EVENT_TEXT_KEEP : EVENT_REASON_KEEP
  const words = __i18n.translateRemarks(text.slice(-most))
  const end = html`${text.length > most && '…（前文已省略）'}${said(stream === 'text-delta' ? writingAside(words) : words)}`
  if (stream === 'text-delta') {
    const label = `✍ 正文（${text.length} 字，合并显示）：`
    return html`<div class="event plain"><time>${fmtTime(time)}</time><div>${label}${end}</div></div>`
  }
  return html`<details class="fold"><summary>🧠 思考过程（${text.length} 字，点击展开/收起）</summary><div>${end}</div></details>`
}
