/**
 * The functions that a step offers to its model. Each comes with what carries it out, so that nothing is offered that
 * can't be done. Those of the user's own resources are in `external-functions.ts`.
 */

import { basename, join } from 'node:path'
import { asFailure, type Refusal } from '../../shared/refusals'
import type { Log } from '../../system/common'
import { afterSending } from '../../system/lost-answer'
import { scriptWhitelist } from '../../system/user-language'
import { errorText } from '../../system/util'
import {
  execRunScript,
  execSaveFile,
  type ScriptCall,
  type StepFiles,
  scriptMeant,
  scriptNames,
  type ToolArguments,
  type ToolContext,
} from './built-in'
import { PATH_NAMES, textArgument, withOwnSeparators } from './built-in/arguments'
import { isTripleTool } from './built-in/tavrin-binding'
import type { WatchedDocument } from './built-in/watched-document'
import { setAside } from './files-aside'
import { imageInsertFunctions } from './image-insert'
import { type DescribedTool, type FolderOfSkill, scriptSends, toolActs } from './outside-calls'
import type { CallResult, FunctionDefinition, StepFunction, StepFunctions } from './work'

/** Where files go and scripts run, and on whose behalf. */
type Workplace = Omit<ScriptCall, 'args' | 'viaLocalCommand'>

/**
 * The parts combine freely: with `files` false neither function is offered whatever the policy
 * says, but `beforeFiles` and `scriptPolicy` still wrap both, since they stay callable.
 */
interface Offer {
  /** Whether `save_file` and `run_script` are offered. They work either way. */
  files: boolean
  /** Given where the work will most likely do without them. Waited for before their first use. */
  beforeFiles?: (() => Promise<void>) | undefined
  /** Confines work that inserts pictures to one script. */
  scriptPolicy?: { preset: string } | null
  /** Offered behind these two. */
  others: readonly StepFunction[]
}

/**
 * Builds the two file functions, then wraps them in layers, each of which copies the function and
 * replaces what it must. Flags such as `writesFiles` therefore survive to the filter at the end.
 */
export function stepFunctions(context: ToolContext, place: Workplace, offer: Offer): StepFunctions {
  const { files, beforeFiles, scriptPolicy, others } = offer
  const { document } = place
  // `save_file` isn't wrapped in `watching`, because it decides by itself when a save touches the
  // document.
  const described = [saveFile(context, place), watching(document, runScript(context, place), scriptNames)]
  // `setAside` finds its short texts by name. It can be given these two functions only; a name
  // without an entry would make it throw.
  const fileFunctions = beforeFiles ? setAside(described, beforeFiles) : described
  // Confinement is the outermost layer, so a refused call neither waits for `beforeFiles` nor uses
  // up the rules that come with the first result.
  const confined = scriptPolicy ? imageInsertFunctions(fileFunctions, scriptPolicy.preset) : fileFunctions
  // Without a `speaksOf`, each call of these that may write files counts as one that changes the
  // document.
  const watched = others.map(fn => watching(document, fn))
  // Under a script policy the filter keeps `run_script`, which sets `writesFiles`, and drops
  // `save_file`, which doesn't. Both remain in `callable`, so a model that calls `save_file`
  // anyway gets the refusal as its result.
  return {
    offered: [...(files ? confined.filter(fn => !scriptPolicy || fn.writesFiles) : []), ...watched],
    callable: byName([...confined, ...watched]),
  }
}

/**
 * A map keeps the last of two entries with one name, so the order of the list decides which
 * function is called.
 */
const byName = (functions: StepFunction[]) => new Map(functions.map(fn => [fn.definition.function.name, fn]))

/** Has a call that may write the step's document look at it first. One that doesn't speak of it writes another file. */
const watching = (
  document: WatchedDocument | undefined,
  fn: StepFunction,
  speaksOf: (args: ToolArguments, file: string) => boolean = () => true,
): StepFunction => {
  // The same object comes back where there is no document or nothing is written, so such calls
  // never touch the document.
  if (!document || !fn.writesFiles) return fn
  const kindOf = (args: ToolArguments) => (speaksOf(args, document.path) ? 'changes' : 'other-file')
  // The kind is worked out from the arguments of this very call, and `fn.run` is handed over
  // unstarted, so that `during` can act before it. Further arguments, such as the text of the call
  // as written, must be passed on too.
  return { ...fn, run: (args, ...others) => document.during(() => fn.run(args, ...others), kindOf(args)) }
}

