/**
 * Large knowledge bases, in a process of their own: this one holds a hundred megabytes of compilers, and to look through
 * these for garbage passes for a block.
 */
import { text } from 'node:stream/consumers'
import { startProgram } from '../support/program'
import type { Figure } from './figures'

export async function measureKnowledgeBases(): Promise<Figure[]> {
  const program = await startProgram('bench/knowledge-program.ts', [])
  return JSON.parse(await text(program.stdout!))
}
