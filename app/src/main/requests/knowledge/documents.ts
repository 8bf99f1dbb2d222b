/** The document knowledge bases. */
import type { KbClosedTo, KbInput } from '../../../shared/knowledge/documents'
import type { Services } from '../../services'

const VECTOR_TEST_MS = 60_000

export const documentBaseRequests = ({ kb }: Pick<Services, 'kb'>) => ({
  kbGet: ({ looks = false } = {}) => (looks ? kb.look() : kb.getConfig()),
  kbPreview: (root: string) => kb.previewRoot(root),
  kbCreate: (input?: Partial<KbInput>) => kb.create(input ?? {}),
  kbUpdate: (id: string, { closedTo, ...patch }: Partial<KbInput> & { closedTo?: KbClosedTo | null } = {}) =>
    closedTo === undefined ? kb.update(id, patch) : kb.close(id, closedTo),
  kbRemove: (id: string) => kb.remove(id),
  kbRebuild: (id: string) => kb.rebuild(id),
  kbRebuildAll: (id: string) => kb.rebuildAll(id),
  kbWarm: (id?: string) => kb.warm(id),
  kbSearch: (query: string, ids: string[], topK?: number) => kb.searchPreviewMany(query, ids, topK),
  kbSetVectors: (enabled: boolean) => kb.setVectorEnabled(enabled),
  kbClear: () => kb.reset(),
  kbVectorTest: async () => {
    const service = await kb.embed.warm({ waitMs: VECTOR_TEST_MS })
    if (!service) throw new Error(kb.embed.lastError ?? '向量服务未就绪')
    return { ok: true, model: service.model, dim: service.dim, backend: service.backend || 'local' }
  },
})
