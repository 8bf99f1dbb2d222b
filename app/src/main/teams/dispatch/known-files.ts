/** What a group's teams have delivered, so that one of them can be given the files of the others: to join them, say. */
import { basename } from 'node:path'
import { isBelow, samePath } from '../../../system/paths'
import { truncate } from '../../../system/util'
import type { TeamContext } from '../context'
import type { ManagerPendingPlan } from '../manager-state'
import { presentTeams, requireManager } from '../managers/records'
import type { TeamFile } from '../round'
import { previousRound } from '../rounds/follow-up'
import { isThere } from '../rounds/last-result'
import { historyOf } from '../rounds/opening'
import { findTeam } from '../team-store'

export interface KnownFile extends TeamFile {
  teamId: string
  teamName: string
  /** The team goes on with it where a part of a goal is about its last result. */
  isLast: boolean
  /** The goal that it was made for. */
  goal: string
}

/** The last results, and those of the last goal where its teams have done something else since. None of other projects. */
export async function knownFiles(
  context: TeamContext,
  groupId: string,
  { text, projectDir }: Pick<ManagerPendingPlan, 'text' | 'projectDir'>,
): Promise<KnownFile[]> {
  const group = requireManager(context, groupId)
  const lastGoal = group.history.find(({ files = [] }) => files.length > 0)
  const delivered = (lastGoal?.files ?? []).map(file => ({ ...file, isLast: false, goal: lastGoal!.userText }))
  const present = presentTeams(context, group).filter(({ teamId }) => findTeam(context, teamId))
  const newest = present.flatMap(({ teamId, teamName }) => {
    const { finalFile, userText = '' } = previousRound(historyOf(context, teamId), text, projectDir) ?? {}
    return finalFile ? { teamId, teamName, path: finalFile, isLast: true, goal: userText } : []
  })
  const others = delivered.filter(({ path }) => !newest.some(file => samePath(file.path, path)))
  const own = [...newest, ...others].filter(({ path }) => isBelow(projectDir, path))
  const areThere = await Promise.all(own.map(({ path }) => isThere(path)))
  return own.filter((_file, index) => areThere[index]).map(file => ({ ...file, name: basename(file.path) }))
}

export const fileInWords = ({ teamName, name, goal }: KnownFile): string =>
  `「${teamName}」交付的「${name}」（${truncate(goal.replace(/\s+/g, ' '), 60)}）`
