/** All that is measured, in groups. A new group is a module beside this one and a line in the list. */

import { measureChatStreaming } from './chat-streaming'
import { measureDenseAnswers } from './dense-answers'
import { measureDesktop } from './desktop'
import { measureExternal } from './external'
import { type Figure, tableOf } from './figures'
import { measureFlows } from './flows'
import { measureKnowledgeBases } from './knowledge-bases'
import { measureMainDocument } from './main-document'
import { measureMedia } from './media'
import { measurePackages } from './packages'
import { measurePageStart } from './page-start'
import { measureRemote } from './remote'
import { measureSkillDevelopment } from './skill-development'
import { measureSkillList } from './skill-list'
import { measureTaskExtras } from './task-extras'
import { measureTaskStreams } from './task-streams'
import { measureTeamChats } from './team-chats'
import { measureTeamDialogs } from './team-dialogs'
import { measureTeamRounds } from './team-rounds'
import { measureTools } from './tools'
import { measureTriples } from './triples'
import { measureTwoRoads } from './two-roads'

/**
 * The keys are the names that `runBench` accepts, and their order here is the order of a full run.
 * The values are functions and not results, so nothing is measured until a group's turn comes.
 */
const GROUPS: Record<string, () => Promise<Figure[]>> = {
  desktop: measureDesktop,
  start: measurePageStart,
  skills: measureSkillList,
  development: measureSkillDevelopment,
  // Two modules share this name. The second starts when the first has ended, and if either throws,
  // the figures of both are missing from the output.
  console: async () => [...(await measureChatStreaming()), ...(await measureDenseAnswers())],
  tasks: measureTaskStreams,
  roads: measureTwoRoads,
  knowledge: measureKnowledgeBases,
  triples: measureTriples,
  external: measureExternal,
  extras: measureTaskExtras,
  document: measureMainDocument,
  chats: measureTeamChats,
  teams: measureTeamDialogs,
  packages: measurePackages,
  remote: measureRemote,
  rounds: measureTeamRounds,
  media: measureMedia,
  flows: measureFlows,
  tools: measureTools,
}

/** Answers whether every aim was met. */
export async function runBench(names: string[]): Promise<boolean> {
  const unknown = names.filter(name => !(name in GROUPS))
  // Checked before anything runs, so that a misspelt last name doesn't come to light after the
  // groups before it have taken their time.
  if (unknown.length > 0)
    throw new Error(`No such group: ${unknown.join(', ')}. There are: ${Object.keys(GROUPS).join(', ')}`)
  let allMet = true
  // An empty list stands for all groups. Given names run in the order given, and a name given
  // twice runs twice.
  for (const name of names.length > 0 ? names : Object.keys(GROUPS)) {
    console.log(`\n${name}`)
    // What breaks one group off hides none of the others.
    try {
      // One group is awaited before the next begins, so that they don't compete for the machine.
      const { text, met } = tableOf(await GROUPS[name]!())
      console.log(text)
      // Once false, this stays false, whatever later groups achieve.
      allMet &&= met
    } catch (error) {
      console.log('  ✗ broke off:', error)
      // A group that broke off has shown nothing about its aims, so it counts as a miss.
      allMet = false
    }
  }
  return allMet
}
