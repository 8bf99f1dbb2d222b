/**
 * What a tool answered. The agent backend tells it as `name`, `ok` and `output`; the platform's own tools each tell it
 * in the way that suits the model.
 */
import { textOrJson } from '../json'
import type { StepEvent } from '.'

interface ToolResult {
  /** Empty where the result doesn't say. */
  name: string
  failed: boolean
  output: string
  /** The file that the tool has written, if it names one. */
  path: string
}

type Data = StepEvent['data']

export function readToolResult(given: Data): ToolResult {
  const data = given ?? {}
  const failed = hasFailed(data)
  // A refused file wasn't written, and a program that was started wasn't either.
  const path = failed || data.pid ? '' : textUnlessFalse(data.path)
  return { name: textUnlessFalse(data.name ?? data.tool), failed, output: outputOf(data, failed), path }
}

const hasFailed = ({ ok, success, exitCode, error }: Data): boolean =>
  ok === false || success === false || Number(exitCode) > 0 || (Boolean(error) && ok !== true && success !== true)

function outputOf(data: Data, failed: boolean): string {
  const output = data.output ?? data.result?.output
  if (output !== undefined) return textUnlessFalse(output)
  const { message, error, stderr, stdout, response, result, path } = data
  // The reason of a failure comes first, because the beginning is what is shown.
  const texts = [message, error, failed && stderr, stdout, response, result]
    .map(textUnlessFalse)
    .filter(text => text.trim())
  // A message often ends with the error that stands beside it.
  const news = texts.filter((text, index) => !texts.slice(0, index).some(earlier => earlier.includes(text.trim())))
  return news.length > 0 ? news.join('\n') : textUnlessFalse(path)
}

const textUnlessFalse = (value: unknown): string => (value === false ? '' : textOrJson(value))
