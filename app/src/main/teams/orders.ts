/**
 * Which words are an order to a team or a management group, typed in the window or on a phone. Only whole commands
 * count: "写停水通知" is a goal, and so is "编制施工进度计划". What an order does is the business of those who obey it.
 */

export type Order = 'stop' | 'progress' | 'accept' | 'resume' | 'new'

/** What may stand around a command without changing it. */
const BEFORE =
  /^(?:@\S+\s+)?(?:(?:你好|您好|(?:hi|hello)\b|请问|请你?们?|麻烦你?们?|你们|大家|帮我|给我|现在|马上|立刻|立即|赶紧|赶快|快|先|那就?|(?:can|could|would) you|please)\s*)*/i
const CLOSING = '(?:[\\s，,。．.！!？?~～…]|吧|啊|呀|哦|呢|啦|谢谢|please|now)'
const AFTER = new RegExp(`(?<!${CLOSING})${CLOSING}+$`, 'i')
const MARKS = /\p{Extended_Pictographic}|\uFE0F|[「」【】“”"]/gu

const ROUND = '(?:本轮|这一?轮|本次|这次|当前|全部|所有|整个|整轮|的|任务|执行|工作|运行)*'
const WHO =
  '(?:现在|目前|当前|本轮|这轮|本次|今天|各|所有|全部|每个|大家|你们|主业务|agent|成员|群|团队|组|任务|工作|项目|整体|执行|的|都|最新)*'
const MADE = '(?:做|写|弄|搞|干|编|改|画|准备|执行|整理|处理)'

const COMMANDS: [Order, RegExp[]][] = [
  [
    'stop',
    [
      new RegExp(
        `^(?:全部|全都|都)?(?:停止?|停下来?|停掉|停一停|终止|中止|取消|暂停|叫停|放弃)(?:掉|了|一下)?${ROUND}$`,
      ),
      /^(?:别|不要|不用)再?(?:做|写|干|弄|执行|继续)了?$/,
      /^(?:不(?:做|写|干|弄|用)了|算了|停手|把(?:任务|工作|这个|它)停(?:了|下来?|掉)?)$/,
      /^(?:stop|cancel|abort|halt|pause)(?: (?:it|this|that|all|everything|working|on|the|current|whole|round|task|job|work|run|team))*$/,
    ],
  ],
  [
    'progress',
    [
      new RegExp(
        `^(?:汇报|报告|说说|说|讲讲|看看|查看|查询|告诉我|报)?(?:一下)?${WHO}(?:是|有)?(?:什么|啥)?(?:进展|进度|状态|情况)+得?(?:怎么样|怎样|如何|咋样|顺利|到哪(?:里|儿|一?步)?)?[了吗]?$`,
      ),
      new RegExp(`^.{0,15}?(?:${MADE}|进行|完成|进展|进度)?到(?:哪(?:里|儿|一?步)?|什么(?:程度|地步|阶段))了$`),
      new RegExp(`^(?:${MADE}|进行|完成)到(?:哪(?:里|儿|一?步)?|什么(?:程度|地步|阶段))$`),
      new RegExp(`^.{0,15}?${MADE}?(?:好|完|完成|结束|搞定)(?:了(?:吗|么|没有?)|没有?)$`),
      /^(?:.{0,15}?(?:怎么样|怎样|咋样|如何)了|怎么样|咋样)$/,
      new RegExp(`^${WHO}(?:${MADE}|进行)得(?:怎么样|怎样|咋样|如何|顺利吗)$`),
      /^进[展度]汇报$/,
      /^(?:.{0,15}?还|大概|大约)?(?:有|要|需要?)?(?:多久|多长时间)(?:才?能|可以)?(?:好|完|完成|做完|写完|结束|交付)?$/,
      /^(?:大概|大约)?(?:什么时候|啥时候|何时|几点)(?:才?能|可以|会)?(?:好|完|完成|做完|写完|做好|写好|弄好|结束|交付)$/,
      /^.{0,15}?(?:完成|做|写)(?:了(?:多少|几成|几章|百分之几)|(?:多少|几成|几章|百分之几)了)$/,
      /^(?!.*(?:写|编|做|报|计划)).{1,15}?(?:进展|进度)(?:怎么样|怎样|如何|咋样|呢)了?$/,
      /^(?:有结果|出来|完事)(?:了吗|了没有?|吗|没有?)$/,
      /^(?:怎么|为什么)还(?:没有?|不)(?:好|完|完成|做完|写完|做好|写好|弄好|结束)$/,
      /^(?:any (?:news|updates?|progress)|(?:(?:what(?:'s| is)|report|show me|give me|tell me) )?(?:(?:the|your|an?|current|latest) )*(?:progress|status|update)(?: report)?)(?: so far)?$/,
      /^how(?:'s| is| are) (?:(?:the|your) )?(?:progress|things|work)$/,
      /^how far (?:along )?(?:are|is|have) [\w ']{1,30}$/,
      /^how(?:'s| is| are) [\w ']{1,30} (?:going|coming along|progressing|doing)$/,
      /^(?:are|is) [\w ']{1,30} (?:done|finished|ready)(?: yet)?$/,
      /^when (?:will|is|are|can) [\w ']{1,30} (?:be )?(?:done|finished|ready|finish)$/,
      /^how (?:much longer|long)(?: (?:will|does|do) (?:it|this|that|you) (?:take|need|be))?$/,
      /^(?:where are (?:we|you)|what have you (?:done|got|finished)|what(?:'s| is) done)(?: so far)?$/,
      // The button that asks for a plan: either it is there already, or there is no goal yet.
      /^开始执行，先出任务执行报告给我确认$/,
    ],
  ],
  [
    'accept',
    [
      /^(?:确认|同意|批准|通过)(?:执行|计划|方案|开始|无误|了)*$/,
      /^(?:可以|好|好的|嗯|对|是的?|行|没问题|没有问题|没意见|就这样|就这么办|开始|执行|开工)(?:执行|开始|的|了)*$/,
      /^(?:计划|方案)(?:可以|没问题|没有问题|不错|很好|同意|通过)了?$/,
      // A goal that was held back runs as it was.
      /^(?:就?按(?:这个|此|该|上述|你的|原)?(?:计划|方案|要求)?(?:执行|来|做|办)|run as is)$/,
      /^(?:yes|ok|okay|sure|fine|confirm(?:ed)?|approved?|agreed?|go ahead|(?:looks|sounds|all) good|do it|run it|proceed|start)(?: (?:it|the|plan|and|run|execute|with))*$/,
    ],
  ],
  [
    'resume',
    [
      /^(?:往下|把剩下的)(?:做|写|干)完?$/,
      /^(?:继续|接着|恢复|续)(?:执行|往下|做完?|干活?|写完?|完成|跑|进行|工作|任务|上次|刚才|之前|被?中断|未|没|剩下|剩余|本轮|原来|那个|这个|的|把|部分|内容|来|下去)*$/,
      /^(?:resume|continue|go on|carry on|keep going)(?: (?:with|where|we|you|left|off|it|the|this|that|from|last|previous|interrupted|unfinished|remaining|task|work|round|job|rest|working))*$/,
    ],
  ],
  [
    'new',
    [/^(?:新建|新任务|新建任务|重新开始|从头开始|(?:从头|重新?)来|new task|start (?:over|again|afresh|from scratch))$/],
  ],
]

const bare = (text: string): string => text.replace(MARKS, '').trim().replace(AFTER, '').replace(BEFORE, '')

/** "好的，继续" and "可以，开始吧" are one order: each part is one, and a mere yes gives way to what follows it. */
export function orderIn(text: string): Order | undefined {
  const orders = text.split(/[，,。；;！!\n]+/).flatMap(part => (bare(part) ? [commandIn(part)] : []))
  const [order, ...others] = new Set(orders.filter(each => each !== 'accept'))
  if (others.length > 0) return undefined
  return order ?? (orders.length > 0 && orders.every(Boolean) ? 'accept' : undefined)
}

function commandIn(text: string): Order | undefined {
  const command = bare(text).toLowerCase()
  return COMMANDS.find(([, forms]) => forms.some(form => form.test(command)))?.[0]
}

const AS_NEW =
  /^\s*(?:@\S+\s+)?(?:[【「“"]?(?:新建(?:一个)?(?:新)?任务|新的?任务|新建)(?:[】」”"]?\s*[:：，,]\s*|[】」”"]\s*|\s+)|new task\s*[:：,]\s*)(?=\S)/i

/** The goal behind "新建任务：", which does what the window's button does. */
export function newGoalIn(text: string): string | undefined {
  const goal = text.replace(AS_NEW, '')
  return goal === text ? undefined : goal.trim()
}

const CONFIRMED = /^\s*(?:✅\s*)?确认(?:执行)?(?:\s*[，,。；;：:]\s*|\s+|(?=[（(]))(?!但|不过|只是|除了)(?=\S)/

/** What the user adds to a confirmation; nothing where the text is none. */
export function confirmationIn(text: string): string | undefined {
  if (orderIn(text) === 'accept') return ''
  const added = text.replace(CONFIRMED, '')
  return added === text ? undefined : added.trim()
}

const MAKING =
  /^(?:编制|编写|撰写|起草|制作|生成|翻译|整理|汇总|分析|设计|准备|写|做|编|画|拟)(?!成|得|短|长|在)|^(?:write|draft|create|prepare|make an?|compose|produce|design|translate|summari[sz]e|analy[sz]e)\b/i

/** Whether a text says by itself what is to be made. "地点是三号楼" only adds to what was said before. */
export const isWholeGoal = (text: string): boolean => MAKING.test(bare(text))

const DECLINED = /^(?:不是?|不用|不要|不必|不需要|否|忽略|算了|no|nope)(?:了|的|记|记住|thanks|[，,。.！! ])*$/i

export const declines = (text: string): boolean => DECLINED.test(text.trim())

const GOING_ON = /^(?:请|please\s+)?(?:继续|接着|恢复|resume\b|continue\b)\s*/i
const INTERRUPTED =
  /上次|刚才|中断|剩下|剩余|未完成|没(?:有)?(?:做|写|编|完)|断点|left off|interrupted|unfinished|the rest\b/i
const STARTING_OVER =
  /^(?:请|那|就|还是|算了|不行|不用|继续不了|[\s，,])*(?:(?:重新|从头)(?:开始)?(?:写|做|来|编|弄)?|重来|重做|重写|放弃|作废|(?:start|begin) (?:over|again|afresh|from scratch))[吧了\s。！!.]*$/i
const WORKING =
  /^(?:把|对|将|编制|编写|撰写|修改|完善|优化|补充|润色|排版|整理|校对|检查|生成|翻译|制作|完成|写|编|做|改|画|查)/

/** Whether the whole work is to begin anew: "重新写", not "把封面重做" or "附件二作废". */
export const startsOver = (text: string): boolean => STARTING_OVER.test(text)

/** Whether a text asks to go on with the interrupted work. `unclear` where only the user can say. */
export function resumes(text: string, interruptedGoal: string): boolean | 'unclear' {
  if (orderIn(text) === 'resume') return true
  if (!GOING_ON.test(text) || startsOver(text)) return false
  const [command = '', ...wishes] = text.split(/[，,。；;：:\n]/)
  if (wishes.length > 0 && commandIn(command) === 'resume') return /resume/i.test(command) ? 'unclear' : true
  const rest = text.replace(GOING_ON, '')
  if (INTERRUPTED.test(rest)) return true
  const subject = bare(rest.replace(WORKING, '').replace(/^(?:the|with|on|writing|my|our)\s+/i, ''))
  if (subject.length > 1 && interruptedGoal.toLowerCase().includes(subject.toLowerCase())) return true
  return WORKING.test(rest) ? 'unclear' : false
}
