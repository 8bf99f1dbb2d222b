/** How the entries of a chat look. Texts show as text, whatever they hold. */
import {
  $,
  elementOf,
  followEnd,
  html,
  type Markup,
  placeChildren,
  pressed,
  setMarkup,
  showText,
  showWriting,
  state,
  verbatim,
} from '../../common'
import type { ChatEntry, NoticeEntry, OfferEntry, ProcessEntry, SpokenEntry } from '../records'
import { textFlow } from './text-flow'

/**
 * The element is built once and then kept; `update` copies the entry's present fields into it and
 * may run any number of times. Several painters leave their text empty at first, so an element
 * shows its content only after a first `update`.
 */
export interface PaintedEntry {
  element: HTMLElement
  /** Shows what the entry holds by now. Answers true when the next frame is to show more of it. */
  update(): unknown
}

/**
 * Each kind returns from its own case and there is no default, so under strict type checks a new
 * kind in `ChatEntry` without a painter fails to compile.
 */
export function renderChatEntry(entry: ChatEntry): PaintedEntry {
  switch (entry.kind) {
    case 'user':
    case 'assistant':
      return paintMessage(entry)
    case 'reason':
      return paintReasoning(entry)
    case 'process':
      return paintProcess(entry)
    case 'pending':
      return paintPending(entry)
    case 'system':
      return paintNotice(entry)
    case 'offer':
      return paintOffer(entry)
  }
}

/**
 * A translated text may differ in length from `entry.text`, so positions and lengths in a message
 * must be counted on this result.
 */
export const shownText = ({ kind, text }: SpokenEntry): string =>
  kind === 'user' ? text : __i18n.translateRemarks(text)

function paintMessage(entry: SpokenEntry): PaintedEntry {
  const element = elementOf(html`
    <div class="message ${entry.kind}">
      <span class="avatar" aria-hidden="true">${entry.kind === 'user' ? '👤' : '🤖'}</span>
      <div class="bubble">
        <div class="speaker"><span class="clip">${entry.meta}</span><span class="working">正在执行…</span></div>
        <div class="hint" hidden>…（前部内容过长已省略）</div>
        <div class="said" translate="no"></div>
        <div class="ending" hidden></div>
      </div>
    </div>`)
  const working = $('.working', element)
  const cut = $('.hint', element)
  const said = $('.said', element)
  const end = $('.ending', element)
  const show = entry.kind === 'user' ? showText : showWriting
  // The flow begins from the length the text has at the moment of painting, and keeps its own
  // position between updates. It therefore has to be created once per painted entry, not inside
  // `update`.
  const flow = textFlow(shownText(entry).length)
  let toldEnding: SpokenEntry['ending']
  return {
    element,
    update() {
      const { streaming, truncated, ending } = entry
      const text = shownText(entry)
      const shown = flow(text, streaming === true)
      // With 120 characters there and 80 given out by the flow, `isBehind` is true: the message
      // still counts as being written although streaming may have ended, and the answer true asks
      // for another frame.
      const isBehind = shown < text.length
      const isWriting = streaming === true || isBehind
      show(said, text.slice(0, shown))
      element.classList.toggle('streaming', isWriting)
      // Removal is final, while the class above can come back. Calling it again on the removed
      // node does nothing.
      if (!isWriting) working.remove()
      cut.hidden = !truncated
      // The ending waits until the whole text stands above it. It is compared by identity, so a
      // new ending object is painted and one changed in place is not.
      if (ending && ending !== toldEnding && !isWriting) {
        toldEnding = ending
        end.hidden = false
        end.textContent = ending.text
        end.classList.toggle('bad', ending.error !== undefined)
      }
      return isBehind
    },
  }
}

