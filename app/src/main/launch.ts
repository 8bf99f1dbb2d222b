/** Where the process begins. The rest is kept in its compiled form between starts, which shortens each of them. */
import { enableCompileCache } from 'node:module'
import { join } from 'node:path'
import { resolveUserDataDir } from './folders'

enableCompileCache(join(resolveUserDataDir(), 'compile-cache'))
// Not a literal, so that it stays a file of its own.
require(join(__dirname, 'index.js'))
