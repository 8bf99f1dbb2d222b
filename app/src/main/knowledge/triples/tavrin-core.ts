/**
 * What the command-line tool needs of the store, built into a file of its own beside it. The script guard refuses a
 * script whose text renames or deletes files, and saving does both. Developers' own scripts may load it too, and
 * find the rules for ids, names and lines here as well.
 */
export { decodeText } from '../../../system/encodings'
export { errorText, trimmed as str } from '../../../system/util'
export { briefText, type Found, inGroups, isDescribed } from './brief'
export { exportFile, exportText, formatOfFile, importAuto } from './formats'
export { parseCsvLine } from './formats/delimited'
export { TavrinKb } from './store/base'
export { Tavrin } from './store/collection'
export { graph, neighbors, shortestPath, stats } from './store/graph'
export { LIST_SEPARATOR, normKey, uid } from './store/records'
export { entityDetail, searchEntities, searchTriples } from './store/search'
