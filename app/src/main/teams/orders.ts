/**
 * What people say to a team or a management group that is obeyed at once and without a model: in the window or on a phone,
 * in every state. Only short whole sentences count: "写停水通知" is a goal, and so is "编制施工进度计划". What isn't known
 * here is judged by a manager, or asked of the user where work might be given up: nothing is stopped, confirmed or discarded
 * in doubt. What an order does is the business of those who obey it.
 */

export type Order = 'stop' | 'progress' | 'accept' | 'resume' | 'new'

/** Greetings, marks, and words for the present work. None of them makes an order another one. */
const AROUND =
  /[\s\p{P}\p{S}]|\uFE0F|你好|您好|请问?|麻烦|你们|大家|帮我|给我|现在|目前|当前|马上|立刻|立即|赶紧|赶快|先|还是|那就?|把|它|这个|整个|本轮|这轮|本次|全部|所有|任务|工作|的|吧|啊|呀|哦|呢|啦|谢谢|\b(?:hi|hello|please|thanks|now|yet|so far|(?:can|could|would) you|the|it|this|that|all|everything|current|task|work|job|round|team)\b/giu

const plain = (text: string): string =>
  text
    .replace(/^\s*@\S+\s/, '')
    .replace(AROUND, '')
    // "停止执行" is "停止", though "执行" alone is an order too.
    .replace(/(?<=.)执行/g, '')
    .toLowerCase()

const MAKING =
  /^(?:(?:编制|编写|撰写|起草|制作|生成|翻译|写|做|画)(?![成得短长在到了])|介绍|(?:整理|汇总|分析|设计|准备|拟|编|make|prepare)(?:an?|[一两几])|write|draft|create|compose|translate|summari[sz]e|analy[sz]e)/

/** People say the same in many words. Each line is given what the lines before it have left. */
const SAME: [words: RegExp, as: string][] = [
  [/^(.{1,2})\1+/, '$1'],
  [/^(?:yes|okay|ok|sure|嗯|是)(?=.)/, ''],
  [/一?[下个]|一停|全?都|再|掉|大概|大约|(?:各|每|所有)[个位]?(?:群|组|团队|成员|人|主?业务agent|agent)/g, ''],
  [/啥/g, '什么'],
  [/咋样|怎样|如何/g, '怎么样'],
  [/何时|几点/g, '什么时候'],
  [/多长时间/g, '多久'],
  [/几[章节成]|百分之几/g, '多少'],
  [/哪(?:里|儿|一?步)|什么(?:程度|地步|阶段)|第(?:多少|几步)/g, '哪'],
  [/(?:进展|状态|情况)+/g, '进度'],
  [/^(?:汇报|报告?|说|讲|看|查[看询]?|告诉我?|同步)(?=.*进度)/, ''],
  [/没有/g, '没'],
  [/(?<=[好完成定])没$/, '了吗'],
  [/(?<=了)[没么]$/, '吗'],
  [/进行|[写弄搞干跑]/g, '做'],
  [/做[好完成定]|完成|结束|交付/g, '完'],
  [/不要|不用/g, '别'],
  [/停[来止]+/g, '停'],
  [/方案|要求/g, '计划'],
  [/^就?按照?(?:此|该|上述|原(?=计划)|你)?(?:计划)?[来做办]?$/, '按计划'],
  [/^(继续|接着)(?:[往做完来去被未没那活]|中断|上次|刚才|之前|原来|剩余?|部分|内容)+/, '$1'],
  [
    /^(resume|continue|goon|carryon|keepgoing)(?:with|from|where|we|you|left|off|last|previous|interrupted|unfinished|remaining|rest|working)+/,
    '$1',
  ],
  [/(?<=^(?:confirm|approve|goahead|proceed|run|execute))(?:with|and)?(?:plan|run|execute)?$/, ''],
  [/(?<=^(?:stop|cancel|abort|halt|pause))(?:run|workingon|working)$/, ''],
  [/(?<=^(?:what|how|where|when))(?:is|are)/, 's'],
  [/(?:finished|ready|complete)$/, 'done'],
]

const inSameWords = (text: string): string => SAME.reduce((said, [words, as]) => said.replace(words, as), plain(text))

/** In a sentence, "…" stands for a few words, such as those for the work that somebody asks about. */
function anyOf(sentences: string): (text: string) => boolean {
  const forms = sentences.split(/[、\n]/).filter(plain)
  const patterns = forms.map(form => form.split('…').map(inSameWords).join('.{0,30}'))
  const known = new RegExp(`^(?:${patterns.join('|')})$`)
  return text => {
    const said = inSameWords(text)
    // "写一份材料说明进展如何" is a goal.
    return !MAKING.test(said) && known.test(said)
  }
}

