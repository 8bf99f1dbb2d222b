/** `npm run bench`: measures, and says which aims are met. `npm run bench -- desktop` measures one group only. */
import { join } from 'node:path'
import { build } from './build.mjs'
import { ROOT, setUp } from './set-up.mjs'

setUp({ forTests: true })
await build()
// The application's code asks where it lies, which nobody tells it outside a bundle.
globalThis.__dirname = join(ROOT, 'build/main')
const { runnerImport } = await import('vite')
const { module } = await runnerImport('./app/test/bench/index.ts', { root: ROOT, logLevel: 'error' })
process.exit((await module.runBench(process.argv.slice(2))) ? 0 : 1)
