import { execFileSync } from 'node:child_process'
import { join } from 'node:path'

/** Workers, the backend and the page are run as they are built: once for all tests. */
export function setup(): void {
  execFileSync(process.execPath, [join(import.meta.dirname, '../../../scripts/build.mjs')], { stdio: 'inherit' })
}
