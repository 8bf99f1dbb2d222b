/**
 * What the platform has to say of a step, beside what its model has written. A step keeps the two apart, and its output is
 * both together, as whoever goes on with the work must read them. What has happened is read from the notes, never from
 * their words: these are for people and models.
 */
import type { StepNote, StepText } from '../../shared/tasks'
import { samePath } from '../../system/paths'
import { truncate } from '../../system/util'

/**
 * The most paths or quoted texts that a shortened list in a note shows.
 */
const LISTED = 5

/**
 * Changes the step in place. Without notes it does nothing, so such a step gets neither an answer
 * nor a notes field from it.
 */
export function addNotes(step: StepText, ...notes: readonly StepNote[]): void {
  if (notes.length === 0) return
  // This must come before the output is rebuilt. On the first call the output is still the bare
  // answer; on later calls it already contains notes, and copying it again would make them part of
  // the answer. An empty answer is kept, since ??= replaces only null and undefined.
  step.answer ??= step.output
  // Drops the known notes that a new one settles, then appends the new ones in the order given.
  // Only earlier notes are filtered: a not-restored note passed in the same call as its restored
  // note would stay.
  step.notes = [...(step.notes ?? []).filter(known => !notes.some(note => settles(note, known))), ...notes]
  step.output = withNotes(step)
}

/** With the notes that there are. */
export function setAnswer(step: StepText, answer: string): void {
  // Only the answer is replaced. The output is derived from it and the notes, so writing to the
  // output alone would be lost at the next rebuild.
  step.answer = answer
  step.output = withNotes(step)
}

/**
 * Joins the parts with a blank line and skips empty ones, so an empty answer with one note gives
 * just that note. A worked-in note whose file was taken back is left out of the text but stays in
 * step.notes. The default for a missing answer is an empty string, so callers must set the answer
 * first or the model's words would vanish from the output.
 */
const withNotes = ({ answer = '', notes = [] }: StepText): string =>
  [answer, ...notes.filter(note => !isTakenBack(note, notes)).map(noteText)].filter(text => text !== '').join('\n\n')

/** The file hasn't got the step's words any more. */
const isTakenBack = (note: StepNote, notes: readonly StepNote[]): boolean =>
  note.kind === 'worked-in' && notes.some(later => later.kind === 'taken-back' && samePath(later.path, note.path))

/** A file that could not be put back at first. */
const settles = (note: StepNote, known: StepNote): boolean =>
  note.kind === 'restored' && known.kind === 'not-restored' && samePath(note.path, known.path)

/** The model's own words. */
export const answerOf = ({ answer, output }: StepText): string => answer ?? output

type Kind = StepNote['kind']
/**
 * Narrows the union to the members with the wanted kind, so callers of notesOf can read fields
 * such as path or at without a cast.
 */
type Of<Wanted extends Kind> = Extract<StepNote, { kind: Wanted }>

/** The notes of these kinds. */
export const notesOf = <Wanted extends Kind>(
  { notes = [] }: Pick<StepText, 'notes'>,
  ...kinds: readonly Wanted[]
): Of<Wanted>[] => notes.filter((note): note is Of<Wanted> => (kinds as readonly Kind[]).includes(note.kind))

/** The documents that the platform has put the step's words into. */
export const placedBy = (step: Pick<StepText, 'notes'>): string[] => [
  ...notesOf(step, 'worked-in', 'document-made', 'made-new').map(({ path }) => path),
  ...notesOf(step, 'worked-in-beside').map(({ at }) => at),
]

/** What has become of files and of work elsewhere. Nobody who takes over a step's work may miss it. */
export const aftermathOf = (step: Pick<StepText, 'notes'>) =>
  notesOf(
    step,
    'changed-by-others',
    'originals',
    'edited',
    'lacking',
    'restored',
    'not-restored',
    'worked-in-beside',
    'made-new',
    'own-is-old',
    'joined',
    'not-joined',
    'undecided',
    'not-changed',
    'not-worked-in',
    'stayed',
    'unchanged',
    'not-written',
    'untouched',
    'pictures-left',
    'taken-back',
    'not-taken-back',
    'unanswered',
    'carried-out',
    'not-done',
    'old-note',
  )

/**
 * Gives the sentence for one note. There is no default case, so under strict checking a new kind
 * without a sentence fails to compile. The tests also require an English form for each sentence,
 * so a changed wording here has to be matched in the translation.
 */
