/** Which picture belongs to which mark, read from the report of the step that has collected them. */
import { basename } from 'node:path'
import { isRecord } from '../../../shared/json'
import { readPieces } from '../../../system/model-replies'
import { asText } from '../../../system/util'

const NUMBER = String.raw`(?:[\d一二三四五六七八九十]+[.、)]?\s*)?`
const STARS = String.raw`\s*\*{0,2}\s*`
/** Between brackets a keyword may hold what would end it elsewhere, as "1-1 剖面" does. */
const KEYWORD = String.raw`(?:【([^】]+)】|([^*\s][^*→➜|]{1,40}?))`
const FILE = String.raw`([^|\s][^|]{1,120}?\.(?:jpe?g|png|bmp|gif|webp|tiff?))`
const END = String.raw`(?:，相似度\s*\S+%)?[\s|｜、，,.;；]*`
const PAIR = new RegExp(String.raw`^${NUMBER}${STARS}${KEYWORD}${STARS}[→➜:：-]\s*${FILE}${END}$`, 'i')

/** No pair is that long, and the pattern would take its time to find out. */
const LONGEST_LINE = 300

const pairsInLines = (report: string): [keyword: string, file: string][] =>
  report.split('\n').flatMap(each => {
    const line = each.trim()
    const [, bracketed, bare, file] = (line.length <= LONGEST_LINE && PAIR.exec(line)) || []
    return file ? [[bracketed ?? bare ?? '', file]] : []
  })

/** What the member with the file is called where an item has a member for each of the two. */
const FILE_MEMBER = /file|path|image|picture|图片|文件/i

/** Some models report an object of keywords and files, or a list with both in each item. */
const pairsInJson = (report: string): [keyword: string, file: string][] =>
  readPieces(report)
    .flatMap(({ value }) => [value].flat().filter(isRecord))
    .flatMap(record => {
      const members = Object.entries(record).map(([name, value]): [string, string] => [name, asText(value)])
      const file = members.find(([name]) => FILE_MEMBER.test(name))
      const keyword = members.find(member => member !== file && !/^\d*$|\.[a-z]{3,4}$/i.test(member[1]))
      const pairs: [string, string][] = file && keyword ? [[keyword[1], file[1]]] : members
      return pairs.map(([name, path]): [string, string] => [name, basename(path)])
    })

/** From a keyword to the name of one of these pictures, as the text of a JSON object; empty without any pair. */
export function mappingText(report: string, pictures: readonly string[]): string {
  const names = pictures.map(path => basename(path))
  const pictureOf = (file: string) => names.find(name => name.toLowerCase() === file.toLowerCase())
  const mapping = new Map<string, string>()
  for (const [keyword, file] of [...pairsInJson(report), ...pairsInLines(report)]) {
    const name = pictureOf(file)
    if (name) mapping.set(keyword.trim(), name)
  }
  // An object would move keywords that are numbers to the front.
  const members = [...mapping].map(pair => pair.map(text => JSON.stringify(text)).join(':'))
  return members.length > 0 ? `{${members.join(',')}}` : ''
}
