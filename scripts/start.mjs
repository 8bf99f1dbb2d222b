/** `npm start`: installs what is missing, builds, and opens the window. What follows `--` goes to the application. */
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { build } from './build.mjs'
import { fail, pinnedNode, ROOT, setUp } from './set-up.mjs'

const args = process.argv.slice(2)
const hasScreen = process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY
if (!hasScreen && !args.includes('--headless')) {
  fail('There is no screen here. To run without a visible window: npm start -- --headless')
}

setUp()
await build()

// Each file that lies on a server which hangs keeps one of the runtime's few threads.
const env = { ...process.env, UV_THREADPOOL_SIZE: '32' }
const application = spawn(pinnedNode(), [join(ROOT, 'build/main/index.js'), ...args], { stdio: 'inherit', env })
// A terminal's Ctrl+C reaches the application too, which then ends in its own order; we leave after it.
for (const signal of ['SIGINT', 'SIGHUP']) process.on(signal, () => {})
process.on('SIGTERM', () => application.kill('SIGTERM'))
application.on('exit', code => process.exit(code ?? 1))