export function noteText(note: StepNote): string {
  switch (note.kind) {
    case 'resumed':
      return `（说明：本次执行中途因超时/中断被软件自动续接 ${note.times} 次后完成，无需人工点击续接。）`
    case 'cut-off':
      return '（↑ 以上为超时中断前已生成的部分内容，可在此基础上「🔄 续接修改」继续）'
    case 'missing-files':
      return missingFilesText(note)
    case 'no-word-files':
      // Shows at most five paths and, unlike listed, gives no total.
      return `${FAKE_WORD}\n${inLines(note.paths.slice(0, LISTED))}\n${FAKE_WORD_ADVICE}`
    case 'document-made':
      return documentMadeText(note)
    case 'changed-by-others':
      return changedByOthersText(note)
    case 'originals':
      return `（说明：用户给的文件在本步期间有改动，改动前的原件在：${listed(note.paths)}）`
    case 'edited':
      return `（说明：用户改过的文件在本步期间又有改动，改动前的版本在：${listed(note.paths)}）`
    case 'lacking':
      return `（说明：有文件可能少了原有的内容，改动前的版本在：${listed(note.paths)}）`
    case 'earlier':
      return `（说明：之前的成果已改动，改动前的版本在：${listed(note.paths)}）`
    case 'restored':
      // An empty unfinished makes the && yield an empty string, so the second half of the sentence
      // disappears.
      return `（说明：${note.path} 的新版本没有写完，已恢复为改动前的版本${note.unfinished && `；没写完的内容在：${note.unfinished}`}）`
    case 'not-restored':
      return `（说明：${note.path} 的新版本没有写完，未能恢复（文件可能正被占用，或磁盘已满）；改动前的版本在：${note.before}）`
    case 'worked-in':
      return note.isWhole
        ? `（说明：本步写出的全文已代替 ${note.path} 原有的内容）`
        : `（说明：本步写出的改动已写入 ${note.path}，其余内容保持原样）`
    case 'worked-in-beside':
      return `（说明：${note.path} 正被其他程序（如 Word、WPS）打开，本步写出的改动已写入旁边的 ${note.at}，之后都在这一份上继续修改）`
    case 'made-new':
      // An empty from means that there was no model document to name, so the sentence mentions
      // only the new file.
      return note.from
        ? `（说明：已按 ${note.from} 的样子另存为新文件 ${note.path}，原文件没有改动）`
        : `（说明：已写成新文件 ${note.path}）`
    case 'own-is-old':
      return `（说明：新的内容在任务文件夹里的这一份：${note.path}；你原来的文件没有改动：${note.from}）`
    case 'joined':
      return `（说明：${note.from} 后来又被保存过，其中新的改动已并入 ${note.path}）`
    case 'not-joined':
      return `（说明：${note.from} 后来又被保存过，其中新的改动没有并入 ${note.path}，请对照两份文件）`
    case 'undecided':
      return `（说明：没能确定这段回答是不是要写进文件，因此没有改动 ${listed(note.paths)}；需要时请点「🔄 续接修改」，再说“写进文件”或“另存一份”）`
    case 'not-changed':
      // Without a place for the new content, the text says that it is in the answer and how to get
      // the table changed directly.
      return `（说明：${note.path} 没有改动，因为${NOT_CHANGED[note.why]}；${note.at ? `为它写出的新内容在 ${note.at}` : NEW_TABLE}）`
    case 'not-worked-in':
      return `（说明：${note.path} 里没有这些改动，因为没能确定它们该写在哪里：${quoted(note.texts)}）`
    case 'stayed':
      return `（说明：${note.path} 里保留了这些内容，新写的版本里没有它们，但没有要求删除：${quoted(note.texts)}）`
    case 'unchanged':
      // With no paths the sentence can't name unchanged files, so it says that nothing was made or
      // changed.
      return note.paths.length > 0
        ? `⚠️ 结果核验：本步没有改动文件，这些文件与之前相同：${listed(note.paths)}`
        : '⚠️ 结果核验：本步没有生成或改动文件'
    case 'pictures-left':
      return `（说明：这些图片没有插入文档：${listed(note.paths)}。分不清属于哪处标注的，可按标注的文字或序号（如“图1”）改名后再续接；标注在表格中的和 HEIC 格式的，请手动插入）`
    case 'taken-back':
      return `（说明：用户撤回了本步的改动，${note.path} 是改动前的样子；撤回的版本在：${note.at}）`
    case 'not-taken-back':
      return `（说明：用户要撤回本步的改动，但没能恢复 ${note.path}：${note.reason}。改动前的版本在：${note.original}）`
    case 'not-written':
      return `⚠️ 结果核验：有内容没能写入这些文件：${listed(note.paths)}。原因：${note.reason}`
    case 'untouched':
      // The count is of operations and comes with the note; it need not equal the number of paths,
      // of which at most five are shown.
      return `（说明：有 ${note.count} 处删除、移动或改名没有执行，这些文件仍在原处：${note.paths.slice(0, LISTED).join('、')}）`
    case 'without-skills':
      return `（说明：本步绑定的技能本机还没有，本步没有用到它们，装上后会自动使用：${note.names.join('、')}）`
    case 'unanswered':
      return `（说明：有操作没有收到结果，可能已经生效，请先核实，再决定是否重做：${note.calls.join('；')}）`
    case 'carried-out':
      return `（说明：中断前已经做过这些操作，续接时不会重做：${note.calls.join('；')}）`
    case 'not-done':
      return `（说明：中断前有操作没有做成，或只做了一部分：${note.calls.join('；')}）`
    case 'old-note':
    case 'old-doubt':
      // Notes recovered from stored text have only their words, which are returned as they were.
      return note.text
  }
}

