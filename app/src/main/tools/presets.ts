/** Code that tools begin with. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { assetsDir } from '../../system/folders'

export const EXAMPLE_CODE = `/**
 * 工具的业务函数。约定：
 * - 平台只认一个入口：module.exports = { run } 里的 run。
 * - params 是参数对象，按「参数表」里定义的参数名取值。
 * - ctx.workDir 是任务的输出目录，ctx.taskId 是任务编号。
 * - 返回值会交给大模型，建议返回对象；内容很长时请写成文件，用 path 字段返回文件路径。
 * - console.log 的输出只作为日志，不影响结果。
 * - 抛出的错误由平台捕获，并显示真实原因。
 */
async function run(params, ctx) {
  const keyword = String(params.keyword ?? '').trim()
  return { ok: true, echo: keyword, workDir: ctx?.workDir || '', at: new Date().toISOString() }
}

module.exports = { run }
`

const runnerFile = (): string => join(assetsDir(), '..', 'tool-presets', 'run-skill-script.js')

/** The code of a tool that runs a script of a skill. */
export const skillScriptRunnerCode = (): string => readFileSync(runnerFile(), 'utf8')
