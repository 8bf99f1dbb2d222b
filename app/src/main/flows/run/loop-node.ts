/** A loop: over the items of a list, a number of times, or while a condition holds. */
import { type LoopNode, maxItemsOf } from '../../../shared/flows'
import { bodyOf, nextId } from '../../../shared/flows/links'
import { isRecord, onlyList } from '../../../shared/json'
import { exactJson } from '../../../system/exact-json'
import { readValue } from '../../../system/model-replies'
import { errorText } from '../../../system/util'
import { fillTpl, lookupPath, wholeVar } from '../templates'
import { storeResult } from './file-store'
import { holds } from './judgement'
import { valueLeftOut } from './missing-values'
import { listRounds } from './rounds'
import { addStep, type Failure, fail, goOnAfter, keepValue, type Outcome, type RunState } from './state'

const BETWEEN_NEWS_MS = 200

/** A loop under way. */
interface Rounds {
  /** Of a list, as far as they are wanted. */
  items: readonly unknown[]
  leftOut: number
  /** Otherwise nobody can say what to go through. An empty one is a list like any other. */
  isList: boolean
  isFromUser: boolean
  total: number
  done: number
  collected: unknown[]
}

export async function execLoop(run: RunState, node: LoopNode, walk: (bodyId: string) => Outcome): Outcome {
  const start = Date.now()
  const { label, mode, list = '', collect } = node
  const failed = (error: string, facts = {}) => fail(run, node, error, { ms: Date.now() - start, ...facts })
  const bodyId = nextId(run.flow, node, 'body')
  if (!bodyId) return failed(`循环节点「${label}」的循环体没有连线：请把要重复执行的节点连到它的「循环体」出口上`)
  const rounds = plannedRounds(run, node)
  const { total, leftOut, collected } = rounds
  if (!rounds.isList) return failed(`循环节点「${label}」要循环的集合是空的（${list}），没法循环`)
  if (total === 0) run.remarks.push(`循环「${label}」没有要处理的内容，已跳过`)

  const facts = () => ({ mode, rounds: rounds.done, total, collect, collectedCount: collected.length })
  const leave = enter(run, node, rounds.items)
  try {
    const failure = await goRound(run, node, rounds, () => walk(bodyId))
    if (failure) return { ...failed(failure.error, facts()), isFinal: failure.isFinal }
    if (mode === 'while' && rounds.done === total && (await holds(run, node).catch(() => false))) {
      run.notes.push(`循环「${label}」做满了 ${total} 轮的上限，条件仍然成立，没有再做下去`)
    }
  } finally {
    // Also when the run is being stopped: what it has brought so far is shown.
    leave()
    if (collect) keepValue(run, collect, collected)
    run.results.set(node.id, collected)
  }

  if (leftOut > 0) {
    const done = `按设置只处理了前 ${total} 项，还有 ${leftOut} 项没有处理`
    run.notes.push(`循环「${label}」的集合有 ${total + leftOut} 项，${done}`)
  }
  if (mode !== 'for' || total === 0) {
    run.data.last = collected
    run.typed.last = undefined
  }
  addStep(run, node, { ok: true, ms: Date.now() - start, ...facts(), ...(leftOut > 0 && { leftOut }) })
  if (rounds.done === 0 && total > 0) return failed(`循环节点「${label}」一轮都没执行（条件一开始就不成立）`)
  return storeResult(run, node, collected)
}

function plannedRounds(run: RunState, node: LoopNode): Rounds {
  const { mode, list = '', times = 1, maxIter } = node
  const name = wholeVar(list)
  const [collection, fromUser] = [run.data, run.typed].map(data => {
    const value = lookupPath(name ?? list, data)
    return value === undefined && name === undefined ? fillTpl(list, data) : value
  })
  const found = mode === 'for' ? itemsOf(collection === undefined ? valueLeftOut(run, name, node) : collection) : []
  const all = found ?? []
  const items = all.slice(0, maxItemsOf(node) || undefined)
  return {
    items,
    leftOut: all.length - items.length,
    isList: found !== undefined,
    isFromUser: collection === fromUser,
    total: { for: items.length, times, while: maxIter }[mode],
    done: 0,
    collected: [],
  }
}

