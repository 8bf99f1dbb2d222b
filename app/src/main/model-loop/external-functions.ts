/** The user's own service, programs and plug-ins as functions that a model can call. */
import { randomInt } from 'node:crypto'
import { asFailure } from '../../shared/refusals'
import { refuseWiderByPlugin } from '../../system/deletions'
import { changesSomething } from '../../system/lost-answer'
import { asText, errorText, trimmed } from '../../system/util'
import { maskAddress } from '../connections/external/masking'
import { sanitize } from '../connections/external/mcp/schema'
import type { McpSessions } from '../connections/external/mcp/sessions'
import { type CalledService, execHttpCall } from './built-in/http-call'
import { type BoundApp, execStartLocalApp, pickLocalApp } from './built-in/local-app'
import { define } from './functions'
import { pluginRefusal, pluginToolActs } from './outside-calls'
import type { IdlePlugin, StepFunction } from './work'

/** What a model may choose from. Of some that have been deleted not even the name is known. */
interface Choice<Resource> {
  all: readonly Resource[]
  removed: readonly string[]
}

/** Who was bound to several says which is meant, also when only one of them is left. */
const needsName = ({ all, removed }: Choice<unknown>): boolean => all.length + removed.length > 1

const REMOVED = '已被删除，没有调用，也不要用别的代替：请如实告诉用户相关操作没有做'

const removedText = (removed: readonly string[]): string =>
  removed.length > 0
    ? `\n另有 ${removed.length} 个已被删除，不能调用，也不得用上面的代替：${removed.filter(Boolean).join('、')}`
    : ''

type BoundService = CalledService & { name: string; endpoints?: string }

/** Two services may have one name, such as a system and the one where it is tried out. */
function labelled(all: readonly BoundService[]) {
  return all.map(service => {
    const { name, endpoints } = service
    // The call brings along what is masked here.
    const baseUrl = maskAddress(service.baseUrl)
    const isUnique = all.filter(other => other.name === name).length === 1
    const about = `基地址：${baseUrl}。${endpoints ? `接口说明：${endpoints}` : ''}`
    return { service, baseUrl, about, label: isUnique ? name : `${name}（${baseUrl}）` }
  })
}

/** One function for all of them. */
export function httpFunction(choice: Choice<BoundService>, folder: string, stop?: AbortSignal): StepFunction {
  const services = labelled(choice.all)
  const labels = services.map(({ label }) => label)
  const only = needsName(choice) ? undefined : services[0]
  const lines = services.map(({ label, about }) => `・「${label}」${about}`)
  const what = only
    ? `调用本地 HTTP 服务「${only.label}」的接口并返回真实结果。${only.about}`
    : `调用本地 HTTP 服务的接口并返回真实结果，可调用的服务如下：\n${lines.join('\n')}${removedText(choice.removed)}\n必须用 service 参数指明要调用哪一个。`
  return {
    definition: define(
      'call_http_api',
      what,
      {
        ...(!only && { service: { type: 'string', enum: labels, description: '要调用的服务的名称' } }),
        method: { type: 'string', enum: ['GET', 'POST'], description: 'HTTP 方法' },
        path: {
          type: 'string',
          description: `接口路径（以 / 开头，${only ? `基地址 ${only.baseUrl}` : '接在该服务的基地址之后'}），如 /api/search?q=钢筋&top_k=2（top_k 控制返回数量）`,
        },
        body: { type: 'object', additionalProperties: true, description: 'POST 请求体（JSON 对象），GET 时省略' },
      },
      [...(only ? [] : ['service']), 'method', 'path'],
    ),
    label: 'call_http_api',
    changesOutside: ({ method }) => changesSomething(String(method || 'GET')),
    async run(args, written) {
      const said = trimmed(args.service).replace(/^「|」$/g, '')
      const isMeant = (name: string) => name.toLowerCase() === said.toLowerCase()
      const meant = said ? services.find(({ label, baseUrl }) => isMeant(label) || isMeant(baseUrl)) : only
      if (meant) return { ...(await execHttpCall(meant.service, args, { folder, written, stop })) }
      const isRemoved = services.length === 0 || (said !== '' && choice.removed.some(isMeant))
      if (isRemoved) return { success: false, error: `HTTP 服务「${said || choice.removed[0]}」${REMOVED}` }
      const problem = said ? `没有名为「${said}」的服务` : '没有说明要调用哪个服务'
      return { success: false, error: `${problem}，所以没有调用。请用 service 指明：${labels.join(' / ')}` }
    },
  }
}

