/**
 * Steps that collect pictures for the marks in the main document, and steps that insert them there. Both are judged by
 * what has happened on the disk, never by what the model says.
 *
 * `roles.ts` tells such steps from others, `scan.ts` finds a task's pictures. Where a search service is bound,
 * `collection.ts` does a collecting step without a model. `insertion.ts` lays out `assets/insert-images.py` for a model to
 * run. A picture goes under its own mark or under none: `marks.ts` numbers the marks for all, and `belonging.ts` finds out
 * whose each picture is. `given.ts` finds those that came with the request.
 */
import type { AskModel } from '../../../system/choices'
import { pathKey } from '../../../system/paths'
import { isDocx } from '../../documents/file-kinds'
import type { StepTools } from '../bindings/step-tools'
import { isStopRequested } from '../cancellation'
import type { RunContext } from '../context'
import { toolEventsOf } from '../events'
import type { LiveStep } from '../records'
import type { Round } from '../round'
import { addNotes } from '../step-notes'
import { deterministicImageCollect } from './collection'
import { bringGivenPictures, numberedPictures } from './given'
import { leftPictures, prepareInsertion } from './insertion'
import { marksBlock } from './instructions'
import { askedOnce, type PictureMark, picturesWantedIn } from './marks'
import { type PictureRole, pictureRoleOf, pictureServiceOf } from './roles'
import { pictureFolderOf, scanImageAssets } from './scan'

export interface ImageDuty {
  role: PictureRole | null
  /** Goes into the instruction. */
  text: string
  scriptPolicy: { preset: string } | null
  /** Of the main document. Nothing where that can't be read, and its model sees to it. */
  marks: readonly PictureMark[] | undefined
  /** The pictures that a collecting step has found at its start. */
  before: string[]
  /** Given with the request, and belonging to no mark. */
  left: string[]
  /** What the step has come to where there is nothing left to do. */
  report?: string
}

/** Fails when the step can't do its duty. */
export async function prepareImageDuty(
  context: RunContext,
  round: Round,
  step: LiveStep,
  position: number,
  given: AskModel,
): Promise<ImageDuty> {
  const role = pictureRoleOf(context.deps.skills, step.agentName, step.skillIds)
  const none = { role: null, text: '', scriptPolicy: null, marks: undefined, before: [], left: [] }
  const { mainFile } = round.task
  if (!role || (role === 'insert' && !mainFile)) return none
  const ask = askedOnce(round.task, given)
  const isWord = mainFile && isDocx(mainFile.path)
  const marks = isWord ? await picturesWantedIn(mainFile.path, ask).catch(() => undefined) : undefined
  const open = openOf(marks)
  if (marks?.length && open.length === 0) {
    // Whoever speaks to this agent alone wants something else of it.
    return { ...none, role, marks, ...(round.plans.length > 1 && { report: ALL_THERE }) }
  }
  const { allFiles: before } = await scanImageAssets(round.outDir)
  const left = open.length > 0 ? await bringGivenPictures(round, open, ask) : []
  const duty = { ...none, role, marks, before, left }
  // Asked for nothing, whoever stands behind others has nothing to do.
  if (role === 'insert' && marks?.length === 0 && before.length === 0 && position > 0)
    return { ...duty, report: NO_PLACE }
  if (role === 'insert') return { ...duty, ...(await prepareInsertion(context, round, step, { position, marks, ask })) }
  const { lines, isWhole } = await collected(round, open)
  const hasBrought = (await scanImageAssets(round.outDir)).allFiles.length > before.length
  // Without a library or a service of its own, it would find no others.
  const isAllThereIs = isWhole || [step.skillIds, step.pluginIds, step.toolIds].every(bound => bound.length === 0)
  const report = [BROUGHT, ...lines].join('\n')
  return { ...duty, text: marksBlock(open), ...(hasBrought && isAllThereIs && { report }) }
}

const openOf = (marks: readonly PictureMark[] = []): PictureMark[] => marks.filter(({ isDone }) => !isDone)

const ALL_THERE = '文档中每处标注都已有图片，没有需要再收集或插入的。'
const NO_PLACE = '文档中没有要插图的位置，因此没有插入图片。需要时请写明位置，例如单独一行写“在此插入图片：…”。'
const BROUGHT = '用户给出的图片已按标注编号放入任务的图片文件夹：'

