/** A loop: over the items of a list, a number of times, or while a condition holds. */
import { type LoopNode, maxItemsOf } from '../../../shared/flows'
import { bodyOf, nextId } from '../../../shared/flows/links'
import { isRecord } from '../../../shared/json'
import { exactJson } from '../../../system/exact-json'
import { readValue } from '../../../system/model-replies'
import { errorText } from '../../../system/util'
import { fillTpl, lookupPath } from '../templates'
import { holds } from './judgement'
import { listRounds } from './rounds'
import { addStep, fail, goOnAfter, keepValue, type Outcome, type RunState } from './state'

/** Rounds without questions take no time. */
const BETWEEN_NEWS_MS = 200

export async function execLoop(run: RunState, node: LoopNode, walk: (bodyId: string) => Outcome): Outcome {
  const start = Date.now()
  const { data, typed } = run
  const { label, mode, list = '', collect } = node
  const failed = (error: string, facts = {}) => fail(run, node, error, { ms: Date.now() - start, ...facts })
  const bodyId = nextId(run.flow, node, 'body')
  if (!bodyId) return failed(`循环节点「${label}」的循环体没有连线：请把要重复执行的节点连到它的「循环体」出口上`)
  const [collection, fromUser] = [data, typed].map(each => lookupPath(list, each) ?? fillTpl(list, each))
  const all = mode === 'for' ? itemsOf(collection) : []
  const items = all.slice(0, maxItemsOf(node) || undefined)
  const total = { for: items.length, times: node.times ?? 1, while: node.maxIter }[mode]
  if (total === 0) return failed(`循环节点「${label}」要循环的集合是空的（${list}），没法循环`)

  const outer = { loop: run.loop, locals: data.locals, typedLocals: typed.locals }
  const each = mode === 'for' ? listRounds(run, node) : undefined
  const questions = total * bodyOf(run.flow, node).filter(({ kind, disabled }) => kind === 'llm' && !disabled).length
  const collected: unknown[] = []
  let rounds = 0
  let toldAt = 0
  let isDone = false
  const facts = () => ({ mode, rounds, total, collect, collectedCount: collected.length })
  run.loop = node
  try {
    while (rounds < total) {
      const isHeld = mode !== 'while' || (await holds(run, node).catch(errorText))
      if (typeof isHeld === 'string') return failed(isHeld, facts())
      if (!isHeld) break
      if (questions > 0 || Date.now() - toldAt > BETWEEN_NEWS_MS) {
        run.tell({ label, rounds, total, questions })
        toldAt = Date.now()
      }
      each?.begin()
      data.locals = { [node.itemVar]: items[rounds], [node.indexVar]: ++rounds }
      typed.locals = collection === fromUser ? data.locals : { [node.indexVar]: rounds }
      const failure = await walk(bodyId)
      if (failure) {
        const error = `循环第 ${rounds} 轮里出错：${failure.error}${nameOf(items[rounds - 1])}`
        const { isFinal } = failure
        if (node.onError !== 'continue' || isFinal) return { ...failed(error, facts()), isFinal }
        goOnAfter(run, error)
      } else if (data.last !== undefined) collected.push(data.last)
    }
    isDone = true
    if (mode === 'while' && rounds >= total && (await holds(run, node).catch(() => false))) {
      run.notes.push(`循环「${label}」做满了 ${rounds} 轮的上限，条件仍然成立，没有再做下去`)
    }
  } finally {
    // Also when the run is being stopped: what it has brought so far is shown.
    each?.end()
    run.loop = outer.loop
    data.locals = outer.locals
    typed.locals = outer.typedLocals
    if (collect) keepValue(run, collect, collected)
    run.results.set(node.id, collected)
    if (!isDone) run.notes.push(`循环「${label}」没有做完（停在 ${rounds} / ${total}）${keptIn(collect, collected)}`)
  }

  const leftOut = all.length - items.length
  if (leftOut > 0) {
    const done = `按设置只处理了前 ${items.length} 项，还有 ${leftOut} 项没有处理`
    run.notes.push(`循环「${label}」的集合有 ${all.length} 项，${done}`)
  }
  if (mode !== 'for') {
    data.last = collected
    typed.last = undefined
  }
  addStep(run, node, { ok: true, ms: Date.now() - start, ...facts(), ...(leftOut > 0 && { leftOut }) })
  return rounds === 0 ? failed(`循环节点「${label}」一轮都没执行（条件一开始就不成立）`) : undefined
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

function itemsOf(collection: unknown): unknown[] {
  const value = typeof collection === 'string' ? (exactJson(collection) ?? fencedIn(collection)) : collection
  if (typeof value === 'object' && value !== null) return Object.values(value)
  if (typeof collection !== 'string' || value !== undefined) return []
  return collection.split(/[\r\n]+/).flatMap(line => line.trim() || [])
}