/** One function for all of them. */
export function appFunction(choice: Choice<BoundApp>): StepFunction {
  const { all, removed } = choice
  const only = needsName(choice) ? undefined : all[0]
  const lines = all.map(
    ({ name, path, description }) => `・「${name}」${path}${description ? `（${description}）` : ''}`,
  )
  const what = only
    ? `启动本机已登记的本地软件「${only.name}」（程序路径：${only.path}）。`
    : `启动本机已登记的本地软件，可启动的软件如下：\n${lines.join('\n')}${removedText(removed)}\n必须用 app 参数指明要启动哪一个（填写软件名称或路径关键字）。`
  return {
    definition: define(
      'start_local_app',
      `${what}该工具会真实启动该程序（独立运行，不阻塞），返回进程号。` +
        '注意：图形界面软件的内部操作过程不会显示在本窗口，只能记录“已启动”；若要让它按指令处理数据，该程序必须支持命令行参数。',
      {
        ...(!only && { app: { type: 'string', description: '要启动的软件名称或路径关键字，如「地图软件」' } }),
        args: { type: 'array', items: { type: 'string' }, description: '可选：传给该程序的命令行参数' },
      },
      only ? undefined : ['app'],
    ),
    label: 'start_local_app',
    async run(args) {
      const gone = removed.map((name): BoundApp => ({ name, path: '' }))
      const app = only ?? (trimmed(args.app) ? pickLocalApp([...all, ...gone], args.app) : undefined)
      if (app && gone.includes(app)) return { success: false, error: `本地软件「${app.name}」${REMOVED}` }
      if (app) return execStartLocalApp(app, args)
      const names = all.map(({ name }) => name).join(' / ')
      return { success: false, error: `未找到要启动的软件「${asText(args.app)}」，已登记：${names}` }
    },
  }
}

/** Connects to all plug-ins at once. One that can't be reached takes nothing from the others. */
export async function mcpFunctions(
  sessions: Pick<McpSessions, 'tools' | 'call'>,
  plugins: readonly { id: string; name: string }[],
  /** Where files go that they send. */
  folder: string,
  stop?: AbortSignal,
): Promise<{ functions: StepFunction[]; idlePlugins: IdlePlugin[] }> {
  const listings = await Promise.all(
    plugins.map(plugin =>
      sessions.tools(plugin.id).then(
        tools => ({ ...plugin, tools, error: '' }),
        error => ({ ...plugin, tools: [], error: errorText(error) }),
      ),
    ),
  )
  const taken = new Set<string>()
  const functions = listings.flatMap(({ id, name, tools }) =>
    tools.map(
      (tool): StepFunction => ({
        definition: {
          type: 'function',
          function: {
            name: takeName(`mcp_${sanitize(name || id)}_${tool.name.replace(/\W/g, '_')}`, taken),
            description: `[MCP 插件「${name}」工具：${tool.name}] ${tool.description.slice(0, 700)}`.trim(),
            parameters: tool.inputSchema,
          },
        },
        label: `MCP:${tool.name}`,
        changesOutside: () => pluginToolActs(tool),
        writesFiles: pluginToolActs(tool),
        async run({ __salvaged, ...args }) {
          refuseWiderByPlugin(tool.name, args)
          const answer = await sessions.call(id, tool.name, args, folder, stop)
          const refusal = answer.success ? pluginRefusal(tool, answer.result) : undefined
          return refusal ? { ...answer, ...asFailure(refusal) } : answer
        },
      }),
    ),
  )
  const idlePlugins = listings.filter(({ tools }) => tools.length === 0).map(({ name, error }) => ({ name, error }))
  return { functions, idlePlugins }
}

/** Providers take 64 characters. */
function takeName(wanted: string, taken: Set<string>): string {
  let name = wanted.slice(0, 64)
  while (taken.has(name)) name = `${wanted.slice(0, 56)}_${randomInt(36 ** 3, 36 ** 4).toString(36)}`
  taken.add(name)
  return name
}