/** Which of these marks have a picture waiting for them. */
async function collected({ outDir }: Pick<Round, 'outDir'>, open: readonly PictureMark[]) {
  const present = await numberedPictures(pictureFolderOf(outDir))
  const lines = open.map(({ number, wish }) => `${number}. 【${wish}】→ ${present.get(number) ?? '没有找到图片'}`)
  return { lines, isWhole: open.every(({ number }) => present.has(number)) }
}

/** Answers the step's output; none when the document asks for nothing, so that a model has to see to it. */
export async function dutyWithoutModel(
  round: Round,
  step: LiveStep,
  { services, removed }: Pick<StepTools, 'services' | 'removed'>,
  { role, marks, report }: ImageDuty,
): Promise<string> {
  if (report) return report
  // With one of them gone, the others may be anything.
  const isWhole = removed.every(({ kind = 'http' }) => kind !== 'http')
  const service = isWhole ? (pictureServiceOf(services) ?? services[0]) : undefined
  if (!service) return ''
  if (role !== 'collect' || !marks?.some(({ wish }) => wish)) return ''
  const { task, outDir } = round
  step.abortController = new AbortController()
  if (isStopRequested(task, step)) step.abortController.abort()
  const search = { service, folder: pictureFolderOf(outDir), signal: step.abortController.signal }
  return deterministicImageCollect(marks, search, task.steps.map(({ output }) => output).join('\n'))
}

/** Fails when a model hasn't done the step's duty. */
export async function checkImageDuty(
  round: Round,
  step: LiveStep,
  { role, marks, before, left: given }: ImageDuty,
  isEnough: () => Promise<boolean>,
): Promise<void> {
  if (step._insertsPictures && toolEventsOf(step).length === 0) throw new Error(NOTHING_INSERTED)
  const isFinished = marks !== undefined && marks.length > 0 && openOf(marks).length === 0
  if (role === null || (role === 'insert' && isFinished)) return
  const { allFiles } = await scanImageAssets(round.outDir)
  if (role === 'insert') {
    // Phones take such pictures, and the script doesn't look at them.
    const left = [...(await leftPictures(round.outDir)), ...allFiles.filter(path => /\.heic$/i.test(path)), ...given]
    if (left.length > 0) addNotes(step, { kind: 'pictures-left', paths: left })
    return
  }
  const known = new Set(before.map(path => pathKey(path)))
  if (allFiles.some(path => !known.has(pathKey(path)))) return
  // No place lacks its picture.
  if (marks && (await collected(round, openOf(marks))).isWhole) return
  if (allFiles.length > 0 && (await isEnough())) return
  throw new Error(nothingCollected(toolEventsOf(step).length, before.length, allFiles.length))
}

const NOTHING_INSERTED =
  '本步（图片插入）未执行任何实际操作（0 次工具调用，仅输出文字），主载体中的图片并未插入。' +
  '请点击「🔄 续接修改」重试本步，或先确认第 2 步的图片是否真实存在。'

const nothingCollected = (operations: number, before: number, now: number): string =>
  (operations === 0
    ? '本步（图片处理/归集）没有执行任何实际操作（0 次工具调用，仅输出文字），且没有把任何图片保存到项目目录，本步实际未完成。'
    : `本步（图片处理/归集）执行了 ${operations} 次工具操作，但项目目录中没有新增任何图片文件，本步实际未完成。`) +
  '本步为【图片处理/归集】步骤，要求把检索/收集到的图片真实保存到项目目录（通常放入「图片」子文件夹）。' +
  (now === 0
    ? '项目目录当前仍然没有任何图片。'
    : `项目目录本步开始前已有 ${before} 张图片，本步未新增（当前共 ${now} 张）。`) +
  '可能原因：① 绑定的图片服务/图库未启动、图库为空或匹配不到图片；② 模型没有调用图片检索/导出接口（如 call_http_api）；' +
  '③ 图片被保存到了项目目录之外或保存失败。请检查图片服务与图库后，点「🔄 续接修改」重试本步；' +
  (now === 0 ? '' : '若确认图库已无更多匹配图片、现有图片已足够，请在续接时注明“图片已齐全，无需新增”。')
