/**
 * An installer of the real application against the bare archiver, and the export of a skill of many files. They are
 * measured in a process of their own: a build mostly waits, and in that pause this one would collect the hundreds of
 * megabytes that compiling the benchmarks has left, which passes for a block and hides any growth.
 */
import { text } from 'node:stream/consumers'
import { applicationFolder } from '../../src/main/distribution/packages/application-folder'
import { startProgram } from '../support/program'
import type { Figure } from './figures'

export async function measurePackages(): Promise<Figure[]> {
  const application = await applicationFolder(new AbortController().signal)
  const program = await startProgram('bench/packages-program.ts', [application])
  return JSON.parse(await text(program.stdout!))
}
