/**
 * `save_file`: a model writes a text file. Every write stays in the task's output folder, and every refusal tells the
 * model the exact form of a correct retry.
 */
import { stat } from 'node:fs/promises'
import { dirname, join, relative, resolve } from 'node:path'
import { statOf } from '../../../system/lenient-files'
import { isLocalAbsolute, pathKey, refuseSpecialNames } from '../../../system/paths'
import { isInside } from '../../../system/real-paths'
import { silenceOf } from '../../../system/silent-disks'
import { errorText } from '../../../system/util'
import { appends, contentArgument, PATH_NAMES, textArgument, withOwnSeparators } from './arguments'
import { fixPathsInContent } from './content-paths'
import type { ToolArguments, ToolContext } from './context'
import { noteOn, writeAsNamed } from './file-content'
import { pathFixStreakNote, resetPathFixStreak } from './path-fix-streak'
import { pathMismatchHint, repairOutputPath } from './path-repair'
import { orRefusal, Refusal } from './refusal'

interface SaveFileResult {
  success: boolean
  message: string
  path?: string
  /**
   * Size of the whole file on the disk, also after an append that added only a little.
   */
  bytes?: number
  /**
   * False as well when appending was asked for but the file didn't exist yet.
   */
  appended?: boolean
  repairedFrom?: string
}

/** Longer paths are a model's mistake; few programs could open them. */
const MAX_PATH_LENGTH = 4096

/** What one step has written, by the keys of the paths; of Word files the Markdown, to which more can be added. */
export type StepFiles = Map<string, string | undefined>

interface Writing {
  content: string
  append: boolean
  /** The call's arguments were no valid JSON. */
  salvaged: boolean
  files: StepFiles
}

/**
 * The default map is new for every call. To be told of overwritten files, and to go on with a Word
 * file, a caller has to pass the same map for the whole step.
 */
export const execSaveFile = (
  context: Pick<ToolContext, 'pathFixStreak'>,
  args: ToolArguments,
  workDir: string,
  outputDir: string,
  files: StepFiles = new Map(),
): Promise<SaveFileResult> => orRefusal(saveFile(context, args, { workDir, outputDir, files }))

interface Place {
  workDir: string
  outputDir: string
  files: StepFiles
}

async function saveFile(
  context: Pick<ToolContext, 'pathFixStreak'>,
  args: ToolArguments,
  { workDir, outputDir, files }: Place,
): Promise<SaveFileResult> {
  const salvaged = args.__salvaged === true
  const given = textArgument(args, PATH_NAMES)
  if (!given) throw new Refusal(missingPath(workDir, salvaged))
  const content = contentArgument(args)
  // Compared with `undefined` because an empty string is a valid text: it makes an empty file.
  if (content === undefined) throw new Refusal(NO_CONTENT)
  const append = appends(args)
  const writing = { content, append, salvaged, files }

  const target = placeInFolder(given, outputDir)
  // Asked before anything looks at files in the folder, so that a disk that doesn't answer ends in
  // a refusal.
  const silence = await silenceOf([outputDir])
  if (silence) throw new Refusal(`保存失败：${silence}`, { path: target, reason: silence })
  // The folder is part of the key, so each output folder has its own count, apart from that of
  // `run_script`.
  const streak = `save_file|${outputDir}`
  if (isInside(outputDir, target)) {
    resetPathFixStreak(context, streak)
    return write(target, outputDir, writing)
  }
  const repaired = repairOutputPath(target, outputDir)
  // The repaired path has to pass the same check again: behind a folder name put right there may
  // be a link that leads out.
  const answer =
    repaired && isInside(outputDir, repaired) ? await orRefusal(write(repaired, outputDir, writing)) : undefined
  // Reached without a repair, with one that still leads outside, and when writing to the repaired
  // path failed. The refusal names the path as the model meant it.
  if (!answer?.success) throw new Refusal(outsideFolder(target, outputDir), { path: target })
  const note = `（路径已自动纠正：模型给的「${given}」与任务输出目录只差空格/隐形字符/全半角，实际保存到「${repaired}」）`
  return { ...answer, message: answer.message + note + pathFixStreakNote(context, streak), repairedFrom: given }
}

/** A bare name or a relative path belongs into the output folder. */
function placeInFolder(given: string, outputDir: string): string {
  if (given.length > MAX_PATH_LENGTH) {
    throw new Refusal(
      `path 太长（${given.length} 个字符，最多 ${MAX_PATH_LENGTH} 个）：请只写文件名，软件会自动放进任务输出目录。`,
    )
  }
  const file = withOwnSeparators(given)
  if (isLocalAbsolute(file)) return resolve(file)
  // Leading separators are cut off, but `..` is not: `../secret.txt` leaves here as a path
  // outside, and `isInside` in `saveFile` has to stop it.
  if (!file.startsWith('\\\\')) return resolve(join(outputDir, file.replace(/^[\\/]+/, '')))
  throw new Refusal(
    `path 必须是 Windows 绝对路径（如 D:\\xxx\\file.json），或只写文件名（会自动放进任务输出目录），收到：${given}`,
  )
}