/** Open while the model thinks, folded once it answers; unless the user wants it otherwise. */
function paintReasoning(entry: SpokenEntry): PaintedEntry {
  const isNew = entry.streaming === true
  const element = elementOf<HTMLDetailsElement>(html`
    <details class="fold reasoning ${isNew && 'thinking'}">
      <summary>🧠 思考过程（<span class="count"></span> 字，点击展开/收起）</summary>
      <div class="said" translate="no"></div>
    </details>`)
  const said = $('.said', element)
  const count = $('.count', element)
  // Only an entry that is still streaming when painted opens itself, and only if the user's last
  // choice, kept in `state.reasonOpen`, was open. Finished ones painted later start folded.
  let foldsItself = state.reasonOpen && isNew
  element.open = foldsItself
  $('summary', element).addEventListener('click', () => {
    // Any click on the summary ends the automatic folding, so a user who opens it again while the
    // model thinks keeps it open.
    foldsItself = false
    // The click arrives before the browser toggles the element, so `open` still holds the old
    // value and its opposite is what the user gets.
    state.reasonOpen = !element.open
  })
  return {
    element,
    update() {
      if (foldsItself && !entry.streaming) {
        foldsItself = false
        element.open = false
      }
      // The count shown doubles as a memory of what was painted. It starts as an empty string, so
      // even an empty text is painted once, with a count of 0.
      if (count.textContent !== String(entry.text.length)) {
        count.textContent = String(entry.text.length)
        followEnd(said, () => showText(said, entry.text))
      }
    },
  }
}

function paintProcess(entry: ProcessEntry): PaintedEntry {
  const element = elementOf(html`<div class="process-lines"></div>`)
  // Keyed by the line's markup object, not by its wording: a line already drawn keeps its element
  // from one update to the next.
  let lines = new Map<Markup, HTMLElement>()
  return {
    element,
    update() {
      // The size alone wouldn't do: once the log drops an old line for each new one, the count
      // stays at its maximum while the last line changes.
      if (lines.size === entry.lines.length && lines.has(entry.lines.at(-1)!)) return
      lines = new Map(entry.lines.map(line => [line, lines.get(line) ?? elementOf(line)]))
      followEnd(element, () => placeChildren(element, [...lines.values()]))
    },
  }
}

function paintPending(entry: NoticeEntry): PaintedEntry {
  const element = elementOf(html`
    <div class="pending" role="status"><span class="spinner"></span><span>${entry.text}</span></div>`)
  // `void` keeps the toggle's boolean from being taken for a wish for another frame.
  return { element, update: () => void element.classList.toggle('over', entry.over === true) }
}

function paintNotice(entry: NoticeEntry): PaintedEntry {
  // The text last painted. Markup is set only when the entry's text is replaced, so updates that
  // merely turn the spinner on or off leave the nodes inside it alone.
  let { text } = entry
  const element = elementOf(html`
    <div class="notice-line"><span class="avatar" aria-hidden="true">ℹ</span><span class="spinner" hidden></span><div>${
      entry.meta && html`<div class="faint">${entry.meta}</div>`
    }<div class="notice-text">${text}</div></div></div>`)
  const sign = $('.avatar', element)
  const spinner = $('.spinner', element)
  return {
    element,
    update() {
      if (text !== entry.text) setMarkup($('.notice-text', element), html`${entry.text}`)
      text = entry.text
      sign.hidden = entry.working === true
      spinner.hidden = !entry.working
    },
  }
}

function paintOffer(entry: OfferEntry): PaintedEntry {
  const element = elementOf(html`
    <div class="notice offer">
      <p>✏️ ${verbatim(entry.name)} 已改好。改动前的版本在：${verbatim(entry.original)}</p>
      <div class="offer-choices">
        <button type="button" class="btn main" data-do="continue">保留改动</button>
        <button type="button" class="btn" data-do="stop">撤回改动</button>
      </div>
    </div>`)
  const choices = $('.offer-choices', element)
  choices.addEventListener('click', event => {
    const { action } = pressed(event)
    // Clicks between the buttons carry neither action and are ignored. The choices are hidden by
    // `update`, once the entry says that it is over.
    if (action === 'continue' || action === 'stop') entry.decide(action)
  })
  return {
    element,
    update() {
      choices.hidden = entry.over === true
      element.hidden = entry.isDeclined === true
    },
  }
}
