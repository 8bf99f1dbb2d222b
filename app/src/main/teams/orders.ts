/**
 * What people say to a team or a management group that is obeyed at once and without a model: in the window or on a phone,
 * in every state. Only short whole sentences count: "写停水通知" is a goal, and so is "编制施工进度计划". What isn't known
 * here is judged by a manager, or asked of the user where work might be given up: nothing is stopped, confirmed or discarded
 * in doubt. What an order does is the business of those who obey it.
 */

import { choiceIn, type Words, YES_OR_NO } from '../../system/choices'
import type { JsonObject } from '../../system/model-replies'

export type Order = 'stop' | 'progress' | 'accept' | 'resume' | 'new'

/** Greetings, marks, and words for the present work. None of them makes an order another one. */
const AROUND =
  /[\s\p{P}\p{S}]|\uFE0F|你好|您好|请问?|麻烦|你们|大家|帮我|给我|现在|目前|当前|今天|马上|立刻|立即|赶紧|赶快|(?<!\p{L})快|先|都|那就?|把|它|这个|整个|本轮|这轮|本次|全部|所有|任务|工作|的|吧|啊|呀|哦|呢|啦|谢谢|\b(?:hi|hello|please|thanks|just|let['’]s|(?:can|could) you|you can|(?:for )?now|right away|straight away|immediately|yet|the|it|this|that|all|everything|everybody|everyone|current|task|round|(?<!(?:new|good|great|fine|perfect) )(?:team|work|job))\b/giu

const plain = (text: string): string =>
  text
    .replace(/^\s*@\S+\s/, '')
    .replace(AROUND, '')
    // "停止执行" is "停止", though "执行" and "不要执行" are orders too.
    .replace(/(?<=.)(?<![不别要用必再])执行/g, '')
    .toLowerCase()

/** What a whole piece of work begins with. */
const MAKING =
  /^(?:(?:编制|编写|撰写|起草|制作|生成|翻译|写|做|画)(?![成得短长在到了完好])|write|draft|create|prepare|translate)/

/** What is done to the present work, without saying what that is. */
const DOING = '(?:写|做|干|弄|搞|办|跑|忙|来|执行|进行)'

/** In the tables, "做" stands for any such verb, "…" for a few words, and what is in brackets may be left out. */
const patternOf = (sentence: string): string =>
  sentence
    .split(/(…|（[^（）]*）)/)
    .map(part => (part === '…' ? '.{0,30}' : part.startsWith('（') ? `(?:${plain(part)})?` : plain(part)))
    .join('')
    .replaceAll('做', DOING)

function anyOf(sentences: string): (text: string) => boolean {
  const known = new RegExp(
    `^(?:${sentences
      .split(/[、\n]/)
      .filter(plain)
      .map(patternOf)
      .join('|')})$`,
  )
  // "写一份材料说明进展如何" is a goal.
  return text => known.test(plain(text)) && !isWholeGoal(text)
}

/**
 * `begin` has what bids to begin, and `accept` a mere yes. Both confirm. The last question about the progress is the
 * window's button: there is a plan already, or no goal yet.
 */
const ORDERS: Record<Order | 'begin', (text: string) => boolean> = {
  stop: anyOf(`
    停（了）、停停（停）、停一停、停一下、停一会（儿）、停下（了）、停下来、停掉、停手、停止（了）、停止一下、停止运行、终止（了）、中止（了）、取消（了）、取消一下、暂停（了）、暂停一下
    叫停、打住、到此为止、（就）到这（儿）（了）、（就）到这里（了）、放一放、缓一缓、放弃（了）、算了
    别（再）做（了）、别（再）做下去（了）、别（再）继续（做）（了）、别（再）往下做（了）、不做了、不继续（做）（了）、不执行（了）
    不要执行（了）、不要做了、不要（再）做下去（了）、不要再做（了）、不要（再）继续（做）（了）、不要（再）往下做（了）
    不用做了、不用再做（了）、不用（再）继续（做）（了）、不必做了、不必再做（了）、不必（再）继续（做）（了）
    stop（the run）、stop here、stop stop（stop）、stop working、stop working on this、stop writing、cancel（the run）、abort（the run）、halt、pause、quit、call it off、hold on、hold off
    don't continue、do not continue、don't go on、don't run it、never mind、forget it、forget about it
  `),
  progress: anyOf(`
    （汇报）（一下）进展（情况）、（汇报）（一下）进度（情况）、汇报（一下）情况、（说说）进展、（说说）进度、（报告）进度、报进度、状态、什么进度、有进展吗、有什么进展、进展顺利吗、进展得如何、进行得如何、汇报各主业务Agent的进展
    …进展如何、…进展怎么样、…进展怎样、…进度如何、…进度怎么样、…进度怎样、怎么样、…怎么样了、…到哪了、…到哪里了、…到哪一步了、完成多少了
    …好了吗、…好（了）没、…好（了）没有、…完了吗、…完（了）没、…完（了）没有、…完成（了）吗、…完成（了）没（有）、搞定（了）吗、搞定（了）没（有）、出来（了）吗、出来（了）没（有）
    要多久、还要多久、还有多久、还需要多久、多久能好、什么时候能好、怎么还没好
    status、what's the status、what is the status、status report、status update、progress、progress report、any progress、any news、any update、any updates、give me an update
    how is the progress、how's the progress、how is…going、how's…going、how far are you、how far along are you、where are we、what are you doing、what's happening
    are you done、are you finished、are you ready、is（report）done、is（report）finished、is（report）ready、when will（report）be done、when will（report）be ready、how long will it take、how much longer
    先出任务执行报告给我确认
  `),
  begin: anyOf(`
    确认开始、确认并开始、（可以）（直接）开始（做）（了）、（直接）开工（了）、（直接）动手（做）（了）、（直接）启动（了）、直接做、直接执行、执行
    就这么做、就按（照）（做）、按（照）做、（就）照做、（就）按（照）计划（做）、（就）按（照）方案（做）、（就）照计划（做）、（就）照方案（做）、（就）按（照）原计划（做）、（就）按（照）原方案（做）、按要求（做）、按原要求（做）
    （就）按（照）你（说）（做）、（就）照你说做、（就）按（照）你计划（做）、（就）按（照）你方案（做）、（就）按上面（说）做
    go ahead（with the plan）、go for it、do it、run it、run as is、execute、proceed、start（working）、begin（working）、get started、get going
  `),
  accept: anyOf(`
    确认、确认了、确认计划、确认方案、确认无误、同意、同意了、批准、通过、通过了、可以、可以了、好、好了、好的好的、嗯、对、是、行
    没问题、没有问题、没意见、没有意见、就这样（做）、就这么定（了）
    同意计划、同意方案、计划可以、计划很好、计划没问题、计划通过、方案可以、方案很好、方案没问题、方案通过
    yes、yeah、yep、yup、ok、okay、sure、fine、great、perfect、good、very good、all right、alright、confirm（the plan）、confirmed、approve（the plan）、approved、I approve、agreed、I agree
    （the plan）looks good（to me）、（the plan）looks fine（to me）、（the plan）looks great、the plan is good、the plan is fine、good plan、sounds good、all good、that's fine、fine by me、fine with me、works for me、LGTM
    as planned、no changes、no objections
  `),
  resume: anyOf(`
    （你）继续（做）（完）、继续（做）下去、继续往下（做）、继续完成、继续完成剩下的部分、继续上次的任务、继续上次中断的任务、继续刚才的任务、继续未完成的任务
    接着（做）（完）、接着（做）下去、接着往下（做）、接着上次做、接着刚才做、恢复、往下做、把剩下的做完
    resume、continue（with）（last）、continue working、continue writing、continue where you left off、pick up where you left off、go on（working）、carry on（working）、keep going、keep working、finish the rest
  `),
  new: anyOf(
    '新建、新任务、重新开始、从头开始、从头来、重来、重新来、new task、start a new task、start over、start all over、start again、start afresh、start from scratch、start from the beginning、begin again',
  ),
}

/** A no to what was asked. */
export const declines = anyOf(
  '不、不了、不是、不行、不用、不用了、不用记、不用记住、不要、不要了、不要记、不必、不必了、不需要、不需要了、否、忽略、算了、no、nope、not needed、never mind、forget it',
)

function orderOf(part: string): Order | undefined {
  const known = (Object.keys(ORDERS) as (keyof typeof ORDERS)[]).find(each => ORDERS[each](part))
  const order = known === 'begin' ? 'accept' : known
  // "可以？" and "嗯？" confirm nothing.
  return order === 'accept' && /[?？]/.test(part) ? undefined : order
}

/** English puts no comma in "ok go on". */
const partsOf = (text: string): string[] => text.split(/[，,。；;：:！!\n]|(?<=^\s*(?:ok|okay|yes))\s/i).filter(plain)

const beginsAgain = anyOf(
  '重新写、重写、重新做、重做、从头写、从头做、redo it、rewrite it、do it again、write it again',
)

/** "算了，重新写": said of interrupted work, it gives that up. */
export function startsOver(text: string): boolean {
  const parts = partsOf(text).filter(part => !declines(part))
  return parts.length > 0 && parts.every(part => beginsAgain(part) || orderOf(part) === 'new')
}

/** "好的，继续" and "可以，开始吧" are one order: each part is one, and a mere yes gives way to what follows it. */
export function orderIn(text: string): Order | undefined {
  const orders = partsOf(text).map(part => orderOf(part))
  const [order = orders[0], ...others] = new Set(orders.filter(each => each !== 'accept'))
  return others.length === 0 && orders.every(Boolean) ? order : undefined
}

const AS_NEW =
  /^\s*(?:@\S+\s+)?(?:[【「“"]?(?:新建(?:一个)?新?任务|新的?任务|新建)(?=[】」”"\s:：，,])|new task(?= ?[:：,]))[】」”"]?[\s:：，,]*(?=[^\s:：，,】」”"])/i

