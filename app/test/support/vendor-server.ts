/**
 * Vendors of pictures and videos on this machine: all seven dialects, below `/<dialect>` but for Ark's fixed paths. They
 * follow the vendors' documents, not the platform's presets, and refuse what the vendors refuse (`media-refusals.ts`
 * names the documents). A task is under way at its first poll and done at its second, unless `outcome` says otherwise:
 * "empty" is an end without a result. `instead` answers any request in its own way.
 */
import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { jwtVerify } from 'jose'
import { unlessCutOff } from './cut-off'
import { refusalOf } from './media-refusals'

export const VENDOR_KEY = 'vendor-key-123'
/**
 * Only Kling's older pair uses it: the JWT is checked against this secret, and its issuer must be
 * `VENDOR_KEY`.
 */
export const VENDOR_SECRET = 'vendor-secret-456'

/** One grey point, behind which a file's own name stands. */
const PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGNgAAAAAgABSK+kcQAAAABJRU5ErkJggg=='
/**
 * The id makes each result different, so a test can tell from the downloaded bytes which task they
 * belong to: those of `text-1` end in "text-1".
 */
export const resultBytes = (id: string): Buffer => Buffer.concat([Buffer.from(PNG, 'base64'), Buffer.from(id)])

/** One of each vendor that works from a text and from a picture. */
const MODELS: Record<string, string> = {
  ark: 'doubao-seedance-2-0-pro',
  kling: 'kling-v1-6',
  vidu: 'viduq1',
  wan: 'wan2.5-t2v-preview',
  runway: 'gen4.5',
  veo: 'veo-3.1-generate-preview',
}

interface VendorRequest {
  method: string
  url: string
  headers: IncomingHttpHeaders
  // biome-ignore lint/suspicious/noExplicitAny: each vendor has a body of its own
  body: any
}

type State = 'running' | 'done' | 'failed' | 'canceled' | 'empty'

/**
 * `answer` asks these in a fixed order: `isLetIn` first, then `create` for a POST, and `poll` for
 * what is left. `told` and `refused` only shape the body; the status code is chosen in `answer`.
 */
interface Dialect {
  /**
   * May answer a promise. `answer` awaits it and looks only at whether the value is truthy, so a
   * verified token counts as yes and the caught `false` as no.
   */
  isLetIn(headers: IncomingHttpHeaders): unknown
  create: RegExp
  created(id: string): object
  /** Captures the task's id. */
  poll: RegExp
  /**
   * `url` is given only for "done" and `error` only for "failed". The others get undefined, which
   * `JSON.stringify` leaves out of the body.
   */
  told(state: State, url: string | undefined, error: string | undefined): object
  refused(message: string): object
  /** Of a task that it doesn't have; a refusal with 404 unless it is named. */
  unknown?: object
}

const bearer = ({ authorization }: IncomingHttpHeaders) => authorization === `Bearer ${VENDOR_KEY}`
/**
 * The words stand in the order running, done, failed, canceled. "empty" takes the word of "done":
 * with 'processing success failed' it is at index 1, "success". A list of three words has none for
 * "canceled", so the field is then missing from the JSON.
 */
const word = (state: State, words: string) =>
  words.split(' ')[['running', 'done', 'failed', 'canceled'].indexOf(state === 'empty' ? 'done' : state)]

/**
 * Keyed by the first segment of the path. Ark stands under `api` because its fixed paths begin
 * with `/api/v3`.
 */
