/** Reads scripts in JavaScript beside the event loop, which the parser's size and long scripts would weigh on. */
import { parentPort, workerData } from 'node:worker_threads'
import { parse } from 'acorn'
import { isRecord } from '../../shared/json'
import { errorText } from '../../system/util'

export interface ScriptFacts {
  /** Why it can't run; empty for one that can. */
  fault: string
  /** The names that it defines, wherever in it. */
  defined: string[]
  used: string[]
}

/** Whether a file is a module isn't always told by its name. */
function factsOf(code: string): ScriptFacts {
  const [defined, used] = [new Set<string>(), new Set<string>()]
  const attempts = (['module', 'script'] as const).map(sourceType => {
    try {
      const options = {
        ecmaVersion: 'latest',
        sourceType,
        allowReturnOutsideFunction: true,
        allowHashBang: true,
      } as const
      collectNames(parse(code, options), defined, used)
      return ''
    } catch (error) {
      return errorText(error)
    }
  })
  return { fault: attempts.includes('') ? '' : attempts[0]!, defined: [...defined], used: [...used] }
}

/** Where a variable, a function, a class or an import gets its name. */
const DEFINES = ['id', 'params', 'param', 'local']
/** Where names stand that others have given. */
const OTHERS = ['label', 'imported', 'exported']

function collectNames(node: unknown, defined: Set<string>, used: Set<string>): void {
  if (Array.isArray(node)) for (const each of node) collectNames(each, defined, used)
  if (!isRecord(node)) return
  if (node.type === 'Identifier') used.add(String(node.name))
  for (const [part, inner] of Object.entries(node)) {
    const isField = !node.computed && (part === 'property' || part === 'key')
    if (!isField && !OTHERS.includes(part)) collectNames(inner, defined, DEFINES.includes(part) ? defined : used)
  }
}

parentPort!.postMessage((workerData as string[]).map(factsOf))
