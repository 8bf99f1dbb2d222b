/**
 * A look into a folder after a delivery: videos and sound files that nobody has mentioned, and recordings of the screen
 * that were put there. It only reports, and never changes a file.
 */
import { readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { backendHome } from '../../../system/folders'
import { namesIn, statOf } from '../../../system/lenient-files'
import { isBelow } from '../../../system/paths'
import { clamp, errorText } from '../../../system/util'
import { SCREEN_RECORDER } from '../../guard/known-skills'

/**
 * Must stay without the g flag: test() would then remember its position between names and miss
 * some.
 */
const MEDIA_RE = /\.(mp4|mov|mkv|avi|wmv|flv|m4v|webm|mp3|wav|m4a|flac|aac)$/i
/** File systems and the recorder round their times. */
const SLACK_MS = 1000
const WARNING = '\u26A0\uFE0F'

interface MediaEntry {
  name: string
  path: string
  mb: number
  mtime: number
}

/**
 * Here at is the session's own text, which may be empty or no time at all.
 */
interface RecorderEntry extends Omit<MediaEntry, 'mtime'> {
  at: string
  seconds: number
  session: string
}

/**
 * A file can stand in both lists, as recordings are reported whether or not anybody mentions them.
 */
interface DeliverReport {
  dir: string
  /**
   * Tells whether the look succeeded, not whether it found nothing.
   */
  ok: boolean
  /** The newest of those that nobody has mentioned. */
  unexpected: MediaEntry[]
  unexpectedTotal: number
  recorderHits: RecorderEntry[]
  scanned: number
  error?: string
}

interface DeliverOptions {
  dir: string
  /** When the work began. */
  sinceMs?: number
  /** Everything that was asked for and said about the result. */
  manifestText?: string
  maxReport?: number
  sessionsRoot?: string
}

/** Where the screen recorder keeps its sessions. */
export const recorderSessionsRoot = (skillsDir = join(backendHome({}), 'skills')): string =>
  join(skillsDir, SCREEN_RECORDER.skill, SCREEN_RECORDER.sessionsFolder)

/** Never fails. */
export async function checkDeliverables(options: DeliverOptions): Promise<DeliverReport> {
  const { dir, sinceMs = 0, manifestText = '', maxReport, sessionsRoot } = options
  const report: DeliverReport = { dir, ok: !!dir, unexpected: [], unexpectedTotal: 0, recorderHits: [], scanned: 0 }
  if (!dir) return report
  try {
    const media = await listRecentMedia(dir, sinceMs)
    const unmentioned = media.filter(({ name }) => !mentionedIn(name, manifestText))
    report.scanned = media.length
    report.unexpectedTotal = unmentioned.length
    // Cut only after counting, so that the text can give the full number beside the few names.
    report.unexpected = unmentioned.slice(0, clamp(maxReport, 1, 20, 5))
    report.recorderHits = await findRecorderDeliveries(dir, sinceMs, sessionsRoot || recorderSessionsRoot())
    return report
  } catch (error) {
    // What was filled in before the failure is kept, so a report that isn't ok may still have
    // findings.
    return { ...report, ok: false, error: errorText(error) }
  }
}

export const hasFindings = ({ unexpected, recorderHits }: DeliverReport): boolean =>
  unexpected.length > 0 || recorderHits.length > 0

/**
 * Rounds to tenths: 300,000 bytes give round(2.86) / 10 = 0.3. Below about 52 KB the result is 0,
 * and the report then leaves the size out.
 */
const megabytes = (size = 0): number => Math.round((10 * size) / 1_048_576) / 10

async function listRecentMedia(dir: string, sinceMs: number): Promise<MediaEntry[]> {
  const entries: MediaEntry[] = []
  for (const name of await namesIn(dir)) {
    const path = join(dir, name)
    // The name is judged first, so that only candidates cost a look at the disk. Names that begin
    // with _, . or - are passed over.
    const status = MEDIA_RE.test(name) && !/^[_.-]/.test(name) ? await statOf(path) : undefined
    // With a start at 10,500 ms, a file stamped 10,000 still counts, because 11,000 is not below
    // the start.
    if (status?.isFile() && status.mtimeMs + SLACK_MS >= sinceMs) {
      entries.push({ name, path, mb: megabytes(status.size), mtime: status.mtimeMs })
    }
  }
  // Newest first is what the caller relies on when it cuts the list.
  return entries.sort((one, other) => other.mtime - one.mtime)
}

/**
 * A stem of four or more characters is enough, so 产品宣传片 counts without .mp4. Shorter ones turn up
 * in ordinary sentences by chance and need the full name. Case matters in both.
 */
function mentionedIn(name: string, texts: string): boolean {
  const stem = name.replace(MEDIA_RE, '')
  return texts.includes(stem.length >= 4 ? stem : name)
}

async function findRecorderDeliveries(dir: string, sinceMs: number, sessionsRoot: string): Promise<RecorderEntry[]> {
  const entries: RecorderEntry[] = []
  for (const session of await namesIn(sessionsRoot)) {
    // A session whose state is missing or broken becomes undefined and is skipped below, instead
    // of ending the whole check.
    const state = await readFile(join(sessionsRoot, session, 'state.json'), 'utf8')
      .then(JSON.parse)
      .catch(() => undefined)
    const path = state?.delivered_to
    // Lower case on both sides lets paths match that differ only in case. Unlike the media list,
    // this also takes in recordings in subfolders.
    if (typeof path !== 'string' || !isBelow(dir.toLowerCase(), path.toLowerCase())) continue
    // The blank becomes a T below, so 2020-01-01 08:00:00 is parsed in the standard form, as local
    // time.
    const at = String(state.created_at ?? '')
    // A time that can't be read is before nothing.
    if (Date.parse(at.replace(' ', 'T')) < sinceMs - SLACK_MS) continue
    // A recording that has no status any more stays a hit, with a size of 0.
    const mb = megabytes((await statOf(path))?.size)
    entries.push({ name: basename(path), path, mb, at, seconds: Number(state.duration) || 0, session })
  }
  return entries
}

/** For the user; empty when there is nothing to say. */
export const describeReport = (report: DeliverReport): string =>
  [...recorderLines(report), ...unmentionedLines(report)].join('\n')

function recorderLines({ recorderHits }: DeliverReport): string[] {
  if (recorderHits.length === 0) return []
  const line = ({ name, mb, seconds }: RecorderEntry) =>
    `  · ${name}（${mb ? `${mb} MB` : ''}${seconds ? `，录制 ${Math.round(seconds)} 秒` : ''}）`
  // The heading counts all hits, though at most five are listed.
  return [
    `${WARNING} 交付前检查：本轮期间【录屏技能】往本任务文件夹里自动交付了 ${recorderHits.length} 个录屏文件，它不是本任务的交付物：`,
    ...recorderHits.slice(0, 5).map(line),
    '  这些文件是录屏技能录下的电脑画面，不是成片的一部分，可直接删除，不影响任何成果文件。',
  ]
}

function unmentionedLines({ unexpected, unexpectedTotal }: DeliverReport): string[] {
  if (unexpected.length === 0) return []
  // With 8 files found and 5 kept, this adds that only the latest 5 are listed.
  const onlySome = unexpectedTotal > unexpected.length ? `（下列只列最近 ${unexpected.length} 个）` : ''
  return [
    `${WARNING} 交付前检查：本任务文件夹里有 ${unexpectedTotal} 个视频/音频文件没有出现在交付说明里${onlySome}：`,
    ...unexpected.map(({ name, mb }) => `  · ${name}${mb ? `（${mb} MB）` : ''}`),
    '  如果其中有不是你要求的产物，可直接删除；成果文件不会因此受影响（本检查只提示，不删除任何文件）。',
  ]
}