const DIALECTS: Record<string, Dialect> = {
  api: {
    isLetIn: bearer,
    create: /^\/api\/v3\/contents\/generations\/tasks$/,
    created: id => ({ id }),
    poll: /^\/api\/v3\/contents\/generations\/tasks\/(.+)/,
    told: (state, video_url, message) => ({
      status: word(state, 'running succeeded failed cancelled'),
      content: { video_url },
      error: message && { message },
    }),
    refused: message => ({ error: { code: 'InvalidParameter', message, type: 'BadRequest' } }),
  },
  kling: {
    // With a single key, or with the older pair.
    isLetIn: headers =>
      bearer(headers) ||
      jwtVerify(headers.authorization?.slice(7) ?? '', Buffer.from(VENDOR_SECRET), { issuer: VENDOR_KEY }).catch(
        () => false,
      ),
    create: /^\/kling\/v1\/videos\/(text|image)2video$/,
    // The id begins with "text" or "image", as captured by `create`, and `poll` accepts it only
    // below the path of the same kind. A `text-1` asked for below `image2video` is therefore no
    // known task.
    created: task_id => ({ code: 0, data: { task_id } }),
    poll: /^\/kling\/v1\/videos\/(?:text2video\/(text.+)|image2video\/(image.+))/,
    told: (state, url, task_status_msg) => ({
      code: 0,
      message: 'SUCCEED',
      data: {
        task_status: word(state, 'processing succeed failed'),
        task_status_msg,
        task_result: url && { videos: [{ id: 'v', url, duration: '5' }] },
      },
    }),
    refused: message => ({ code: 1201, message, request_id: 'r' }),
  },
  vidu: {
    isLetIn: ({ authorization }) => authorization === `Token ${VENDOR_KEY}`,
    create: /^\/vidu\/ent\/v2\/(text|img)2video$/,
    created: task_id => ({ task_id, state: 'created' }),
    poll: /^\/vidu\/ent\/v2\/tasks\/(.+)\/creations$/,
    // Without a result `creations` is an empty list, not a missing field.
    told: (state, url, err_code) => ({
      state: word(state, 'processing success failed'),
      err_code,
      creations: url ? [{ id: 'v', url, cover_url: url }] : [],
    }),
    refused: message => ({ code: 400, reason: 'FieldInvalid', message, metadata: { field: 'model' } }),
  },
  wan: {
    // A right key isn't enough: without the header for asynchronous work the request is answered
    // with 401, like a wrong key.
    isLetIn: headers => bearer(headers) && headers['x-dashscope-async'] === 'enable',
    create: /^\/wan\/api\/v1\/services\/aigc\/video-generation\/video-synthesis$/,
    created: task_id => ({ output: { task_id } }),
    poll: /^\/wan\/api\/v1\/tasks\/(.+)/,
    told: (state, video_url, message) => ({
      output: { task_status: word(state, 'RUNNING SUCCEEDED FAILED CANCELED'), video_url, message },
    }),
    refused: message => ({ code: 'InvalidParameter', message, request_id: 'r' }),
    unknown: { output: { task_status: 'UNKNOWN' } },
  },
  runway: {
    isLetIn: headers => bearer(headers) && headers['x-runway-version'] === '2024-11-06',
    create: /^\/runway\/v1\/(text|image)_to_video$/,
    created: id => ({ id }),
    poll: /^\/runway\/v1\/tasks\/(.+)/,
    told: (state, url, failure) => ({
      status: word(state, 'RUNNING SUCCEEDED FAILED CANCELLED'),
      output: url && [url],
      failure,
    }),
    refused: message => ({ error: 'Validation of body failed', issues: [{ path: ['model'], message }] }),
  },
  veo: {
    isLetIn: headers => headers['x-goog-api-key'] === VENDOR_KEY,
    create: /^\/veo\/v1beta\/models\/[\w.-]+:predictLongRunning$/,
    created: id => ({ name: `models/veo/operations/${id}` }),
    poll: /^\/veo\/v1beta\/models\/veo\/operations\/(.+)/,
    // There is no word for the state here. A running task has no `done` at all; a canceled one has
    // `done` with neither `error` nor `response`; an empty one has a `response` that gives the
    // reasons instead of samples. The file's address moves from `/files` to `/veo/files`, so that
    // its download passes this dialect's check of the key, while plain `/files` belongs to no
    // dialect and needs none.
    told: (state, uri, message) => ({
      ...(state !== 'running' && { done: true }),
      error: message && { message },
      ...(state === 'done' && {
        response: {
          generateVideoResponse: { generatedSamples: [{ video: { uri: uri?.replace('/files', '/veo/files') } }] },
        },
      }),
      ...(state === 'empty' && {
        response: { generateVideoResponse: { raiMediaFilteredCount: 1, raiMediaFilteredReasons: ['名人肖像'] } },
      }),
    }),
    refused: message => ({ error: { code: 400, message, status: 'INVALID_ARGUMENT' } }),
  },
  custom: {
    isLetIn: bearer,
    create: /^\/custom\/v1\/videos$/,
    created: id => ({ id }),
    poll: /^\/custom\/v1\/videos\/(.+)/,
    // A canceled task is told as "expired", and `msg` stays "ok" even when the task has failed.
    told: (state, video_url, message) => ({
      msg: 'ok',
      status: word(state, 'in_progress Completed error expired'),
      video_url,
      error: message && { message },
    }),
    refused: message => ({ error: { message } }),
  },
}

/**
 * Each call has a port, a count of polls and a list of requests of its own. Whoever calls must
 * dispose of the answer, best with `await using`, or the server goes on listening.
 */
