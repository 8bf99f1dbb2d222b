/** The pictures that really lie in a task's folder, down to two levels below it. */
import { basename, join } from 'node:path'
import { entriesIn } from '../../../system/lenient-files'
import { isBesideOpenDocument } from '../../../system/paths'
import { bilingual, folderIn } from '../../../system/user-language'
import { isKeptFolder } from '../files/folder-walk'

interface ImageAssetScan {
  /** The folder with the pictures that are meant; the scanned one when there are none. */
  primary: string
  /** Those of that folder come first. */
  allFiles: string[]
}

interface PictureFolder {
  dir: string
  files: string[]
}

export const pictureFolderOf = (outDir: string): string => folderIn(outDir, '图片', 'Pictures')

/** The name of the picture for a mark, by the mark's place in the document. */
export const numberedPicture = (number: number | string, name: string): string =>
  `${bilingual('图', 'Picture')}${number}_${name}`

export const isImageFileName = (name: string): boolean =>
  /\.(?:jpe?g|png|bmp|gif|webp|tiff?|heic)$/i.test(name) && !isBesideOpenDocument(name)

export async function scanImageAssets(root: string): Promise<ImageAssetScan> {
  const folders = await pictureFolders(root, 2)
  const named = folders.filter(({ dir }) => isNamedForPictures(basename(dir)))
  const [main] = (named.length > 0 ? named : folders).toSorted((a, b) => b.files.length - a.files.length)
  const ordered = main ? [main, ...folders.filter(folder => folder !== main)] : []
  return {
    primary: main?.dir ?? root,
    allFiles: ordered.flatMap(({ dir, files }) => files.sort(byNumber).map(name => join(dir, name))),
  }
}

export const picturesIn = (folder: string): Promise<string[]> => picturesBelow(folder, 0)

export const picturesBelow = async (folder: string, levelsBelow = 2): Promise<string[]> =>
  (await pictureFolders(folder, levelsBelow)).flatMap(({ dir, files }) =>
    files.sort(byNumber).map(name => join(dir, name)),
  )

async function pictureFolders(dir: string, levelsBelow: number): Promise<PictureFolder[]> {
  const entries = (await entriesIn(dir)).filter(({ name }) => !isKeptFolder(name))
  const files = entries.filter(entry => !entry.isDirectory() && isImageFileName(entry.name)).map(({ name }) => name)
  const found = files.length > 0 ? [{ dir, files }] : []
  for (const entry of levelsBelow > 0 ? entries : []) {
    if (entry.isDirectory()) found.push(...(await pictureFolders(join(dir, entry.name), levelsBelow - 1)))
  }
  return found
}

/** Of several folders with pictures, the one that was made for them. Without such a name the fullest is meant. */
const isNamedForPictures = (name: string): boolean =>
  /统一|合并|汇总|图片|图库|images|pictures/i.test(name) && !name.includes('相似图片')

const numberIn = (name: string): number => Number(/\d+/.exec(name)?.[0] ?? 1e9)
const byNumber = (a: string, b: string): number => numberIn(a) - numberIn(b) || a.localeCompare(b)
