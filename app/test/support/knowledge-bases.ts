/** Document knowledge bases on scratch folders, with a scripted endpoint. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished } from 'vitest'
import { type KbDeps, KbService } from '../../src/main/knowledge/documents'
import { EmbedClient } from '../../src/main/knowledge/documents/embedding'
import { KbIndexStore } from '../../src/main/knowledge/documents/indexing/cache'
import { chunksOf, cutText } from '../../src/main/knowledge/documents/indexing/chunking'
import type { KnowledgeBases } from '../../src/main/tasks/dependencies'
import { startEmbeddingsServer } from './embeddings-server'
import { memoryCommon } from './memory-common'
import { scratchDir } from './scratch'

export const NO_DOCUMENT_BASES: KnowledgeBases = {
  rootsFor: () => [],
  isClosed: () => false,
  search: async () => ({ hits: [], notes: [] }),
}

export const STAND_IN_MODEL = join(import.meta.dirname, '../fixtures/embedding-model')

/** The pieces of a text, as those of a file without a name. */
export const piecesOf = (text: string) => chunksOf(cutText(text), '')

export function writeFiles(root: string, files: Record<string, string | Uint8Array>): string {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true })
    writeFileSync(join(root, name), content)
  }
  return root
}

/** The files lie in the default base, whose id is `kb_default`. `start` gives a service as after a restart. */
export async function documentBase(files: Record<string, string | Uint8Array>) {
  const folder = scratchDir()
  const root = writeFiles(join(folder, 'documents'), files)
  const store = new KbIndexStore(join(folder, 'cache'))
  const endpoint = await startEmbeddingsServer()
  onTestFinished(() => endpoint[Symbol.dispose]())
  const common = memoryCommon()
  const logged: string[] = []
  const log = (line: string) => void logged.push(line)
  const start = (deps: Partial<KbDeps> = {}) => {
    const embed = new EmbedClient({ appRoot: folder, home: folder, getVectorConfig: () => endpoint.settings, log })
    return new KbService({ ...common, cacheDir: store.cacheDir, defaultRoot: root, embed, log, ...deps })
  }
  return { folder, root, store, endpoint, common, logged, start }
}

/** The first base, once its vectors are in this state. */
export async function vectorsAre(state: string, kb: KbService) {
  await expect.poll(() => kb.getConfig().kbs[0]!.vector).toMatchObject({ state })
  return kb.getConfig().kbs[0]!
}
