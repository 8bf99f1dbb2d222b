/** Code that tools begin with. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { assetsDir } from '../../system/folders'
import { bilingual } from '../../system/user-language'

/**
 * Becomes the head of the code that the user edits, so it has to remain a valid comment.
 */
const CHINESE_RULES = `/**
 * 工具的业务函数。约定：
 * - 平台只认一个入口：module.exports = { run } 里的 run。
 * - params 是参数对象，按「参数表」里定义的参数名取值。
 * - ctx.workDir 是任务的输出目录，ctx.taskId 是任务编号。
 * - 返回值会交给大模型，建议返回对象；内容很长时请写成文件，用 path 字段返回文件路径。
 * - console.log 的输出只作为日志，不影响结果。
 * - 抛出的错误由平台捕获，并显示真实原因。
 */`

const ENGLISH_RULES = `/**
 * What the tool does.
 * - The platform calls run, as module.exports = { run } names it.
 * - params has a value for each parameter, by its name.
 * - ctx.workDir is the task's folder, and ctx.taskId the task's id.
 * - The model gets what is returned, best an object. Write long texts into a file, and return its path in a field path.
 * - What console.log writes is only logged.
 * - An error that is thrown is shown with its reason.
 */`

/**
 * Put together at each call, so the language is the one that holds then. It has none of the
 * STUB_MARKS, so a tool saved with it doesn't count as a mere declaration. The last line has to
 * export run, the only entry that the rules above promise.
 */
export const exampleCode = (): string => `${bilingual(CHINESE_RULES, ENGLISH_RULES)}
async function run(params, ctx) {
  const keyword = String(params.keyword ?? '').trim()
  return { ok: true, echo: keyword, workDir: ctx?.workDir || '', at: new Date().toISOString() }
}

module.exports = { run }
`

/**
 * The script lies beside the assets folder, not in it. The path is worked out only when the code
 * is asked for.
 */
const runnerFile = (): string => join(assetsDir(), '..', 'tool-presets', 'run-skill-script.js')

/** The code of a tool that runs a script of a skill. */
export const skillScriptRunnerCode = (): string => readFileSync(runnerFile(), 'utf8')
