/**
 * What the task runner adds to reading a model's stream: the same streams are read by tasks and by a bare loop, each in a
 * process of its own.
 */
import type { ChildProcess } from 'node:child_process'
import { text } from 'node:stream/consumers'
import { startProgram } from '../support/program'
import { type Figure, FRAME_MS, median } from './figures'
import type { StreamFigures } from './stream-program'

const PROGRAM = 'bench/stream-program.ts'
const PIECES = 1500
const ROUNDS = 3

type Side = 'tasks' | 'teams' | 'slow-disk' | 'bare'

/** The model server in a process of its own, and a way to read it in others. */
export async function serveStreams() {
  const server = await startProgram(PROGRAM, ['serve', String(PIECES)])
  const baseURL = await firstLine(server)
  const readOnce = async (side: Side, streams: number): Promise<StreamFigures> =>
    JSON.parse(await text((await startProgram(PROGRAM, [side, baseURL, String(streams)])).stdout!))
  return {
    /** In turns, and of each figure the middle: what else the machine does disturbs some of the runs. */
    async read<Sides extends Side[]>(streams: number, ...sides: Sides) {
      const runs = sides.map((): StreamFigures[] => [])
      for (let round = 0; round < ROUNDS; round++) {
        for (const [index, side] of sides.entries()) runs[index]!.push(await readOnce(side, streams))
      }
      return runs.map(middleOf) as { [Index in keyof Sides]: StreamFigures }
    },
    [Symbol.dispose]: () => void server.kill(),
  }
}

export async function measureTaskStreams(): Promise<Figure[]> {
  using server = await serveStreams()
  const { read } = server
  const figures: Figure[] = []
  for (const streams of [1, 20]) {
    const [bare, tasks] = await read(streams, 'bare', 'tasks')
    const name = streams === 1 ? '1 task' : `${streams} tasks`
    figures.push(
      { what: `${name}: processor time for a piece, read by a bare loop`, value: bare.cpuPerPiece, unit: 'µs' },
      { what: `${name}: as a multiple of that`, value: tasks.cpuPerPiece / bare.cpuPerPiece, unit: '×', atMost: 2 },
      { what: `${name}: longest block of the event loop`, value: tasks.longestBlock, unit: 'ms', atMost: 50 },
      { what: `${name}: median delay of a piece`, value: tasks.medianDelay, unit: 'ms', atMost: FRAME_MS },
    )
  }
  const [{ longestBlock }] = await read(8, 'slow-disk')
  return [
    ...figures,
    { what: '8 tasks, 60 ms for each flush: longest block', value: longestBlock, unit: 'ms', atMost: 50 },
  ]
}

const middleOf = (runs: StreamFigures[]): StreamFigures => ({
  cpuPerPiece: median(runs.map(({ cpuPerPiece }) => cpuPerPiece)),
  longestBlock: median(runs.map(({ longestBlock }) => longestBlock)),
  medianDelay: median(runs.map(({ medianDelay }) => medianDelay)),
})

async function firstLine({ stdout }: ChildProcess): Promise<string> {
  for await (const chunk of stdout!) return String(chunk).trim()
  throw new Error('the model server has not started')
}
