/** The block in the agent backend's profile that names the enabled plug-ins. The rest of that file belongs to others. */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { McpPlugin } from '../../../shared/connections/external'
import { writeWholeFile } from '../../../system/whole-files'

/** The backend's own client, which each entry configures. */
const ENTRY_NAME = '@deepseek-ai/dsh-mcp-client'

const markersOf = (product: string) =>
  [`# === ${product} MCP 管理区（自动生成，请勿手改）===`, `# === ${product} MCP 管理区结束 ===`] as const

const MARKERS = markersOf('Oltrane')
const EARLIER_MARKERS = markersOf('QuorvaneAgent')

export const profilePatchFile = (home: string): string => join(home, 'profiles', 'web', 'cordis.patch.yml')

export function writeBlock(file: string, plugins: readonly McpPlugin[]): Promise<void> {
  // As bytes: what others have written may be in any encoding.
  const bytes = bytesOf(file)
  const block = renderBlock(plugins)
  const place = placeOfBlock(bytes)
  const lineEnd = bytes.length === 0 || bytes.at(-1) === 0x0a ? '' : '\n'
  const parts = place
    ? [bytes.subarray(0, place[0]), Buffer.from(block), bytes.subarray(place[1])]
    : [bytes, Buffer.from(`${lineEnd}${block}\n`)]
  // It holds keys, so nobody else may read it.
  return writeWholeFile(file, Buffer.concat(parts), 0o600)
}

const bytesOf = (file: string): Buffer => (existsSync(file) ? readFileSync(file) : Buffer.alloc(0))

/** A marker without its partner is foreign text: an end belongs to the nearest start before it. */
function placeOfBlock(bytes: Buffer): [from: number, to: number] | undefined {
  for (const [start, end] of [MARKERS, EARLIER_MARKERS]) {
    const first = bytes.indexOf(start)
    const endAt = first < 0 ? -1 : bytes.indexOf(end, first)
    if (endAt >= 0) return [bytes.lastIndexOf(start, endAt), endAt + Buffer.byteLength(end)]
  }
  return undefined
}

function renderBlock(plugins: readonly McpPlugin[]): string {
  const taken = new Set<string>()
  const entries = plugins.flatMap(plugin => {
    const shortId = plugin.id.slice(0, 8).replace(/[^\w-]/g, '_')
    const wanted = plugin.name.replace(/[^\w-]/g, '_').slice(0, 32) || `plugin_${shortId}`
    const serverName = taken.has(wanted) ? `${wanted.slice(0, 23)}_${shortId}` : wanted
    taken.add(serverName)
    return [
      `    - id: mcp-${serverName}`,
      `      name: ${yamlScalar(ENTRY_NAME)}`,
      '      config:',
      ...Object.entries({ serverName, ...configOf(plugin) }).map(
        ([key, value]) => `        ${key}: ${yamlScalar(value)}`,
      ),
    ]
  })
  const lines = entries.length > 0 ? ['- insert:', ...entries] : ['# （无启用的 MCP 插件）']
  return [MARKERS[0], ...lines, MARKERS[1]].join('\n')
}

function configOf({ transport, command, args, env, cwd, url, headers }: McpPlugin): object {
  const filled = (optional: Record<string, string | object>) =>
    Object.fromEntries(Object.entries(optional).filter(([, value]) => Object.keys(value ?? '').length > 0))
  return transport === 'stdio'
    ? { transport, command, ...filled({ args, env, cwd }) }
    : { transport: 'streamable-http', url, ...filled({ headers }) }
}

/** Signs that JSON leaves as they are and YAML doesn't take, and the beginning of what would look like a marker. */
const TO_ESCAPE = /[\u007f-\u009f\u2028\u2029\ufeff]|#(?= ===)/g

function yamlScalar(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(yamlScalar).join(', ')}]`
  return JSON.stringify(value).replace(TO_ESCAPE, sign => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`)
}
