/**
 * What the platform adds to a step's result for the user, each on a line of its own. Whoever makes a document of the
 * result leaves it out.
 */

const NOTE =
  /\n*^（说明：(?:本步改动了用户给的文件|有文件比改动前短了(?:一半以上)?|.+ 的新版本没有写完|.+ 在本步执行期间被其他人改动并保存过|有 \d+ 处删除、移动或改名没有执行|有操作没有收到结果)，.+）$/gm

export const originalsNote = (paths: string): string => `（说明：本步改动了用户给的文件，改动前的原件在：${paths}）`

export const foreignNote = (path: string, before: string): string =>
  `（说明：${path} 在本步执行期间被其他人改动并保存过，软件没有用旧内容覆盖它，请核对本步的内容是否已写入${before && `；本步开始前的版本在：${before}`}）`

const FOREIGN = /^（说明：.+ 在本步执行期间被其他人改动并保存过，.+）$/m

export const foreignNoteIn = (output: string): string => FOREIGN.exec(output)?.[0] ?? ''

export const shorterNote = (paths: string): string => `（说明：有文件比改动前短了，改动前的版本在：${paths}）`

export const restoredNote = (path: string, unfinished: string): string =>
  `（说明：${path} 的新版本没有写完，已恢复为改动前的版本；没写完的内容在：${unfinished}）`

export const untouchedNote = (count: number, paths: string): string =>
  `（说明：有 ${count} 处删除、移动或改名没有执行，这些文件仍在原处：${paths}）`

export const unansweredNote = (names: string): string =>
  `（说明：有操作没有收到结果，可能已经生效，请先核实，再决定是否重做：${names}）`

export const withNotes = (output: string, ...notes: string[]): string =>
  [output, ...notes].filter(text => text !== '').join('\n\n')

export const withoutNotes = (output: string): string => output.replace(NOTE, '')

export const notesIn = (output: string): string => (output.match(NOTE) ?? []).join('').trim()
