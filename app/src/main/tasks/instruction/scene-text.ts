/** What earlier steps have really left behind. A later step that isn't told invents it, or wants to start all over. */
import { basename, join, relative } from 'node:path'
import { namesIn, statOf } from '../../../system/lenient-files'
import { isBesideOpenDocument } from '../../../system/paths'
import { isExport } from '../files/exported-files'
import type { PictureRole } from '../pictures/roles'
import { scanImageAssets } from '../pictures/scan'

/**
 * Limits the lines, not the count: with 120 pictures, 50 paths are listed, and both the heading
 * and a closing line still say 120.
 */
const LISTED_PICTURES = 50
const LISTED_DOCUMENTS = 15

interface Scene {
  /** The step's place in its round, from 0. */
  position: number
  outDir: string
  /** Whether the step has tools. */
  isActing: boolean
  /**
   * Only its presence counts here: a step that can act and has a duty is warned that its work will
   * be checked.
   */
  duty: PictureRole | null
}

/**
 * Parts that come back empty are filtered out, so they leave no gap between paragraphs. With
 * `position` 2 the text speaks of step 3 and of 2 finished steps; at 0 it only introduces the
 * facts about the folder.
 */
export async function buildStepSceneText({ position, outDir, isActing, duty }: Scene): Promise<string> {
  return [
    position > 0
      ? `【当前执行现场（重要，覆盖一切“等待用户重新开始/从头执行”的说法）】你正在执行本轮第 ${position + 1} 步，前面 ${position} 步已由各自的 Agent 真实执行完。` +
        '因此不要讲解整个流程，也不要询问或等待用户“重新开始第 1 步”：请依据下列事实与前面的成果，立即履行你自己的职责。'
      : '【当前执行现场】任务文件夹现在的情况如下：',
    await picturesIn(outDir),
    await documentsIn(outDir),
    isActing && duty
      ? '本步结束时软件会核对你是否真实执行了工具操作并产出了文件；若你只输出文字、没有任何实际操作，本步会被判定失败并要求续接重试。'
      : '',
  ]
    .filter(Boolean)
    .join('\n\n')
}

/**
 * Unlike `documentsIn`, this never returns an empty text: a folder without pictures is reported in
 * words, so that the step says so instead of making up a path.
 */
async function picturesIn(outDir: string): Promise<string> {
  const { primary, allFiles } = await scanImageAssets(outDir)
  const total = allFiles.length
  if (total === 0) {
    return '【项目目录图片扫描】当前项目目录中未发现任何图片文件。若你本步职责需要图片（如把图片插入主载体），请如实报告“没有找到图片”，不要虚构图片路径或假装插入成功。'
  }
  // `relative` returns an empty string when the path is the output folder itself, as the main
  // folder may be; its own name is shown then.
  const shown = (path: string) => relative(outDir, path) || basename(path)
  return [
    `【项目目录中真实存在的图片（软件实扫，路径与文件名以此为准，严禁臆造；共 ${total} 张，主目录：${shown(primary)}）】`,
    ...allFiles.slice(0, LISTED_PICTURES).map(path => `  - ${shown(path)}`),
    ...(total > LISTED_PICTURES ? [`  - …（共 ${total} 张）`] : []),
  ].join('\n')
}

async function documentsIn(outDir: string): Promise<string> {
  const names = await namesIn(outDir)
  // Case doesn't matter, so “Plan.DOCX” counts, while .txt and .pdf don't. Files that accompany an
  // open document and exported files would pass by their endings and are taken out by name.
  const isDocument = (name: string) => /\.(?:docx?|md)$/i.test(name) && !isBesideOpenDocument(name) && !isExport(name)
  const documents = names.filter(isDocument)
  // The sizes are looked up at the same time, yet `Promise.all` keeps the order of the names. A
  // file without a state is still listed, just without its size.
  const lines = documents.slice(0, LISTED_DOCUMENTS).map(async name => {
    const state = await statOf(join(outDir, name))
    return `  - ${name}${state ? `（${state.size} 字节）` : ''}`
  })
  return lines.length > 0 ? ['【项目目录顶层已有文档】', ...(await Promise.all(lines))].join('\n') : ''
}
