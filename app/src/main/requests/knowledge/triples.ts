/** The triple knowledge bases, and extraction into them. What a request leaves out may arrive as null. */

import type { ReviewAction, ReviewStatus } from '../../../shared/knowledge/triples'
import { bilingual } from '../../../system/user-language'
import { writeWholeFile } from '../../../system/whole-files'
import type { ExtractionRequest } from '../../knowledge/triples/extraction'
import type { ReviewPatch } from '../../knowledge/triples/extraction/review-queue'
import { type GraphPicture, imageDataUrlToPdf, pngBytes } from '../../knowledge/triples/graph-picture'
import type { EntityInput, TripleInput, TriplePatch } from '../../knowledge/triples/store/base'
import type { KbInput } from '../../knowledge/triples/store/collection'
import type { GraphOptions, NeighborOptions } from '../../knowledge/triples/store/graph'
import type { Input } from '../../knowledge/triples/store/records'
import type { Services } from '../../services'
import { type Desktop, pickPath, pickPaths } from '../desktop'

const ALL_FILES = { name: '全部文件', extensions: ['*'] }
const CANCELED = { ok: false, canceled: true } as const

const pickTarget = (desktop: Desktop, title: string, name: string, extension: string) =>
  desktop.getWin()?.saveDialog({
    title,
    // A base may be called "A/B 标段", and the dialog would look for a folder.
    defaultName: `${name.replace(/[\\/:*?"<>|]/g, '_')}.${extension}`,
    filters: [{ name: extension.toUpperCase(), extensions: [extension] }],
  })

export const tripleRequests = ({ tavrin, tavrinExtract }: Services, desktop: Desktop) => ({
  tvList: () => tavrin.list(),
  tvOverview: () => tavrin.overview(),
  tvSkillInfo: () => tavrin.skillInfo(),
  tvCreate: (input?: KbInput) => tavrin.create(input ?? {}),
  tvRename: (ref: string, patch?: KbInput) => tavrin.rename(ref, patch ?? {}),
  tvRemove: async (ref: string) => {
    const removed = await tavrin.remove(ref)
    tavrinExtract.endWithBase()
    return removed
  },

  tvEntities: (ref: string, options?: Input<'q' | 'type' | 'limit'>) => tavrin.entities(ref, options ?? {}),
  tvEntityDetail: (ref: string, entity: string) => tavrin.entityDetail(ref, entity),
  tvEntityUpsert: (ref: string, input?: EntityInput) => tavrin.upsertEntity(ref, input ?? {}),
  tvEntityRemove: (ref: string, entity: string) => tavrin.removeEntity(ref, entity),
  tvEntityMerge: (ref: string, source: string, target: string) => tavrin.mergeEntities(ref, source, target),
  tvTriples: (ref: string, options?: Input<'q' | 'limit'>) => tavrin.triples(ref, options ?? {}),
  tvTripleAdd: (ref: string, input?: TripleInput) => tavrin.addTriple(ref, input ?? {}),
  tvTripleUpdate: (ref: string, id: string, patch?: TriplePatch) => tavrin.updateTriple(ref, id, patch ?? {}),
  tvTripleRemove: (ref: string, id: string) => tavrin.removeTriple(ref, id),

  tvGraph: (ref: string, options?: GraphOptions) => tavrin.graph(ref, options ?? {}),
  tvNeighbors: (ref: string, entity: string, options?: NeighborOptions) => tavrin.neighbors(ref, entity, options ?? {}),
  tvPath: (ref: string, from: string, to: string, options?: Input<'maxDepth'>) =>
    tavrin.path(ref, from, to, options ?? {}),
  tvStats: (ref: string) => tavrin.stats(ref),
  tvSaveGraph: async (picture?: GraphPicture) => {
    const { kind, name, dataUrl, width, height } = picture ?? {}
    const extension = kind?.toLowerCase() === 'pdf' ? 'pdf' : 'png'
    const file = await pickTarget(
      desktop,
      `导出图谱 ${extension.toUpperCase()}`,
      name || bilingual('知识图谱', 'Knowledge graph'),
      extension,
    )
    if (!file) return CANCELED
    const bytes = extension === 'pdf' ? imageDataUrlToPdf(dataUrl, width, height) : pngBytes(dataUrl)
    await writeWholeFile(file, bytes)
    return { ok: true as const, file, bytes: bytes.length }
  },

  tvPickFile: async () => {
    const title = '选择要导入的关系文件（CSV/TSV/TXT/JSON/TTL/XLSX/DOCX）'
    const filters = [{ name: '关系文件', extensions: 'csv tsv txt json ttl xlsx xls docx'.split(' ') }, ALL_FILES]
    return (await pickPath(desktop, { title, choose: 'file', filters })) ?? ''
  },
  tvImportText: (ref: string, options?: Input<'text' | 'format'>) => tavrin.importText(ref, options ?? {}),
  tvImportFile: (ref: string, path: string) => tavrin.importFile(ref, path),
  tvImportNeo4j: (ref: string, nodes: string, relations: string) => tavrin.importNeo4j(ref, nodes, relations),
  tvExportText: (ref: string, format?: string) => tavrin.exportText(ref, format),
  tvExportFile: async (ref: string, formatName?: string, name?: string) => {
    const format = (formatName || 'csv').toLowerCase()
    const extension = format === 'json' ? 'json' : format === 'ttl' || format === 'turtle' ? 'ttl' : 'csv'
    const file = await pickTarget(
      desktop,
      '导出三元组知识库',
      name || `tavrin-${bilingual('三元组', 'triples')}-${Date.now()}`,
      extension,
    )
    return file ? tavrin.exportFile(ref, format, file) : CANCELED
  },
  tvOpenDataDir: async () => {
    const root = tavrin.rootDir()
    const problem = await desktop.openPath(root)
    if (problem) throw new Error(`无法打开目录：${problem}`)
    return root
  },

  tvDict: () => tavrinExtract.dict(),
  tvExtractPick: async () => {
    const title = '选择要抽取的规范/方案文件（可多选）'
    const extensions = 'pdf docx xlsx xls txt md csv tsv json ttl'.split(' ')
    const filters = [{ name: '支持的文件', extensions }, ALL_FILES]
    const files = await pickPaths(desktop, { title, choose: 'file', several: true, filters })
    return files.length > 0 ? { ok: true, files } : { ...CANCELED, files }
  },
  tvExtractPreview: (path: string) => tavrinExtract.preview(path),
  tvExtractStart: (request?: ExtractionRequest) => tavrinExtract.start(request ?? {}),
  tvExtractStatus: () => tavrinExtract.status(),
  tvExtractStop: () => tavrinExtract.stop(),
  tvExtractClear: () => tavrinExtract.reset(),
  tvReviewList: (kbId: string, options?: { status?: ReviewStatus | 'all' }) =>
    tavrinExtract.listReview(kbId, options ?? {}),
  tvReviewAct: (kbId: string, ids: string | string[], action?: ReviewAction, patch?: ReviewPatch) =>
    tavrinExtract.actReview(kbId, ids, action, patch ?? {}),
})
