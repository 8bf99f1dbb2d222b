/**
 * Which calls change something outside the step's folder: a letter that was sent can't be taken back, and must not be
 * sent again by a model that goes on with the work. An interface says it by its method, a plug-in by its own word for the
 * tool, and a script by its code. Only where these say nothing, a name is asked.
 */
import { join } from 'node:path'
import { fixedScriptIn, piecesOf } from '../../shared/flows/skill-tools'
import { type Refusal, refusalIn } from '../../shared/refusals'
import type { ToolView } from '../../shared/tools'
import { textInFile } from '../../system/lenient-files'
import { changesSomething } from '../../system/lost-answer'

/** Names of tools that only look. */
const READS =
  /^(?:\w+_)?(?:get|list|search|query|read|find|fetch|describe|lookup|check|count|show|view|browse|validate|preview)(?![a-z])|查询|搜索|检索|读取|获取|查看|列出|统计|计算/i

/** In doubt they change something, as one does that also does something else, or names a list that it deletes. */
const CHANGES =
  /^(?:add|approve|archive|cancel|clear|close|copy|create|delete|disable|drop|edit|enable|import|insert|make|mark|merge|move|post|publish|put|remove|rename|replace|reset|run|save|send|set|share|start|stop|submit|sync|update|upload|write)_|[_ ](?:and|or)[_ ]|check[_ ](?:in|out)(?![a-z])|并/i

function onlyReads(given: string): boolean {
  const name = given.replace(/([a-z])([A-Z])/g, '$1_$2').replaceAll('-', '_')
  return READS.test(name) && !CHANGES.test(name)
}

/** The last word of such an address, as in `/orders/search` and `/order/queryList`. */
const ASKS =
  /^(?:get|list|search|query|find|fetch|lookup|count|describe|validate|preview|detail|info|page)(?:$|[A-Z_-])/

/** Whether an interface is asked for something, and answers what it has found. Many take questions by POST, and say so. */
export function isQuestion(method: string, path: string, name = ''): boolean {
  const words = path.replace(/[?#].*/s, '').split('/')
  const last = words.findLast(word => word !== '' && !word.startsWith('{')) ?? ''
  return !changesSomething(method) || (method.toUpperCase() === 'POST' && (ASKS.test(last) || onlyReads(name)))
}

/**
 * What the user's own scripts are called, or said to do, that reaches other people however their code does it. In doubt
 * they calculate.
 */
const REACHES_PEOPLE =
  /发送|发信|发布|提交|推送|通知|下单|支付|转账|预订|报名|审批|send|submit|publish|notify|pay(?!load)|(?<![a-z])book(?!s)/i

const METHOD = '(?:POST|PUT|PATCH|DELETE)'

/** Code that sends, in the languages of scripts. In doubt it doesn't: most scripts only calculate. */
const SENDING_CODE = new RegExp(
  [
    'smtplib|sendmail|Send-MailMessage|Outlook\\.Application|nodemailer|ftplib|paramiko',
    // By a library, by naming the method, or by what is sent along.
    '\\.(?:post|patch)\\(|(?:requests|httpx|session|axios|client)\\.(?:put|delete)\\b',
    `(["'\`])${METHOD}\\1|(?:-X\\s*|-Method\\s+)${METHOD}`,
    '(?:urlopen|Request)\\([^)]{0,400},\\s*data\\b|\\bcurl\\b(?:[\\\\^`]\\r?\\n|.){0,400}\\W--?(?:d|data|form|json)\\b',
    '\\b(?:INSERT INTO|DELETE FROM|UPDATE\\s+\\S+(?:\\s+\\w+)?\\s+SET)\\b',
  ].join('|'),
  'i',
)

export const scriptSends = (script: string): boolean => SENDING_CODE.test(textInFile(script))

interface PluginTool {
  name: string
  isReadOnly?: boolean
}

/** Of a plug-in's tool, which may say itself that it changes nothing. */
export const pluginToolActs = ({ name, isReadOnly }: PluginTool): boolean => !(isReadOnly ?? onlyReads(name))

/**
 * A server that says which of its tools only read also says what has failed. Such a tool may well read a file that holds an
 * error.
 */
export const pluginRefusal = (tool: PluginTool, result: unknown): Refusal | undefined =>
  tool.isReadOnly ? undefined : refusalIn(result, pluginToolActs(tool))

export type DescribedTool = Pick<ToolView, 'name'> &
  Partial<Pick<ToolView, 'desc' | 'runtime' | 'http' | 'mcp' | 'entryPath'>>

export type FolderOfSkill = (name: string) => string | undefined

/** What a tool runs in the end: its own code, or the script of a skill. Empty where it runs none. */
export function programOf({ entryPath = '' }: DescribedTool, folderOfSkill: FolderOfSkill): string {
  const fixed = entryPath ? fixedScriptIn(textInFile(entryPath)) : undefined
  return fixed ? join(folderOfSkill(fixed.skill) ?? '', ...piecesOf(fixed.script)) : entryPath
}

/** Of the user's own tools. */
export function toolActs(tool: DescribedTool, folderOfSkill: FolderOfSkill): boolean {
  const { name, desc = '', runtime, http, mcp } = tool
  if (runtime === 'http' && http) return changesSomething(http.method)
  if (runtime === 'mcp' && mcp) return pluginToolActs({ ...mcp, name: mcp.toolName })
  return REACHES_PEOPLE.test(`${name}\n${desc}`) || scriptSends(programOf(tool, folderOfSkill))
}
