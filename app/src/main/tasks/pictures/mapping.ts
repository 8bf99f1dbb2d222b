/** Which picture belongs to which mark, read from the report of the step that has collected them. */
import { basename } from 'node:path'

const NUMBER = String.raw`(?:[\d一二三四五六七八九十]+[.、)]?\s*)?`
const STARS = String.raw`\s*\*{0,2}\s*`
/** Between brackets a keyword may hold what would end it elsewhere, as "1-1 剖面" does. */
const KEYWORD = String.raw`(?:【([^】]+)】|([^*\s][^*→➜|]{1,40}?))`
const FILE = String.raw`([^|\s][^|]{1,120}?\.(?:jpe?g|png|bmp|gif|webp|tiff?))`
const END = String.raw`(?:，相似度\s*\S+%)?[\s|｜、，,.;；]*`
const PAIR = new RegExp(String.raw`^${NUMBER}${STARS}${KEYWORD}${STARS}[→➜:：-]\s*${FILE}${END}$`, 'i')

/** No pair is that long, and the pattern would take its time to find out. */
const LONGEST_LINE = 300

/** From a keyword to the name of one of these pictures, as the text of a JSON object; empty without any pair. */
export function mappingText(report: string, pictures: readonly string[]): string {
  const names = pictures.map(path => basename(path))
  const mapping = new Map<string, string>()
  for (const line of report.split('\n').map(each => each.trim())) {
    const [, bracketed, bare, file] = (line.length <= LONGEST_LINE && PAIR.exec(line)) || []
    const name = file && names.find(each => each.toLowerCase() === file.toLowerCase())
    if (name) mapping.set((bracketed ?? bare ?? '').trim(), name)
  }
  // An object would move keywords that are numbers to the front.
  const members = [...mapping].map(pair => pair.map(text => JSON.stringify(text)).join(':'))
  return members.length > 0 ? `{${members.join(',')}}` : ''
}