function saveFile(context: ToolContext, { workDir, document }: Workplace): StepFunction {
  const plan = join(workDir, 'plan.json')
  const report = join(workDir, '技术标.md')
  // Made once for each `save_file` function and not in `run`, so all its saves share one map;
  // inside `run` every call would start with an empty one.
  const files: StepFiles = new Map()
  return {
    definition: define(
      'save_file',
      '把一段文本内容保存为本地文件（UTF-8），用于 plan.json、中间数据、生成的脚本或任何文本文件。' +
        '文件名以 .docx 结尾时，软件把文本当作 Markdown 排成真正的 Word 文档；.xlsx、.pdf、.pptx 等不能这样写，请用脚本生成。' +
        `文件必须保存在输出目录 ${workDir} 内：这是为新文件选定的目录，也是软件唯一允许写入的位置；目录已存在，可在其中新建子目录。` +
        '目录外的路径会被工具拒绝，收到拒绝后请改用目录内的路径重试。' +
        'path 可以只写文件名（如「专项施工方案.md」），软件会自动放进该目录，这样最不容易写错；' +
        '写绝对路径时必须原样照抄该目录，不要增删空格、改大小写或带入隐形字符。保存成功后返回真实绝对路径。',
      {
        path: {
          type: 'string',
          description:
            `推荐只写文件名，如「技术标.md」「子目录/清单.csv」，会放进 ${workDir}；也可写该目录内的绝对路径，如 ${plan}、${report}。` +
            '绝对路径的目录部分必须逐字照抄，不要增删空格、改大小写或改斜杠方向：错一个空格或多一个隐形字符就是另一个目录，无法保存。',
        },
        content: {
          type: 'string',
          description:
            '要写入文件的完整文本内容。单次建议不超过 3000 字；更长的内容请分多次调用：第一次不带 append（覆盖写入），之后同一 path 带 append=true 追加，每次不超过约 3000 字',
        },
        append: {
          type: 'boolean',
          description:
            '为 true 时把 content 追加到已存在的文件末尾（默认 false=覆盖写入）。长内容分段写入时，除第一次外都传 true',
        },
      },
      ['path', 'content'],
    ),
    async run(args) {
      // Kept as a function, because nothing may be written before `during` has been entered.
      const save = async () => ({ ...(await execSaveFile(context, args, workDir, workDir, files)) })
      // Only the last part of the path is compared, so a bare file name and an absolute path that
      // ends in it both count as the document.
      const isDocument =
        document && basename(withOwnSeparators(textArgument(args, PATH_NAMES))) === basename(document.path)
      // A save to the document is reported as `replaces`, unlike a script's `changes`. Saves under
      // another name go past the document altogether.
      return isDocument ? document.during(save, 'replaces') : save()
    },
  }
}

function runScript(context: ToolContext, place: Workplace): StepFunction {
  const { workDir } = place
  return {
    definition: define(
      'run_script',
      '执行本机上的一个脚本文件（.py / .ps1 / .bat / .cmd / .js），返回真实的标准输出、错误输出与退出码。' +
        '用于按技能说明执行脚本、生成 docx 或 ppt 等文件。脚本必须是本机真实存在的文件；args 是命令行参数的字符串数组；' +
        `工作目录为 ${workDir}，除非用 cwd 指定另一个已存在的目录。` +
        '退出码 0 表示成功；无论成败都会返回输出，请按真实结果判断，绝不编造成功。' +
        '脚本里的删除与移动按真实目标路径判定，只允许在任务输出目录、脚本自身所属的技能目录和系统临时目录内进行；' +
        '用户要求的改名，可以在原文件夹内改成没有被占用的名字；' +
        '目录外的删除或移动会转为“标记保留”（跳过该操作、脚本继续、文件保留），结果会写明跳过了哪些。' +
        `若技能确实需要清理目录外的文件，必须如实告诉用户到【${scriptWhitelist()}】按脚本路径 + SHA-256 放行，绝不能声称已删除或已加入白名单。`,
      {
        script: {
          type: 'string',
          description: `脚本的绝对路径（如 ${join(workDir, 'gen.py')}）；执行技能自带脚本时，照抄【已绑定技能】里列出的真实绝对路径`,
        },
        args: {
          type: 'array',
          items: { type: 'string' },
          description: '可选：命令行参数数组，如 ["--input", "D:\\\\项目\\\\plan.json"]',
        },
        cwd: { type: 'string', description: `脚本工作目录（必须已存在），默认 ${workDir}` },
      },
      ['script'],
    ),
    // Which script runs is known only from the arguments, so this is answered for each call and
    // not once for the function.
    changesOutside: args => scriptSends(scriptMeant(args)),
    answersWhole: args => isTripleTool(scriptMeant(args)),
    writesFiles: true,
    async run(args) {
      // `wasEnded` is taken out here and serves the decision below; it isn't part of the result
      // that goes back.
      const { wasEnded, ...result } = await execRunScript(context, { ...place, args })
      // A script that was ended leaves open what it has done only if it sends something. One that
      // merely calculates keeps its plain result, and so does a sending script that ran to its
      // end.
      const isOpen = wasEnded && scriptSends(scriptMeant(args))
      if (!isOpen) return result
      // `afterSending` calls its text `error`, but a script's result carries it as `message`,
      // hence the renaming.
      const { error: message, mayBeDone } = afterSending('run', result.message)
      return { ...result, message, mayBeDone }
    },
  }
}