export async function startVendorServer() {
  const polls = new Map<string, number>()
  // Reads `vendor`, which is declared further down. That works because it is called only while a
  // request is answered, when the constant is set.
  const fileOf = (id: string, ending = 'mp4') => `${vendor.address}/files/${id}/result.${ending}`

  // The order matters: the key is checked before the parameters, and both before a task is made,
  // so a refused request leaves no task behind.
  async function answer({ method, url, headers, body }: VendorRequest): Promise<[status: number, body: object]> {
    const dialect = DIALECTS[url.split('/')[1]!]
    if (dialect && !(await dialect.isLetIn(headers))) {
      // Google's answer to a wrong key.
      return [url.startsWith('/veo') ? 400 : 401, dialect.refused('API key not valid. Please pass a valid API key.')]
    }
    const refusal = method === 'POST' && refusalOf(url, body)
    if (dialect && refusal) return [400, dialect.refused(`The parameter is not valid: ${refusal}`)]
    // The pattern isn't tied to the start, so it finds `text-1` in `/files/text-1/result.mp4` as
    // well as below `/veo`. It must come before the 404 for a missing dialect, since `files` is
    // none.
    const [, file] = /\/files\/([^/]+)\//.exec(url) ?? []
    if (file) return [200, resultBytes(file)]
    if (url === '/api/v3/images/generations') return [200, { data: [{ url: fileOf('picture', 'png') }] }]
    if (url === '/api/v3/models') return [200, { data: [{ id: 'doubao-seedream-4-0-250828' }, { id: 'doubao-pro' }] }]
    if (!dialect) return [404, { message: 'no such vendor' }]
    const creation = method === 'POST' && dialect.create.exec(url)
    if (creation) {
      // Kling's `text2video` gives `text-1`, and Ark, whose pattern captures nothing, `task-1`.
      // Tasks are never removed from `polls`, so its size plus one is always a new number.
      const id = `${creation[1] ?? 'task'}-${polls.size + 1}`
      polls.set(id, 0)
      return [200, dialect.created(id)]
    }
    if (url === '/veo/v1beta/models') return [200, { models: [] }]
    // Kling's pattern has two groups, of which one is undefined; `find` takes the other. Without a
    // match the id is '', which no task has, so the request ends as one for an unknown task.
    const id = dialect.poll.exec(url)?.slice(1).find(Boolean) ?? ''
    if (!polls.has(id)) return dialect.unknown ? [200, dialect.unknown] : [404, dialect.refused('no such task')]
    // Counted before it is compared: the first poll makes it 1 and hears "running", the second
    // makes it 2 and hears `outcome`. That is read anew at each poll, so a test can change it
    // while a task is under way.
    polls.set(id, polls.get(id)! + 1)
    const state = polls.get(id) === 1 ? 'running' : vendor.outcome
    return [
      200,
      dialect.told(state, state === 'done' ? fileOf(id) : undefined, state === 'failed' ? '<b>违规</b>' : undefined),
    ]
  }

  const server = createServer(
    unlessCutOff(async (incoming, response) => {
      const { method = '', url = '', headers } = incoming
      // A request without a body, such as a GET, is parsed as 'null' and so has the body null.
      const request = { method, url, headers, body: JSON.parse((await text(incoming)) || 'null') }
      // Noted before anything is decided, so refused requests and those that `instead` takes are
      // listed too.
      vendor.requests.push(request)
      // The result isn't awaited, so a promise counts as "taken" at once. Whoever answers
      // something truthy must end the response itself.
      if (vendor.instead?.(request, response)) return
      const [status, body] = await answer(request)
      response.writeHead(status).end(Buffer.isBuffer(body) ? body : JSON.stringify(body))
    }),
  )
  // Port 0 lets the system pick a free one, which `server.address()` knows only once the server is
  // listening.
  await once(server.listen(0, '127.0.0.1'), 'listening')

  const vendor = {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    // For Ark the base is the full path of its tasks; for others it is the dialect's prefix, such
    // as `/kling`.
    baseOf: (provider: string): string =>
      vendor.address + (provider === 'ark' ? '/api/v3/contents/generations/tasks' : `/${provider}`),
    /** A connection as the service takes it. */
    connection: (provider: string) => ({
      name: provider,
      provider,
      model: MODELS[provider] ?? 'm-1',
      apiKey: VENDOR_KEY,
      secretKey: VENDOR_SECRET,
      baseURL: vendor.baseOf(provider),
    }),
    requests: [] as VendorRequest[],
    outcome: 'done' as State,
    /** Answers something when it has taken the request. */
    instead: undefined as ((request: VendorRequest, response: ServerResponse) => unknown) | undefined,
    async [Symbol.asyncDispose](): Promise<void> {
      // The "close" event waits for open connections, so those kept alive or left without an
      // answer are cut first.
      server.closeAllConnections()
      await once(server.close(), 'close')
    },
  }
  return vendor
}
