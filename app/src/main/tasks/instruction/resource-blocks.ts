/** What a step is told about the services, programs and plug-ins that are bound to it. */
import { addressBelow } from '../../../shared/addresses'
import type { AgentRecord } from '../../../shared/agents'
import { maskAddress } from '../../connections/external/masking'
import type { AppRef, HttpServiceRef, McpPluginRef } from '../dependencies'
import { pictureServiceOf } from '../pictures/roles'
import { numberedPicture, pictureFolderOf } from '../pictures/scan'

interface KnownService extends HttpServiceRef {
  /** Whether it answered when the round began; unknown when nobody asked. */
  reachable: boolean | undefined
}

const stateOf = ({ reachable }: KnownService): string => {
  if (reachable === undefined) return ''
  return reachable ? '（服务已探测可达）' : '（\u26A0\uFE0F 服务当前不可达，请先用命令行启动该服务，再调用）'
}

/** Direct steps call them with a function of their own, others from a command line. */
export function httpServicesBlock(services: readonly KnownService[], direct: boolean): string {
  const [first] = services
  if (!first) return ''
  const isChoice = services.length > 1
  const named = isChoice ? `service="${first.name}"、` : ''
  const call = direct
    ? `必须用 call_http_api 工具真实调用该服务接口（例：${named}method="GET"、path="/api/search?q=钢筋&top_k=2"）。`
    : `必须用命令行工具（如 curl）真实调用该服务接口（例：curl "${addressBelow(first.baseUrl, '/api/search')}?q=钢筋&top_k=2"）。`
  return [
    ...services.flatMap(service => [
      `【外部 HTTP 服务调用】本 Agent 绑定了本地 HTTP 服务「${service.name}」。`,
      `地址：${direct ? maskAddress(service.baseUrl) : service.baseUrl}${stateOf(service)}`,
      `接口说明：${service.endpoints || '（未提供，请先调用 GET /api/health 或 / 探活，再根据返回尝试其它接口）'}`,
    ]),
    '调用要求：',
    `1) ${call}检索数量用 top_k 控制：用户只要前 N 张就传 top_k=N；逐条标注检索时每条 top_k=1。图片路径一律取接口返回 JSON 里的 path 字段，禁止臆造路径。`,
    '2) 严禁编造结果：不得凭空声称"文件已创建/打包成功/搜索完成"，所有文件路径与数据必须来自接口真实返回。',
    '3) 服务不可达时先尝试启动（如 python "<脚本路径>"），仍失败则如实报告，不得虚构成功。',
    '4) 调用返回 404/错误时说明该接口不存在或参数错误——立即换用上面列出的真实接口，不要反复重发同一请求，也不要编造成功。',
    ...(isChoice ? ['5) 每次只调用任务所指的那个服务，不得用另一个服务代替它。'] : []),
  ].join('\n')
}

/**
 * Whether an agent is there to find things, by how its user has called and described it. One that isn't meant would only
 * read of a way that it doesn't need; in doubt it reads nothing, and still has the service.
 */
const isSearcher = ({ name, description }: AgentRecord): boolean =>
  /处理|搜索|查找|收集|检索|查图/.test(name) ||
  /搜索|查找|收集|检索/.test(description) ||
  /\b(?:search|find|collect|gather|fetch|retriev)/i.test(`${name} ${description}`)

