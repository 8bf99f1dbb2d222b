/**
 * The two functions of a model that writes a skill. Unlike those of tasks they repair no path, and scripts run without
 * the guard. Every failure is an answer that the model can read.
 */
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { basename, join, relative, resolve, sep } from 'node:path'
import { printedText } from '../../../system/encodings'
import { isScript } from '../../../system/interpreters'
import { watchScript } from '../../../system/orphans'
import { runProcess } from '../../../system/processes'
import { findPython } from '../../../system/python'
import { isInside } from '../../../system/real-paths'
import { silenceOf } from '../../../system/silent-disks'
import { errorText, trimmed } from '../../../system/util'
import { writeWholeFile } from '../../../system/whole-files'
import { joinExactly } from '../../connections/chat-models/continuation'
import { isDocx } from '../../documents/file-kinds'
import { wholeText, withoutLeftOut } from '../../documents/left-out'
import { wholeCode } from '../../documents/left-out-code'
import { unopenableSince } from '../../documents/unopenable-files'
import { appends, contentArgument, PATH_NAMES, textArgument } from '../../model-loop/built-in/arguments'
import { otherWayFor, ownContent } from '../../model-loop/built-in/file-content'
import { define } from '../../model-loop/functions'
import type { FunctionDefinition } from '../../model-loop/work'
import { SKILL_FILE } from '../folders'
import { parseSkillFrontmatter, partsOf } from '../front-matter'
import { lostNames } from '../syntax'
import { doubled, endOf } from './brief'
import type { SkillDevSession } from './session'

/**
 * Five minutes in milliseconds. A run that passes it comes back with `timedOut` set, which
 * `outcomeOf` turns into a failure.
 */
const SCRIPT_TIMEOUT_MS = 300_000
/**
 * The first limit keeps the end of each stream, the second cuts what is returned of it, and the
 * third cuts the output quoted in the message. Four bytes for each kept character are let through
 * from the process, so 20,000 characters fit even where each takes four bytes in UTF-8.
 */
const [KEPT_CHARS, RETURNED_CHARS, QUOTED_CHARS] = [20_000, 3000, 2000]

/**
 * The folder is written into the descriptions themselves, so the list has to be built anew for
 * each session's folder.
 */
export const offeredFunctions = (dir: string): FunctionDefinition[] => [
  define(
    'save_file',
    '把文本内容保存为技能包文件（SKILL.md 或 scripts 下的脚本/资源）。所有技能文件都必须通过本工具真实写入磁盘。',
    {
      path: {
        type: 'string',
        description: `文件的绝对路径，必须位于技能输出目录内，如 ${doubled(join(dir, SKILL_FILE))} 或 ${doubled(join(dir, 'scripts', 'gen_report.py'))}`,
      },
      content: { type: 'string', description: '文件完整内容（UTF-8 文本）' },
      append: { type: 'boolean', description: '可选：true 表示接在该文件末尾，用于较长的文件分几次写入' },
    },
    ['path', 'content'],
  ),
  define(
    'run_script',
    '运行技能输出目录内的 Python 脚本，用于语法检查或冒烟测试。' +
      '用法一：语法检查，args 传 ["-m", "py_compile"]（等同于 python -m py_compile 脚本，不执行脚本逻辑）；' +
      '用法二：运行脚本，args 为传给脚本的参数。',
    {
      script: { type: 'string', description: `要运行或检查的 .py 脚本的绝对路径，必须位于 ${doubled(dir)} 内` },
      args: {
        type: 'array',
        items: { type: 'string' },
        description: '可选：["-m", "py_compile"] 表示语法检查；其它内容作为命令行参数传给脚本',
      },
    },
    ['script'],
  ),
]

type Arguments = Record<string, unknown>

/**
 * The literal `false` lets a caller tell a refusal from a result by `success` alone.
 */
const refusal = (message: string) => ({ success: false as const, message })

/** Whether a call that was cut has brought anything to save. */
export const hasContent = (args: Arguments): boolean => Boolean(textArgument(args, PATH_NAMES) && contentArgument(args))

type Folder = Pick<SkillDevSession, 'dir' | 'own'>
/**
 * The maps and sets are changed in place by a save, so they must be the session's own: the next
 * call and the final check read them.
 */
type Files = Folder & Pick<SkillDevSession, 'cutFiles' | 'shortenedFiles' | 'ownTexts' | 'baseText' | 'requirement'>

