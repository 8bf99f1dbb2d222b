/** Compares versions of documents beside the event loop: long ones take seconds. */
import { parentPort, workerData } from 'node:worker_threads'
import { keepsChanges } from './revision/kept-changes'
import { lossIn } from './revision/loss'
import { originOf } from './revision/origin'
import { shareOfLines } from './revision/shared-lines'

const comparisons = { keepsChanges, lossIn, originOf, shareOfLines }

export type Comparisons = typeof comparisons

const [name, given] = workerData as [keyof Comparisons, string[]]
const compare: (...given: string[]) => unknown = comparisons[name]

void Promise.resolve(compare(...given)).then(answer => parentPort!.postMessage(answer))
