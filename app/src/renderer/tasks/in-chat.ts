/** What the chat of a task tells already, so that the panel beside it needn't tell it once more. */
import { state } from '../common'
import type { SpokenEntry } from './records'

const answersOf = (taskId: string): SpokenEntry[] =>
  (state.chatLog[taskId] ?? []).flatMap(entry => (entry.kind === 'assistant' ? entry : []))

export const isAnsweredInChat = (taskId: string): boolean => answersOf(taskId).some(({ text }) => text !== '')

/** Why a step has failed. */
export const saysInChat = (taskId: string, error: string): boolean =>
  error !== '' && answersOf(taskId).some(({ ending }) => ending?.error === error)