/** Of a text that was cut, what has come is kept, and the model goes on from there. */
export async function execSaveFile(args: Arguments, files: Files, isCut = false) {
  const { dir, cutFiles, shortenedFiles, ownTexts, own } = files
  const given = textArgument(args, PATH_NAMES)
  if (!given) return refusal('缺少 path 参数')
  // A relative path is taken from the skill's folder, while an absolute one stays as given and may
  // lead anywhere. Hence the check of `path`, not of `given`, below.
  const path = resolve(dir, given)
  const silence = await silenceOf([dir])
  if (silence) return refusal(`保存失败：${silence}`)
  if (!isInside(dir, path)) {
    return refusal(`保存失败：路径 ${given} 不在技能输出目录内（仅允许写入 ${dir}）。请使用技能输出目录内的绝对路径。`)
  }
  // With forward slashes on Windows too, since this is the key in `cutFiles`, `shortenedFiles` and
  // `ownTexts` and is compared with SKILL_FILE.
  const rel = relative(dir, path).replaceAll(sep, '/')
  // Refused only while the folder has no SKILL.md at its top. Once that is there, a deeper one can
  // be saved.
  if (basename(path) === SKILL_FILE && rel !== SKILL_FILE && !existsSync(join(dir, SKILL_FILE))) {
    return refusal(
      `保存失败：技能输出目录就是技能的文件夹，不要在里面另建一层。SKILL.md 的 path 是 ${join(dir, SKILL_FILE)}`,
    )
  }
  if (isDocx(path) || otherWayFor(path)) return refusal(`保存失败：${rel} 不是文本文件。${BY_SCRIPT}`)
  const text = contentArgument(args) ?? ''
  let content: string | undefined
  try {
    // A file that is absent or can't be read counts as empty, so a first save has nothing to be
    // compared with.
    const stored = await readFile(path, 'utf8').catch(() => '')
    // An append goes on from the model's own words where they differ from the file, also after a
    // refusal that wrote nothing. Otherwise it goes on from what is on the disk.
    const begun = appends(args) ? (ownTexts.get(rel) ?? { text: stored, old: stored }) : undefined
    // What the file held before the model began, which a shortened text is measured against. After
    // a cut the disk holds only half a text, so the remembered one comes first.
    const old = cutFiles.get(rel) ?? begun?.old ?? stored
    // A file that was cut is continued even without `append`. Otherwise an append of "def" to
    // "abc" gives "abcdef", and a plain save replaces everything.
    const written = cutFiles.has(rel) ? goOn(stored, text) : begun ? begun.text + text : text
    // Of half a text nobody knows yet what it lacks.
    content = isCut ? written : await withRest(rel, withHead(rel, ownContent(rel, written)), old, files)
    // Remembered only when the saved text differs from the model's, or was refused. The older text
    // goes along, so that a later append is still measured against it.
    if (content === written) ownTexts.delete(rel)
    else ownTexts.set(rel, { text: written, old })
    // Returns before any write, so the file on the disk stays as it was, and the name stays in
    // `shortenedFiles` until a save succeeds.
    if (content === undefined) {
      shortenedFiles.add(rel)
      return refusal(shortened(rel))
    }
    // Recorded before the write: if the record fails, the catch answers and no file appears that
    // the record doesn't know.
    await own?.add(rel)
    await writeWholeFile(path, content)
    shortenedFiles.delete(rel)
    // `old`, not `stored`: if the continuation is cut as well, the text from before the first cut
    // is still the one kept.
    if (isCut) cutFiles.set(rel, old)
    else cutFiles.delete(rel)
  } catch (error) {
    return refusal(`写入失败：${errorText(error)}`)
  }
  const bytes = Buffer.byteLength(content)
  const message = isCut
    ? `本次输出达到长度上限，${rel} 只收到前面一部分，已保存（${bytes} 字节）。请用同一 path 并带 append=true 从中断处接着写，只写尚缺的内容。已保存部分的末尾：\n${endOf(content)}`
    : `已保存 ${rel}（${bytes} 字节）`
  return { success: true as const, path, rel, bytes, message }
}

/** It must begin the file, and its first rule looks like one between a model's courtesies and the text. */
function withHead(file: string, text: string): string {
  if (file !== SKILL_FILE) return text
  // The missing rule is put back only if the text parses with it and not without it, as when a
  // text begins at `name:`. Blank space before the front matter goes in either case.
  const own = text.trimStart()
  return !parseSkillFrontmatter(own) && parseSkillFrontmatter(`---\n${own}`) ? `---\n${own}` : own
}

const BY_SCRIPT = '请写一个 Python 脚本来生成它（如用 python-docx、openpyxl），再用 run_script 运行'

const shortened = (file: string): string =>
  `保存失败：${file} 没有写全（有“其余不变”一类的话代替原有内容，或缺少原有的函数、变量），原文件没有改动。请重新调用 save_file，写出该文件的完整内容，一行也不要省略；若只是还没写完，请带 append=true 接着写。`

/** What stands in a file that a model has shortened. */
async function withRest(
  file: string,
  text: string,
  old: string,
  { baseText, requirement }: Files,
): Promise<string | undefined> {
  if (isScript(file)) {
    const isJavaScript = /\.[cm]?js$/i.test(file)
    const code = wholeCode(text, old, isJavaScript)
    // Names are compared only for JavaScript, and only if there is both an old and a new text. A
    // single lost name refuses the save.
    const lost = code && old && isJavaScript ? await lostNames(code, old) : []
    return lost.length > 0 ? undefined : code
  }
  if (!/\.(?:md|txt)$/i.test(file)) return text
  const [head, body] = partsOf(text)
  // A SKILL.md not yet in the folder is measured against the installed skill's text, so leaving
  // out parts of that is noticed too.
  const [oldHead, oldBody] = partsOf(old || (file === SKILL_FILE ? baseText : ''))
  const whole = wholeText(body, oldBody, requirement)
  // If the model wrote no front matter, the old one is kept. Undefined passes through and becomes
  // the refusal in `execSaveFile`.
  return whole === undefined ? undefined : (head || oldHead) + whole
}

