/** Skills that the platform knows by name. */

/** Shipped skills that can't be removed or renamed and that follow the shipped copy. None is shipped yet. */
export const PROTECTED_SYSTEM_SKILLS: ReadonlySet<string> = new Set()

/** It records the user's screen, so it only runs when it was asked for. */
export const SCREEN_RECORDER = {
  /** The name of the skill and of its folder. */
  skill: 'screen-recorder',
  entryScript: 'record_screen.py',
  /** Inside the skill's folder; holds a folder for each recording. */
  sessionsFolder: 'sessions',
} as const
