/**
 * What today's models refuse, in their vendors' words. A script asks here before it answers:
 *
 *     await startModelServer(request => refusalOf('gpt-5', request) ?? '好的')
 */
import type { ModelRequest, Reply } from './model-server'

type Parameters = ModelRequest['body']

const refused = (error: string, kind: { param?: string; code?: string } = {}): Reply => ({
  status: 400,
  error,
  type: 'invalid_request_error',
  ...kind,
})

/** Each answers nothing for a request that its model takes. */
const REFUSALS = {
  'gpt-5': ({ temperature = 1, ...others }: Parameters) => {
    if ('max_tokens' in others) {
      const message = `Unsupported parameter: 'max_tokens' is not supported with this model. Use 'max_completion_tokens' instead.`
      return refused(message, { param: 'max_tokens', code: 'unsupported_parameter' })
    }
    if (temperature === 1) return
    const message = `Unsupported value: 'temperature' does not support ${temperature} with this model. Only the default (1) value is supported.`
    return refused(message, { param: 'temperature', code: 'unsupported_value' })
  },
  'kimi-k2.6': ({ temperature = 1 }: Parameters) =>
    temperature === 1 ? undefined : refused('invalid temperature: only 1 is allowed for this model'),
  /** On DashScope it thinks, and does that only in a stream. */
  'qwen3-32b': ({ stream, enable_thinking }: Parameters) =>
    stream || enable_thinking === false
      ? undefined
      : refused('parameter.enable_thinking must be set to false for non-streaming calls', {
          code: 'invalid_parameter_error',
        }),
}

export const refusalOf = (model: keyof typeof REFUSALS, { body }: ModelRequest): Reply | undefined =>
  REFUSALS[model](body)
