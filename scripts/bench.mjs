/** `npm run bench`: measures, and says which aims are met. `npm run bench -- desktop` measures one group only. */
import { spawnSync } from 'node:child_process'
import { realpathSync } from 'node:fs'
import { join } from 'node:path'
import { build } from './build.mjs'
import { pinnedNode, ROOT, setUp } from './set-up.mjs'

setUp({ forTests: true })
// The application is measured on its own Node, and an older one couldn't even load what measures.
const node = realpathSync(pinnedNode())
if (node !== realpathSync(process.execPath)) {
  process.exit(spawnSync(node, process.argv.slice(1), { stdio: 'inherit' }).status ?? 1)
}
await build()
// The application's code asks where it lies, which nobody tells it outside a bundle.
globalThis.__dirname = join(ROOT, 'build/main')
const { runnerImport } = await import('vite')
const { module } = await runnerImport('./app/test/bench/index.ts', { root: ROOT, logLevel: 'error' })
process.exit((await module.runBench(process.argv.slice(2))) ? 0 : 1)
