/** What is called by name, because importing it would close a circle. All else is imported. */

interface PageFunctions {
  /** Reads the connections anew, for everything that shows them. Answers the list that is now in `state.models`. */
  loadModels(): Promise<unknown>

  openSkillDevModal(): unknown
  sendSkillDevFromChat(request: string): unknown
  renderTaskList(): unknown

  /** The chat, as the right panel calls it. No key shows no task. */
  activateTask(key: string | null, options?: { draft?: boolean }): unknown
  renderChatFor(key: string | null): unknown
  syncRunUI(): unknown
  updateContBar(): unknown
  goOnWith(taskId: string): unknown
  flushBufferedEvents(): unknown
  clearTaskPanelIfCurrent(taskId: string): unknown

  showSkdevProcess(): unknown
  continueSkillDev(): unknown
  /** Answers whether the session is stopping. */
  stopSkillDev(): Promise<boolean>
  clearSkdevRecord(): unknown

  renderAskPanel(): unknown
  openAskPanel(taskId: string | null, question?: string): unknown
}

let table: PageFunctions

export function offerPageFunctions(functions: PageFunctions): void {
  table = functions
}

export function callPage<Name extends keyof PageFunctions>(name: Name, ...args: Parameters<PageFunctions[Name]>) {
  const call = table[name] as (...args: unknown[]) => ReturnType<PageFunctions[Name]>
  return call(...args)
}
