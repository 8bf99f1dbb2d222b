/** By which exit a link leaves a branch or a loop, as models write it. Other steps have only one. */
import { type NodeKind, PORTS, type Port } from '../../../shared/flows'
import { choiceIn, clearChoice, type Words, YES_OR_NO } from '../../../system/choices'
import { inWords } from '../../../system/model-replies'
import type { Fields } from '../text'
import { firstSaid } from './reply-fields'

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

const EXIT = [
  'fromPort',
  'port',
  'exit',
  'sourceHandle',
  'branch',
  'case',
  'when',
  'condition',
  'label',
  '出口',
  '条件',
]

/** The links that leave a step, each by one of its exits, and what isn't clear of them. */
export async function withExits(links: readonly Fields[], kind: NodeKind, ask: (question: string) => Promise<string>) {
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
    const target = inWords(link.to || link.toKey)
    const fromPort = firstSaid(link, EXIT) ?? '没写'
    const { word } = await clearChoice({ fromPort }, { field: 'fromPort', words }, question =>
      ask(`到「${target}」的连线。${question}`),
    )
    if (!word) unclear.push(`到「${target}」的连线看不出走哪个出口（写的是「${inWords(fromPort)}」）`)
    return { ...link, fromPort: word ?? free }
  })
  return { links: await Promise.all(read), unclear: unclear.join('；') }
}
