/** The arguments of a rule's script, filled from what its pattern has captured. */

/** What a template may name beside the pattern's groups. */
export type LocalPlaces = Record<'outDir' | 'taskDir' | 'projectDir' | 'date' | 'time', string>

export function localPlaces(outDir: string, now = new Date()): LocalPlaces {
  const stamp = now.toISOString()
  const time = stamp.slice(11, 19).replaceAll(':', '')
  return { outDir, taskDir: outDir, projectDir: outDir, date: stamp.slice(0, 10), time }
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
const PATH_BEGINNING = /(?<![A-Za-z])[A-Za-z]:[\\/](?!\/)|(?<=^|[\s"'“‘（(、，,；;：])\/(?=[^\s/])/g

/** A script that was made for one file would do the first of several, and the task would be called done. */
export function takesAllPaths({ input, indices = [] as unknown as RegExpIndicesArray }: RegExpExecArray): boolean {
  const captured = new Set(indices.slice(1).map(place => place?.[0]))
  const paths = Array.from(input.matchAll(PATH_BEGINNING), ({ index }) => index)
  return !paths.some(at => captured.has(at)) || paths.every(at => captured.has(at))
}
