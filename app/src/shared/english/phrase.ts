import type { MessageKind } from '../teams'

/** A text that the page builds in Chinese, and what English mode shows in its place. */
export type Phrase = readonly [chinese: string, english: string]

export type Phrases = readonly Phrase[]

/**
 * A whole line with holes, which the English names by their places: {1}, {2}. The first form that fits counts.
 *
 * - `{n}` is a number.
 * - `{name}`, `{names}`, `{text}` and `{rest}` are somebody else's words, and stay: within the line, a list, over as
 *   few lines as will do, over as many as there are.
 * - `{teams}` lists teams, each with a member in brackets. Only the teams are shown.
 * - `{output}` is the first line of an answer, which may be a remark of the platform's.
 * - `{word}` and `{why}` are the platform's own, and are translated: within the line, over as many as there are.
 */
export type Form = readonly [chinese: string, english: string]

export type Forms = readonly Form[]

export type MessageForms = Partial<Record<MessageKind, Forms>>
