/**
 * A round's row in its team's task list. Between the moment in which a round is over and the one in which it has tidied
 * up, minutes may pass, and its checkpoint may be the next round's by then. So the row is noted as owed, and what a kill
 * leaves owed is written at the next start.
 */
import type { TeamHistoryEntry, TeamRecord } from '../../../shared/teams'
import { errorText, truncate } from '../../../system/util'
import { withoutMiddle } from '../../model-loop/cut-texts'
import type { TeamContext } from '../context'
import { changesDocument } from '../delivery/changed-delivery'
import { removeLeftovers } from '../delivery/clean-up'
import { stemOf } from '../delivery/file-names'
import { MAX_HISTORY } from '../records'
import { goesIntoDocument, isUnfinished, type RoundCheckpoint, type TeamRound, userWordsOf } from '../round'
import { isAtHome } from '../round-home'
import { changeTeam, findTeam } from '../team-store'

interface OwedRow {
  teamId: string
  outDir: string
  entry: TeamHistoryEntry
}

const MAX_FOLLOWED = 10

/** The rounds before this one that have worked on the same, by their rows. */
const followedBy = ({ prevHistory }: Pick<RoundCheckpoint, 'prevHistory'>): string[] =>
  prevHistory?.id ? [prevHistory.id, ...(prevHistory.follows ?? [])].slice(0, MAX_FOLLOWED) : []

/** All rounds that have worked on the goal, with this one. */
export const roundsOnGoal = (round: RoundCheckpoint): string[] => [
  round.id,
  ...followedBy(round).map(id => id.replace(/^h_/, 'r_')),
]

/** It follows from the round's, so that no round gets two rows. */
export const rowId = ({ id }: Pick<RoundCheckpoint, 'id'>): string => id.replace(/^r_/, 'h_')

export const hasRow = ({ history }: TeamRecord, round: RoundCheckpoint): boolean =>
  history.some(({ id }) => id === rowId(round))

function documentOf({ assignments, prevHistory, _finalFile }: TeamRound): { document?: string } {
  const document = prevHistory?.finalFile
  const isOther = document && _finalFile && _finalFile !== document && !assignments.some(changesDocument)
  return isOther ? { document } : {}
}

const MOST_BESIDE = 20

/** Until others of their names take their place, the next rounds go on with them. */
function besideOf({ assignments, prevHistory }: TeamRound): { beside?: string[] } {
  const files = assignments.flatMap(each => (goesIntoDocument(each) ? [] : each.artifacts.map(({ path }) => path)))
  const isThere = (path: string) => files.some(file => stemOf(file) === stemOf(path))
  const beside = [...files, ...(prevHistory?.beside ?? []).filter(path => !isThere(path))].slice(0, MOST_BESIDE)
  return beside.length > 0 ? { beside } : {}
}

const ROW_CHARS = 120
const WORDS_TOKENS = 500

/** Later rounds are told what their task began with. */
function wordsOf(round: TeamRound): { userWords?: string } {
  const words = userWordsOf(round).trim()
  return words === truncate(round.userText, ROW_CHARS) ? {} : { userWords: withoutMiddle(words, WORDS_TOKENS) }
}

export const historyEntryOf = (round: TeamRound): TeamHistoryEntry => ({
  id: rowId(round),
  userText: truncate(round.userText, ROW_CHARS),
  ...wordsOf(round),
  status: round.status,
  memberCount: round.assignments.length,
  pmCalls: round.pmCalls,
  tokens: round.totalTokens || round.pmTokens.total,
  finalFile: round._finalFile,
  outDir: round.outDir,
  ...documentOf(round),
  ...besideOf(round),
  ...(isUnfinished(round) && {
    isUnfinished: true,
    outcome: truncate(round._outcome ?? '', 1000),
  }),
  ...(round.attachments.length > 0 && { attachments: round.attachments }),
  ...(round.prevHistory?.id && { follows: followedBy(round) }),
  at: Date.now(),
})

export const withRow = ({ history }: TeamRecord, entry: TeamHistoryEntry): Partial<TeamRecord> => ({
  history: [entry, ...history.filter(({ id }) => id !== entry.id)].slice(0, MAX_HISTORY),
  lastRound: { at: entry.at, status: entry.status, summary: truncate(entry.userText, 60) },
})

export function oweRow(context: TeamContext, round: TeamRound): void {
  if (round._recorded || !isAtHome(context, round)) return
  const { scope, teamId, outDir } = round
  const others = owedRows(context, scope).filter(({ entry }) => entry.id !== rowId(round))
  saveOwedRows(context, scope, [...others, { teamId, outDir, entry: historyEntryOf(round) }])
}

export function forgetOwedRow(context: TeamContext, round: TeamRound): void {
  const owed = owedRows(context, round.scope)
  const others = owed.filter(({ entry }) => entry.id !== rowId(round))
  if (others.length < owed.length) saveOwedRows(context, round.scope, others)
}

export function writeOwedRows(context: TeamContext): void {
  const owed = owedRows(context, context.scope)
  if (owed.length === 0) return
  try {
    for (const { teamId, outDir, entry } of owed) {
      const team = findTeam(context, teamId)
      if (team && !team.history.some(({ id }) => id === entry.id)) changeTeam(context, teamId, withRow(team, entry))
      void removeLeftovers(outDir)
    }
    saveOwedRows(context, context.scope, [])
  } catch (error) {
    context.log(`任务清单保存失败: ${errorText(error)}`)
  }
}

const recordName = (scope: string): string => `teamrows:${scope}`

const owedRows = ({ deps }: TeamContext, scope: string): OwedRow[] =>
  deps.storeRead<OwedRow[]>(deps.secretProtector(), recordName(scope), [])

function saveOwedRows({ deps, log }: TeamContext, scope: string, rows: OwedRow[]): void {
  try {
    deps.storeWrite(deps.secretProtector(), recordName(scope), rows)
  } catch (error) {
    log(`任务清单保存失败: ${errorText(error)}`)
  }
}
