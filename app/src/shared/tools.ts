/** A function that agents can call, as the lists show it. */
export interface ToolView {
  id: string
  name: string
  desc: string
  params: { name: string; required?: boolean }[]
  enabled: boolean
  /** Whether its code file is there. */
  exists?: boolean
  needsImpl?: boolean
}
