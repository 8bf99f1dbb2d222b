/**
 * Steps that insert pictures into the main document run one prepared script and nothing else: models used to litter the
 * project folder with scripts and copies of pictures.
 */
import { existsSync } from 'node:fs'
import { samePath } from '../../system/paths'
import { fuzzyExistingPath, type ToolArguments } from './built-in'
import type { CallResult, StepFunction } from './work'

const PATH_NAMES = ['script', 'script_path', 'path', 'file_path', 'file', 'command']

const NO_SAVING =
  '本步为【图片插入】步骤，禁止保存或新建任何文件与脚本（避免项目目录里堆积脚本和重复图片，也避免脚本把图片复制到新目录）。' +
  '你只需用 run_script 执行预置插图脚本 _dsh_insert_images.py（完整路径见任务说明），即可把图片插入主载体。' +
  '若预置脚本报错，请直接以该报错原文作为最终输出结束本步，由用户在确认弹窗中决定下一步。'

const onlyThePreset = (preset: string): string =>
  `本步为【图片插入】步骤，只允许执行预置插图脚本：${preset}（_dsh_insert_images.py）。` +
  '编写或执行其它脚本（自动化启动 Word、用 pip 安装依赖、把图片复制到新目录等）会拖慢电脑或影响系统稳定，已被拦截。' +
  '请改为执行上述预置脚本；若预置脚本报错，请直接以该报错原文作为最终输出结束本步。'

/** The same functions, but confined to the prepared script. Saving isn't offered, and refused where a model tries it. */
export const imageInsertFunctions = (functions: readonly StepFunction[], preset: string): StepFunction[] =>
  functions.map(fn =>
    fn.definition.function.name === 'run_script'
      ? { ...fn, run: (args, written) => runPreset(fn, args, written, preset) }
      : { ...fn, run: async () => ({ success: false, message: NO_SAVING }) },
  )

async function runPreset(
  runScript: StepFunction,
  args: ToolArguments,
  written: string,
  preset: string,
): Promise<CallResult> {
  const given = String(PATH_NAMES.map(name => args[name]).find(Boolean) ?? '').trim()
  const script = given && !existsSync(given) ? fuzzyExistingPath(given) || given : given
  if (samePath(script, preset)) return runScript.run({ ...args, script }, written)
  const refusal = { script: script || preset, exitCode: -1, stdout: '', stderr: '' }
  return { success: false, message: onlyThePreset(preset), ...refusal }
}