/** How a searching agent gets pictures from a picture service; empty for other agents and services. */
export function imageSearchBlock(
  services: readonly HttpServiceRef[],
  agent: AgentRecord | null,
  outDir: string,
): string {
  const service = pictureServiceOf(services)
  if (!agent || !service || !isSearcher(agent)) return ''
  const pictures = pictureFolderOf(outDir)
  return [
    `【本步图片获取作业流程（覆盖一切冲突说法，必须严格执行）】已连接的服务「${service.name}」是【图片检索服务】（通过接口按关键词从真实图库检索图片），【不是】本地知识库。本地知识库目录里的是文字资料，不是图片。`,
    '下文“图片标注编号”中的每一条标注就是一个检索词，按以下顺序处理，每一步都必须真实调用：',
    '1) 先调健康检查接口探活（GET /api/health）；',
    '2) 对每条标注各检索一次：GET /api/search?q=<文字>&top_k=<N>。该服务只有检索接口，没有导出接口（严禁尝试 /api/export 之类不存在的端点）；N 为用户要求的数量（“前 N 张”），每条标注配一张图时 N=1；每条标注都必须检索；图片路径一律取返回 JSON 里的 path 字段，复制前必须用文件工具确认该文件真实存在。',
    `3) 命名按主载体中标注的先后顺序：第 1 条标注的图片命名为「${numberedPicture(1, '原名')}」，第 2 条为「${numberedPicture(2, '原名')}」，第 k 条为「${numberedPicture('k', '原名')}」。若服务把每次结果放在各自的子目录，用 run_script 严格按该顺序把图片复制到 ${pictures}，逐个写明源文件与目标文件，严禁遍历文件系统后自动改名；图片真实存在于该目录后才能汇报。`,
    '4) 汇报格式：检索的标注条数、每条标注找到的图片、保存目录与文件名；没有命中的标注如实说明。',
    '5) 严禁：在本地知识库的文字资料里找图片；不真实调用就编造图片路径或声称检索完成；反复调用服务没有的接口；把主载体转成 md 或 docx 后覆盖；改写主载体正文；移动、剪切或删除图库里的任何图片（只能复制，绝不移走库内任何图片）。',
    '6) 执行记忆或工作流描述里“到本地知识库找相似图片”之类的旧说法已失效，图片只来自本服务。',
    '7) 效率要求（重要）：所有标注一次完成——同一轮里发出多次 /api/search 调用（每次 top_k=1），再用一次 run_script 把全部命中图片复制并改名；严禁一条标注占用一轮，否则很容易触发十分钟超时。',
    '8) 【复制而非剪切·最高优先级】图库是本机共享素材库：只能复制图片（shutil.copy2、shutil.copy 或 copy 命令），严禁 shutil.move、os.rename、os.remove、os.unlink、shutil.rmtree 以及任何会移动或删除库内图片的操作。',
  ].join('\n')
}

export const localAppsBlock = (apps: readonly AppRef[]): string =>
  apps
    .map(({ name, path, description }) => {
      const choice = apps.length > 1 ? ' app＝该软件名称或路径关键字（必填）、' : ''
      return (
        `【外部软件调用】本 Agent 绑定了本地软件「${name}」：${path}${description ? `（${description}）` : ''}。\n` +
        `调用要求：需要该软件参与时，必须调用工具 start_local_app 真实启动它（参数${choice}args 可选，用于传命令行参数），不得凭空声称“已启动/已处理”；\n` +
        '软件启动后请如实报告“已启动 + 进程号”。图形界面软件的内部点击/操作过程不会回传本窗口，只能记录启动结果与该程序自身的输出。'
      )
    })
    .join('\n\n')

const PLUGINS_FIRST =
  '\n【执行效率要求（重要）】本 Agent 同时绑定了 MCP 插件与本地软件。凡插件工具能直接完成的操作（如在地图上画点/标注/定位/生成图形），一律【优先调用插件工具】，不要再编写脚本、不要再重复启动软件、不要调用同一操作多次；软件已在运行时会直接复用，不会重新打开。一次只调用一个必要工具，拿到结果立即进入下一步。'

export function mcpPluginsBlock(plugins: readonly McpPluginRef[], withApps: boolean): string {
  if (plugins.length === 0) return ''
  const texts = plugins.map(
    ({ name }) =>
      `【已连接 MCP 插件】本 Agent 绑定了 MCP 插件「${name}」，软件已直接连接该 MCP 服务并把其工具注册为本环境工具（工具名形如 mcp_<插件名>_<工具名>），请直接按工具描述调用；使用工具时以工具真实返回为准，严禁编造结果。`,
  )
  return texts.join('\n\n') + (withApps ? PLUGINS_FIRST : '')
}

/** For agents of older versions, which name a program by its path alone. */
export const programPathBlock = (path: string): string =>
  [
    `【外部软件调用】本 Agent 绑定了本地外部软件：${path}。调用要求：`,
    '1) 先识别该软件类型：若为 HTTP API 服务脚本（源码含 http.server / HTTPServer / FastAPI / Flask 等），请用命令行工具真实调用其 HTTP 接口（如 curl http://127.0.0.1:<端口>/api/xxx）获取真实数据；若为命令行程序，用命令行工具执行它。',
    '2) 必须【真实执行调用】并把接口返回的 JSON / 命令输出作为过程数据整理进回复。接口不可达时，先尝试用命令行启动该服务（如 python "<脚本路径>"），再调用。',
    '3) 严禁编造执行结果：不得凭空声称"文件已创建/打包成功/保存完成"，除非你确实调用了接口并拿到 success=true 的返回。所有文件路径必须来自接口真实返回。',
    '4) 调用失败、接口报错或返回 success=false 时，必须如实报告失败原因，不得虚构成功。',
  ].join('\n')
