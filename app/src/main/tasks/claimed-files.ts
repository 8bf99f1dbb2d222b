/**
 * Models like to say that they have saved a file. This checks the paths that an answer names, and adds a warning to it
 * when a file doesn't exist or isn't the Word document that it claims to be.
 */
import { win32 } from 'node:path'
import { existsInTime, isSilent } from '../../system/silent-disks'
import { walkFiles } from './folder-walk'
import { isRealDocx } from './word-files'

const COMPONENT = '[^\\s"\'`<>|?*，。、；：！？\\\\]+'
const WINDOWS_PATH = new RegExp(`[A-Za-z]:\\\\${COMPONENT}(?:\\\\${COMPONENT})*`, 'g')
/** Only behind a blank, a quote or a bracket: slashes also stand in web addresses, fractions and "和/或". */
const POSIX_PATH =
  /(?<=^|[\s"'`（(【「《“：:，。、；])\/[^\s"'`<>|?*，。、；：！？/]+(?:\/[^\s"'`<>|?*，。、；：！？/]+)+/g
/** Looks only where a run of marks begins: models that lose their way write the same one thousands of times. */
const CLOSING_MARKS = /(?<![。，、；：,.!?！？）)\]】》"'`])[。，、；：,.!?！？）)\]】》"'`]+$/
const FILE_ENDING = /\.[A-Za-z0-9]{2,5}$/
const NAME_ENDS = /\.[A-Za-z0-9]{2,5}(?![\p{L}\p{N}_-])/gu
/** Of the places in a line where a file's name may end. */
const MAX_TRIED = 8

/** Nothing is said of files whose server takes longer. */
const PATIENCE_MS = 5000

const MAX_SHOWN = 5
const HINT_DEPTH = 4

const MISSING =
  '⚠️ 结果核验：以下文件路径在本机并不存在，说明任务可能并未真正执行' +
  '（常见原因：外部软件服务未启动、接口调用失败，或模型编造了结果）：'
const FOUND_ELSEWHERE = '检测到工作目录内存在同名文件（文件可能实际已生成，但模型报告的路径有误）：'
const STANDALONE_HINT =
  '（提示：本次使用的是独立直连模型。若技能要求生成文件，模型应通过软件提供的 save_file / run_script 工具真实执行；' +
  '以上文件仍不存在，说明工具调用失败或模型未真正执行，请重新运行任务或检查技能脚本路径是否正确、' +
  '本机是否安装了技能所需运行环境（如 Python）。）'
const SKILL_HINT =
  '（提示：任务使用了技能。若技能需要调用本地脚本/软件生成文件，请确认：' +
  '① 技能上传时是否包含了 scripts 等脚本文件（仅上传 SKILL.md 不会包含脚本）；' +
  '② 技能说明中引用的脚本路径在本机是否存在；③ 输出目录是否在软件允许写入的范围内。）'
const FAKE_WORD =
  '⚠️⚠️ 伪 Word 文件警告（重要）：以下 .docx 文件【不是】真正的 Word 文档——其内容实为纯文本/Markdown' +
  '（很可能是用 save_file 直接把文本存成了 .docx 扩展名）。' +
  '用户用 Word 打开会提示“文件格式与扩展名不匹配”，无法在其中加粗/标蓝并按格式保存，后续步骤也无法读取用户标注：'
const FAKE_WORD_ADVICE =
  '正确的 Word 文档由软件自动生成或由技能脚本真实生成并写入段落与样式。' +
  '请重新生成真正的 .docx（若这是第 1 步要生成的主载体，请把正文写成 Markdown 草稿，软件会自动转换为真正的 Word）；' +
  '若只是内容文本，请改存为 .md 并在汇报中如实说明，不要继续冒充 Word 文件。'

interface StepContext {
  standalone?: boolean
  skillIds?: string[]
  workDir?: string
}

export async function verifyClaimedFiles(
  output: string,
  { standalone = false, skillIds = [], workDir = '' }: StepContext = {},
): Promise<string> {
  const missing: string[] = []
  const fakes: string[] = []
  for (const path of await claimedPaths(output, workDir)) {
    const exists = await isThere(path)
    if (exists === false && FILE_ENDING.test(path)) missing.push(path)
    if (exists && (await isRealDocx(path)) === false) fakes.push(path)
  }
  const warnings: string[] = []
  if (missing.length > 0) {
    warnings.push(`${MISSING}\n${listed(missing)}`)
    const sameNames = await filesNamedLike(missing, workDir)
    if (sameNames.length > 0) warnings.push(`${FOUND_ELSEWHERE}\n${listed(sameNames)}`)
    if (standalone) warnings.push(STANDALONE_HINT)
    else if (skillIds.length > 0) warnings.push(SKILL_HINT)
  }
  if (fakes.length > 0) warnings.push(`${FAKE_WORD}\n${listed(fakes.slice(0, MAX_SHOWN))}\n${FAKE_WORD_ADVICE}`)
  return [output, ...warnings].join('\n\n')
}

/** A checked output as the model's own answer, and what has been added to it. */
export function splitAtWarnings(output: string): string[] {
  const start = [MISSING, FAKE_WORD].map(warning => output.indexOf(warning)).find(position => position >= 0)
  return start === undefined ? [output] : [output.slice(0, start), output.slice(start)]
}

/** Nothing where there is no answer. One after the other: a disk that has kept one waiting isn't asked again. */
const isThere = async (path: string): Promise<boolean | undefined> =>
  isSilent(path) ? undefined : existsInTime(path, PATIENCE_MS)

export async function claimedPaths(text: string, workDir = '', platform = process.platform): Promise<string[]> {
  const paths = new Set<string>()
  for (const { 0: path, index } of text.matchAll(platform === 'win32' ? WINDOWS_PATH : POSIX_PATH)) {
    paths.add((await spacedPath(text, index, workDir)) ?? path.replace(CLOSING_MARKS, ''))
  }
  return [...paths]
}

/**
 * Folders are named after requests, with blanks, commas and brackets. What goes on behind one of these is a path if there
 * is such a file, or if it begins with the step's own folder.
 */
async function spacedPath(text: string, start: number, workDir: string): Promise<string | undefined> {
  const line = text.slice(start, start + 1000).split('\n', 1)[0]!
  const paths = Array.from(line.matchAll(NAME_ENDS), ({ 0: { length }, index }) => line.slice(0, index + length))
  const isInFolder = (path: string) => workDir !== '' && path.length > workDir.length && path.startsWith(workDir)
  for (const path of paths.slice(0, MAX_TRIED)) if (await isThere(path)) return path
  return paths.find(isInFolder)
}

const listed = (paths: string[]): string => paths.map(path => `- ${path}`).join('\n')

// Windows' own rule takes both kinds of slashes.
const comparableName = (path: string): string => win32.basename(path).toLowerCase()

async function filesNamedLike(missing: string[], folder: string): Promise<string[]> {
  if (!folder) return []
  const names = new Set(missing.map(comparableName))
  const files = await walkFiles(folder, { maxDepth: HINT_DEPTH, skip: ['.git', 'node_modules'], followLinks: false })
  return files
    .map(({ path }) => path)
    .filter(path => names.has(comparableName(path)))
    .slice(0, MAX_SHOWN)
}
