/** What earlier steps have said of their pictures, in lines for the inserting script, which reads them in any wording. */
import { isRecord } from '../../../shared/json'
import { readPieces } from '../../../system/model-replies'
import { asText } from '../../../system/util'

const PICTURE = /\.(?:jpe?g|png|bmp|gif|webp|tiff?|heic)\b/i

/** The latest comes first. */
export const reportsIn = (outputs: readonly string[]): string[] =>
  outputs
    .filter(output => PICTURE.test(output))
    .map(inLines)
    .reverse()

/** Some models report an object of keywords and files, or a list with both in each item. */
function inLines(report: string): string {
  const lines = readPieces(report).flatMap(({ value }) => recordLines(value))
  return lines.length > 0 ? lines.join('\n') : report
}

/** A bare number could be anything's. */
const numbered = (name: string, value: string): string => (/^\d{1,3}$/.test(value) ? `${name} ${value}` : value)

function recordLines(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap(recordLines)
  if (!isRecord(value)) return []
  const members = Object.entries(value)
  const files = members.filter(([, member]) => typeof member === 'string' && PICTURE.test(member))
  const [file] = files
  if (!file) return members.flatMap(([, member]) => recordLines(member))
  const isItem = files.length === 1 && /file|path|image|picture|图片|文件/i.test(file[0])
  const told = members.filter(member => member !== file).map(([name, member]) => numbered(name, asText(member)))
  return isItem
    ? [`${told.join(' ')} → ${asText(file[1])}`]
    : files.map(([name, path]) => `${numbered('编号', name)} → ${asText(path)}`)
}
