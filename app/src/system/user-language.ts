/**
 * The language of what leaves the window: what the platform writes into the user's folders, and what it asks models for.
 * What the window itself shows is written in Chinese and translated by the page.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { getLang } from './edition'

/** The wording of the interface language. */
export const bilingual = <T>(chinese: T, english: T): T => (getLang() === 'en' ? english : chinese)

/** Where models may send their user, as the window calls it. */
export const knowledgeSettings = (): string => bilingual('设置 → 本地知识库', 'Knowledge Base')
export const scriptWhitelist = (): string => bilingual('系统设置 → 脚本安全白名单', 'Settings → Script whitelist')

/** A folder below another, under its name in either language. One that is there stays in use. */
export function folderIn(parent: string, chinese: string, english: string): string {
  const [own, other] = bilingual([chinese, english], [english, chinese]).map(name => join(parent, name)) as [
    string,
    string,
  ]
  return !existsSync(own) && existsSync(other) ? other : own
}

/** What a prompt asks a model to write in. */
export const wantedLanguage = (): string => bilingual('中文', '用户所用语言')

const WEEKDAYS = 'Sunday Monday Tuesday Wednesday Thursday Friday Saturday'.split(' ')
const MONTHS = 'January February March April May June July August September October November December'.split(' ')

/**
 * No model knows it. The day alone, since providers charge less for a beginning that stays the same. Node's own names of
 * days would hold up the first task: it reads all that it knows of a language first.
 */
export function today(now = new Date()): string {
  const [weekday, day, month, year] = [now.getDay(), now.getDate(), now.getMonth(), now.getFullYear()]
  return bilingual(
    `今天是${year}年${month + 1}月${day}日星期${'日一二三四五六'[weekday]}。`,
    `Today is ${WEEKDAYS[weekday]}, ${day} ${MONTHS[month]} ${year}.`,
  )
}

const RULE =
  "[Language] Write whatever people will read (answers, documents, names, labels, comments, messages) in the language of the user's own request, " +
  'whatever language these instructions, their examples or quoted material are in. Keep prescribed keys, marks and file names as they are.'

/** Our prompts are Chinese, and models answer in the language that they are spoken to. */
export const withLanguageRule = (prompt: string): string => bilingual(prompt, `${prompt}\n\n${RULE}`)
