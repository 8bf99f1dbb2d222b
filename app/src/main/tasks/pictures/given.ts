/**
 * Pictures that the user has given for a document: attached ones, and those of a folder that the request names. Each that
 * belongs to a mark is copied into the task's own folder for pictures, under the mark's number.
 */
import { createReadStream } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { AskModel } from '../../../system/choices'
import { entriesIn, namesIn, statOf } from '../../../system/lenient-files'
import { isBelow, nameKey, pathKey } from '../../../system/paths'
import { pathsTypedIn } from '../../../system/typed-paths'
import { tryEnsureDir } from '../../../system/util'
import { writeWholeFile } from '../../../system/whole-files'
import { type Round, wishOf } from '../round'
import { numbersOfPictures } from './belonging'
import type { PictureMark } from './marks'
import { isImageFileName, numberedPicture, pictureFolderOf, picturesBelow, picturesIn } from './scan'

/** Answers the attached ones that belong to no mark. */
export async function bringGivenPictures(round: Round, open: readonly PictureMark[], ask: AskModel): Promise<string[]> {
  const { attached, found } = await givenPictures(round)
  const folder = pictureFolderOf(round.outDir)
  const present = await numberedPictures(folder)
  const names = [...present.values()]
  const isNew = (path: string) => !names.some(name => name.endsWith(`_${basename(path)}`))
  const given = new Map([...attached, ...found].filter(isNew).map(path => [basename(path), path]))
  const lacking = open.filter(({ number }) => !present.has(number))
  if (given.size === 0) return []
  const numbers = lacking.length > 0 ? await numbersOfPictures(lacking, [...given.keys()], [], ask) : {}
  const brought = lacking.flatMap(({ number }) => {
    const own = [...given].filter(([name]) => numbers[name] === number)
    return own.length === 1 ? [{ number, path: own[0]![1] }] : []
  })
  if (brought.length > 0) tryEnsureDir(folder)
  for (const { number, path } of brought) {
    await writeWholeFile(join(folder, numberedPicture(number, basename(path))), createReadStream(path))
  }
  return attached.filter(path => isNew(path) && !brought.some(each => each.path === path))
}

/** What has been collected for each number. */
export const numberedPictures = async (folder: string): Promise<Map<string, string>> =>
  new Map(
    (await namesIn(folder)).flatMap(name => {
      const number = /^(?:图|Picture)([^_]+)_/.exec(name)?.[1]
      return number ? [[number, name] as const] : []
    }),
  )

async function givenPictures(round: Round): Promise<{ attached: string[]; found: string[] }> {
  const { task, outDir } = round
  const typed = await pathsTypedIn(wishOf(round))
  const given = [...task.attachments.map(({ path }) => path), ...typed].filter(path => !isBelow(outDir, path))
  const attached = given.filter(isImageFileName)
  const folders = given.filter(path => !isImageFileName(path))
  const found: string[] = []
  for (const folder of [...folders, ...(await namedFolders(round))]) {
    if ((await statOf(folder))?.isDirectory()) found.push(...(await picturesBelow(folder)))
  }
  // "They are in the project folder."
  const nowhere = attached.length + found.length === 0
  for (const place of nowhere ? placesOf(round) : []) found.push(...(await picturesIn(place)))
  return { attached: [...new Set(attached)], found: [...new Set(found)].filter(path => !isBelow(outDir, path)) }
}

/** Where people look first: the project's folder, and those of the files that came with the request. */
function placesOf({ task, outDir }: Round): string[] {
  const files = [task.mainFile, ...task.attachments].flatMap(file => (file?.path ? dirname(file.path) : []))
  const places = [task.projectRoot ?? '', ...files].filter(path => path && !isBelow(outDir, path))
  return [...new Map(places.map(path => [pathKey(path), path])).values()]
}

/** Beside the document and in the project, those whose names stand in the request. The folder of another task is its own. */
async function namedFolders(round: Round): Promise<string[]> {
  const said = nameKey(wishOf(round))
  const found: string[] = []
  for (const place of placesOf(round)) {
    for (const entry of await entriesIn(place)) {
      const isNamed = entry.name.length > 1 && said.includes(nameKey(entry.name))
      if (isNamed && entry.isDirectory()) found.push(join(place, entry.name))
    }
  }
  return found
}
