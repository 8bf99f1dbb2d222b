/** The texts in which triples enter and leave a base, and which format a name or a text stands for. */
import { extname } from 'node:path'
import { trimmed } from '../../../../system/util'
import { writeWholeFile } from '../../../../system/whole-files'
import { forExcel } from '../../../documents/csv-file'
import { isCsv } from '../../../documents/file-kinds'
import type { TavrinKb } from '../store/base'
import type { ImportResult } from './import-run'
import { importJson, jsonText } from './json'
import { neo4jNodesText, neo4jRelationsText } from './neo4j'
import { csvText, importDelimited } from './tables'
import { importTurtle, turtleText } from './turtle'

/**
 * A format that is named wins over what the text looks like. Anything but json and ttl is read as
 * delimited text, and arrows like "甲 -> 乙" are considered only for txt, which is also what
 * detection answers when nothing else fits.
 */
export function importAuto(kb: TavrinKb, given: unknown, formatName?: unknown): ImportResult {
  const text = trimmed(given)
  if (!text) throw new Error('导入内容为空')
  const format = trimmed(formatName).toLowerCase() || detectFormat(text)
  if (format === 'json') return importJson(kb, text)
  if (format === 'ttl') return importTurtle(kb, text)
  return importDelimited(kb, text, { arrows: format === 'txt' })
}

/** The first statement tells: a table's cells may hold anything. */
function detectFormat(text: string): string {
  if (/^[{[]/.test(text)) return 'json'
  const start = text.replace(/^(?:#.*\s+)+/, '')
  return /^(?:@?(?:prefix|base)\s|<[^>\s]*>\s|[\w-]*:\S+\s+\S+\s+<\S+>\s*\.)/i.test(start) ? 'ttl' : 'txt'
}

/** Empty where the text has to tell. */
export const formatOfFile = (file: string): string =>
  /^\.(json|ttl|csv|tsv)$/.exec(extname(file).toLowerCase())?.[1] ?? ''

/**
 * An empty or unknown name gives CSV instead of an error.
 */
export function exportText(kb: TavrinKb, formatName?: unknown): string {
  const format = trimmed(formatName).toLowerCase()
  if (format === 'json') return jsonText(kb)
  if (format === 'ttl' || format === 'turtle') return turtleText(kb)
  if (format === 'neo4j-nodes' || format === 'nodes') return neo4jNodesText(kb)
  return format === 'neo4j-rels' || format === 'rels' ? neo4jRelationsText(kb) : csvText(kb)
}

export async function exportFile(kb: TavrinKb, format: unknown, file: string) {
  const exported = exportText(kb, format)
  // Here the file's name decides, not the format asked for.
  const text = isCsv(file) ? forExcel(exported) : exported
  await writeWholeFile(file, text)
  // Measured on the text as written, in UTF-8 bytes and not characters: "甲" counts as 3.
  return { file, bytes: Buffer.byteLength(text) }
}