/** The last question about the progress is the window's button: there is a plan already, or no goal yet. */
const ORDERS: Record<Order, (text: string) => boolean> = {
  stop: anyOf(`
    停、停了、快停、停手、停止运行、终止、中止、取消、取消了、暂停、叫停、放弃、算了
    别做了、别执行了、别继续了、不要了、不做了
    stop、cancel、abort、halt、pause
  `),
  progress: anyOf(`
    进展、什么进度、有进展吗、有什么进展、进展顺利吗、进展得如何、进行得如何、汇报进展、进展汇报、…进展如何、…怎么样了、怎么样
    …到哪了、…好了吗、…完了吗、出来了吗、有结果吗、有结果了吗、完成多少了、完成了多少、写了多少、写了多少了
    多久、要多久、还要多久、还有多久、还需要多久、多久能好、多久能完、什么时候好、什么时候完、什么时候能…好、什么时候能…完、怎么还没好、怎么还没完、为什么还没好、为什么还没完
    status、what's the status、status report、progress、what's the progress、progress report、show me the progress
    update、any news、any update、any updates、any progress、give me an update、where are we、where are you、what's done、what have you done
    how are things、how are things going、how is the progress、how is…going、how's…going、how is…coming along、how's…coming along、how's…doing
    how far are you、how far are we、how far along…、how far have you got、are…done、is…done、when is…done、when are…done、when will…be done
    how long、how long will it take、how long does it take、how much longer、how much longer will it take
    先出任务执行报告给我确认
  `),
  accept: anyOf(`
    确认、确认了、确认开始、确认计划、确认无误、同意、同意计划、批准、批准计划、通过、通过了、可以、可以了、可以开始、可以开始了
    好、好了、嗯、对、是、行、没问题、没意见、就这样、就这么办、开始、开始干活、开工、执行、按计划执行
    计划可以、计划很好、计划不错、计划没问题、计划通过、计划同意
    yes、ok、okay、sure、fine、confirm、confirmed、approve、approved、agree、agreed、go ahead、looks good、sounds good、all good
    do it、run it、run as is、start、proceed
  `),
  resume: anyOf(`
    继续、接着、恢复、恢复上次的任务、往下做、把剩下的做完、把剩下的部分做完
    resume、continue、go on、carry on、keep going
  `),
  new: anyOf(
    '新建、新任务、重新开始、从头开始、从头来、重来、重新来、new task、start over、start again、start afresh、start from scratch',
  ),
}

/** A no to what was asked. */
export const declines = anyOf(
  '不、不了、不行、不是、不用、不用了、不用记、不用记住、不必、不必了、不需要、不需要了、不需要记、不需要记住、否、忽略、算了、no、nope',
)

function orderOf(part: string): Order | undefined {
  const order = (Object.keys(ORDERS) as Order[]).find(each => ORDERS[each](part))
  // "可以？" and "嗯？" confirm nothing.
  return order === 'accept' && /[?？]/.test(part) ? undefined : order
}

const partsOf = (text: string): string[] => text.split(/[，,。；;：:！!\n]/).filter(plain)

const beginsAgain = anyOf('重新写、重写、重新编、从头写、从头编、从头开始写')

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

/** What the user adds to a confirmation; nothing where the text is none. */
export function confirmationIn(text: string): string | undefined {
  if (orderIn(text) === 'accept') return ''
  const added = text.replace(CONFIRMED, '')
  return added === text ? undefined : added.trim()
}

/** Whether a text says by itself what is to be made, as "写一份周报" does. In doubt it adds to what was said before. */
export const isWholeGoal = (text: string): boolean => MAKING.test(plain(text))

const ASKING =
  /[?？吗呢么嘛谁哪几怎]|多少|多久|如何|为何|是否|有没有|(.)不\1|^\s*(?:what|why|when|where|who|which|how|is|are|do|does|did|can|could|will|would|has|have)\b/i

/** Whether a text may be a mere question. Whether it is one, only a manager can say. */
export const mayAsk = (text: string): boolean => ASKING.test(text)

const GOING_ON = /^(?:继续|接着|恢复|resume|continue)(?:with)?/
/** Words for the work that was interrupted. */
const LEFT = /剩|上次|刚才|中断|未完成|没写完|没做完|rest\b|unfinished/

/** Whether a text asks to go on with the interrupted work. `unclear` where it only may. */
export function resumes(text: string, interruptedGoal: string): boolean | 'unclear' {
  const [command = '', ...wishes] = partsOf(text)
  // "Resume, cover letter and references" is a goal.
  if (orderIn(command) === 'resume') return wishes.length > 0 && /resume/i.test(command) ? 'unclear' : true
  const said = plain(text)
  if (!GOING_ON.test(said)) return false
  const subject = said.replace(GOING_ON, '').replace(MAKING, '')
  return LEFT.test(subject) || plain(interruptedGoal).includes(subject) || 'unclear'
}
