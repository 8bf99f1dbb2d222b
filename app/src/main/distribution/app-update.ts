/** Whether a newer version has been published. Nothing is downloaded, and without a network nothing fails. */
import { cloudBase, type UpdateCheckResult } from '../../shared/distribution'
import { fieldsOf } from '../../shared/json'
import { errorText, trimmed } from '../../system/util'
import { type CheckOptions, fetchDocument, KeptAnswer, type NewsDependencies } from './news'

const APP_VERSION = '4.14.1'
const OFFICIAL_SITE = 'https://oltrane.example'
const OFFICIAL_DOWNLOAD = `${OFFICIAL_SITE}/#download`
const SITE_UPDATE_JSON = `${OFFICIAL_SITE}/update.json`
const SERVER_UPDATE_PATH = '/api/v1/app/update'
const CACHE_MS = 600_000

/**
 * The environment is read again at each call, so the tests can put another site in place. When
 * nothing usable comes out of it, the constant address counts.
 */
export const officialSite = (): string => cloudBase(process.env.OLTRANE_SITE) || OFFICIAL_SITE

/** An address of the makers' site, on the one that stands in for it. */
const onSite = (address: string): string => officialSite() + address.slice(OFFICIAL_SITE.length)

type UpdateInfo = Required<
  Pick<UpdateCheckResult, 'latest' | 'minVersion' | 'notes' | 'message' | 'url' | 'force' | 'publishedAt'>
>

export class AppUpdateService {
  private readonly _kept = new KeptAnswer<UpdateCheckResult>(CACHE_MS)

  constructor(private readonly _deps: NewsDependencies) {}

  version(): string {
    return APP_VERSION
  }

  /**
   * The cleaned base is both the key of the kept answer and the start of the address that is
   * asked. Another server is therefore asked at once, even within the ten minutes.
   */
  check(options: CheckOptions = {}): Promise<UpdateCheckResult> {
    const base = cloudBase(this._deps.getServerBase())
    return this._kept.get(base, options, () => this._ask(base))
  }

  /**
   * Asks the server first and then the site. The first document with a usable version decides,
   * even when it names nothing newer than this program.
   */
  private async _ask(base: string): Promise<UpdateCheckResult> {
    // A site under ".example", the ending reserved for examples, isn't asked: its address becomes
    // empty, which the loop below skips without a request or a log line.
    const isPlaceholder = URL.parse(officialSite())?.hostname.endsWith('.example')
    const sources = [
      ['server', base && base + SERVER_UPDATE_PATH],
      ['site', isPlaceholder ? '' : onSite(SITE_UPDATE_JSON)],
    ] as const
    const common = () => ({ current: APP_VERSION, url: onSite(OFFICIAL_DOWNLOAD), checkedAt: new Date().toISOString() })
    for (const [source, address] of sources) {
      const info = address && (await this._read(address))
      if (!info) continue
      const hasNew = compareVersions(info.latest, APP_VERSION) === 1
      const message = info.message || (hasNew ? defaultMessage(info.latest, APP_VERSION) : '')
      // The order of the spreads matters: common() first puts the download page over the url of
      // the document, which may be empty, and a url that isn't empty is then put back.
      return { ...info, ...common(), ...(info.url && { url: info.url }), hasNew, message, source }
    }
    return { ...common(), latest: '', hasNew: false, minVersion: '', message: '', notes: '', source: 'none' }
  }

  private async _read(address: string): Promise<UpdateInfo | undefined> {
    try {
      return parseUpdateInfo((await fetchDocument(address)).document)
    } catch (error) {
      this._deps.log(`${address} 取更新信息失败：${errorText(error)}`)
      return undefined
    }
  }
}

const versionOf = (value: unknown): string => trimmed(value).replace(/^v/i, '')

/**
 * What follows a "-" or "+" is dropped, so "4.14.1-beta" gives 4, 14 and 1. A piece without digits
 * becomes 0, never NaN.
 */
const numbersOf = (version: unknown): number[] =>
  versionOf(version)
    .split(/[-+]/)[0]!
    .split('.')
    .map(piece => Number(piece.replace(/\D/g, '')))

/** 1 when the first is newer, -1 when the second is. */
export function compareVersions(a: unknown, b: unknown): number {
  const [one, other] = [numbersOf(a), numbersOf(b)]
  for (let position = 0; position < Math.max(one.length, other.length); position++) {
    const difference = (one[position] ?? 0) - (other[position] ?? 0)
    if (difference) return Math.sign(difference)
  }
  return 0
}

/** A list counts as one. */
const isObject = (value: unknown): boolean => typeof value === 'object' && value !== null

function parseUpdateInfo(raw: unknown): UpdateInfo | undefined {
  const outer = fieldsOf(raw)
  // The document may be wrapped in "data" or "value", which are looked into only when the outer
  // level has neither "latest" nor "version". An outer "newVersion" doesn't prevent that.
  const fields = fieldsOf((!outer.latest && !outer.version && [outer.data, outer.value].find(isObject)) || outer)
  const first = (...names: string[]) => trimmed(names.map(name => fields[name]).find(Boolean))
  const latest = versionOf(first('latest', 'version', 'newVersion'))
  // Without a leading digit it is no version: "beta" ends here and the next source gets its turn,
  // while "v4.15.0" has already lost its "v".
  if (!/^\d/.test(latest)) return undefined
  return {
    latest,
    minVersion: versionOf(first('minVersion')),
    notes: first('notes', 'message'),
    message: first('message'),
    url: first('url', 'downloadUrl'),
    force: Boolean(fields.force),
    publishedAt: first('publishedAt', 'date'),
  }
}

const defaultMessage = (latest: string, current: string): string =>
  `Oltrane 有更新版本（最新 v${latest}，本机 v${current}）。用户根据需要去官网下载安装更新版本，会有更好的服务体验。`
