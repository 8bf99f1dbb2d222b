/**
 * Some skills work the user's machine for real. A model is neither shown them nor let run them unless the task's text
 * asks for it: better one recording too few than one that nobody wanted.
 */
import type { SkillRecord } from '../../shared/skills'
import { SCREEN_RECORDER } from './known-skills'

interface SensitiveSkill {
  /** The name of its folder. */
  dir: string
  label: string
  /** Recognised by these names wherever the skill's folder has gone. */
  entry: readonly string[]
  /** It works the screen, camera, microphone or speaker. */
  hardware: boolean
  topic: string
}

const SENSITIVE_SKILLS: readonly SensitiveSkill[] = [
  {
    dir: SCREEN_RECORDER.skill,
    label: '本地电脑操作录屏',
    entry: [SCREEN_RECORDER.entryScript],
    hardware: true,
    topic: '录屏',
  },
]

/** At most so many characters of the same sentence. */
const gap = (longest: number): string => `[^。；;\\n]{0,${longest}}?`

/** Whose screen, and nothing behind it that would make another thing of it, as in "record the screen size". */
const SCREEN =
  '(?:my|our|the|this|your) (?:(?:whole|entire|full|computer|pc) )?(?:screen|desktop)' +
  '(?=\\s*(?:$|[^\\w\\s]|\\d)|\\s+(?:and|but|for|while|as|when|during|until|in|into|to|with|without|at|so|then|now|please)\\b)'

/** An order stands at the beginning of its sentence. "How to record the screen" is something to write about. */
const ENGLISH_ORDER =
  '(?:^|[.!?;:]\\s+|\\b(?:and|then|also),? (?=[^.!?;]{0,12}\\brecord my ))' +
  "(?:(?:please|now|then|first|also|next|finally|ok(?:ay)?|and|(?:can|could|would|will) you|i(?:'d| would)? (?:want|need|like)(?: you)? to|let's|go ahead and|(?:don['’]?t|do not) forget to),? )*" +
  `(?:(?:start |begin )?record(?:ing)? (?:a (?:short )?(?:video|clip) of |what happens on )?${SCREEN}|` +
  '(?:start|begin|make|take|do|create) (?:(?:a|an|the|another|short|new) )*screen[ -]?recording\\b|' +
  'screen[ -]?record (?:this|it|everything|what)\\b|start recording(?=\\s*(?:$|[.!,]|now\\b|for \\d)))'

const CMD_RECORD_RE = new RegExp(
  [
    ENGLISH_ORDER,
    '(?:开始|启动|马上|立刻|现在|立即|先|帮我|给我|请|需要|我要|想要|麻烦|进行|来)\\s*' +
      `${gap(8)}(?:录屏|屏幕录制|录制屏幕|操作录像|屏幕录像|电脑操作录|录下.{0,6}?(?:操作|屏幕))`,
    `(?:录制|录下|录|拍)${gap(6)}(?:一段|一下|一个|个)${gap(6)}(?:操作|屏幕|桌面|电脑)`,
    `(?:录屏|屏幕录制|录制屏幕)${gap(12)}(?:\\d+\\s*(?:秒|分钟|s\\b)|并?输出|保存到|存到|交付到|发我)`,
    '^(?:请|帮我|开始)?\\s*(?:录屏|屏幕录制|录制屏幕|录制我的操作|操作录像|屏幕录像)',
  ].join('|'),
  'i',
)
const DENY_RECORD_RE = new RegExp(
  `(?:不要|不用|无需|不必|别|禁止|不得|不准|切勿|请勿)\\s*${gap(6)}(?:录屏|录制|录像|录下)|` +
    "\\b(?:do not|don['’]?t|never|must(?: not|n['’]t)|should(?: not|n['’]t)|may not|not to|avoid|refrain from|no need to) " +
    '(?:(?!forget|fail|hesitate)\\w+ ){0,3}?(?:screen[ -]?)?record(?:ing)?\\b|' +
    '\\b(?:no|without)(?: any| a)? (?:screen[ -]?)?recordings?\\b(?! (?:of|from|device|equipment))',
  'i',
)