/**
 * Expects a path that has already been found inside the output folder; it doesn't check that
 * again.
 */
async function write(path: string, outputDir: string, writing: Writing): Promise<SaveFileResult> {
  // From here on the corrected text counts, also for the lengths in the notes.
  const { content, fixed } = fixPathsInContent(writing.content, [path, dirname(path), outputDir])
  try {
    // Judges only the part below the output folder, which the model has chosen, and not the names
    // of the folders above.
    refuseSpecialNames(relative(resolve(outputDir), path))
    const existing = await statOf(path)
    // A pipe or a device would swallow the text, or wait for a reader for ever.
    if (existing && !existing.isFile()) throw new Error('该路径是文件夹或设备，不是文件')
    const appended = writing.append && existing !== undefined
    const { files, salvaged } = writing
    const key = pathKey(path)
    // Has to be read before `files.set`, which would make every first write look like a
    // replacement.
    const isReplaced = !appended && files.has(key)
    // The key is kept even where there is no Markdown to remember, so `has` tells of a write while
    // `get` gives `undefined`. If writing throws, the map stays as it was.
    files.set(key, await writeAsNamed(path, { content, append: appended, earlier: files.get(key) }))
    // Read from the disk, since the bytes written can differ from the text given, for instance by
    // a byte order mark.
    const { size } = await stat(path)
    const notes = [
      appended && `（追加 ${content.length} 字）`,
      isReplaced && REPLACED,
      await noteOn(path, content),
      salvaged && salvagedNote(content.length),
      fixed > 0 && fixedPathsNote(fixed),
    ]
    const message = `已保存：${path}（${size} 字节）${notes.filter(Boolean).join('')}`
    return { success: true, path, bytes: size, appended, message }
  } catch (error) {
    // A refusal already tells the model what to do and keeps its words; other errors get the
    // general hints of `notWritten`.
    if (error instanceof Refusal) throw new Refusal(error.message, { path })
    throw new Refusal(notWritten(path, error), { path, reason: errorText(error) })
  }
}

const notWritten = (path: string, error: unknown): string =>
  `保存失败：${errorText(error)}（路径：${path}。）提示：路径中含空格、中文、括号都不会导致保存失败，` +
  '不要为此改写路径；若提示路径无效，请检查盘符是否存在、目录是否被占用或权限不足。'

const fixedPathsNote = (count: number): string =>
  `（正文里的路径已自动纠正 ${count} 处：模型把真实路径写成了带空格/大小写不一致的版本，已按磁盘真实路径改写，脚本可直接使用）`

const REPLACED =
  '（注意：本步之前写过这个文件，已被这次的内容整个替换。若两次写的不是同一份文件，例如两个同名的人，请换一个文件名，把之前那份重新保存）'

/** Without this refusal a call that was cut before its text would empty the file that is there. */
const NO_CONTENT =
  '没有收到 content，文件未改动：本次工具调用没有带要写入的文本（也可能是参数太长被截断）。' +
  '请重新完整调用 save_file，把文本放在 content 里；内容较长时按每段不超过约 3000 字分多次调用，除第一次外都带 append=true。' +
  '确实要建空文件时传 "content":""。'

function missingPath(workDir: string, salvaged: boolean): string {
  // With salvaged arguments the model learns that its text did arrive and only the path was lost,
  // most likely because the text was too long.
  const cause = salvaged
    ? '本次调用只认出了 content、没认出 path（通常是内容太长被模型输出上限截断，或 content 里有未转义换行导致整段参数不是合法 JSON）。'
    : '本次工具调用没有带 path（也可能是参数太长被截断、整段 JSON 不合法）。'
  return (
    'path 不能为空：save_file 的参数必须是 JSON 对象 {"path":"<输出目录内的绝对路径>","content":"<要写入的文本>"}。' +
    `${cause}请立刻改用这种写法重试：先保存一小段，path 用输出目录内的完整绝对路径，例如 ${join(workDir, 'part1.json')}；` +
    '内容较长时不要一次写完，按每段不超过约 3000 字分多次调用：第一次 append=false（或不写），之后同一路径 append=true 追加。'
  )
}

const outsideFolder = (file: string, outputDir: string): string =>
  `文件必须保存到任务输出目录（${outputDir}）内（=【创建新文件】所选项目目录；目录不存在时软件会自动创建子目录）。` +
  `收到越界路径：${file}${pathMismatchHint(file, outputDir)}。请改用该输出目录内的路径重新保存` +
  '（注意：输出目录的写法要原样照抄，不要增删空格或改大小写）。也可以不要自己拼输出目录名——直接写 "path":"<文件名>.md" ' +
  '这种相对文件名，软件会自动放进任务输出目录，最省事也最不容易写错。'

const salvagedNote = (length: number): string =>
  `（注意：本次工具调用参数不是合法 JSON，通常是内容过长被模型输出上限截断；软件已把收到的 ${length} 字落盘。` +
  '若内容还没写完，请继续用同一路径 append=true 追加剩余部分，每段不超过约 3000 字，不要一次写完整份长文本。）'
