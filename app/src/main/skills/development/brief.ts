/** What a model is told about writing a skill. */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { getLang } from '../../../system/edition'
import { namesIn } from '../../../system/lenient-files'
import { today, wantedLanguage, withLanguageRule } from '../../../system/user-language'
import { workAtLine } from '../../model-loop/platform'
import { SKILL_FILE } from '../folders'
import { faultsOf, hasSkillFile, skillFilesIn } from './output-folder'
import type { Attempt, SkillDevSession } from './session'

const SHOWN_OF_TEXT = 20_000
const SHOWN_OF_SCRIPT = 12_000
const LIBRARIES = '优先使用 python-docx、python-pptx、openpyxl、Pillow、PyMuPDF，并在 SKILL.md 中写明安装命令'

/** Models copy a path into JSON as they read it. */
export const doubled = (path: string): string => path.replaceAll('\\', '\\\\')

/**
 * Shared by both kinds of prompt, so a change here reaches models that call tools as well as those
 * that only reply.
 */
const opening = (wantName: string): string[] => [
  workAtLine(getLang()),
  today(),
  '',
  '【技能是什么】',
  '技能 = 一个文件夹，内含：',
  '- SKILL.md（必需）：技能的主说明文件，系统据此识别技能，执行任务的 Agent 会阅读它。',
  '- scripts/（可选）：*.py 等辅助脚本，用于生成 docx、ppt、xlsx、图片等本地文件，或完成复杂处理。',
  '',
  '【SKILL.md 必须的 YAML frontmatter】',
  '---',
  `name: ${wantName || '<技能名，仅小写字母/数字/连字符，如 docx-format-checker>（必须符合此格式）'}`,
  `description: <一句话${wantedLanguage()}说明技能用途与适用场景，需包含 2~4 个${wantedLanguage()}触发关键词，便于任务自动选择本技能>`,
  'version: 1.0.0',
  '---',
  '',
  `【SKILL.md 正文要求（Markdown，${wantedLanguage()}）】`,
  '1. 技能的目标与适用场景；',
  '2. 触发关键词；',
  '3. 详细、分步骤的执行流程，让执行任务的 Agent 仅凭技能正文就能完成工作；',
  '4. 每个脚本的用途、输入、输出与调用方式（脚本位于技能包的 scripts/ 下，Agent 执行时以技能目录为工作目录）；',
  '5. 注意事项与依赖，每个外部 Python 库都写明 pip 安装命令。',
  '',
  '【命名规范】技能名 name 必须匹配 ^[a-z0-9]+(?:-[a-z0-9]+)*$（全小写字母/数字/连字符，禁止中文、空格、下划线）。',
  wantName
    ? `用户已指定技能名：${wantName} —— frontmatter 的 name 必须严格等于它。`
    : '用户未指定技能名：请根据功能取一个简洁贴切的英文短名（小写连字符），并把它用于 frontmatter 的 name。',
  '',
]

/** For a model that writes the files itself. */
export async function buildSystemPrompt(attempt: Attempt): Promise<string> {
  const { wantName, dir } = attempt.session
  // Earlier work and the reference are spread in as lists, so they leave no gap when empty. The
  // user's requirement is not part of this text, whereas firstPrompt carries it.
  return withLanguageRule(
    [
      ...opening(wantName),
      '【写文件要求】',
      `- 技能包输出目录（绝对路径）：${doubled(dir)}`,
      '- 每个文件都必须用 save_file 写入磁盘；SKILL.md 必须存在，且带有合法的 frontmatter。',
      '- 禁止只把文件内容写进对话而不调用 save_file；只有 save_file 返回 success:true 才算真正保存。',
      '- 可用 run_script 对 Python 脚本的绝对路径执行 python -m py_compile 来检查语法。',
      `- 本地文件（Word、PPT、Excel、图片、PDF）由可独立运行的 Python 脚本生成，${LIBRARIES}。`,
      '',
      ...(await earlierWork(attempt.session)),
      '【最后】用简短文字向用户总结：技能名、目录结构（文件清单）、核心用法。不要输出大段 JSON。',
      ...reference(attempt),
    ].join('\n'),
  )
}

/** Empty for a session that begins anew, and where the last one has written nothing. */
async function earlierWork(session: SkillDevSession): Promise<string[]> {
  // If the earlier work can't be read, the prompt reads like one for a new skill, and the attempt
  // doesn't fail.
  const written = session.continueDir ? await readPartial(session).catch(() => '') : ''
  if (!written) return []
  return [
    '【重要：这是「继续完成」任务】',
    '上一次生成因超时或中断而未完成，以下是已写出的内容。请保留正确的部分，只补全缺失的部分，不要从头重做，也不要重复已写出的文件。',
    written,
    '',
  ]
}

async function readPartial({ dir, cutFiles }: SkillDevSession): Promise<string> {
  const pieces: string[] = []
  // Paths are looked up relative to the skill's folder and with forward slashes, which is why the
  // script's path is put together by hand below. One joined with the separator of Windows would
  // not match.
  const state = (path: string) => (cutFiles.has(path) ? '只写出前面一部分，请从中断处接着写' : '已写出')
  if (await hasSkillFile(dir)) {
    const text = await readFile(join(dir, SKILL_FILE), 'utf8')
    // The count is that of the whole text, so the model can tell when it sees less: of 25,000
    // characters it gets the first 20,000 and reads the full number.
    pieces.push(`【SKILL.md（${state(SKILL_FILE)}，共 ${text.length} 字符）】\n${text.slice(0, SHOWN_OF_TEXT)}`)
  }
  for (const name of await namesIn(join(dir, 'scripts'))) {
    if (!/\.py$/i.test(name)) continue
    // A script that can't be read is left out, while an unreadable SKILL.md fails the whole
    // function, and earlierWork then answers with nothing.
    const text = await readFile(join(dir, 'scripts', name), 'utf8').catch(() => null)
    if (text !== null)
      pieces.push(`【scripts/${name}（${state(`scripts/${name}`)}）】\n${text.slice(0, SHOWN_OF_SCRIPT)}`)
  }
  return pieces.join('\n\n')
}

