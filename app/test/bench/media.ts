/** The largest reference that a vendor is sent, against a bare upload of the same bytes. */
import { once } from 'node:events'
import { createReadStream, truncateSync, writeFileSync } from 'node:fs'
import { request } from 'node:http'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { startProcess } from '../../src/system/processes'
import type { Figure } from './figures'
import { benchServices, timeAndBlock, timeOf } from './measuring'

/** In a process of its own, so that what it receives isn't counted. */
const VENDOR = `require('http').createServer((request, response) => request.resume().on('end', () => response.end('{"id":"1"}')))
  .listen(0, '127.0.0.1', function () { console.log(this.address().port) })`

/**
 * Submits a video through the application's service, then streams the same file as plain base64 to
 * the same server, and reports the ratio. Memory is watched during the first of these only.
 */
export async function measureMedia(): Promise<Figure[]> {
  await using services = await benchServices()
  const vendor = startProcess(process.execPath, ['-e', VENDOR])
  // The vendor's first output is the port that the system chose for it. `Number` ignores the line
  // break after it.
  const baseURL = `http://127.0.0.1:${Number(String(await once(vendor.stdout!, 'data')))}`
  const video = join(services.folder, '参考.mp4')
  writeFileSync(video, '')
  // Extends the empty file to 83,886,080 bytes without building them in this process, which would
  // raise the memory reading before it starts.
  truncateSync(video, 80 * 2 ** 20)
  services.videoModels.save({ name: 'v', model: 'm', apiKey: 'k', baseURL })

  const before = process.memoryUsage.rss()
  let most = before
  // The highest reading counts, not the last. The timer needs a free event loop, so a peak within
  // a block can be missed.
  const watch = setInterval(() => {
    most = Math.max(most, process.memoryUsage.rss())
  }, 10)
  const { time, block } = await timeAndBlock(() => services.videoModels.submit({ prompt: '夜景', videos: [video] }))
  clearInterval(watch)
  const bare = await timeOf(() => {
    const upload = request(baseURL, { method: 'POST' })
    // A chunk of 196,608 bytes is a multiple of three, so it encodes to exactly 262,144 base64
    // characters with nothing carried into the next chunk.
    const base64 = createReadStream(video, { encoding: 'base64', highWaterMark: 3 * 2 ** 16 })
    // The response is listened for while the body is still being sent, so that an early answer
    // isn't missed.
    return Promise.all([pipeline(base64, upload), once(upload, 'response')])
  })
  vendor.kill()
  return [
    { what: 'a reference of 80 MiB, against a bare upload', value: time / bare, unit: '×', atMost: 2 },
    { what: 'its longest block of the event loop', value: block, unit: 'ms', atMost: 50 },
    { what: 'growth of the process', value: (most - before) / 1e6, unit: 'MB', atMost: 150 },
  ]
}
