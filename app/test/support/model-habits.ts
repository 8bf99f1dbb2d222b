/**
 * The habits of real models, laid over any script:
 *
 *     await startModelServer(withHabits(script, ['wraps its JSON', 'is cut short']))
 *
 * Each answer gets all the manners that are named, and one of the slips. After a slip the model does what it is asked to:
 * it goes on from where it was cut, repeats what was refused, or is never asked again. What varies, such as the place of
 * a cut, follows from the seed and from the answer's own text: a road runs the same way each time, even where its
 * questions come all at once.
 *
 * Answers that stall, break off or refuse go out as they are scripted.
 */
import { isRecord, parseObject, recordIn } from '../../src/shared/json'
import { callTools, type ModelRequest, type Piece, type Reply, type Script } from './model-server'

interface Answer {
  thought?: string
  text: string
  calls: [name: string, args: string][]
}

type Messages = ModelRequest['body']['messages']

/** What comes in an answer's place, and what follows when that question goes on; nothing where the script goes on. */
interface Slip {
  first: Reply
  next(since: Messages): Reply | undefined
}

/** One of them, and always the same one for the same answer. */
type Choose = <Choice>(...choices: Choice[]) => Choice

const THOUGHT = '先试一版：{"draft": true}。还不完整，重新写。'

const MANNERS = {
  /** Trailing commas, line breaks within strings, and a single text in place of a list. */
  'writes loose JSON': ({ text, ...rest }: Answer): Answer => ({
    text: parseObject(text) ? loose(text) : text,
    ...rest,
  }),

  /** JSON in a fence or between remarks. */
  'wraps its JSON'({ text, ...rest }: Answer, choose: Choose): Answer {
    if (!parseObject(text)) return { text, ...rest }
    const wrapped = choose(
      `好的，已按您的要求整理：\n\n\`\`\`json\n${text}\n\`\`\`\n\n如需调整（例如 {页数} 或 [附件]），请告诉我。`,
      `\`\`\`\n${text}\n\`\`\``,
      `结果如下：\n${text}\n以上内容仅供参考。`,
    )
    return { text: wrapped, ...rest }
  },

  thinks: (answer: Answer): Answer => ({ ...answer, thought: THOUGHT }),

  /** Many local servers leave the thoughts in the text. Some templates have written their beginning already. */
  'thinks aloud': ({ text, ...rest }: Answer, choose: Choose): Answer => ({
    text: `${choose('<think>\n', '')}${THOUGHT}\n</think>\n\n${text}`,
    ...rest,
  }),

  'calls everything twice': ({ calls, ...rest }: Answer): Answer => ({
    calls: calls.flatMap(call => [call, call]),
    ...rest,
  }),
}

const SLIPS = {
  'is busy': (answer: Answer): Slip => ({
    first: {
      status: 429,
      error: 'Rate limit reached for requests per min. Please try again.',
      type: 'requests',
      code: 'rate_limit_exceeded',
      retryAfter: 0,
    },
    next: () => piecesOf(answer),
  }),

  'says nothing': (answer: Answer): Slip => ({ first: [], next: () => piecesOf(answer) }),

  /** The limit comes in the middle of the text, or of the last call's arguments. */
  'is cut short': (answer: Answer, choose: Choose): Slip =>
    answer.calls.length > 0 ? cutInCall(answer, choose) : cutInText(answer, choose),

  /** Functions and whoever is meant are called by names that come close. */
  'misnames things'({ text, calls, ...rest }: Answer, choose: Choose): Slip | undefined {
    const json = parseObject(text)
    if (!json && calls.length === 0) return undefined
    const wrong: Answer = {
      ...rest,
      text: json ? JSON.stringify(misnamed(json, choose('@', '「'))) : text,
      calls: calls.map(([name, args]) => [choose(`functions.${name}`, camelCase(name)), args]),
    }
    return {
      first: piecesOf(wrong),
      next: since => (hasWorked(since) ? undefined : piecesOf({ text, calls, ...rest })),
    }
  },

  /** It says that the file is there, and has never saved it. */
  'claims its files'(answer: Answer): Slip | undefined {
    const files = answer.calls.flatMap(([name, args]) => (name === 'save_file' ? [recordIn(args).path] : []))
    if (files.length === 0) return undefined
    return { first: [`已生成文件：${files.join('、')}，内容完整，请查收。`], next: () => piecesOf(answer) }
  },
}

export type Habit = keyof typeof MANNERS | keyof typeof SLIPS
export const HABITS = [...Object.keys(MANNERS), ...Object.keys(SLIPS)] as Habit[]

