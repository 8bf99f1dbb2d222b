/**
 * The members of a team all read the files of their request, often at the same moment. Each file is read once for all of
 * them, and large ones one after the other, or the machine's memory would end.
 */
import { stat } from 'node:fs/promises'
import { versionOf } from '../../system/file-version'
import { isTooLarge } from './too-large'

const LARGE_BYTES = 1024 * 1024
/** After the last who asked. */
const KEPT_MS = 2 * 60_000

interface Reading {
  answer: Promise<unknown>
  forgetting?: NodeJS.Timeout
}

const readings = new Map<string, Reading>()
let lastLarge: Promise<unknown> = Promise.resolve()

/** `what` names the kind of text. A file that has changed is read anew; one that was too large, only then. */
export async function readShared<Answer>(what: string, path: string, read: () => Promise<Answer>): Promise<Answer> {
  const found = await stat(path)
  const key = [what, path, versionOf(found)].join('|')
  const reading = readings.get(key) ?? { answer: found.size < LARGE_BYTES ? read() : afterOtherLarge(read) }
  readings.set(key, reading)
  try {
    const answer = await reading.answer
    clearTimeout(reading.forgetting)
    reading.forgetting = setTimeout(() => readings.delete(key), KEPT_MS).unref()
    return answer as Answer
  } catch (error) {
    // What was too large would only take the machine again.
    if (!isTooLarge(error)) readings.delete(key)
    throw error
  }
}

function afterOtherLarge<Answer>(read: () => Promise<Answer>): Promise<Answer> {
  const answer = lastLarge.then(read)
  lastLarge = answer.catch(() => {})
  return answer
}
