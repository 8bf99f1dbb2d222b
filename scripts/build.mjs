/**
 * Bundles the application into `build/`, which mirrors `app/src`: the main process, every `NAME.worker.ts` beside it and
 * the agent backend as programs for Node; the bridge, the shell's part in the window and the page's scripts for the
 * browser. What is neither script nor style sheet is copied as it is.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { basename, dirname, join, relative } from 'node:path'
import { fileURLToPath } from 'node:url'
import { NOTICES_FILE, noticesFor } from './notices.mjs'

const SOURCE = fileURLToPath(new URL('../app/src', import.meta.url))
const TARGET = fileURLToPath(new URL('../build', import.meta.url))

const PAGE_SCRIPTS = ['i18n', 'i18n/english', 'app', 'tavrin-ui', 'flow-editor']

export async function build() {
  // Loaded here, because this file is read before the packages are installed.
  const { build: bundle, stop } = await import('esbuild')
  const common = {
    bundle: true,
    write: false,
    outdir: TARGET,
    logLevel: 'warning',
    sourcemap: 'linked',
    metafile: true,
  }
  const forNode = {
    ...common,
    platform: 'node',
    format: 'cjs',
    target: 'node24',
    // These bring compiled parts along, which stay where they are.
    external: ['@primno/dpapi', '@embedpdf/pdfium', 'bufferutil', 'utf-8-validate'],
  }
  const forBrowser = { ...common, platform: 'browser', format: 'iife', target: 'chrome120' }
  const files = filesBelow(SOURCE)
  const bundles = await Promise.all([
    bundle({ ...forNode, entryPoints: nodePrograms(files) }),
    // Copied out of the application, and run by whatever Node is there. The first loads the second.
    bundle({ ...forNode, entryPoints: tripleTool(), external: ['./tavrin-core'], target: 'node18', sourcemap: false }),
    bundle({ ...forBrowser, entryPoints: pageFiles() }),
    bundle({ ...forBrowser, entryPoints: shellScripts(), globalName: 'shell', sourcemap: false }),
  ])
  // Its process would stay, with all its memory, for as long as the application runs.
  await stop()
  for (const { path, contents } of bundles.flatMap(({ outputFiles }) => outputFiles)) put(path, contents)
  put(join(TARGET, NOTICES_FILE), Buffer.from(noticesFor(bundles.map(({ metafile }) => metafile))))
  for (const file of files.filter(isAsset)) put(join(TARGET, relative(SOURCE, file)), readFileSync(file))
}

const nodePrograms = files =>
  entries({
    'main/index': 'main/index.ts',
    'main/core': 'main/core.ts',
    'backend/index': 'backend/index.ts',
    ...Object.fromEntries(
      files
        .filter(file => file.endsWith('.worker.ts'))
        .map(file => [`main/${basename(file, '.ts')}`, relative(SOURCE, file)]),
    ),
  })

const tripleTool = () =>
  entries({
    'main/tavrin-cli': 'main/knowledge/triples/tavrin-cli.ts',
    'main/tavrin-core': 'main/knowledge/triples/tavrin-core.ts',
  })

const pageFiles = () =>
  entries({
    // One sheet, which the browser doesn't have to gather from many files.
    'renderer/styles/index': 'renderer/styles/index.css',
    ...Object.fromEntries(
      PAGE_SCRIPTS.map(name => [
        `renderer/${name}`,
        [`renderer/${name}.ts`, `renderer/${name}/index.ts`].find(file => existsSync(join(SOURCE, file))) ?? name,
      ]),
    ),
  })

/** What the shell puts into the window. */
const shellScripts = () =>
  entries({
    bridge: 'bridge.ts',
    'shell/in-page': 'shell/in-page/index.ts',
    'shell/in-page-english': 'shell/in-page/english.ts',
  })

const entries = table =>
  Object.entries(table)
    .map(([out, file]) => ({ out, in: join(SOURCE, file) }))
    .filter(entry => existsSync(entry.in))

const isAsset = file => !/\.(ts|css)$|tsconfig\.json$/.test(file)

const filesBelow = folder =>
  readdirSync(folder, { withFileTypes: true }).flatMap(entry =>
    entry.isDirectory() ? filesBelow(join(folder, entry.name)) : [join(folder, entry.name)],
  )

/** A running application may read these files at any moment, so each is replaced whole, and only when it has changed. */
function put(path, contents) {
  if (existsSync(path) && readFileSync(path).equals(contents)) return
  mkdirSync(dirname(path), { recursive: true })
  const draft = `${path}.${process.pid}`
  writeFileSync(draft, contents)
  renameSync(draft, path)
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await build()