export function withHabits(script: Script, habits: readonly Habit[] = HABITS, seed = 1): Script {
  if (habits.length === 0) return script
  const slipped: { messages: Messages; next: Slip['next'] }[] = []
  let scripted = 0
  return async request => {
    const { messages } = request.body
    const open = slipped.findIndex(slip => transcriptOf(messages).startsWith(transcriptOf(slip.messages)))
    const [slip] = open < 0 ? [] : slipped.splice(open, 1)
    const rest = slip?.next(messages.slice(slip.messages.length))
    if (rest) return rest

    // A slip costs the script no answer.
    request.index = scripted++
    const reply = typeof script === 'function' ? await script(request) : script[request.index]
    const answer = reply && answerIn(reply)
    if (!answer) return reply ?? { status: 500, error: `no reply for question ${request.index}` }
    // A test's own folder has another name each time.
    const choose = chooser(`${seed}${JSON.stringify(answer).replace(/oltrane-test-\w+/g, '')}`)
    const mannered = namedIn(MANNERS, habits).reduce((said, manner) => manner(said, choose), answer)
    const slips = namedIn(SLIPS, habits).flatMap(make => make(mannered, choose) ?? [])
    if (slips.length === 0) return piecesOf(mannered)
    const { first, next } = choose(...slips)
    slipped.push({ messages: structuredClone(messages), next })
    return first
  }
}

const namedIn = <Kind>(kinds: Record<string, Kind>, habits: readonly string[]): Kind[] =>
  Object.entries(kinds).flatMap(([name, kind]) => (habits.includes(name) ? [kind] : []))

/** A question that goes on has the same beginning, whatever has been added to its last message or after it. */
const transcriptOf = (messages: Messages): string =>
  messages
    .map(({ role, content }) => `\n<${role}>${typeof content === 'string' ? content : JSON.stringify(content)}`)
    .join('')

/** Nothing for a reply that does more than write and call. */
function answerIn(reply: Reply): Answer | undefined {
  const pieces = typeof reply === 'string' ? [reply] : reply
  if (!Array.isArray(pieces)) return undefined
  const answer: Answer = { text: '', calls: [] }
  for (const piece of pieces as Piece[]) {
    if (typeof piece === 'string') answer.text += piece
    else if (!('call' in piece)) return undefined
    else if (piece.name) answer.calls[piece.call] = [piece.name, '']
    else answer.calls[piece.call]![1] += piece.arguments
  }
  return answer
}

const piecesOf = ({ thought, text, calls }: Answer): Piece[] => [
  ...(thought ? [{ reasoning: thought }] : []),
  ...(text.match(/.{1,9}/gsu) ?? []),
  ...(calls.length > 0 ? callTools(...calls) : []),
]

function chooser(source: string): Choose {
  let state = 0
  for (const character of source) state = (Math.imul(state, 31) + character.codePointAt(0)!) >>> 0
  return (...choices) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return choices[(state >>> 16) % choices.length]!
  }
}

function cutInText({ text, ...others }: Answer, choose: Choose): Slip {
  const written = firstPart(text, choose)
  // Some models repeat their last words when they go on.
  const rest = text.slice(Math.max(0, written.length - choose(0, 12)))
  return {
    first: [...piecesOf({ text: written, ...others }), { finish: 'length' }],
    next: since => [since.some(({ content }) => String(content).includes(written.slice(-20))) ? rest : text],
  }
}

function cutInCall({ calls, ...rest }: Answer, choose: Choose): Slip {
  const [name, args] = calls.at(-1)!
  const cut: Answer = { calls: [...calls.slice(0, -1), [name, firstPart(args, choose)]], ...rest }
  return { first: [...piecesOf(cut), { finish: 'length' }], next: since => restOfCall(name, args, since) }
}

const loose = (json: string): string =>
  JSON.stringify(JSON.parse(json), (_, value) => (isListOfOneText(value) ? value[0] : value), 2)
    .replace(/([^[{])\n(\s*[\]}])/g, '$1,\n$2')
    .replace(/\\(.)/g, (written, letter) => (letter === 'n' ? '\n' : written))

const isListOfOneText = (value: unknown): value is [string] =>
  Array.isArray(value) && value.length === 1 && typeof value[0] === 'string'

const firstPart = (text: string, choose: Choose): string =>
  text.slice(0, Math.ceil(text.length * choose(0.4, 0.6, 0.8))).toWellFormed()

const camelCase = (name: string): string => name.replace(/_(.)/g, (_, letter) => letter.toUpperCase())

/** Members that hold the name of something that the request has named. */
const NAMING = /Id$|^(dependsOn|tool|predicate)$/

function misnamed(value: unknown, mark: '@' | '「', isName = false): unknown {
  if (Array.isArray(value)) return value.map(each => misnamed(each, mark, isName))
  if (isRecord(value)) {
    return Object.fromEntries(
      Object.entries(value).map(([name, member]) => [name, misnamed(member, mark, NAMING.test(name))]),
    )
  }
  if (!isName || typeof value !== 'string') return value
  return mark === '@' ? `@${value}` : `「${value}」`
}

const hasWorked = (since: Messages): boolean => {
  const results = since.filter(({ role }) => role === 'tool')
  return results.length > 0 && results.every(({ content }) => recordIn(content).success !== false)
}

/** Of a file that was saved as far as it had come, the rest; anything else is called again. */
function restOfCall(name: string, args: string, since: Messages): Reply {
  const { path, content } = recordIn(args)
  const called = since.findLast(({ tool_calls }) => tool_calls)?.tool_calls?.at(-1)
  const saved = hasWorked(since.slice(-1)) ? recordIn(called?.function.arguments ?? '').content : undefined
  if (typeof content !== 'string' || typeof saved !== 'string') return callTools([name, args])
  return callTools([name, { path, content: content.slice(saved.length), append: true }])
}
