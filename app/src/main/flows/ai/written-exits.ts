/** By which exit a link leaves a branch or a loop, as models write it. Other steps have only one. */
import { type NodeKind, PORTS, type Port } from '../../../shared/flows'
import { choiceIn, clearChoice, type Words, YES_OR_NO } from '../../../system/choices'
import { inWords, readObject } from '../../../system/model-replies'
import type { Fields } from '../text'
import { endsOf, firstSaid, keyIn, labelIn } from './reply-fields'

type Ask = (question: string) => Promise<string>

const EXITS: Partial<Record<NodeKind, Partial<Words<Port>>>> = {
  branch: {
    yes: `${YES_OR_NO.yes}|成立|满足|符合|通过|合格|为真|then|success|pass`,
    no: `${YES_OR_NO.no}|不成立|不满足|不符合|不通过|不合格|为假|否则|else|otherwise|fail`,
  },
  loop: {
    body: '循环体|每轮|每一轮|循环|each|loop|item|repeat|do',
    done: '结束|循环结束|循环后|完成|全部完成|end|exit|finish|finished|complete|completed|after',
  },
}

const EXIT = ['fromPort', 'port', 'exit', 'sourceHandle', 'branch', 'case', 'when', 'condition', 'label']

type StepMeant = (said: unknown) => Fields | undefined

/** What stands under the names of a branch's exits, where that is a step. */
function waysIn(given: Fields, stepMeant: StepMeant): Fields[] {
  return Object.entries(given).flatMap(([name, to]) => {
    const fromPort = choiceIn(name, EXITS.branch as Words<Port>)
    return fromPort && stepMeant(to) ? { to, fromPort } : []
  })
}

/**
 * Of a branch whose ways the links don't say, though steps are left that nothing leads to. By order alone both ways would
 * do the same.
 */
export async function askedWays(branch: Fields, steps: readonly Fields[], stepMeant: StepMeant, ask: Ask) {
  const written = waysIn(branch, stepMeant)
  if (written.length > 0) return written
  const names = steps.map(step => `${keyIn(step)}「${labelIn(step)}」`).join('、')
  const question = `没有写清两条路。判断成立（yes）时接着做哪一步，不成立（no）时接着做哪一步？步骤有：${names}。只输出 {"yes":"步骤","no":"步骤"}，到此结束的写 ""。`
  const { object } = readObject(await ask(question).catch(() => ''), 'last')
  return waysIn(object ?? {}, stepMeant)
}

/** The links that leave a step, each by one of its exits, and what isn't clear of them. */
export async function withExits(links: readonly Fields[], kind: NodeKind, ask: Ask) {
  const words = EXITS[kind] as Words<Port> | undefined
  if (!words) return { links, unclear: '' }
  const ports = links.map(link => EXIT.flatMap(name => choiceIn(link[name], words) ?? [])[0])
  const free = PORTS[kind].find(port => !ports.includes(port)) ?? PORTS[kind][0]
  const silent = links.filter((link, index) => !ports[index] && firstSaid(link, EXIT) === undefined)
  const unclear: string[] = []
  const read = links.map(async (link, index) => {
    // Of two exits the other one is left, or else it is the main one.
    const port = ports[index] ?? (silent.length === 1 && silent[0] === link ? free : undefined)
    if (port) return { ...link, fromPort: port }
    const target = inWords(endsOf(link)[1])
    const fromPort = firstSaid(link, EXIT) ?? '没写'
    const { word } = await clearChoice({ fromPort }, { field: 'fromPort', words }, question =>
      ask(`到「${target}」的连线。${question}`),
    )
    if (!word) unclear.push(`到「${target}」的连线看不出走哪个出口（写的是「${inWords(fromPort)}」）`)
    return { ...link, fromPort: word ?? free }
  })
  return { links: await Promise.all(read), unclear: unclear.join('；') }
}
