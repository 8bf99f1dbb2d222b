import type { ModelConfig } from '../../../shared/connections/chat-models'
import { withoutKey } from './chat-request'
import { type ChatAnswer, type OnCall, type OnDelta, readChatAnswer } from './chat-stream'
import { NotAnAnswerError } from './error-messages'
import { kindOf, ModelFailure } from './failure'

/** Reads a response that has begun well. What goes wrong then is worded for the user, without the key. */
export async function readAnswer(
  { body }: Response,
  { apiKey }: Pick<ModelConfig, 'apiKey'>,
  onDelta: OnDelta,
  onCall?: OnCall,
): Promise<ChatAnswer> {
  if (!body) throw new Error('接口未返回流式内容')
  try {
    return await readChatAnswer(body, onDelta, onCall)
  } catch (error) {
    if (error instanceof NotAnAnswerError) throw new NotAnAnswerError(withoutKey(error.body, apiKey))
    const { message } = error as Error
    const told = withoutKey(message, apiKey)
    throw told === message ? error : new ModelFailure(told, kindOf(error) ?? 'refused')
  }
}
