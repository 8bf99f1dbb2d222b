/** The services around the runner, with nothing in them. */
import { NO_RESOURCES } from './external'
import { NO_DOCUMENT_BASES } from './knowledge-bases'
import { emptyRegistry } from './tools'
import { NO_TRIPLE_BASES } from './triples'

/**
 * Each call returns a new bundle whose lookups find nothing and whose log is dropped; the three
 * `NO_` constants in it are shared between calls.
 */
export const idleNeighbours = () => ({
  log: () => {},
  external: NO_RESOURCES,
  tools: emptyRegistry(),
  kb: NO_DOCUMENT_BASES,
  flows: { toolsOfSkill: () => [] },
  skillTools: { describe: () => '', read: () => ({ nodes: [] }) },
  tavrin: NO_TRIPLE_BASES,
  getSettings: () => ({}),
})
