/** Changes Word files beside the event loop: large ones take seconds. */
import { parentPort, workerData } from 'node:worker_threads'
import { writeWholeFile } from '../../system/whole-files'
import { type Change, changedWordFile, type Outcome } from './revision/word-file'

const { target, ...change } = workerData as Change & { target: string }

async function* content(): AsyncGenerator<Uint8Array> {
  outcome = yield* changedWordFile(change)
}
let outcome: Outcome

void writeWholeFile(target, content()).then(() => parentPort!.postMessage(outcome))
