/** What a step is told about its tools, and how to report what it has done with them. */
import { HOW_TO_PLACE } from '../../documents/markup'
import { HOW_TO_READ } from '../../model-loop/platform'
import { hasTools, type StepTools } from '../bindings/step-tools'
import type { Tools } from '../dependencies'

const NO_TOOLS =
  '【输出要求】本步骤未绑定技能或外部接口，本软件不会向模型提供文件/脚本/HTTP 工具（本次请求中已经给出的资料可以直接使用）：' +
  '请直接把任务成果以【完整正文文字】形式输出，任务要求生成或导出 docx 时也是如此（用户可以把正文导出为 Word 文件）；' +
  '不要声称"已生成/已保存文件"，不要在回复中伪造文件路径，也不要用大段代码或伪脚本假装生成文件。正文输出完毕即正常结束本步。'

/** For steps that will most likely only answer. */
const FILES_ASIDE =
  '【输出要求】直接以完整正文回答。需要交付文件时才用 save_file 保存，处理文件时先存脚本再用 run_script 运行；文件名简短，不带日期或版本号，修改时沿用原名。没有保存就不要声称已生成文件。'

/** For steps that may run one prepared script and nothing else. */
export const ONLY_RUN_SCRIPT =
  '【工具说明（重要）】本步只有一个工具 run_script：参数为 script（脚本绝对路径）与 args（参数数组），只能执行下文指明的那个脚本。'

/** For models that the platform calls itself: exactly the functions that go along with the request. */
export function directToolsBlock(
  stepTools: StepTools,
  outDir: string,
  registry: Pick<Tools, 'describeForAgent'>,
): string {
  if (!hasTools(stepTools)) return NO_TOOLS
  const { filesAside, services, apps, mcpPlugins, boundTools } = stepTools
  if (filesAside && mcpPlugins.length === 0) return FILES_ASIDE
  const files = stepTools.files && !filesAside
  const lines: string[] = []
  if (files) {
    lines.push(
      `save_file：参数为 path（保存路径；可以只写文件名如 "专项施工方案.md"，软件会自动放进输出目录，这是最不会写错的方式）、content（文本内容）与可选的 append（为 true 时接在已有内容之后），把文本保存为本地文件；存成 .docx 时，软件把文本当作 Markdown 排成真正的 Word 文档（${HOW_TO_PLACE}），.xlsx、.pdf、.pptx 则要用脚本生成。文件必须保存到如下输出目录内：${outDir}（软件允许写入的唯一位置；目录外路径会被工具拒绝，收到拒绝后改用目录内路径重试，不要反复用同一错误路径）。`,
      `run_script：参数只有 script（本机已存在的脚本文件绝对路径，如 .py/.ps1，用于执行技能脚本生成 docx/ppt 或复制文件）、args（可选参数数组）、cwd（可选工作目录）。它【没有】名为 path / command / code 的参数；也【没有】名为 read_file / read / write_file 的工具。${HOW_TO_READ}。`,
    )
  }
  if (services.length > 0) {
    const names = services.map(({ name }) => `「${name}」`).join('')
    const choice = services.length > 1 ? 'service（要调用的服务名称，必填）、' : ''
    lines.push(
      `call_http_api：调用你绑定的 HTTP 服务${names}的接口。参数：${choice}method（GET 或 POST）、path（接口路径，如 /api/search；查询参数直接写在路径里，如 /api/search?q=钢筋&top_k=2）、body（可选，JSON 对象）。接口路径与参数以服务返回为准：调用后必须查看真实返回 JSON 再决定下一步；返回 404 说明接口不存在，立即改用已知接口，严禁把同一请求反复重发。`,
    )
  }
  for (const { name, path } of apps) {
    const choice = apps.length > 1 ? 'app（软件名称或路径关键字，必填）、' : ''
    lines.push(
      `start_local_app：启动你绑定的本地软件「${name}」（程序路径：${path}）。参数：${choice}args（可选，命令行参数数组）。需要该软件参与时，必须真实调用本工具启动它（不要凭空声称“已启动/已处理”）；图形界面软件启动后内部操作过程不会回传，只能报告“已启动 + 进程号”。`,
    )
  }
  for (const { name } of mcpPlugins) {
    lines.push(
      `MCP 工具：你绑定了 MCP 插件「${name}」，软件已连接该服务并把其工具注册为本环境工具（工具名形如 mcp_<插件名>_<工具名>）。直接按工具描述与参数调用，以真实返回为准，严禁编造结果。`,
    )
  }
  return [
    '【工具与文件生成说明（重要）】你是独立直连模型。本软件会按你的能力提供以下工具，调用时请使用【准确工具名与参数名】：',
    ...lines.map(line => `- ${line}`),
    ...(boundTools.length > 0 ? [registry.describeForAgent(boundTools)] : []),
    (files
      ? '当技能说明要求"保存 JSON 后运行 Python 脚本生成文件"时，请按步骤依次调用 save_file 和 run_script 真正执行，不要只输出提示文字让用户手动操作；'
      : '') +
      '执行成功后必须向用户报告【真实存在的绝对路径】并确认文件确实存在；严禁编造"文件已生成/已保存"及不存在的文件路径；' +
      '某次工具调用报错（如“未知工具”“script 不能为空”）说明工具名或参数名用错——立即按上面的准确名称与参数重试，不要反复重试同一种错误调用。',
  ].join('\n')
}

/** For steps that an outside agent backend runs with file tools of its own. */
export const backendBlocks = (outDir: string): string[] => [
  `【文件输出约束（重要）】本环境文件写入受沙箱限制：只能写入如下输出目录内的文件：${outDir}，输出目录之外的路径（如桌面、D 盘其它目录、软件安装目录）写入会被系统拒绝。生成文件时请遵循：` +
    `1) 所有新建/生成的文件一律写入输出目录（${outDir}）内，不得写入其它位置；` +
    '2) 生成后必须核实文件真实存在（以工具返回的结果为准），再向用户报告【真实存在的绝对路径】；' +
    '3) 若用户要求输出到输出目录之外的路径，先在输出目录内生成，并如实告知用户"文件已生成于输出目录：<实际路径>"，不得虚构输出目录外的路径；' +
    '4) 严禁在未真实创建文件的情况下声称成功。',
  '【本环境工具使用说明（重要）】本环境的文件工具是 run_script 与 save_file，参数以它们的工具定义为准：' +
    '① run_script——定义要求脚本文件路径时，script 只能是已存在的脚本文件，命令或代码要先用 save_file 存成脚本再执行；' +
    '② save_file——参数 path（保存路径）与 content（文件内容）。' +
    `${HOW_TO_READ}（本环境【没有】名为 read_file / read 的工具，run_script 也【没有】command 参数）。` +
    '若某次工具调用报错（如“未知工具”“script 不能为空”），说明你使用了不存在的工具名或错误的参数名——必须立即改用上述正确的工具与参数名，不要反复重试同一种错误调用，也不要虚构执行结果。',
]
