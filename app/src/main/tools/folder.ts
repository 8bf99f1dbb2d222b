/** A tool's folder: its code with the last versions of it, further files, and `tool.json`, which people may edit. */
import { copyFileSync, existsSync, renameSync, rmSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isRecord, parseJson } from '../../shared/json'
import type { ToolDefinition, ToolRecord } from '../../shared/tools'
import { decodeText } from '../../system/encodings'
import { versionOf } from '../../system/file-version'
import { namesInSync, textInFile } from '../../system/lenient-files'
import { asText, ensureDir, localStamp } from '../../system/util'
import { replaceFile, replaceFiles } from '../../system/whole-files'
import { DEFAULT_ENTRY, httpOf, paramOf } from './validation'

const MANIFEST = 'tool.json'
const BACKUPS_KEPT = 3

/** What `tool.json` decides; the rest of a record comes from the store alone. */
const FILE_FIELDS = [
  'name',
  'desc',
  'params',
  'returns',
  'timeoutMs',
  'entry',
  'fnName',
  'runtime',
  'kind',
  'source',
  'http',
  'mcp',
  'needsImpl',
  'enabled',
] as const

export function withManifest(stored: ToolRecord, folder: string): ToolRecord {
  // Editors on Windows put a byte-order mark in front, or save in GBK.
  const manifest = parseJson(textInFile(join(folder, MANIFEST), decodeText))
  const edited =
    isRecord(manifest) && !isOutdated(manifest, stored, folder)
      ? FILE_FIELDS.filter(key => key in manifest).map(key => [key, manifest[key]])
      : []
  const tool: ToolRecord = { ...stored, ...Object.fromEntries(edited) }
  // No rule is held against what was written by hand, but everybody may rely on the kind of each value.
  return {
    ...tool,
    name: asText(tool.name),
    desc: asText(tool.desc),
    params: Array.isArray(tool.params) ? tool.params.filter(isRecord).map(paramOf) : [],
    returns: asText(tool.returns),
    entry: asText(tool.entry || DEFAULT_ENTRY),
    fnName: asText(tool.fnName),
    http: isRecord(tool.http) ? httpOf(tool.http) : null,
    needsImpl: Boolean(tool.needsImpl),
    enabled: tool.enabled !== false,
  }
}

/** When and how the file was last written. */
export function manifestStamp(folder: string): string {
  const found = statSync(join(folder, MANIFEST), { throwIfNoEntry: false })
  return found ? versionOf(found) : ''
}

/** Another program may have kept the file from being replaced. It still counts if somebody has edited it since. */
function isOutdated(manifest: Record<string, unknown>, { updatedAt }: ToolRecord, folder: string): boolean {
  const editedAt = statSync(join(folder, MANIFEST), { throwIfNoEntry: false })?.mtimeMs ?? 0
  return Number(manifest.updatedAt) < updatedAt && editedAt < updatedAt
}

/** For its owner's eyes only: the headers of an interface may hold a key. */
export function writeManifest(tool: ToolRecord, folder: string): void {
  const file = join(ensureDir(folder), MANIFEST)
  const present = textInFile(file, decodeText)
  // Somebody has forgotten a comma, and looks for what was written there.
  if (present.trim() && !isRecord(parseJson(present))) replaceFile(`${file}.bak`, present, 0o600)
  replaceFile(file, JSON.stringify(tool, null, 2), 0o600)
}

/** The tool's code and further files are replaced once `save` has stored its record. */
export function replaceCode(
  folder: string,
  entry: string,
  { code, files = [] }: Pick<ToolDefinition, 'code' | 'files'>,
  save: () => void,
): void {
  const texts = new Map<string, string>()
  if (code) texts.set(join(folder, entry), code)
  for (const file of files) {
    const path = asText(file?.path).replace(/^[/\\]+/, '')
    if (path && !path.includes('..')) texts.set(join(folder, path), asText(file.content))
  }
  for (const file of texts.keys()) ensureDir(dirname(file))
  const present = textInFile(join(folder, entry))
  if (code && present && present !== code) backUp(folder, entry)
  replaceFiles(texts, save)
}

function backUp(folder: string, entry: string): void {
  const stamp = localStamp(new Date(), '-')
  try {
    copyFileSync(join(folder, entry), join(folder, `${entry}.bak-${stamp}`))
    const backups = namesInSync(folder).filter(name => name.startsWith(`${entry}.bak-`) && /\d{8}-\d{6}$/.test(name))
    for (const name of backups.sort().slice(0, -BACKUPS_KEPT)) rmSync(join(folder, name))
  } catch {
    // The new code is saved all the same.
  }
}

/** Where it can't be moved, it is deleted. */
export function moveToTrash(folder: string): void {
  if (!existsSync(folder)) return
  try {
    renameSync(folder, `${folder}.trash-${Date.now()}`)
  } catch {
    rmSync(folder, { recursive: true, force: true })
  }
}
