/** A text that the page builds in Chinese, and what English mode shows in its place. */
export type Phrase = readonly [chinese: string, english: string]

export type Phrases = readonly Phrase[]