export interface ToolRegistry<Tool> {
  /**
   * It may throw or give a definition without a name; in both cases `customFunctions` leaves out
   * that tool alone.
   */
  buildSchema(tool: Tool): FunctionDefinition
  /** By its id, since a tool may get a new token while a step works. */
  invoke(
    id: string,
    params: ToolArguments,
    call: { workDir: string; taskId: string | null; source: 'agent'; signal: AbortSignal },
  ): Promise<CallResult>
}

/** An interface's whole answer stands beside the part that was asked for, and a model reads only so much. */
const toldToModel = ({ raw: _, refusal, ...outcome }: CallResult & { raw?: unknown; refusal?: Refusal }): CallResult =>
  refusal ? { ...outcome, ...asFailure(refusal) } : outcome

/** Tools of the user's own registry. */
export function customFunctions<Tool extends DescribedTool & { id: string }>(
  registry: ToolRegistry<Tool>,
  tools: readonly Tool[],
  { workDir, taskId, signal }: Workplace & { signal: AbortSignal },
  folderOfSkill: FolderOfSkill,
  log: Log,
): StepFunction[] {
  // An empty array makes `flatMap` skip a tool, so one that can't be described doesn't cost the
  // step the others. The `try` covers only the building: when `run` is called later, a rejected
  // `invoke` reaches its caller.
  return tools.flatMap(tool => {
    try {
      const definition = registry.buildSchema(tool)
      if (!definition.function.name) return []
      const call = { workDir, taskId, source: 'agent', signal } as const
      // Judged whenever it is asked, not while the list is built.
      const changesOutside = () => toolActs(tool, folderOfSkill)
      const run = async (args: ToolArguments) => {
        const outcome = toldToModel(await registry.invoke(tool.id, args, call))
        // Exactly `null` is meant, as Node reports it for a process ended by a signal. An outcome
        // with no exit code at all has `undefined` and stays as it is.
        const wasEnded = !outcome.success && outcome.exitCode === null
        // With `exitCode` null and a tool that acts outside, the fields from `afterSending`
        // replace the plain error. The tool is judged only after the first test has passed.
        return wasEnded && changesOutside() ? { ...outcome, ...afterSending('run', outcome.error ?? '') } : outcome
      }
      // Whatever isn't an HTTP interface may write files, so `watching` will wrap it when the step
      // has a document.
      const writesFiles = tool.runtime !== 'http'
      return [{ definition, label: `工具:${tool.name}`, changesOutside, writesFiles, run }]
    } catch (error) {
      log(`[tools] 注册工具「${tool.name}」失败：${errorText(error)}`)
      return []
    }
  })
}

/**
 * Spreading `undefined` adds nothing, so `required` is missing altogether when it isn't given,
 * while an empty array would be kept as it is.
 */
export const define = (
  name: string,
  description: string,
  properties: object,
  required?: string[],
): FunctionDefinition => ({
  type: 'function',
  function: { name, description, parameters: { type: 'object', properties, ...(required && { required }) } },
})
