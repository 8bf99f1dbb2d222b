/** The deliverable that a round goes on with, and a copy of it from before anybody has changed it. */
import { rm } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { fileFingerprint } from '../../../system/file-version'
import { statOf } from '../../../system/lenient-files'
import type { TeamPlan, TeamRound } from '../round'
import { copyTo } from './document'
import { earlierVersion, stemOf } from './file-names'

/** Nothing where there is none. One that has gone since the round began is there as it was. */
export async function previousFile(round: TeamRound): Promise<string> {
  const { prevHistory, outDir, _earlierFile } = round
  const path = prevHistory?.finalFile
  if (!path || (await statOf(path))) return path ?? ''
  if (!prevHistory || !(await statOf(_earlierFile))) return ''
  const restored = await copyTo(_earlierFile, join(outDir, basename(path)))
  round.prevHistory = { ...prevHistory, finalFile: restored }
  return restored
}

/** A document that the user has attached to have it changed counts as the last deliverable: a copy of it, for that matter. */
export async function takeAttached(round: TeamRound, { changes }: TeamPlan): Promise<void> {
  if (!changes || round.prevHistory?.finalFile) return
  const { outDir, startedAt } = round
  const finalFile = await copyTo(changes.path, join(outDir, changes.name))
  const none = { id: '', userText: '', status: 'done', memberCount: 0, pmCalls: 0, tokens: 0, at: startedAt } as const
  round.prevHistory = { ...none, ...round.prevHistory, finalFile }
}

/** Before any member can change it. */
export async function keepEarlier(round: TeamRound): Promise<void> {
  const path = await previousFile(round)
  if (!path || (await statOf(round._earlierFile))) return
  round._earlierFile = await copyTo(path, join(round.outDir, stemOf(path) + earlierVersion() + extname(path)))
}

/** The copy of a file that nobody has changed is nobody's. */
export async function forgetEarlier(round: TeamRound, previous: string): Promise<void> {
  if (!(await isSameContent(previous, round._earlierFile))) return
  await rm(round._earlierFile, { force: true })
  round._earlierFile = ''
}

export async function isSameContent(one: string, other: string): Promise<boolean> {
  // Large documents take a while to read.
  if ((await statOf(one))?.size !== (await statOf(other))?.size) return false
  const [first, second] = [await fileFingerprint(one), await fileFingerprint(other)]
  return first.hash === second.hash
}