/**
 * Lists the paths in full, without the limit of five. A section that doesn't apply evaluates to
 * something falsy and is filtered out, so no stray blank lines remain between the others.
 */
const missingFilesText = ({ paths, foundAt, hint }: Of<'missing-files'>): string =>
  [
    `${MISSING}\n${inLines(paths)}`,
    foundAt.length > 0 && `${FOUND_ELSEWHERE}\n${inLines(foundAt)}`,
    hint && HINTS[hint],
  ]
    .filter(Boolean)
    .join('\n\n')

function documentMadeText({ path, drafts }: Of<'document-made'>): string {
  // Without drafts, the document was made from the answer itself, and the sentence says so.
  const source = drafts.length > 0 ? `草稿文件（${drafts.join('、')}）` : '本步的回答正文'
  return (
    `【系统已自动生成主载体 Word 文档】软件已把${source}自动转换为真正的 Word 主载体：${path}` +
    '（无需任何 python 脚本；以下各步骤将直接在此 Word 文件基础上继续）。'
  )
}

function changedByOthersText({ path, before, theirs }: Of<'changed-by-others'>): string {
  // The parentheses are needed because + binds more tightly than && and ?:. An empty before adds
  // nothing, while theirs may be undefined and needs the conditional, or the word "undefined"
  // would end up in the text.
  const versions = (before && `；本步开始前的版本在：${before}`) + (theirs ? `；别处保存的版本在：${theirs}` : '')
  return `（说明：${path} 在本步执行期间被其他人或别的任务改动并保存过，软件没有用旧内容覆盖它，请核对本步的内容是否已写入${versions}）`
}

const inLines = (paths: readonly string[]): string => paths.map(path => `- ${path}`).join('\n')

/**
 * For six paths a to f this gives a to e followed by " 等共 6 个"; for exactly five it gives the five
 * and no total.
 */
const listed = (paths: readonly string[]): string =>
  paths.slice(0, LISTED).join('、') + (paths.length > LISTED ? ` 等共 ${paths.length} 个` : '')

/**
 * Each text is cut by truncate with a limit of 40 and set in corner brackets. The limit of five
 * applies here too, so the total then counts texts rather than files.
 */
const quoted = (texts: readonly string[]): string => listed(texts.map(text => `「${truncate(text, 40).trim()}」`))

/**
 * The keys are the values that a not-changed note may have as its why; a new reason needs an entry
 * here, or its sentence has nothing to say.
 */
const NOT_CHANGED = {
  stopped: '本步已停止',
  'too-long': '对照它用时过长',
  unreadable: '无法读取它的内容',
  workbook: '本步只能写文字，不能改动这种表格文件',
}

const NEW_TABLE = '新的表格在回答里。要直接改动它，请勾选能改表格的技能再做一次，没有时可以在「🧪 技能开发」中做一个'

const MISSING =
  '⚠️ 结果核验：以下文件路径在本机并不存在，说明任务可能并未真正执行' +
  '（常见原因：外部软件服务未启动、接口调用失败，或模型编造了结果）：'
const FOUND_ELSEWHERE = '检测到工作目录内存在同名文件（文件可能实际已生成，但模型报告的路径有误）：'
/**
 * Keyed by the hint of a missing-files note. A note without a hint simply ends after its paths.
 */
const HINTS = {
  standalone:
    '（提示：本次使用的是独立直连模型。若技能要求生成文件，模型应通过软件提供的 save_file / run_script 工具真实执行；' +
    '以上文件仍不存在，说明工具调用失败或模型未真正执行，请重新运行任务或检查技能脚本路径是否正确、' +
    '本机是否安装了技能所需运行环境（如 Python）。）',
  skill:
    '（提示：任务使用了技能。若技能需要调用本地脚本/软件生成文件，请确认：' +
    '① 技能上传时是否包含了 scripts 等脚本文件（仅上传 SKILL.md 不会包含脚本）；' +
    '② 技能说明中引用的脚本路径在本机是否存在；③ 输出目录是否在软件允许写入的范围内。）',
}
const FAKE_WORD =
  '⚠️⚠️ 伪 Word 文件警告（重要）：以下 .docx 文件【不是】真正的 Word 文档——其内容实为纯文本/Markdown' +
  '（很可能是用 save_file 直接把文本存成了 .docx 扩展名）。' +
  '用户用 Word 打开会提示“文件格式与扩展名不匹配”，无法在其中加粗/标蓝并按格式保存，后续步骤也无法读取用户标注：'
const FAKE_WORD_ADVICE =
  '正确的 Word 文档由软件自动生成或由技能脚本真实生成并写入段落与样式。' +
  '请重新生成真正的 .docx（若这是第 1 步要生成的主载体，请把正文写成 Markdown 草稿，软件会自动转换为真正的 Word）；' +
  '若只是内容文本，请改存为 .md 并在汇报中如实说明，不要继续冒充 Word 文件。'
