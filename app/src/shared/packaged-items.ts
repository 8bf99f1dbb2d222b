/** Of a value that another machine has brought, so that what the user changes later can be told from it. */
export type Digests = string | { [field: string]: Digests }

/** Stands in items that came from another machine. */
export interface Arrival {
  /** What the item is known by there. */
  id: string
  /** Unknown for what came with an older version. */
  brought?: Digests
}
