/**
 * Whether a management group's goal is about what its teams have delivered. Its goals are mostly new projects, whose
 * names are full of words of change (改造, 更新, 优化), and a wrong guess writes over the last project's files.
 */

const MAKES =
  /(?<!重新|补充|继续|接着)(?:编制|编写|撰写|起草|制作|拟定|[写做编画拟出]一[份个篇封套张则])(?![的得])|\b(?:write|draft|create|prepare|compose|produce) (?:an?|another|one|the)\b/i

/** "优化营商环境调研报告" and "完善社区养老服务规划" are whole documents by name, "优化施工方案" is a wish. */
const NAMES_A_DOCUMENT =
  /^(?:优化|完善|调整|补充|增加|加上)[^第的，。、\s]{6,}(?:报告|方案|规划|计划|总结|论文|意见|办法|标书|技术标)$/

const PLAIN_SIGNS = [
  // What it starts with.
  /^(?:请|帮我|麻烦|再|[\s，])*(?:修改|改(?![造建扩革善])|删|去掉|加上|加一|增加|补充|调整|润色|完善|优化|重新|重做|重写|缩短|换成|继续(?!教育)|接着|以后|今后(?!.{0,3}年)|记住|第.{1,3}[章节页条])/,
  /^(?:please )?(?:change|add|remove|update|revise|shorten|extend|rewrite|replace|fix|continue|make (?:it|this|that|them)|always|from now on|remember)\b/i,
  // A change to something named.
  /把[^，。]{1,30}?(?:改(?![造建扩革善])|换成|换掉|删|去掉|加[上进长]|补上|缩|调整|润色|完善|优化)/,
  /改[成短长小大]|换成|太[长短多少大小]|[长短大小细]一?[点些]$|\b(?:again|instead|shorter|longer)\b/i,
  // The last result itself, and not as a pattern for another.
  /(?<![按照和跟像同考用仿])(?:上次|上轮|上一[次轮版]|刚才)/,
  // A question that asks for no work.
  /为什么|为何|^(?!.*(?:能|可以|帮|\b(?:can|could|would)\b)).*[吗呢？?]$|^why\b/i,
]

/** In doubt it isn't. */
export const isPlainlyFollowUp = (goal: string): boolean =>
  !MAKES.test(goal) && !NAMES_A_DOCUMENT.test(goal.trim()) && PLAIN_SIGNS.some(sign => sign.test(goal.trim()))
