/**
 * The lists that agents and workflows are put together from. The dialog reads them anew each time it opens and shows
 * each as soon as it is there. One may be late, or fail: what an agent has of its entries then stays bound.
 */

import type { IpcResult } from '../../../shared/ipc-result'
import type { TavrinKbSummary } from '../../../shared/knowledge/triples'
import type { ToolView } from '../../../shared/tools'
import type { Markup } from '../../common'
import { API, state } from '../../common'

export type ListName = 'skills' | 'models' | 'videoModels' | 'external' | 'workflows' | 'kb' | 'tavrin' | 'tools'

export class Choices {
  tavrin: { kbs: TavrinKbSummary[] } = { kbs: [] }
  tools: ToolView[] = []
  private readonly _complete = new Set<ListName>()
  private readonly _problems = new Map<ListName, string>()

  isComplete(list: ListName): boolean {
    return this._complete.has(list)
  }

  /** Why a list couldn't be had; nothing while it is on its way. */
  problem(list: ListName): string | undefined {
    return this._problems.get(list)
  }

  async load<Holder, List extends ListName & keyof Holder>(
    holder: Holder,
    list: List,
    request: Promise<IpcResult<Holder[List]>>,
  ): Promise<List> {
    const answer = await request
    if (answer.ok) {
      holder[list] = answer.value
      this._complete.add(list)
    } else this._problems.set(list, answer.error.message)
    return list
  }

  /** What is awaited comes first: without it, a binding to such a skill would seem to lead nowhere. */
  async loadSkills(): Promise<ListName> {
    const awaited = await API.skillAwaited()
    if (awaited.ok) state.awaitedSkills = awaited.value
    return this.load(state, 'skills', awaited.ok ? API.skillList() : Promise.resolve(awaited))
  }

  read(onNews: (list: ListName) => void): void {
    void this.loadSkills().then(onNews)
    void this.load(state, 'models', API.modelList()).then(onNews)
    void this.load(state, 'videoModels', API.videoModelList()).then(onNews)
    void this.load(state, 'external', API.externalGet()).then(onNews)
    void this.load(state, 'workflows', API.workflowList()).then(onNews)
    void this.load(state, 'kb', API.kbGet()).then(onNews)
    void this.load<Choices, 'tavrin'>(this, 'tavrin', API.tvList()).then(onNews)
    void this.load<Choices, 'tools'>(this, 'tools', API.toolList()).then(onNews)
  }
}

export interface Option {
  id: string
  name: string
  icon?: string
  note?: Markup
  /** Why it is offered to nobody. It stays with those who have it. */
  off?: string
}

export interface OptionGroup {
  title?: string
  options: Option[]
}
