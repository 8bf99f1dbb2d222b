/** What the frame says of the project, the knowledge bases and the phone's link. */
import { isMakingVectors } from '../../shared/knowledge/documents'
import { $, API, bracketed, html, setMarkup, state } from '../common'
import { currentProject } from '../common/state'

const VECTORS_MS = 5000
let nextVectorLook: ReturnType<typeof setTimeout> | undefined

export function updateSidebarChips(): void {
  const project = currentProject()
  const projectChip = $('#current-project')
  setMarkup(projectChip, html`项目：${project ? html`<span translate="no">${project.name}</span>` : '未创建'}`)
  projectChip.title = project?.dir ?? ''

  const kbs = state.kb?.kbs ?? []
  const kbChip = $('#kb-chip')
  kbChip.textContent = kbs.length ? `知识库：${kbs.length} 个${vectorState()}` : '知识库：未配置'
  kbChip.title = kbs.map(({ name, root }) => name + bracketed(root)).join('\n')
  clearTimeout(nextVectorLook)
  if (kbs.some(isMakingVectors)) nextVectorLook = setTimeout(lookAtVectors, VECTORS_MS)
}

/** Nobody tells the page when vectors are ready or have failed: it asks for as long as some are being made. */
async function lookAtVectors(): Promise<void> {
  const answer = await API.kbGet()
  if (answer.ok) state.kb = answer.value
  updateSidebarChips()
}

function vectorState(): string {
  const { kbs, vectorEnabled } = state.kb!
  if (!vectorEnabled) return ' · 关键词'
  if (kbs.every(({ vector }) => vector.ready)) return ' · 向量'
  return kbs.some(isMakingVectors) ? ' · 向量预热中' : ''
}

const PHONE_STATES: Record<string, [text: string, color: string]> = {
  online: ['📱 手机已连接', 'good'],
  connecting: ['📱 手机连接中…', 'good'],
}

/** A link that is being made is looked at again soon. */
const CONNECTING_MS = 500
let nextLook: ReturnType<typeof setTimeout> | undefined

export async function refreshRemoteStatus(): Promise<void> {
  const answer = await API.remoteStatus()
  const badge = $('#remote-badge')
  const remote = answer.ok ? answer.value : undefined
  badge.hidden = !remote?.enabled
  if (!remote?.enabled) return
  const [text, color] = PHONE_STATES[remote.status] ?? ['📱 手机未连接', '']
  badge.textContent = text
  badge.className = `badge ${color}`
  clearTimeout(nextLook)
  if (remote.status === 'connecting') nextLook = setTimeout(refreshRemoteStatus, CONNECTING_MS)
}
