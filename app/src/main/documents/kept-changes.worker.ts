/** Long texts take seconds to compare. */
import { parentPort, workerData } from 'node:worker_threads'
import { keepsChanges } from './revision/kept-changes'

const [base, theirs, now, wish] = workerData as [string, string, string, string]

parentPort!.postMessage(keepsChanges(base, theirs, now, wish))
