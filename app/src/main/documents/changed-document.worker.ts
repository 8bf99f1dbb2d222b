/** Changes documents beside the event loop: large ones take seconds. */
import { parentPort, workerData } from 'node:worker_threads'
import { writeWholeFile } from '../../system/whole-files'
import type { TextChange, WordChange } from './changed-document'
import { changedText } from './revision'
import { changedWordFile, type Outcome } from './word-revision/word-file'

async function change(work: TextChange | WordChange): Promise<unknown> {
  if ('text' in work) return changedText(work.text, work.version, work.wish, work.isCsv)
  const { target, ...change } = work
  let outcome: Outcome | undefined
  async function* content(): AsyncGenerator<Uint8Array> {
    outcome = yield* changedWordFile(change)
  }
  await writeWholeFile(target, content())
  return outcome
}

void change(workerData).then(outcome => parentPort!.postMessage(outcome))
