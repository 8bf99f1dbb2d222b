/** How long a list of many skills takes. Every step of every task asks for it. */
import { text } from 'node:stream/consumers'
import { startProgram } from '../support/program'
import type { SkillListFigures } from './skill-list-program'

export async function measureSkillList(): Promise<SkillListFigures> {
  const program = await startProgram('bench/skill-list-program.ts', [])
  return JSON.parse(await text(program.stdout!))
}
