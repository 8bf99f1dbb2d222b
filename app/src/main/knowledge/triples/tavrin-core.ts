/**
 * What the command-line tool needs of the store, built into a file of its own beside it. The script guard refuses a
 * script whose text renames or deletes files, and saving does both.
 */
export { decodeText, errorText } from '../../../system/util'
export { exportFile, exportText, formatOfFile, importAuto } from './formats'
export type { TavrinKb } from './store/base'
export { Tavrin } from './store/collection'
export { graph, neighbors, shortestPath, stats } from './store/graph'
export { LIST_SEPARATOR } from './store/records'
export { entityDetail, searchEntities, searchTriples } from './store/search'
