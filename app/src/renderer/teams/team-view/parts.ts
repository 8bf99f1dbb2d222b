/** What the parts of the team's view share. */
import { $, numbered } from '../../common'

/** Null while no team is open. */
export const partOfView = <Kind extends Element = HTMLElement>(selector: string): Kind =>
  $<Kind>(`#team-view ${selector}`)

export const durationText = (seconds: number): string =>
  seconds >= 60 ? numbered('team.minutes', Math.floor(seconds / 60), seconds % 60) : numbered('team.seconds', seconds)
