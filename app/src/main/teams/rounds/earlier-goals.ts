/** What a task's user has asked for in the rounds before: whoever changes a price later needs the other ones, too. */
import { basename } from 'node:path'
import type { TeamHistoryEntry } from '../../../shared/teams'
import { resumes } from '../orders'
import type { EarlierGoal } from '../round'

/** Besides the first, which says what it is all about. */
const MOST_RECENT = 5

/** The oldest first. `all` begins with the newest, and `previous` is the round that `goal` goes on with. */
export function earlierGoals(
  all: readonly TeamHistoryEntry[],
  previous: TeamHistoryEntry | null,
  goal: string,
): EarlierGoal[] {
  const known = new Set(previous ? [previous.id] : [])
  const rounds: TeamHistoryEntry[] = []
  for (const entry of all) {
    const { id, follows = [], status, finalFile, memberCount, userText } = entry
    if (![id, ...follows].some(each => known.has(each))) continue
    for (const each of follows) known.add(each)
    // Who has stopped a round before it made anything may have misspoken.
    const isLeft = status === 'stopped' && !finalFile && !resumes(rounds.at(-1)?.userText ?? goal, userText)
    const isMereQuestion = status === 'done' && memberCount === 0
    if (!isLeft && !isMereQuestion) rounds.push(entry)
  }
  const told = rounds.length > MOST_RECENT ? [...rounds.slice(0, MOST_RECENT), rounds.at(-1)!] : rounds
  return told.toReversed().map(({ userText, userWords = userText, finalFile, isUnfinished }) => ({
    text: userWords,
    file: basename(finalFile ?? ''),
    isUnfinished: isUnfinished === true,
  }))
}
