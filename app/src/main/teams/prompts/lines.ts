/** How requests and reports are set out. */

/** One below the other, without those that don't apply. An empty text stays, as an empty line. */
export const lines = (...parts: (string | false | null | undefined)[]): string =>
  parts.filter(part => typeof part === 'string').join('\n')

/** Nothing without a text. */
export const labelled = (label: string, text: string | null | undefined): string | undefined =>
  text ? label + text : undefined

export const numberedLines = (items: readonly string[]): string =>
  items.map((item, index) => `${index + 1}. ${item}`).join('\n')

/** A numbered list under its heading, after an empty line. Nothing without items. */
export const listSection = (heading: string, items: readonly string[]): string =>
  items.length > 0 ? `\n\n${heading}\n${numberedLines(items)}` : ''

export const openQuestionsSection = (questions: readonly string[]): string =>
  listSection('【需要你确认的不明确项（确认前不会执行相关 Agent）】', questions)

/** Beside whatever else a manager is asked about what the user has said. */
export const STOP_IS_AN_ANSWER =
  '用户最新的这句话如果只是要求停止、暂停或不要执行，没有别的要求，就只返回 {"stop": true}。'

/** For a model without tools. */
export const ANSWER_IS_FILE =
  '请把成果的完整正文直接写在回复里，软件会把它保存为文件；除成果外不要写说明、路径或“已保存”。'
