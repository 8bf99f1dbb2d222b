/** Long texts take seconds to compare. */
import { parentPort, workerData } from 'node:worker_threads'
import { lossIn } from './revision/loss'

const [earlier, now, wish] = workerData as [string, string, string]

parentPort!.postMessage(lossIn(earlier, now, wish))
