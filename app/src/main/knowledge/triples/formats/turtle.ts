/**
 * RDF Turtle. What is written, any parser reads. Of what others write, plain statements of three terms are read; any
 * other is skipped whole and reported, because a part of it would say something false.
 */
import { asText, percentDecoded } from '../../../../system/util'
import type { TavrinKb } from '../store/base'
import { type ImportResult, ImportRun } from './import-run'

const TOKEN = new RegExp(
  [
    /@prefix\s+(?<prefix>[\w-]*):\s*<[^<>]*>\s*\./,
    /@base\s+<(?<base>[^<>]*)>\s*\./,
    /(?<ignored>#[^\n]*|@(?:prefix|base)[^\n]*|(?:PREFIX\s+\S*:|BASE)\s*<[^<>]*>)/,
    /<[^<>]*>/,
    // Backtracks, but a quote that nobody closes belongs to the word that it begins.
    /"""[\s\S]*?"""|'''[\s\S]*?'''|"[^"\\]*(?:\\[\s\S][^"\\]*)*(?:"|$)|'[^'\\\n]*(?:\\.[^'\\\n]*)*'/,
    // A word may hold full stops, but doesn't end in one.
    /[^\s<"#;,.](?:[^\s<"#;,]*[^\s<"#;,.])?/,
    /\S/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'g',
)

function readStatements(text: string) {
  const statements: { terms: string[]; raw: string }[] = []
  const prefixes = new Set([''])
  let base: string | undefined
  let terms: string[] = []
  let start = 0
  for (const { 0: token, index, groups = {} } of text.matchAll(TOKEN)) {
    if (groups.prefix !== undefined) prefixes.add(groups.prefix)
    else if (groups.base !== undefined) base ??= groups.base
    else if (token === '.') {
      if (terms.length > 0) statements.push({ terms, raw: text.slice(start, index + 1) })
      terms = []
    } else if (!groups.ignored && terms.push(token) === 1) start = index
  }
  // Without its full stop it may have been cut off anywhere.
  if (terms.length > 0) statements.push({ terms: [], raw: text.slice(start) })
  return { statements, prefixes: prefixes.size, base: base ?? '' }
}

export function importTurtle(kb: TavrinKb, text: string): ImportResult {
  const { statements, prefixes, base } = readStatements(text)
  const run = new ImportRun(kb)
  for (const { terms, raw } of statements) {
    const [subject = '', predicate = '', object = ''] = terms.length === 3 ? terms : []
    const s = isQuoted(subject) ? subject : nameOf(subject, base)
    const p = nameOf(predicate, base)
    const o = nameOf(object, base)
    if (s && p && isQuoted(object)) run.add({ s, p, lit: unescaped(object.slice(1, -1)) }, { raw })
    else if (s && p && o !== undefined) run.add({ s, p, o }, { raw })
    else run.skip('主语或谓词无法识别', { raw })
  }
  return { ...run.result(), prefixes }
}

const isQuoted = (term: string): boolean => term.length > 1 && term.startsWith('"') && !term.startsWith('"""')

/** The last part of an address or of a prefixed name. Nothing for any other term. */
function nameOf(term: string, base: string): string | undefined {
  if (/^<[^>]*>$/.test(term)) {
    const address = (/^<(http|urn)/.test(term) ? '' : base) + term.slice(1, -1)
    return percentDecoded(address.replace(/^urn:tavrin:(entity|rel):?/i, '').replace(/^[\s\S]*[/#]/, '')) || address
  }
  // A blank node has no name: `_:b1` is another thing in every file.
  const [, prefix, name] = /^(?!_:)([\w-]*):(.+)$/.exec(term) ?? []
  return name && (percentDecoded(name) || prefix)
}

const ESCAPES: Record<string, string> = { '\\': '\\', '"': '"', "'": "'", n: '\n', r: '\r', t: '\t' }

const unescaped = (text: string): string =>
  text.replace(/\\(?:u([\da-fA-F]{4})|U(00[\da-fA-F]{6})|(.))/g, (whole, short, long, letter) => {
    const code = Number.parseInt(short ?? long, 16)
    return code <= 0x10ffff ? String.fromCodePoint(code) : (ESCAPES[letter] ?? whole)
  })

const escaped = (text: string): string => text.replace(/[\\"]/g, '\\$&').replaceAll('\n', '\\n').replaceAll('\r', '\\r')

/** By way of bytes, because half a character has no encoding. */
const encoded = (name: string): string => encodeURIComponent(Buffer.from(asText(name)).toString())

/** A prefixed name allows fewer signs than an address. */
const encodedPredicate = (name: string): string =>
  encoded(name).replace(/^-|[!~*'().]/g, sign => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`)

export function turtleText(kb: TavrinKb): string {
  const entity = (name: string) => `<urn:tavrin:entity:${encoded(name)}>`
  const statements = kb.triples
    .filter(({ s }) => kb.entityById(s))
    .map(triple => {
      const { sName, p, o, oName, lit } = kb.tripleView(triple)
      return `${entity(sName)} rel:${encodedPredicate(p)} ${o ? entity(oName) : `"${escaped(asText(lit))}"`} .`
    })
  return ['@prefix tv: <urn:tavrin:entity:> .', '@prefix rel: <urn:tavrin:rel:> .', '', ...statements].join('\n')
}
