/**
 * What the task runner adds to reading a model's stream: the same streams are read by tasks and by a bare loop, each in a
 * process of its own.
 */
import type { ChildProcess } from 'node:child_process'
import { text } from 'node:stream/consumers'
import { startProgram } from '../support/program'
import type { StreamFigures } from './stream-program'

const PROGRAM = 'bench/stream-program.ts'
const PIECES = 1500

export interface Comparison {
  streams: number
  tasks: StreamFigures
  bare: StreamFigures
}

export async function measureTaskStreams(): Promise<Comparison[]> {
  const server = await startProgram(PROGRAM, ['serve', String(PIECES)])
  try {
    const baseURL = await firstLine(server)
    const read = async (side: 'tasks' | 'bare', streams: number): Promise<StreamFigures> =>
      JSON.parse(await text((await startProgram(PROGRAM, [side, baseURL, String(streams)])).stdout!))
    const comparisons: Comparison[] = []
    for (const streams of [1, 20]) {
      comparisons.push({ streams, bare: await read('bare', streams), tasks: await read('tasks', streams) })
    }
    return comparisons
  } finally {
    server.kill()
  }
}

async function firstLine({ stdout }: ChildProcess): Promise<string> {
  for await (const chunk of stdout!) return String(chunk).trim()
  throw new Error('the model server has not started')
}
