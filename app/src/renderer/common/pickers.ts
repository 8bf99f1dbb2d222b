/** File and folder dialogs. A cancelled dialog and a failed request read the same. */
import type { DialogFilter } from '../../shell/contract'
import { API } from './api'

export async function apiPickFolder(title: string): Promise<string | null> {
  const answer = await API.pickFolder({ title })
  return (answer.ok && answer.value) || null
}

export async function apiPickFile(title: string, filters: DialogFilter[] = []): Promise<string | null> {
  const answer = await API.pickFile({ title, filters })
  return (answer.ok && answer.value) || null
}

/** Without filters the file types that tasks can read are offered. */
export async function apiPickFiles(title: string, filters?: DialogFilter[]): Promise<string[]> {
  const answer = await API.pickFiles({ title, filters })
  return (answer.ok && answer.value) || []
}
