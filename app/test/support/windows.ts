/** The code's ways for Windows, taken on this machine: shell scripts stand in for its programs. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { scratchDir } from './scratch'

/** Until the test ends. Answers the folder of the programs. */
export function asOnWindows(programs: Record<string, string>): string {
  const folder = scratchDir()
  for (const [name, text] of Object.entries(programs)) {
    writeFileSync(join(folder, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 })
  }
  const { platform } = process
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  Object.defineProperty(process, 'platform', { value: 'win32' })
  onTestFinished(() => {
    Object.defineProperty(process, 'platform', { value: platform })
    vi.unstubAllEnvs()
  })
  return folder
}
