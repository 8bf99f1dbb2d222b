/** How long a list of many skills takes. Every step of every task asks for it. */
import { text } from 'node:stream/consumers'
import { startProgram } from '../support/program'
import { type Figure, FRAME_MS } from './figures'
import type { SkillListFigures } from './skill-list-program'

export async function measureSkillList(): Promise<Figure[]> {
  const program = await startProgram('bench/skill-list-program.ts', [])
  const { skills, firstList, unchangedList, written }: SkillListFigures = JSON.parse(await text(program.stdout!))
  return [
    { what: `first list of ${skills} skills`, value: firstList, unit: 'ms' },
    { what: 'a list in which nothing has changed', value: unchangedList, unit: 'ms', atMost: FRAME_MS },
    { what: 'files that such lists write', value: written, unit: 'files', atMost: 0 },
  ]
}
