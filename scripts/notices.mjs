/** The licences of the libraries that the bundles hold, which ask to be handed on with them. */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

const PACKAGE = /^.*node_modules\/(?:@[^/]+\/)?[^/]+/
const NOTICE = /^(?:licen[cs]e|copying|notice|copyright)/i

export const NOTICES_FILE = 'THIRD-PARTY-NOTICES.txt'

/** From esbuild's lists of what went into each bundle. */
export function noticesFor(metafiles) {
  const inputs = metafiles.flatMap(({ inputs }) => Object.keys(inputs))
  const folders = new Set(inputs.flatMap(path => PACKAGE.exec(path) ?? []))
  return [...folders]
    .sort()
    .map(noticeOf)
    .join(`\n${'='.repeat(80)}\n\n`)
}

function noticeOf(folder) {
  const { name, version, license, author } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
  const texts = readdirSync(folder, { withFileTypes: true })
    .filter(entry => entry.isFile() && NOTICE.test(entry.name))
    .map(entry => readFileSync(join(folder, entry.name), 'utf8').trim())
  const holder = typeof author === 'object' ? author.name : author
  return `${name} ${version} (${license})\n\n${texts.join('\n\n') || `Copyright ${holder ?? `the authors of ${name}`}`}\n`
}
