/** Reads two Word files from end to end, which takes a while with large ones. */
import { parentPort, workerData } from 'node:worker_threads'
import { originOf } from './revision/origin'

const [earlier, now] = workerData as [string, string]

void originOf(earlier, now).then(origin => parentPort!.postMessage(origin))
