/** Before a step inserts pictures: whether it can, and the script and mapping that it is to run. */

import { readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { AskModel } from '../../../system/choices'
import { assetsDir } from '../../../system/folders'
import { statOf } from '../../../system/lenient-files'
import { textsIn } from '../../../system/model-replies'
import { isBelow } from '../../../system/paths'
import { writeWholeFile } from '../../../system/whole-files'
import { isDocx } from '../../documents/file-kinds'
import type { RunContext } from '../context'
import type { LiveStep } from '../records'
import type { Round } from '../round'
import { numbersOfPictures } from './belonging'
import { insertionBlock } from './instructions'
import { type PictureMark, picturesWantedIn } from './marks'
import { pictureFolderOf, scanImageAssets } from './scan'

const LOCK_TRIES = 3
const LOCK_PAUSE_MS = 900

/** Answers the step's instruction and, when there are pictures, the one script that it may run. */
export async function prepareInsertion(
  context: RunContext,
  { task, outDir }: Round,
  step: LiveStep,
  { position, marks: known, ask }: { position: number; marks: readonly PictureMark[] | undefined; ask: AskModel },
) {
  const document = task.mainFile!.path
  if (!isDocx(document) || !(await statOf(document))) throw new Error(noDocument(document))
  const { primary, allFiles } = await scanImageAssets(outDir)
  const hasPictures = allFiles.length > 0
  // A round's first step may still search for them itself.
  if (!hasPictures && position > 0) throw new Error(noPictures(outDir))
  if (hasPictures && (await staysLocked(context, document))) throw new Error(LOCKED)

  const preset = join(outDir, '_dsh_insert_images.py')
  const script = await written(preset, await readFile(join(assetsDir(), 'insert-images.py')))
  const marks = known ?? (await picturesWantedIn(document, ask))
  const reports = task.steps.slice(0, step.index).map(({ output }) => output)
  const placed = marks.map(({ file }) => file)
  const names = allFiles.filter(path => isBelow(primary, path)).map(path => basename(path))
  const open = marks.filter(({ isDone }) => !isDone)
  const free = names.filter(name => !placed.includes(name))
  const pictures = await numbersOfPictures(open, free, reports, ask)
  const mapping = mappingIn(outDir)
  await writeWholeFile(mapping, JSON.stringify({ marks, pictures }))
  step._insertsPictures = hasPictures
  const pictureFolder = pictureFolderOf(outDir)
  return {
    text: insertionBlock({
      script,
      document,
      pictureFolder,
      foundIn: hasPictures ? primary : null,
      mapping,
    }),
    scriptPolicy: hasPictures ? { preset } : null,
  }
}

/** What the script goes by, and leaves behind. */
const mappingIn = (outDir: string): string => join(outDir, '_dsh_mapping.json')

/** The pictures that the script could put under no mark. */
export async function leftPictures(outDir: string): Promise<string[]> {
  const known = await readFile(mappingIn(outDir), 'utf8')
    .then(text => JSON.parse(text) as { left?: unknown })
    .catch(() => undefined)
  return textsIn(known?.left)
}

/** Answers the path; none when the file can't be written. */
const written = (path: string, content: string | Uint8Array): Promise<string> =>
  writeWholeFile(path, content).then(
    () => path,
    () => '',
  )

/** Word lets go of a document a moment after its window has closed. */
async function staysLocked({ isFileLocked }: RunContext, path: string): Promise<boolean> {
  for (let tries = 1; await isFileLocked(path); tries++) {
    if (tries === LOCK_TRIES) return true
    await wait(LOCK_PAUSE_MS)
  }
  return false
}

const noDocument = (path: string): string =>
  `【图片插入步骤前置检查未通过】主载体文件不存在或不是 .docx 文档（当前：${path}）。` +
  '图片只能插入真正的 Word（.docx）主载体。请先执行第 1 步生成真正的 .docx 主载体文件' +
  '（第 1 步会自动生成：只需把正文写成 Markdown 草稿，插图位置单独一行写“在此插入图片：…”，无需运行任何 python 脚本），再点「🔄 续接修改」重试本步。'

const noPictures = (outDir: string): string =>
  `【图片插入步骤前置检查未通过】项目目录中没有找到任何图片（目录：${outDir}）。` +
  '第 2 步（图片处理/归集）没有把图片真实保存到项目目录，或图片被保存到了其它位置。' +
  '请先让第 2 步成功产出图片（检查图片服务/图库是否可用、模型是否真实调用了检索接口），' +
  '或把要插入的图片手动放入项目目录后，再点「🔄 续接修改」重试本步。'

const LOCKED =
  '检测到主载体 Word 文档正被其它程序（通常是 WPS 或 Word）打开占用，无法写入图片。' +
  '请先在 WPS/Word 中【保存并关闭】主载体文件（本软件执行时不要求一直开着它），再点「🔄 续接修改」重试本步。' +
  '提示：软件插入图片时需要独占写入该文件，请勿在任务执行期间用 WPS/Word 打开它，以免互相干扰、拖慢电脑。'
