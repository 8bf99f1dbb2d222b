/** Reads scripts in JavaScript beside the event loop, which the parser's size and long scripts would weigh on. */
import { parentPort, workerData } from 'node:worker_threads'
import { parse } from 'acorn'
import { errorText } from '../../system/util'

/** Whether a file is a module isn't always told by its name. */
function faultIn(code: string): string {
  const attempts = (['module', 'script'] as const).map(sourceType => {
    try {
      parse(code, { ecmaVersion: 'latest', sourceType, allowReturnOutsideFunction: true, allowHashBang: true })
      return ''
    } catch (error) {
      return errorText(error)
    }
  })
  return attempts.includes('') ? '' : attempts[0]!
}

parentPort!.postMessage((workerData as string[]).map(faultIn))
