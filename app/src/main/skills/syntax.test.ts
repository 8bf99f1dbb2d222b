/*
 * Runs lostNames over short new scripts against one fixed old script and compares the names that
 * it reports as lost.
 */
import { expect, test } from 'vitest'
import { lostNames } from './syntax'

const OLD = `
const { join, basename: nameOf } = require('path')
const { URL } = require('url')
const LIMIT = 100
const total = rows => rows.length
class Reader {}`

// The first six rows mention old names without losing any: as a variable of their own, a key, a
// parameter, a global such as URL, in a comment or string, or as a label. The others use what only
// OLD defines.
test.each<[code: string, lost: string[]]>([
  ['const run = ({ rows }) => { const total = rows.length; return { total } }', []],
  ['const run = params => ({ total: params.total, LIMIT: 1 })', []],
  ['const run = params => params.rows.map(total => total.net)', []],
  ['const run = params => new URL(params.url).href', []],
  ['// total(rows) and LIMIT are gone\nconst run = () => "total LIMIT"', []],
  ['total: for (const a of []) continue total', []],
  ['const run = params => total(params.rows) > LIMIT', ['total', 'LIMIT']],
  ['const run = params => `$' + '{LIMIT}`', ['LIMIT']],
  ['const run = params => ({ total, name: nameOf(params.file) })', ['total', 'nameOf']],
  ['const run = () => new Reader()', ['Reader']],
  ['const run = async rows => { const rate = Number(await total(rows)); return { rate } }', ['total']],
])('%s', async (code, lost) => expect(await lostNames(code, OLD)).toEqual(lost))
