/**
 * What the user has asked to be changed, as far as it decides about texts that a new version lacks. A version may lack
 * them because somebody wants them gone, or because its writer was lazy. In doubt they stay, and the user is told.
 */
import { numberAt, type Spoken } from './lines'

const LESS =
  /删|去掉|去除|移除|拿掉|砍掉|不要|不用了|取消|精简|压缩|缩短|缩减|简化|浓缩|减半|概括|合并|太长|短一?[点些]|一半|remove|delete|\bdrop\b|\bcut\b|short|condense|half|summari[sz]e|merge/i
const SHORTER = /精简|压缩|缩短|缩减|简化|浓缩|减半|概括|太长|短一?[点些]|一半|short|condense|half|summari[sz]e/i
const ANEW =
  /重写|改写|重做|重新(?:写|编|拟)|换(?:个|一种)(?:写法|说法|语气)|润色|翻译|rewrite|rephrase|reword|translate/i
const ONLY = /[只仅](?:保留|留|要|剩)|keep only|only keep|nothing but/i
const MORE = /补充|增加|新增|添加|追加|加[上入一个]|再加|插入|补[上一]|\badd\b|insert|append/i

const OTHERWISE =
  /(?<!整)改|换成|换为|更新|更正|纠正|调整|替换|统一|修订|填[写上入]|\b(?:update|change|replace|revise|edit|correct|fix|modify|fill in)\b/i
const ASKS = /[?？吗]\s*$|哪些|有没有|是否|为什么|怎么样?|建议|意见/

/** Whether somebody wants a text itself to be another, and no answer about it. */
export const wantsChange = (wish: string): boolean =>
  (OTHERWISE.test(wish) || wantsLess(wish) || MORE.test(wish)) && !ASKS.test(wish)

export const wantsLess = (wish: string): boolean => LESS.test(wish) || ANEW.test(wish) || ONLY.test(wish)

export class Wish {
  readonly isLess: boolean
  readonly isAnew: boolean
  readonly isOnly: boolean
  readonly isMore: boolean
  /** Asks for new text alone, so that none may take the place of what stands there. */
  readonly isOnlyMore: boolean
  readonly isShorter: boolean
  private readonly _text: string

  constructor(wish: string) {
    this.isLess = LESS.test(wish)
    this.isAnew = ANEW.test(wish)
    this.isOnly = ONLY.test(wish)
    this.isMore = MORE.test(wish)
    this.isOnlyMore = this.isMore && !OTHERWISE.test(wish) && !wantsLess(wish)
    this.isShorter = SHORTER.test(wish)
    this._text = normal(wish)
  }

  /** By its number or by its title. */
  names({ number, words }: Pick<Spoken, 'number' | 'words'>): boolean {
    if (/^第/.test(number) && this._text.includes(number)) return true
    const [counted] = /^(?:附件|附录|附表)\d+/.exec(words) ?? []
    return (
      (words.length > 1 && words.length <= 40 && this._text.includes(words)) ||
      (counted !== undefined && this._text.includes(counted))
    )
  }
}

/** "第八章" as "第8章", "附件二" as "附件2". */
const normal = (wish: string): string =>
  wish
    .normalize('NFKC')
    .replace(/\s+/g, '')
    .replace(/第[^第章节篇条款项]{1,7}[章节篇条款项]/g, place => numberAt(place).number || place)
    .replace(
      /(附件|附录|附表)([一二三四五六七八九十]{1,3})/g,
      (_all, what: string, count: string) => `${what}${numberAt(`${count}、`).number.slice(0, -1)}`,
    )
