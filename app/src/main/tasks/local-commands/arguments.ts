/** The arguments of a rule's script, filled from what its pattern has captured. */

import { localStamp } from '../../../system/util'

/** What a template may name beside the pattern's groups. */
export type LocalPlaces = Record<'outDir' | 'taskDir' | 'projectDir' | 'date' | 'time', string>

export function localPlaces(outDir: string, now = new Date()): LocalPlaces {
  const [day = '', time = ''] = localStamp(now, ' ').split(' ')
  const date = day.replace(/(\d{4})(\d\d)/, '$1-$2-')
  return { outDir, taskDir: outDir, projectDir: outDir, date, time }
}

/** One argument for each entry; nothing when a placeholder has no value. */
export function renderLocalArgs(
  template: readonly string[],
  match: RegExpExecArray,
  places: LocalPlaces,
): string[] | undefined {
  const lookUp = (key: string): string | undefined => {
    if (/^[1-9]$/.test(key)) return match[Number(key)]
    return Object.hasOwn(places, key) ? places[key as keyof LocalPlaces] : match.groups?.[key]
  }
  let isComplete = true
  const args = template.map(entry =>
    entry.replace(/\{([^{}]+)\}/g, (_placeholder, key: string) => {
      const value = lookUp(key.trim())
      if (!value) isComplete = false
      return value ?? ''
    }),
  )
  return isComplete ? args : undefined
}

/** Slashes also stand inside of paths, and in "和/或". */
const PATH_BEGINNING =
  /(?<![A-Za-z])[A-Za-z]:[\\/](?!\/)|(?<![\w\\])\\\\(?=[^\\/\s])|(?<=^|[\s"'“‘（(、，,；;：])\/(?=[^\s/])/g
/** Of a file's name, not of a format ("转成.docx"). */
const FILE_ENDING = /(?<=[^\s成为到、，])\.(?:docx?|xlsx?|pptx?|pdf|txt|md|csv|png|jpe?g|webp|mp4)(?![\w.])/gi

/**
 * A script that was made for one file would do the first of several, and the task would be called done. The others may
 * have only their names.
 */
export function takesAllFiles({ input, indices = [] as unknown as RegExpIndicesArray }: RegExpExecArray): boolean {
  const groups = indices.slice(1).filter(place => place !== undefined)
  const positions = (sign: RegExp) => Array.from(input.matchAll(sign), ({ index }) => index)
  const [paths, endings] = [positions(PATH_BEGINNING), positions(FILE_ENDING)]
  const beginsGroup = (at: number) => groups.some(([from]) => from === at)
  if (!paths.some(beginsGroup)) return true
  const endingsIn = ([from, to]: [number, number]) => endings.filter(at => from <= at && at < to)
  const alone = new Set(groups.map(endingsIn).flatMap(found => (found.length === 1 ? found : [])))
  return paths.every(beginsGroup) && endings.every(at => alone.has(at))
}