/** The sensitive skill that a script belongs to. */
function classifyScript(scriptPath: string): SensitiveSkill | undefined {
  const path = scriptPath.replaceAll('/', '\\').toLowerCase()
  const name = path.slice(path.lastIndexOf('\\') + 1)
  return SENSITIVE_SKILLS.find(
    ({ dir, entry }) =>
      path.includes(`\\skills\\${dir.toLowerCase()}\\`) || entry.some(script => script.toLowerCase() === name),
  )
}

const classifySkillName = (name: string): SensitiveSkill | undefined =>
  SENSITIVE_SKILLS.find(({ dir }) => name.toLowerCase().includes(dir.toLowerCase()))

export function isRecordingRequested(text: string): boolean {
  if (DENY_RECORD_RE.test(text)) return false
  return text.split(/[\r\n]/).some(line => CMD_RECORD_RE.test(line.trim()))
}

/** The lines of a text that ask for a recording or forbid one. The gate judges them as it would the whole text. */
export const recordingWishesIn = (text: string): string =>
  text
    .split(/[\r\n]/)
    .filter(line => DENY_RECORD_RE.test(line) || CMD_RECORD_RE.test(line.trim()))
    .join('\n')

type GateAnswer = { allow: true; skill?: SensitiveSkill } | { allow: false; message: string; skill: SensitiveSkill }

interface ScriptInvocation {
  scriptPath: string
  /** What the user has asked of this task. */
  taskText: string
  /** The user has set up a command that runs this script. */
  viaLocalCommand?: boolean
}

export function checkScriptInvocation({ scriptPath, taskText, viaLocalCommand }: ScriptInvocation): GateAnswer {
  const skill = classifyScript(scriptPath)
  if (!skill) return { allow: true }
  if (DENY_RECORD_RE.test(taskText)) {
    const message =
      `已拦截技能「${skill.label}」：任务里明确写了不要录屏（或禁止录制屏幕），本步不允许启动录制。` +
      '请不要再尝试调用该技能，按任务要求继续完成本步工作。'
    return { allow: false, message, skill }
  }
  if (viaLocalCommand || isRecordingRequested(taskText)) return { allow: true, skill }
  const message =
    `已拦截技能「${skill.label}」：本次任务没有要求录屏，不能自行启动屏幕录制。` +
    '任务里出现的「录屏」「真实录屏」「录屏段」等字样属于内容主题（要讲/要引用/要合成的内容），不是让你去录屏的动作；' +
    '本机已有素材请直接使用现有文件，不要新录。请按任务要求继续完成本步，并把这一步如实结束。\n' +
    '（若用户确实要录屏：让用户直接说「开始录屏」或「录一段电脑操作」，或把该操作配成「本地直呼命令」即可正常使用。）'
  return { allow: false, message, skill }
}

interface FilteredSkills {
  ids: string[]
  /** The names of those left out. */
  dropped: string[]
}

/** Leaves out the sensitive skills that the text doesn't ask for. */
export function filterSkillIds(
  ids: readonly string[],
  { text, skills }: { text: string; skills: { list(): Pick<SkillRecord, 'id' | 'name'>[] } },
): FilteredSkills {
  const given = ids.filter(Boolean)
  if (given.length === 0 || isRecordingRequested(text)) return { ids: given, dropped: [] }
  const names = namesOf(skills)
  const labelOf = (id: string) => names.get(id) || id
  const isSensitive = (id: string) => Boolean(classifySkillName(names.get(id) ?? '') ?? classifySkillName(id))
  return { ids: given.filter(id => !isSensitive(id)), dropped: given.filter(isSensitive).map(labelOf) }
}

function namesOf(skills: { list(): Pick<SkillRecord, 'id' | 'name'>[] }): Map<string, string> {
  try {
    return new Map(skills.list().map(({ id, name }) => [id, name]))
  } catch {
    return new Map()
  }
}
