/** The window's end of the way to the main process: requests with their answers, and events. */

interface Channel {
  request(name: string, args: unknown[]): Promise<unknown>
  /** Answers a function that ends this one subscription. */
  on(event: string, handler: (payload: unknown) => void): () => void
}

type Delivery = ['answer', id: number, answer: unknown] | ['event', name: string, payload: unknown]

/** What the shell has put into this context before any script runs. */
interface Scope {
  oltraneSend?: (message: string) => void
  oltraneReceive?: (piece: string, isLast: boolean) => void
}

export function openChannel(): Channel {
  const scope = globalThis as Scope
  const send = scope.oltraneSend
  // Nobody else needs it; the frames inside the page least of all.
  delete scope.oltraneSend

  const waiting = new Map<number, (answer: unknown) => void>()
  const handlers = new Map<string, Set<{ handle(payload: unknown): void }>>()
  let lastId = 0

  function deliver([kind, key, value]: Delivery): void {
    if (kind === 'answer') {
      waiting.get(key)?.(value)
      waiting.delete(key)
      return
    }
    for (const subscription of [...(handlers.get(key) ?? [])]) {
      try {
        subscription.handle(value)
      } catch (error) {
        // The others still hear of it, and the page learns of the error as of any other.
        reportError(error)
      }
    }
  }

  let begun = ''
  Object.defineProperty(scope, 'oltraneReceive', {
    value: (piece: string, isLast: boolean) => {
      const deliveries = begun + piece
      begun = isLast ? '' : deliveries
      if (isLast) (JSON.parse(deliveries) as Delivery[]).forEach(deliver)
    },
  })

  return {
    request: (name, args) =>
      new Promise(resolve => {
        waiting.set(++lastId, resolve)
        send?.(JSON.stringify([lastId, name, withoutMissingEnd(args)]))
      }),
    on: (event, handler) => {
      const subscription = { handle: handler }
      const subscriptions = handlers.get(event) ?? new Set()
      handlers.set(event, subscriptions.add(subscription))
      return () => void subscriptions.delete(subscription)
    },
  }
}

/** JSON would turn an argument that isn't there into null, and the handler's own default would not apply. */
function withoutMissingEnd(args: unknown[]): unknown[] {
  const last = args.findLastIndex(argument => argument !== undefined)
  return args.slice(0, last + 1)
}
