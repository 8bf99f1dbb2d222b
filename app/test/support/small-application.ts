/** An application folder for `OLTRANE_APP_DIR` that packs in a moment, on Linux. Its launcher only notes its arguments. */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { scratchDir } from './scratch'
import { writeFiles } from './skills'

const ROOT = join(import.meta.dirname, '../../..')

export const ARCHIVER = `resources/tools/7za-${process.arch}.exe`

/** With the real tools, or with a shell script in the archiver's place. */
export function smallApplication(archiverScript?: string): string {
  const folder = writeFiles(scratchDir(), { 'resources/app/build/main/index.js': '' })
  const archiver = readFileSync(join(ROOT, 'node_modules/7zip-bin/linux', process.arch, '7za'))
  const head = readFileSync(join(ROOT, 'scripts/installer/module.sh'), 'utf8')
  const programs = {
    oltrane: '#!/bin/sh\necho "$@" > "$HOME/started"',
    [ARCHIVER]: archiverScript ? `#!/bin/sh\n${archiverScript}` : archiver,
    'resources/tools/7zSD.sfx': Buffer.concat([
      Buffer.from(head.replaceAll('ARCHIVER_LENGTH', `${archiver.length}`)),
      archiver,
    ]),
  }
  mkdirSync(join(folder, 'resources/tools'))
  for (const [path, content] of Object.entries(programs)) writeFileSync(join(folder, path), content, { mode: 0o755 })
  return folder
}
