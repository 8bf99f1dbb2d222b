/** What the project manager is asked at the end: to merge and review, or only to review what a member has merged. */
import { bilingual } from '../../../system/user-language'
import { truncate } from '../../../system/util'
import type { PlannedAssignment } from '../round'
import { labelled, lines } from './lines'

/**
 * The limit holds for each member's text, not for the whole request: five long results can still
 * bring about 60,000 characters.
 */
export const MEMBER_BLOCK_CHARS = 12_000

export interface MemberResult {
  name: string
  assignment: PlannedAssignment
  /** What it has answered, and the texts of its files. */
  text: string
}

/**
 * The numbers follow the order of the results, and the merge request speaks of plan order, so
 * callers have to pass them in that order. Empty deliverables, scope or bans drop their line,
 * while an empty text gets a placeholder, so that a member's heading never stands without a word
 * on its work.
 */
const memberBlocks = (results: readonly MemberResult[]): string =>
  results
    .map(({ name, assignment, text }, index) =>
      lines(
        `### ${index + 1}. ${name}`,
        labelled('交付物：', assignment.deliverables.join('；')),
        labelled('范围：', assignment.scope),
        labelled('禁止：', assignment.forbidden.join('；')),
        truncate(text, MEMBER_BLOCK_CHARS) || '（无文字成果，见文件）',
      ),
    )
    .join('\n\n')

/**
 * Both requests spread this into the JSON shape they show. The merge request then replaces the
 * summary, because there the software writes the file and the model can't know its path.
 */
const VERDICT_SHAPE = {
  verdict: 'delivered|partial|failed',
  summary: '交付总结，写明最终交付物及其完整路径',
  openItems: ['还没有完成的事项；没有则为 []'],
  nextSteps: ['建议的后续步骤，以及需要人工跟进的事项'],
}

/**
 * Kept apart from the verdict so that a review can leave it out when a member has merged the
 * document.
 */
const LESSONS_SHAPE = {
  optimization: ['对这类任务的优化建议：至少一条关于执行时间、一条关于节省算力与 token，简短、可操作'],
  memory: [
    '永久记忆：只记方法与经验（用户对质量、效率、token 的要求，好的做法，多轮修改后令用户满意的方式），绝不记文件路径、旧素材或成品',
  ],
}

/**
 * Stands in both requests, so that a merged and an adopted document are judged by the same
 * measure.
 */
const HONEST_VERDICT = 'verdict 必须如实：全部达标才填 delivered，否则填 partial 或 failed，并把缺失项写入 openItems'

/**
 * With nobody unfinished, the join gives an empty text, labelled gives undefined, and lines drops
 * the whole line.
 */
const unfinishedLine = (unfinished: readonly string[]) =>
  labelled('【没有交出成果的成员（必须在复核中如实说明，不得替其编造内容）】', unfinished.join('；'))

/**
 * A function rather than a constant, so that bilingual chooses the font wording for each request
 * and not once when the module loads.
 */
const wordFormat = () =>
  `一份完整的 Word 文档：A4，正文${bilingual('宋体小四（12 磅）', ' Calibri 12 磅')}，单倍行距，图文表齐全，篇幅符合用户要求。` +
  '软件会把 mergedDoc 转成真正的 Word 文件，' +
  '所以它必须按大纲顺序包含每位成员的每个章节（去重、补缺），绝不能只写摘要，也不能因为篇幅长而删减。'
const MARKDOWN_FORMAT = '一份完整的 Markdown 汇总文档：完整合并全部成果，去重、补缺，绝不能只写摘要。'

interface Merge {
  teamName: string
  goal: string
  wantsWord: boolean
  results: readonly MemberResult[]
  /** What stays a file of its own. */
  beside: string
  unfinished: readonly string[]
}

/**
 * In the JSON shape the order of the spreads matters: the later summary wins over the one in
 * VERDICT_SHAPE, and moved before the spread it would be lost. The closing rule lifts the
 * token-saving advice for this step, since mergedDoc has to carry the full text.
 */
export const mergeRequest = ({ teamName, goal, wantsWord, results, beside, unfinished }: Merge): string =>
  lines(
    `你是多Agent群团队「${teamName}」的汇总复核人。请把各主业务Agent的成果合并成恰好一份最终文档，并对照用户目标复核。`,
    '【汇总规则】按计划顺序把各成员的成果完整并入一份文档，去重、补缺；一章都不能少，否则软件会改用各成员的原文。' +
      '数字照抄原稿；用户中途更正过的，全文都改成更正后的。',
    '【质量检查（必须逐条核对）】①每份成果是否满足其交付物要求；②是否在其范围之内、没有违反禁止项；③有无跑偏、张冠李戴或擅自扩大范围。' +
      '发现的问题必须在合并文档里改正，绝不照抄。',
    '【审核工程师意见处理（省算力·重要）】如果审核/验收工程师的成果里已标出【原则性问题】（用户明确要求的目标没有达成），你不必再复核一遍，' +
      '把该问题和工程师的结论转交用户决定；只有非原则性问题才由你合并、复核。',
    `【最终交付格式（重要）】${wantsWord ? wordFormat() : MARKDOWN_FORMAT}`,
    `【用户总体目标】${goal}`,
    `【各主业务Agent成果（含各自任务/交付物/范围/禁止项，以及产出文件全文）】\n${memberBlocks(results)}`,
    labelled('【另有单独的文件，已交给用户，不要并入】\n', beside),
    unfinishedLine(unfinished),
    `返回 JSON 形如：${JSON.stringify({
      mergedDoc: '完整的最终文档（Markdown，不要代码围栏）',
      ...VERDICT_SHAPE,
      summary: '交付总结；最终文件由软件写入并注明路径，这里不写路径',
      ...LESSONS_SHAPE,
    })}`,
    `要求：mergedDoc 必须完整，不得遗漏任何章节的正文（本步就是要写出全文，不受上面「省 token」规则的限制）；${HONEST_VERDICT}；质量问题必须在 mergedDoc 里改正。`,
  )

interface Review {
  goal: string
  path: string
  text: string
  /** What is delivered besides it. */
  beside: string
  unfinished: readonly string[]
  /** A member has put the document together, so there is nothing to learn about merging. */
  isAdopted: boolean
  /** This round has changed an earlier document. */
  isChange: boolean
}

/**
 * Asks for no mergedDoc, so the answer can't replace the file. With isAdopted true the shape holds
 * just verdict, summary, openItems and nextSteps; otherwise optimization and memory are added. A
 * false isChange is dropped by lines, and an empty text becomes a note to judge by the file name.
 */
export const finalReviewRequest = (review: Review): string =>
  lines(
    '各主业务Agent的成果已写进最终文档，下面就是交给用户的内容。你只做【最终复核】，不合并、不编辑、不重新生成任何内容。',
    `【用户总体目标】${review.goal}`,
    `【最终文档文件】${review.path}`,
    review.isChange && '【本轮性质】用户要修改的文档已经改好，没有改动的内容与上一版相同。',
    `【最终文档正文（篇幅较长时为改动的地方或各章开头，完整内容以文件为准）】\n${review.text || '（无法读取正文，按文件名判断）'}`,
    labelled('【与最终文档一起交付的内容】\n', review.beside),
    unfinishedLine(review.unfinished),
    `返回 JSON 形如：${JSON.stringify({ ...VERDICT_SHAPE, ...(review.isAdopted ? {} : LESSONS_SHAPE) })}`,
    `要求：只复核，不改动文档；${HONEST_VERDICT}。`,
  )