/** For a model that puts the files into its reply. */
export async function firstPrompt(attempt: Attempt): Promise<string> {
  const { wantName, dir, requirement } = attempt.session
  // With earlier work, the prompt ends in laterPrompt, since a call to write all files would
  // contradict it. laterPrompt also adds the end of each cut file. Of a cut script with 15,000
  // characters, the earlier work shows only the first 12,000, so the place to go on from would be
  // missing.
  const earlier = await earlierWork(attempt.session)
  return withLanguageRule(
    [
      ...opening(wantName),
      '【文件输出协议（必须严格遵守）】',
      '本次会话中你无法直接写磁盘文件，必须把要创建的文件【完整内容】写在你的回复正文里，每个文件用如下块格式：',
      '',
      '###FILE: SKILL.md',
      '<SKILL.md 的完整内容>',
      '###END',
      '###FILE: scripts/xxx.py',
      '<脚本的完整内容>',
      '###END',
      '',
      '要求：',
      '- 先输出 SKILL.md；每个文件以「###FILE: 」加相对路径开头，以「###END」结尾；路径位于技能包内（如 SKILL.md、scripts/demo.py），使用正斜杠。',
      '- 文件块之间及之外不要写大段无关文字（可以有简短说明），不要用代码围栏包裹整条回复。',
      '- 尽量在一条回复中输出全部文件；若回复被系统截断，系统会请你继续，届时只输出尚未给出的内容。',
      `- Python 脚本必须能独立运行且没有语法错误，${LIBRARIES}。`,
      '- 全部文件输出完毕后，在回复的最后单独一行输出：【全部完成】。',
      '',
      `【技能输出目录（仅告知，勿在回复中写绝对路径）】${doubled(dir)}`,
      ...reference(attempt),
      '',
      '【用户需求】',
      requirement,
      '',
      ...(earlier.length > 0
        ? [...earlier, await laterPrompt(attempt.session)]
        : ['请现在开始，按【文件输出协议】输出该技能的全部文件。']),
    ].join('\n'),
  )
}

export async function laterPrompt(session: SkillDevSession): Promise<string> {
  const { dir, cutFiles, shortenedFiles } = session
  // A cut file is not listed as received, or the prompt would forbid the model to go on with it.
  const received = (await skillFilesIn(session)).filter(({ path }) => !cutFiles.has(path)).map(({ path }) => path)
  // These are promises, awaited where the list is spread in below. A cut file that can't be read
  // makes the whole prompt fail.
  const ends = [...cutFiles.keys()].map(async path => `【${path}】${endOf(await readFile(join(dir, path), 'utf8'))}`)
  // Faults are named only once SKILL.md has come whole or a file counts as shortened. Until then,
  // the list of received files has to do. Correcting a fault is the one case in which a received
  // file may be sent again, hence the request for the complete file.
  const faults = received.includes(SKILL_FILE) || shortenedFiles.size > 0 ? await faultsOf(session) : []
  return [
    `（续传）上一轮回复可能被截断。技能输出目录当前已收到文件：${received.join('、') || '（尚无）'}。`,
    '请只输出【尚未收到】的文件内容（不得重复已收到的文件）。若所需文件已全部收到，直接回复：【全部完成】。',
    ...(faults.length > 0 ? [`${askForRest(faults)}改正已收到的文件时，请完整输出该文件。`] : []),
    ...(ends.length > 0
      ? [
          '以下文件只收到前面一部分。请用同名文件块从中断处接着写，只写尚缺的内容（系统会原样接在后面），并以「###END」结尾；若其实已写完，输出空的文件块即可。已收到部分的末尾：',
          ...(await Promise.all(ends)),
        ]
      : []),
  ].join('\n')
}

/** Enough of a text for a model to find the place where it goes on. */
export const endOf = (text: string): string => text.slice(-200)

/** For a model that takes its work for finished. */
export const askForRest = (shortcomings: readonly string[]): string =>
  `技能还没有完成：${shortcomings.join('；')}。请现在补全；不需要的脚本请从 SKILL.md 中去掉。`

function reference({ session: { baseSkill }, push, readSkill }: Attempt): string[] {
  if (!baseSkill) return []
  const text = readSkill(baseSkill)
  // An empty text is treated like a skill that is gone: a status says so, and the work goes on
  // without a reference.
  if (!text) {
    push('status', { text: `⚠️ 未能读取参考技能「${baseSkill}」的内容（可能已删除），将忽略参考。` })
    return []
  }
  const rule = '-'.repeat(40)
  return [
    '',
    `【用户想改进的现有技能：${baseSkill}】以下是该技能当前的 SKILL.md 全文：`,
    rule,
    text,
    rule,
    '请通读现有技能，分析其实现思路与可改进之处，再结合用户的新要求生成【改进版/增强版】技能包。',
    '若用户希望保留原技能名，请继续使用原名（或用户另指定的新名）。',
  ]
}
