/**
 * Which calls change something outside the step's folder: a letter that was sent can't be taken back, and must not be
 * sent again by a model that goes on with the work. Where nothing says so for certain, names and code are asked. In doubt
 * a plug-in's tool changes something, and a script of the user's or the model's doesn't: most only calculate.
 */
import type { ToolRecord } from '../../shared/tools'
import { textInFile } from '../../system/lenient-files'
import { changesSomething } from '../../system/lost-answer'

const READS =
  /^(?:\w+_)?(?:get|list|search|query|read|find|fetch|describe|lookup|check|count|show|view|browse|validate|preview)(?![a-z])|查询|搜索|检索|读取|获取|查看|列出|统计|计算/i

const ACTS =
  /发送|发信|发布|提交|推送|通知|写入|上传|下单|支付|转账|删除|更新|创建|新增|预订|报名|审批|send|post|submit|publish|push|notify|upload|pay|order|delete|remove|update|create|insert|book(?!s)/i

const SENDING_CODE =
  /smtplib|sendmail|Send-MailMessage|Outlook\.Application|nodemailer|(?:requests|httpx|session|axios|client)\.(?:post|put|patch|delete)\b|["'](?:POST|PUT|PATCH|DELETE)["']|-Method\s+(?:POST|PUT|PATCH|DELETE)|urlopen\([^)]{0,400}data|ftplib|paramiko|\b(?:INSERT INTO|UPDATE \w+ SET|DELETE FROM)\b/i

/** Of a plug-in's tool. Where the plug-in doesn't say that it only reads, its name may. */
export const pluginToolActs = ({ name, isReadOnly }: { name: string; isReadOnly?: boolean }): boolean =>
  !isReadOnly && !READS.test(name.replace(/([a-z])([A-Z])/g, '$1_$2'))

export type DescribedTool = Pick<ToolRecord, 'name'> & Partial<Pick<ToolRecord, 'desc' | 'runtime' | 'http' | 'mcp'>>

/** Of the user's own tools. */
export function toolActs({ name, desc = '', runtime, http, mcp }: DescribedTool): boolean {
  if (runtime === 'http' && http) return changesSomething(http.method)
  if (runtime === 'mcp' && mcp) return pluginToolActs({ ...mcp, name: mcp.toolName })
  return ACTS.test(name) || ACTS.test(desc)
}

export const scriptSends = (script: string): boolean => SENDING_CODE.test(textInFile(script))
