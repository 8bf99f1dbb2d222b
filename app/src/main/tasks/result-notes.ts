/**
 * What the platform adds to a step's result for the user, each on a line of its own. Whoever makes a document of the
 * result leaves it out.
 */

const NOTE = /\n*^（说明：(?:本步改动了用户给的文件|有文件比改动前短了一半以上|.+ 的新版本没有写完)，.+）$/gm

export const originalsNote = (paths: string): string => `（说明：本步改动了用户给的文件，改动前的原件在：${paths}）`

export const shorterNote = (paths: string): string => `（说明：有文件比改动前短了一半以上，改动前的版本在：${paths}）`

export const restoredNote = (path: string, unfinished: string): string =>
  `（说明：${path} 的新版本没有写完，已恢复为改动前的版本；没写完的内容在：${unfinished}）`

export const withNotes = (output: string, ...notes: string[]): string =>
  [output, ...notes].filter(text => text !== '').join('\n\n')

export const withoutNotes = (output: string): string => output.replace(NOTE, '')

export const notesIn = (output: string): string => (output.match(NOTE) ?? []).join('').trim()
