/**
 * What endpoints refuse. Little is known of most of them: one takes no `temperature`, another answers only as a stream,
 * and they tell so no earlier than in the refusal of a request.
 */
import type { ModelConfig } from '../../../shared/connections/chat-models'
import { says } from './provider-words'

export interface ChatRequest {
  messages: readonly { role: string; reasoning_content?: string }[]
  stream?: boolean
  stream_options?: object
  temperature?: number
  max_tokens?: number
  max_completion_tokens?: number
  tools?: readonly object[]
  tool_choice?: 'auto'
  reasoning_effort?: 'none'
}

type Trait =
  | 'wants its thoughts back'
  | 'calls no functions while it reasons'
  | 'no stream_options'
  | 'no temperature'
  | 'no max_tokens'
  | 'no max_completion_tokens'
  | 'no stream'
  | 'only streams'

/** Traits in the order in which they are looked for, with the words of a refusal that speak of them. */
const REFUSALS: { trait: Trait; named: RegExp; concerns(sent: ChatRequest): boolean }[] = [
  {
    trait: 'wants its thoughts back',
    named: /reasoning_content/,
    concerns: ({ messages }) =>
      messages.some(message => message.role === 'assistant' && !('reasoning_content' in message)),
  },
  {
    trait: 'calls no functions while it reasons',
    named: /reasoning_effort/,
    concerns: sent => Boolean(sent.tools) && !sent.reasoning_effort,
  },
  // Some say "stream" and mean its options, which are missed less.
  { trait: 'no stream_options', named: /(?<!up)stream|include_usage/i, concerns: sent => 'stream_options' in sent },
  { trait: 'no temperature', named: /temperature/i, concerns: sent => 'temperature' in sent },
  { trait: 'no max_tokens', named: /max_\w{0,30}tokens|in the completion/i, concerns: sent => 'max_tokens' in sent },
  {
    trait: 'no max_completion_tokens',
    named: /max_\w{0,30}tokens|in the completion/i,
    concerns: sent => 'max_completion_tokens' in sent,
  },
  { trait: 'no stream', named: /(?<!up)stream/i, concerns: sent => Boolean(sent.stream) },
  { trait: 'only streams', named: /(?<!up)stream/i, concerns: sent => !sent.stream },
]

/** A refusal that blames a parameter without naming it. What can be spared is left out then, the stream last. */
const SOME_PARAMETER = /unexpected|unknown|extra field|not support|unsupported|parameter|argument/i
const SPARED: readonly Trait[] = ['no stream_options', 'no temperature', 'no max_tokens', 'no max_completion_tokens']

/** What has been found out, for each model at its address. */
const known = new Map<string, ReadonlySet<Trait>>()

type Model = Pick<ModelConfig, 'baseURL' | 'model'>

const keyOf = ({ baseURL, model }: Model): string => `${model} ${baseURL}`

/** One request's way to a form that the endpoint takes. */
export class Adaptation {
  private _traits: ReadonlySet<Trait>
  private readonly _tried = new Set<Trait>()

  constructor(
    private readonly _model: Model,
    private readonly _wanted: ChatRequest,
  ) {
    this._traits = known.get(keyOf(_model)) ?? new Set()
  }

  /** The request as the endpoint takes it, as far as that is known. */
  get request(): ChatRequest {
    const { messages, stream, stream_options, temperature, max_tokens, ...rest } = this._wanted
    const has = (trait: Trait) => this._traits.has(trait)
    const streams = stream ? !has('no stream') : has('only streams')
    const limit = has('no max_tokens') ? 'max_completion_tokens' : 'max_tokens'
    return {
      messages: messages.map(message => withThoughts(message, has('wants its thoughts back'))),
      ...rest,
      ...(streams ? { stream: true } : stream === false && { stream }),
      ...(streams && stream_options && !has('no stream_options') && { stream_options }),
      ...(temperature !== undefined && !has('no temperature') && { temperature }),
      ...(max_tokens && !has('no max_completion_tokens') && { [limit]: max_tokens }),
      ...(rest.tools && has('calls no functions while it reasons') && { reasoning_effort: 'none' }),
    }
  }

  /** Answers whether another form of the request is worth a try. */
  learn(status: number, refusal: string): boolean {
    if (status !== 400 && status !== 422) return false
    const sent = this.request
    const open = REFUSALS.filter(({ trait, concerns }) => !this._tried.has(trait) && concerns(sent))
    const named = open.find(({ named }) => named.test(refusal))?.trait
    if (named) return this._take(named)
    // No other form makes the conversation shorter, or a function's schema valid.
    const isAboutContent = says(refusal, 'window full') || says(refusal, 'function refused')
    if (isAboutContent || !SOME_PARAMETER.test(refusal)) return false
    if (open.some(({ trait }) => SPARED.includes(trait))) return this._take(...SPARED)
    return Boolean(sent.stream) && this._take('no stream')
  }

  /** What it took holds for the model's later requests too. */
  accepted(): void {
    const key = keyOf(this._model)
    // Others may have learnt more in the meantime.
    if (this._tried.size > 0) known.set(key, withTraits(known.get(key), this._tried))
  }

  private _take(...traits: Trait[]): true {
    for (const trait of traits) this._tried.add(trait)
    this._traits = withTraits(this._traits, traits)
    return true
  }
}

/** Of two that exclude each other, the later one counts. */
function withTraits(before: Iterable<Trait> = [], learnt: Iterable<Trait>): ReadonlySet<Trait> {
  const traits = new Set(before)
  for (const trait of learnt) {
    traits.add(trait)
    if (trait === 'no stream') traits.delete('only streams')
    if (trait === 'only streams') traits.delete('no stream')
  }
  return traits
}

/** Some models want to see again what they thought, in each of their messages; others refuse the field. */
function withThoughts(message: ChatRequest['messages'][number], wanted: boolean): ChatRequest['messages'][number] {
  if (message.role !== 'assistant') return message
  const { reasoning_content = '', ...rest } = message
  return wanted ? { ...rest, reasoning_content } : rest
}
