/**
 * `npm run application`: lays out, in `build/application`, the folder that an installer installs on this system. With
 * `--as-built` it takes the build that is there, as a running application wants it.
 *
 *   Oltrane.exe or oltrane     the launcher
 *   resources/runtime          Node
 *   resources/tools            what the copy needs to build an installer again
 *   resources/app              the application's own files
 */
import { chmodSync, cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { build } from './build.mjs'
import { NOTICES_FILE } from './notices.mjs'
import { pinnedNode, ROOT, setUp } from './set-up.mjs'

const TARGET = join(ROOT, 'build/application')
const IS_WINDOWS = process.platform === 'win32'
/** Of what the bundles leave external, those that must be there. */
const PACKAGES = ['@primno/dpapi', 'node-gyp-build', '@embedpdf/pdfium']
const BUILT = ['main', 'backend', 'renderer', 'shell', 'bridge.js', NOTICES_FILE]

const read = path => readFileSync(join(ROOT, path))

function copy(from, to) {
  cpSync(from, join(TARGET, to), { recursive: true, dereference: true, filter: path => !path.endsWith('.map') })
}

function writeProgram(to, ...pieces) {
  mkdirSync(dirname(join(TARGET, to)), { recursive: true })
  writeFileSync(join(TARGET, to), Buffer.concat(pieces))
  chmodSync(join(TARGET, to), 0o755)
}

function layOutApplication() {
  copy(join(ROOT, 'app/extra-resources'), 'resources')
  if (existsSync(join(ROOT, 'resources'))) copy(join(ROOT, 'resources'), 'resources')
  for (const path of [
    'package.json',
    'app/skills',
    'app/extra-resources',
    ...BUILT.map(name => `build/${name}`),
    ...PACKAGES.map(name => `node_modules/${name}`),
  ]) {
    copy(join(ROOT, path), `resources/app/${path}`)
  }
  copy(pinnedNode(), `resources/runtime/${IS_WINDOWS ? 'node.exe' : 'node'}`)
  const licence = [join(pinnedNode(), '../../LICENSE'), join(pinnedNode(), '../LICENSE')].find(existsSync)
  if (licence) copy(licence, 'resources/runtime/LICENSE')
  copy(join(ROOT, 'node_modules/7zip-bin/LICENSE.txt'), 'resources/tools/LICENSE.txt')
  copy(join(ROOT, 'scripts/installer/7-Zip.txt'), 'resources/tools/7-Zip.txt')
}

function layOutWindowsPrograms() {
  const archiverFor = processor => read(`node_modules/7zip-bin/win/${processor}/7za.exe`)
  for (const processor of ['x64', 'arm64']) writeProgram(`resources/tools/7za-${processor}.exe`, archiverFor(processor))
  const length = Buffer.alloc(4)
  length.writeUInt32LE(archiverFor('x64').length)
  writeProgram('resources/tools/7zSD.sfx', read('scripts/installer/module.exe'), length, archiverFor('x64'))
  writeProgram('Oltrane.exe', read('scripts/installer/launcher.exe'))
}

function layOutLinuxPrograms() {
  const processor = process.arch === 'arm64' ? 'arm64' : 'x64'
  const archiver = read(`node_modules/7zip-bin/linux/${processor}/7za`)
  const head = String(read('scripts/installer/module.sh')).replaceAll('ARCHIVER_LENGTH', archiver.length)
  writeProgram(`resources/tools/7za-${processor}.exe`, archiver)
  writeProgram('resources/tools/7zSD.sfx', Buffer.from(head), archiver)
  writeProgram('oltrane', read('scripts/installer/launcher.sh'))
}

if (!process.argv.includes('--as-built')) {
  setUp()
  await build()
}
rmSync(TARGET, { recursive: true, force: true })
layOutApplication()
if (IS_WINDOWS) layOutWindowsPrograms()
else layOutLinuxPrograms()
console.log(TARGET)
