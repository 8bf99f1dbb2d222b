/** Reads what a model may have sent under several names, or in another type than the one it was asked for. */
import nodePath from 'node:path'
import { textOrJson } from '../../../shared/json'
import { choiceIn, YES_OR_NO } from '../../../system/choices'
import { exactJson } from '../../../system/exact-json'
import type { ToolArguments } from './context'

/** Where to write, and what: the names of both, and those that models make up for them. */
export const PATH_NAMES = [
  'path',
  'file_path',
  'filepath',
  'filePath',
  'file_name',
  'filename',
  'file',
  'output_path',
  'save_path',
  'pathToFile',
  'target',
  'target_path',
]
export const CONTENT_NAMES = ['content', 'text', 'data', 'body', 'contents']

/** The first of the names that holds more than blanks, trimmed. */
export function textArgument(args: ToolArguments, names: readonly string[]): string {
  for (const name of names) {
    const value = args[name]
    const text = typeof value === 'string' || typeof value === 'number' ? String(value).trim() : ''
    if (text) return text
  }
  return ''
}

/** What a file is to hold. Of JSON, some models send the value itself. */
export function contentArgument(args: ToolArguments): string | undefined {
  const value = CONTENT_NAMES.map(name => args[name]).find(content => content !== undefined && content !== null)
  return typeof value === 'object' ? JSON.stringify(value, null, 2) : value?.toString()
}

/** Whether a text goes on with its file. Taken for a no, "True" would cost the file its beginning. */
export const appends = ({ append, mode }: ToolArguments): boolean =>
  choiceIn(append, YES_OR_NO) === 'yes' || mode === 'append'

/** A list of texts. A value that is no list is its only one, unless it is a list written as JSON. */
export function textList(value: unknown): string[] {
  const list = typeof value === 'string' ? exactJson(value) : value
  const items = Array.isArray(list) ? list : [value].filter(only => textOrJson(only).trim())
  return items.map(item => (typeof item === 'object' ? JSON.stringify(item) : String(item)))
}

/** Models write Windows' separator on every system. */
export const withOwnSeparators = (file: string): string =>
  nodePath.sep === '/' && !file.startsWith('\\\\') ? file.replaceAll('\\', '/') : file
