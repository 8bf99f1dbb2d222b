/** Packages and installers; and what comes from the platform's makers: news, notices, and the link to a phone. */
import { isWebAddress, withoutEndSlash } from './addresses'

export interface PackageSelection {
  skillNames?: string[]
  agentIds?: string[]
  teamIds?: string[]
}

export interface PackageOrder {
  outDir?: string
  name?: string
  selection?: PackageSelection
}

export type PackageCounts = Record<'skills' | 'agents' | 'teams', number>

export interface PackageProgress {
  phase: 'copy' | 'compress' | 'finalize' | 'done'
  message: string
  percent: number
}

export interface RemoteStatus {
  status: 'off' | 'connecting' | 'online' | 'error'
  serverUrl: string
  /** A cloud service address is configured. */
  enabled: boolean
  error: string | null
}

export interface UpdateCheckResult {
  current: string
  /** Empty when no source has answered. */
  latest: string
  minVersion: string
  hasNew: boolean
  message: string
  notes: string
  url: string
  force?: boolean
  publishedAt?: string
  source: 'server' | 'site' | 'none'
  checkedAt: string
  cached?: true
}

export interface NoticeItem {
  id: number
  title: string
  content: string
  /** Addresses are those of the web, or paths on the cloud service. */
  imageUrl: string
  image: string
  /** The picture itself, as a data address. */
  picture?: string
  link: string
  level: 'info' | 'important' | 'promo'
  startAt: number
  endAt: number
}

export interface NoticeCheckResult {
  ok: true
  items: NoticeItem[]
  fetchedAt: string
  source: 'server' | 'none'
  cached?: true
}

/** The cloud service's address, ready for a path; empty when it is no web address, which switches the service off. */
export const cloudBase = (address = ''): string => (isWebAddress(address) ? withoutEndSlash(address) : '')
