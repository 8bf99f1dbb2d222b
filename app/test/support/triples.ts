/** The triple knowledge bases on folders of the test's own, with one empty base. */
import { join } from 'node:path'
import { TavrinService } from '../../src/main/knowledge/triples'
import type { TripleKnowledgeBases } from '../../src/main/tasks/dependencies'
import { scratchDir } from './scratch'

export const NO_TRIPLE_BASES: TripleKnowledgeBases = { boundKbs: () => [], cliPath: () => '', rootDir: () => '' }

export async function tripleBases(lines = '') {
  const folder = scratchDir()
  const settings: { tavrinDir?: string } = {}
  const tavrin = new TavrinService({
    getUserDataDir: () => join(folder, 'data'),
    getDshHome: () => join(folder, 'dsh'),
    getDisabledSkillsDir: () => join(folder, 'disabled'),
    getSettings: () => settings,
    log: () => {},
  })
  const kb = await tavrin.create({ name: '工地' })
  if (lines) await tavrin.importText(kb.id, { text: lines })
  /** Each triple of a base as one text, a literal in quotes. */
  const said = (ref = kb.id) =>
    tavrin
      .triples(ref, { limit: 500 })
      .rows.map(({ sName, p, o, oText }) => `${sName}|${p}|${o ? oText : `"${oText}"`}`)
  return { folder, settings, tavrin, kb, said }
}