/** The goal behind "新建任务：", which does what the window's button does. */
export function newGoalIn(text: string): string | undefined {
  const goal = text.replace(AS_NEW, '')
  return goal === text ? undefined : goal.trim()
}

/** "确认执行，但…" asks for another plan. */
const CONFIRMED = /^\s*(?:✅\s*)?确认(?:执行)?(?:\s*[，,。；;：:]\s*|\s+|(?=[（(]))(?!但|不过|只是|除了)(?=\S)/

const BETWEEN_PARTS = /[，,。；;！!?？\n]|\.\s|\s[—–-]+\s|——|\s(?=\p{Script=Han})|\b(?:and|then|so)\s/giu

/** A mere yes at the end may belong to what is to be written. With "执行" behind it, it is an order like any other. */
const bidsToBegin = (part: string): boolean =>
  ORDERS.begin(part) || ORDERS.resume(part) || (part.includes('执行') && ORDERS.accept(part))

/** What stands before an order to begin: "上限3万元，直接开始". Behind a colon there may be a text that is to be written. */
function beforeOrder(said: string): string {
  const text = said.replace(/(?<![\s。.！!])[\s。.！!]+$/, '')
  const last = [...text.matchAll(BETWEEN_PARTS)].at(-1)
  const part = last ? text.slice(last.index + last[0].length) : ''
  return last && !/[:：]/.test(part) && bidsToBegin(part) ? beforeOrder(text.slice(0, last.index).trim()) : said
}

/** Whether a text begins with a confirmation. What only ends with an order may be about something else. */
export const confirmsFirst = (text: string): boolean => orderIn(text) !== undefined || CONFIRMED.test(text)

/** What the user adds to a confirmation, before it or behind; nothing where the text is none. */
export function confirmationIn(text: string): string | undefined {
  if (orderIn(text) === 'accept') return ''
  const added = beforeOrder(text.replace(CONFIRMED, ''))
  return added === text ? undefined : added.replace(/(?<![\s，,；;])[\s，,；;]+$/, '').trim()
}

export interface Heard {
  /** The goal behind "新建任务：". */
  newGoal?: string | undefined
  order?: Order | undefined
  /** What is added to a confirmation, as "继续" is one too; nothing where the text is none. */
  confirmation?: string | undefined
}

/**
 * What a message says by itself, to a team and to a management group alike. `left` is what an interruption has left: work
 * that waits to be resumed, or a question whether a goal goes on with that. To the latter, "不是" makes it a new one.
 */
export function heardIn(text: string, left?: 'work' | 'question'): Heard {
  const newGoal = newGoalIn(text)
  if (newGoal !== undefined) return { newGoal }
  const beginsAnew = left !== undefined && (startsOver(text) || (left === 'question' && declines(text)))
  const order = beginsAnew ? 'new' : orderIn(text)
  return { order, confirmation: order === 'resume' ? '' : confirmationIn(text) }
}

/** Whether a text says by itself what is to be made, as "写一份周报" does. In doubt it adds to what was said before. */
export const isWholeGoal = (text: string): boolean => MAKING.test(plain(text))

const ASKING =
  /[?？吗呢么嘛谁哪几怎咋没]|多少|多久|如何|何[时为]|是否|(.)不\1|进[展度]|情况|^\s*(?:what|why|when|where|who|which|how|is|are|do|does|did|can|could|will|would|has|have)\b|\b(?:status|update)/i

/** Whether a text may be a mere question. Whether it is one, only a manager can say; so in doubt it may. */
export const mayAsk = (text: string): boolean => ASKING.test(text)

const STOP: Words<'stop'> = { stop: 'stop' }

/**
 * Whether a manager has taken for a stop what the user has said, in words that no table knows. It says so in a field of its
 * own: "取消" as an action may be about an annex. What is to be made never is a stop.
 */
export const isStopFor = (reply: JsonObject | null | undefined, said: string): boolean =>
  !isWholeGoal(said) &&
  (choiceIn(reply?.stop ?? reply?.停止, YES_OR_NO) === 'yes' ||
    [reply?.action, reply?.type].some(given => choiceIn(given, STOP) === 'stop'))

const GOING_ON = /^(?:继续|接着|恢复|resume|continue|goon|carryon|finish)(?:with)?/
/** Words for the work that was interrupted. */
const LEFT = /剩|上次|刚才|昨天|之前|中断|未完成|没写完|没做完|[写做弄搞编画]完$|rest\b|unfinished/

/** Whether a text asks to go on with the interrupted work. `unclear` where it only may. */
export function resumes(text: string, interruptedGoal: string): boolean | 'unclear' {
  const [command = '', ...wishes] = partsOf(text)
  // "Resume, cover letter and references" is a goal.
  if (orderIn(command) === 'resume') return wishes.length > 0 && /resume/i.test(command) ? 'unclear' : true
  if (orderOf(wishes.at(-1) ?? '') === 'resume' && !isWholeGoal(text)) return true
  const said = plain(text)
  if (!GOING_ON.test(said)) return false
  const subject = said.replace(GOING_ON, '').replace(MAKING, '')
  return LEFT.test(subject) || plain(interruptedGoal).includes(subject) || 'unclear'
}
