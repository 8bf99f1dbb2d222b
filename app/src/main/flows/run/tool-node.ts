/** A tool node: its parameters are gathered, the tool is called, and the result goes into variables and a file. */
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import type { FlowParamBinding, ToolNode } from '../../../shared/flows'
import { textOrJson } from '../../../shared/json'
import { reportedFailure, type ToolParam, type ToolRecord } from '../../../shared/tools'
import { errorText } from '../../../system/util'
import { writeWholeFile } from '../../../system/whole-files'
import { csvText, isCsv } from '../../documents/csv-file'
import { filledArguments, oneOrLine } from '../command-words'
import { fillTpl, ownField, pickPath } from '../templates'
import { addStep, type Failure, fail, passOver, type RunState } from './state'

export async function execTool(run: RunState, node: ToolNode): Promise<Failure | undefined> {
  const start = Date.now()
  const tool = run.tools.get(node.toolId)
  if (!tool) return { ...fail(run, node, `节点「${node.label}」用的工具已被删除`), isRefusal: true }
  const declared = (param: string) => tool.params.find(({ name }) => name === param)
  const params = Object.fromEntries(node.inputs.map(input => [input.param, valueFor(tool, run, input) ?? '']))
  for (const param of tool.params)
    if (params[param.name] === '' && isLeftOutWhenEmpty(param, tool)) delete params[param.name]
  const missing = node.inputs
    .filter(({ from, param }) => from === 'input' && params[param] === '' && declared(param)?.required)
    .map(({ inputName, param }) => inputName || param)
  if (missing.length > 0) {
    const error = `节点「${node.label}」缺少必填输入：${missing.join('、')}`
    return { ...fail(run, node, error, { params }), isRefusal: true }
  }

  const source = run.ctx.source || 'flow'
  const context = { ...run.ctx, source, flowId: run.flow.id, nodeId: node.id, filesDir: run.folder }
  const { success, result = null, error, path: received } = await run.tools.invoke(tool.id, params, context)
  const facts = { toolId: tool.id, toolName: tool.name, ms: Date.now() - start, params, result }
  run.results.set(node.id, result)
  if (success === false) return fail(run, node, error || '执行失败', facts)

  // What goes wrong from here on lets the run go on, since a branch may test it; but the user hears of it.
  const step = addStep(run, node, { ok: true, ...facts })
  const reported = reportedFailure(result)
  if (reported) {
    step.error = reported
    passOver(run, node, reported)
  }
  run.data.last = result
  for (const { name, path } of node.store.vars) run.data.vars[name] = pickPath(result, path)
  try {
    if (node.store.file) step.wroteFile = await storeFile(run, node.store.file, result, received)
  } catch (problem) {
    step.fileError = errorText(problem)
    passOver(run, node, step.fileError)
  }
  return undefined
}

function boundValue(run: RunState, { from, param, value, inputName, nodeId = '', path }: FlowParamBinding): unknown {
  if (from === 'input') return ownField(run.data.inputs, inputName || param) ?? ownField(run.data.inputs, param)
  if (from === 'node') return pickPath(run.results.get(nodeId), path)
  if (from !== 'file') return typeof value === 'string' ? fillTpl(value, run.data) : value
  const filled = textOrJson(fillTpl(path, run.data))
  const absolute = resolve(run.folder, filled)
  return filled && existsSync(absolute) ? absolute : filled
}

function valueFor({ source }: ToolRecord, run: RunState, binding: FlowParamBinding): unknown {
  const { from, param, value } = binding
  if (source !== 'skill-script' || param !== 'args' || from === 'input') return boundValue(run, binding)
  const isWritten = from !== 'node' && from !== 'file' && typeof value === 'string'
  return isWritten ? filledArguments(value, run.data) : oneOrLine(boundValue(run, binding))
}

/**
 * The canvas binds every parameter, also those that nobody fills. The empty text is no number and none of a choice, and
 * a plug-in refuses the whole call for it.
 */
const isLeftOutWhenEmpty = ({ required, type, options, place }: ToolParam, { runtime }: ToolRecord): boolean =>
  !required && (runtime === 'mcp' || type !== 'string' || Boolean(place || options?.length))

function fileText(path: string, content: unknown): string {
  if (isCsv(path)) return csvText(content)
  return typeof content === 'string' ? content : JSON.stringify(content, null, 2)
}

const climbsIn = (path: string) => path.split(/[\\/]/).filter(piece => piece.trim() === '..').length

/** `received` is the file that a service has sent in place of a text. */
async function storeFile(
  run: RunState,
  file: { path: string; contentPath: string },
  result: unknown,
  received: string | undefined,
): Promise<string> {
  const filled = textOrJson(fillTpl(file.path, run.data))
  // The user may climb out of a folder; a title from a tool or a model may not.
  if (climbsIn(filled) > climbsIn(file.path)) throw new Error(`填入的内容让文件路径带上了「..」，没有写入：${filled}`)
  const path = resolve(run.folder, filled)
  const content = pickPath(result, file.contentPath)
  const isFile = received !== undefined && !file.contentPath
  await writeWholeFile(
    path,
    isFile ? await readFile(received) : fileText(path, content === undefined ? result : content),
  )
  return path
}
