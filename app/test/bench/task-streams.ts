/**
 * What the task runner adds to reading a model's stream: the same streams are read by tasks and by a bare loop, each in a
 * process of its own.
 */
import type { ChildProcess } from 'node:child_process'
import { text } from 'node:stream/consumers'
import { startProgram } from '../support/program'
import { type Figure, FRAME_MS } from './figures'
import type { StreamFigures } from './stream-program'

const PROGRAM = 'bench/stream-program.ts'
const PIECES = 1500

/** The model server in a process of its own, and a way to read it in another. */
export async function serveStreams() {
  const server = await startProgram(PROGRAM, ['serve', String(PIECES)])
  const baseURL = await firstLine(server)
  return {
    read: async (side: 'tasks' | 'teams' | 'slow-disk' | 'bare', streams: number): Promise<StreamFigures> =>
      JSON.parse(await text((await startProgram(PROGRAM, [side, baseURL, String(streams)])).stdout!)),
    [Symbol.dispose]: () => void server.kill(),
  }
}

export async function measureTaskStreams(): Promise<Figure[]> {
  using server = await serveStreams()
  const { read } = server
  const figures: Figure[] = []
  for (const streams of [1, 20]) {
    const bare = await read('bare', streams)
    const tasks = await read('tasks', streams)
    const name = streams === 1 ? '1 task' : `${streams} tasks`
    figures.push(
      { what: `${name}: processor time for a piece, read by a bare loop`, value: bare.cpuPerPiece, unit: 'µs' },
      { what: `${name}: as a multiple of that`, value: tasks.cpuPerPiece / bare.cpuPerPiece, unit: '×', atMost: 2 },
      { what: `${name}: longest block of the event loop`, value: tasks.longestBlock, unit: 'ms', atMost: 50 },
      { what: `${name}: median delay of a piece`, value: tasks.medianDelay, unit: 'ms', atMost: FRAME_MS },
    )
  }
  const { longestBlock } = await read('slow-disk', 8)
  return [
    ...figures,
    { what: '8 tasks, 60 ms for each flush: longest block', value: longestBlock, unit: 'ms', atMost: 50 },
  ]
}

async function firstLine({ stdout }: ChildProcess): Promise<string> {
  for await (const chunk of stdout!) return String(chunk).trim()
  throw new Error('the model server has not started')
}
