/** What the dialog's panes share, and how they ask for things. */
import { type Markup, verbatim } from '../../../drawing/html'
import type { IpcResult } from '../../../shared/ipc-result'
import type { EntityView, TavrinKbSummary } from '../../../shared/knowledge/triples'
import { API } from '../../common/api'

export type Tab = 'kb' | 'entity' | 'triple' | 'graph' | 'extract' | 'io' | 'agent'

/** Outlives the dialog. */
export const UI = {
  kbRef: '',
  /** Counts the changes of the current base, by which answers for an earlier one are known. */
  kbChanges: 0,
  tab: 'kb' as Tab,
  kbs: [] as TavrinKbSummary[],
  /** The last list of entities, which the triple form suggests from. */
  entities: [] as EntityView[],
  root: '',
  cli: '',
  skillDir: '',
}

/** What a pane can ask of the dialog around it. */
export interface Frame {
  mask: HTMLElement
  /** After any change of data. With an id, that base becomes the current one. */
  reloadAll(kbId?: string): Promise<void>
  showInGraph(entityName: string): void
}

export interface Pane {
  /** Its tab has been chosen. */
  show?(): unknown
  /** The data may have changed. */
  reload?(): unknown
  /** Another base is the current one: nothing of the old one may stay. */
  reset?(): unknown
}

export const currentKb = (): TavrinKbSummary | undefined => UI.kbs.find(({ id }) => id === UI.kbRef)

/** What the store says, which may name an entity or a base. */
export const storeSays = (message: string): Markup => verbatim(__i18n.translateSentence(message))

export const complain = (message: string | Markup): undefined => void window.toast(message, 'error')
export const confirmDone = (message: string | Markup): void => window.toast(message, 'success')

/** For what needs a base: tells the user when there is none. */
export const neededKb = (message = '请先选择知识库') => currentKb() ?? complain(message)

/** The answer's value. A failure is shown, and gives nothing. */
export async function answerOf<Value>(request: Promise<IpcResult<Value>>, fallback = ''): Promise<Value | undefined> {
  const answer = await request
  return answer.ok ? answer.value : complain(storeSays(answer.error.message || fallback))
}

/** Nothing when the user has gone to another base meanwhile. */
export async function whileCurrent<Value>(request: Promise<Value>): Promise<Value | undefined> {
  const { kbChanges } = UI
  const value = await request
  return kbChanges === UI.kbChanges ? value : undefined
}

/** Whatever the panes hold or wait for is void from now on. */
export function chooseKb(id: string): void {
  Object.assign(UI, { kbRef: id, kbChanges: UI.kbChanges + 1, entities: [] })
}

/** Where the wanted base is gone, the first one takes its place. A failure changes nothing. */
export async function refreshKbs(wanted?: string): Promise<void> {
  const listed = await answerOf(API.tvList(), '读取知识库失败')
  if (!listed) return
  Object.assign(UI, listed)
  const id = (UI.kbs.find(kb => kb.id === (wanted ?? UI.kbRef)) ?? UI.kbs[0])?.id ?? ''
  if (id !== UI.kbRef) chooseKb(id)
}
