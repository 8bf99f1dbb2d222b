/** By which exit a link leaves a branch or a loop, as models write it. Other steps have only one. */
import { type NodeKind, PORTS, type Port } from '../../../shared/flows'
import { choiceIn, type Words, YES_OR_NO } from '../../../system/choices'
import { inWords } from '../../../system/model-replies'
import { type Fields, firstSaid } from '../text'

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

const exitNamed = (given: unknown, kind: NodeKind): Port | undefined => choiceIn(given, EXITS[kind] as Words<Port>)

/** Some models write into a branch itself where its ways lead. */
export const waysIn = (branch: Fields): Fields[] =>
  Object.entries(branch).flatMap(([name, to]) => {
    const fromPort = exitNamed(name, 'branch')
    return fromPort ? { to, fromPort } : []
  })

const EXIT = ['fromPort', 'port', 'exit', 'sourceHandle', 'branch', 'case', 'when', 'cond', 'label']

/** `links` are all that leave the step. Why it isn't clear stands beside an exit that is still free. */
export function exitOf(link: Fields, links: readonly Fields[], kind: NodeKind): { fromPort: Port; unclear?: string } {
  const ports = PORTS[kind]
  if (ports.length === 1) return { fromPort: ports[0] }
  const written = links.map(each => EXIT.flatMap(name => exitNamed(each[name], kind) ?? [])[0])
  const fromPort = written[links.indexOf(link)]
  if (fromPort) return { fromPort }
  const free = ports.find(port => !written.includes(port)) ?? ports[0]
  const silent = links.filter((each, index) => !written[index] && firstSaid(each, EXIT) === undefined)
  // Of two exits the other one is left, or else it is the main one.
  if (silent.length === 1 && silent[0] === link) return { fromPort: free }
  const said = inWords(firstSaid(link, EXIT)) || '没写'
  return { fromPort: free, unclear: `到「${inWords(link.to)}」的连线看不出走哪个出口（写的是「${said}」）` }
}
