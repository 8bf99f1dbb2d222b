/**
 * What a query has found, for a model to read: a line for each relation, without what the line above has said. Whatever
 * is left over after a page is told, with the way to it.
 */
import type { EntityView, TripleView } from '../../../shared/knowledge/triples'
import { append } from './store/records'

/** As it stands in a model's conversation. A result is cut in its middle beyond 20,000. */
const PAGE_CHARS = 16_000

export interface Found {
  entities?: EntityView[]
  relations?: TripleView[]
}

/** `skip` leaves out as many entities and relations as have been read before. */
export function briefText(kbName: string, { entities = [], relations = [] }: Found, skip: number): string {
  const total = entities.length + relations.length
  const lines: string[] = []
  let shown = Math.min(skip, total)
  let above: TripleView | undefined
  for (let length = 0; shown < total && length < PAGE_CHARS; shown++) {
    const relation = relations[shown - entities.length]
    const line = relation ? relationLine(relation, above) : entityLine(entities[shown]!)
    above = relation
    // A line feed has two signs in JSON.
    length += JSON.stringify(line).length
    lines.push(line)
  }
  const counts = [entities.length > 0 && `${entities.length} 个实体`, `${relations.length} 条关系`].filter(Boolean)
  const hint = relations.length > 1 ? '（省去的主语、关系和来源同上一行）' : ''
  const rest = shown < total ? `\n（还有 ${total - shown} 条没有列出：同一命令加 --skip ${shown} 继续看）` : ''
  return `知识库「${kbName}」：${counts.join('，')}${hint}\n${lines.join('\n')}${rest}`
}

/** Each triple once, behind others of its subject, and of its relation among them. */
export function inGroups(relations: TripleView[]): TripleView[] {
  const unique = new Map(relations.map(relation => [relation.id, relation]))
  const subjects = new Map<string, Map<string, TripleView[]>>()
  for (const relation of unique.values()) {
    const predicates = subjects.get(relation.s) ?? new Map<string, TripleView[]>()
    subjects.set(relation.s, predicates)
    append(predicates, relation.p, relation)
  }
  return [...subjects.values()].flatMap(predicates => [...predicates.values()].flat())
}

/** It is more than its name. */
export const isDescribed = ({ aliases, props, desc }: EntityView): boolean =>
  aliases.length > 0 || Object.keys(props).length > 0 || desc !== ''

function relationLine(relation: TripleView, above?: TripleView): string {
  const { s, sName, p, oText, weight, source, note } = relation
  const isSameSubject = s === above?.s
  const subject = isSameSubject ? '' : `${sName} `
  const predicate = isSameSubject && p === above?.p ? '' : `—${p}`
  const remarks = [
    weight !== 1 && `权重 ${weight}`,
    note && `备注：${note}`,
    source !== (above?.source ?? '') && `来源：${source || '无'}`,
  ].filter(Boolean)
  return inOneLine(`${subject}${predicate}→ ${oText}${remarks.length > 0 ? `（${remarks.join('；')}）` : ''}`)
}

function entityLine({ name, type, aliases, props, desc, degree }: EntityView): string {
  const known = [
    type,
    `${degree} 条关系`,
    aliases.length > 0 && `又名 ${aliases.join('、')}`,
    ...Object.entries(props).map(([key, value]) => `${key}：${value}`),
    desc,
  ].filter(Boolean)
  return inOneLine(`${name}（${known.join('；')}）`)
}

const inOneLine = (text: string): string => text.replace(/\s+/g, ' ')
