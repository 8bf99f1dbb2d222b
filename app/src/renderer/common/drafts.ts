/**
 * Requests that somebody is writing. That of a group is there again when its chat is opened anew, and all of them are
 * asked about before the page is left.
 */
import { $ } from '../../drawing/dom'

/** By the group's id. */
const drafts = new Map<string, string>()

/** The box holds what was being written to this group. Answers what changes its text otherwise than by typing. */
export function keepDraft(box: HTMLTextAreaElement, group: string): (text: string) => void {
  const note = () => drafts.set(group, box.value)
  box.value = drafts.get(group) ?? ''
  box.addEventListener('input', note)
  return text => {
    box.value = text
    note()
  }
}

export const isWriting = (): boolean =>
  [$<HTMLTextAreaElement>('#chat-input').value, ...drafts.values()].some(text => text.trim() !== '')