/** Answers what leaves the loop again. */
function enter(run: RunState, node: LoopNode, all: readonly unknown[]): () => void {
  const { data, typed, loop, items } = run
  const [locals, typedLocals] = [data.locals, typed.locals]
  Object.assign(run, { loop: node, items: all })
  return () => {
    Object.assign(run, { loop, items })
    data.locals = locals
    typed.locals = typedLocals
  }
}

/** Answers why it broke off, and nothing when all rounds were made. */
async function goRound(
  run: RunState,
  node: LoopNode,
  rounds: Rounds,
  walkBody: () => Outcome,
): Promise<Pick<Failure, 'error' | 'isFinal'> | undefined> {
  const { data, typed } = run
  const { label, mode, itemVar, indexVar, onError, collect } = node
  const { items, total, isFromUser, collected } = rounds
  const each = mode === 'for' ? listRounds(run, node) : undefined
  const tell = newsOf(run, node, rounds)
  let isWhole = false
  try {
    while (rounds.done < total) {
      const isHeld = mode !== 'while' || (await holds(run, node, rounds.done === 0).catch(errorText))
      if (typeof isHeld === 'string') return { error: isHeld }
      if (!isHeld) break
      tell()
      each?.begin()
      const item = items[rounds.done]
      data.locals = { [itemVar]: item, [indexVar]: ++rounds.done }
      typed.locals = isFromUser ? data.locals : { [indexVar]: rounds.done }
      const failure = await walkBody()
      if (failure) {
        const error = `循环第 ${rounds.done} 轮里出错：${failure.error}${nameOf(item)}`
        if (onError !== 'continue' || failure.isFinal) return { ...failure, error }
        goOnAfter(run, error)
      } else if (data.last !== undefined) collected.push(data.last)
    }
    isWhole = true
    return undefined
  } finally {
    each?.end()
    if (!isWhole) {
      run.notes.push(`循环「${label}」没有做完（停在 ${rounds.done} / ${total}）${keptIn(collect, collected)}`)
    }
  }
}

/** Rounds without questions take no time, so not each of them is told. */
function newsOf({ flow, tell }: RunState, node: LoopNode, rounds: Rounds): () => void {
  const { total } = rounds
  const questions = total * bodyOf(flow, node).filter(({ kind, disabled }) => kind === 'llm' && !disabled).length
  let toldAt = 0
  return () => {
    if (questions === 0 && Date.now() - toldAt <= BETWEEN_NEWS_MS) return
    tell({ label: node.label, rounds: rounds.done, total, questions })
    toldAt = Date.now()
  }
}

/** By which people know an item, such as a file, among hundreds. */
function nameOf(item: unknown): string {
  const texts = isRecord(item) ? Object.values(item) : [item]
  const name = texts.find(text => typeof text === 'string' && text.trim() !== '' && text.length <= 100)
  return name === undefined ? '' : `（${name}）`
}

const keptIn = (name: string, collected: readonly unknown[]): string =>
  name && collected.length > 0 ? `，已收集的 ${collected.length} 条结果保留在变量「${name}」` : ''

/** A model that was asked for a text may still answer with a list in a fence. */
function fencedIn(text: string): unknown {
  const found = text.includes('```') ? readValue(text) : undefined
  return found?.isCut ? undefined : found?.value
}

/** Nothing for what is no list. */
function itemsOf(collection: unknown): unknown[] | undefined {
  const value = typeof collection === 'string' ? (exactJson(collection) ?? fencedIn(collection)) : collection
  if (value === null) return []
  if (typeof value === 'object') {
    // A tool's whole answer says more than its list, while a list alone in a record may be one of several groups.
    const values = Object.values(value)
    if (Array.isArray(value) || values.length < 2) return values
    const isSingle = values.every(each => typeof each !== 'object' || each === null)
    // Some services write null in the place of a list without items.
    return onlyList(value) ?? (isSingle && values.includes(null) ? [] : values)
  }
  if (typeof collection !== 'string' || value !== undefined) return undefined
  return collection.split(/[\r\n]+/).flatMap(line => line.trim() || [])
}
