/** What a new version changes in a text, line by line. */

/** Lines are named by their places in the text and in the version. */
export interface Plan {
  reworded: Map<number, number>
  removed: Set<number>
  /** Behind a line of the text, or -1 for its beginning. */
  added: Map<number, number[]>
  /** All lines of the text in their new order, where the version has moved some. */
  order: number[] | undefined
  /** Of the version: no place was found for them. */
  unplaced: number[]
  /** How much of the version was found in the text. */
  known: number
  /** Of the text: the version, which has what stands around them, lacks them. */
  kept: number[]
}