/**
 * Asked to go on, some models begin anew, perhaps in other words, and some say first that the rest is as before. Whoever
 * begins anew has the first lines again, and a good part of all.
 */
function goOn(before: string, more: string): string {
  const beginning = before.trimStart().slice(0, 20).trimEnd()
  // With nothing before it, or with the same first 20 characters, the new text stands alone
  // instead of being joined.
  if (!beginning || more.trimStart().startsWith(beginning)) return more
  const lines = linesIn(before)
  const again = new Set(linesIn(more))
  const repeated = lines.filter(line => again.has(line))
  // More than a third of the old lines must recur, one of the first three among them. Of 9 lines,
  // 3 are too few (9 > 9 fails) and 4 suffice (12 > 9).
  const isAnew = repeated.length * 3 > lines.length && lines.slice(0, 3).some(line => again.has(line))
  return isAnew ? more : joinExactly(before, withoutLeftOut(more))
}

/** A bracket or a word says little. */
const SHORTEST_LINE = 4
/**
 * Trimmed and without duplicates, in their first order, so `goOn` can take the first three. A line
 * such as "});" has three characters and drops out.
 */
const linesIn = (text: string): string[] => [
  ...new Set(text.split('\n').flatMap(line => (line.trim().length >= SHORTEST_LINE ? line.trim() : []))),
]

export async function execRunScript(args: Arguments, { dir, own }: Folder, signal: AbortSignal, userDataDir: string) {
  const given = trimmed(args.script)
  if (!given) return refusal('缺少 script 参数')
  const script = resolve(dir, given)
  if (!isInside(dir, script)) {
    return refusal(`运行失败：脚本 ${given} 不在技能输出目录内（仅允许运行 ${dir} 内的脚本）。`)
  }
  if (!/\.py$/i.test(script)) return refusal('仅支持运行 .py 脚本。')
  // Anything but an array counts as no arguments, and numbers in it become strings.
  const passed = Array.isArray(args.args) ? args.args.map(String) : []
  // For a check the script's path goes after these two, and further arguments are dropped.
  const isCheck = passed[0] === '-m' && passed[1] === 'py_compile'
  const python = findPython()
  // Tells the two failures apart in the catch: an error after the process began, or a Python that
  // never started.
  let wasStarted = false
  const noted = watchScript(userDataDir)
  const begun = Date.now()
  try {
    // A function, so that with a record of own files the process starts inside `during` and not
    // before it.
    const start = () =>
      runProcess(python, isCheck ? ['-m', 'py_compile', script] : [script, ...passed], {
        cwd: dir,
        env: { ...process.env, ...noted.env },
        timeoutMs: SCRIPT_TIMEOUT_MS,
        maxOutputBytes: 4 * KEPT_CHARS,
        signal,
        onStart: child => {
          wasStarted = true
          noted.onStart(child)
        },
      })
    const outcome = outcomeOf(await (own ? own.during(start) : start()))
    // Looked at only after a success. A file that can't be opened turns the run into a failure,
    // though `code` stays 0.
    const file = outcome.success && (await unopenableSince(begun, dir, passed))
    return file ? { ...outcome, success: false, message: `${file.reason}。${BY_SCRIPT}` } : outcome
  } catch (error) {
    const reason = errorText(error)
    return refusal(wasStarted ? `启动失败：${reason}（Python 解释器：${python}）` : `无法启动 Python：${reason}`)
  }
}

function outcomeOf(run: Awaited<ReturnType<typeof runProcess>>) {
  // Of 25,000 printed characters the last 20,000 are kept, and the message and the result then
  // quote from the beginning of these.
  const stdout = printedText(run.stdout).slice(-KEPT_CHARS)
  const stderr = printedText(run.stderr).slice(-KEPT_CHARS)
  // Windows gives a process that was ended a code of its own.
  const code = run.timedOut || run.aborted ? null : run.code
  // A run that timed out or was stopped has the code null here, so it can't pass for a success.
  const ending = code === 0 ? '脚本运行成功（退出码 0）' : `脚本退出码 ${code}`
  // The error stream is quoted only if the script printed nothing to standard output.
  const output = (stdout || stderr).trim().slice(0, QUOTED_CHARS)
  return {
    success: code === 0,
    code,
    message: output ? `${ending}\n${output}` : ending,
    stdout: stdout.slice(0, RETURNED_CHARS),
    stderr: stderr.slice(0, RETURNED_CHARS),
  }
}
