/** The tools that a skill must call in order, and the tools that are made of its scripts and addresses. */

import { fieldsOf, parseJson } from '../json'
import type { ToolNode } from '.'

export const MAX_NODES = 20

export interface SkillToolConfig {
  skillName: string
  nodes: ToolNode[]
  updatedAt: number
}

export interface SkillToolView extends SkillToolConfig {
  /** Nothing was ever saved for the skill; it then has none of the counts. */
  isEmpty: boolean
  nodeCount?: number
  missingTools?: number
  toolNames?: string[]
}

export interface ScannedUrl {
  url: string
  line: number
  text: string
  kind: 'api' | 'doc' | 'unknown'
  looksApi: boolean
  /** One of the skill's tool nodes calls this interface already. */
  covered: boolean
}

export interface InterfaceScanResult {
  skillName: string
  found: ScannedUrl[]
  total?: number
  coveredCount?: number
  /** Empty, in place of the counts, when the skill has no text. */
  text?: ''
}

export interface ScriptToolsResult {
  ok: boolean
  skillName: string
  picked: number
  created: { name: string; id: string }[]
  updated: { name: string; id: string }[]
  failed: { rel: string; error: string }[]
}

export const piecesOf = (path: string): string[] => path.split(/[\\/]/).filter(Boolean)

export const withoutExtension = (path: string): string => path.replace(/\.[^./\\]+$/, '')

/** Libraries, tests and examples are no tools. In doubt a script is offered as one. */
export function isToolWorthy(rel: string): boolean {
  const pieces = piecesOf(rel)
  if (pieces.some(piece => /^(\.|((lib|test|demo|sample|example)s?|node_modules|__pycache__)$)/i.test(piece))) {
    return false
  }
  return !/^test_|_test$|^conftest$|(^|[_.-])(demo|sample|example|fixture)/i.test(withoutExtension(pieces.at(-1) ?? ''))
}

/** How the code of a tool that was made of a skill's script names both. By this line the tool is known again. */
export const fixingLine = (skill: string, script: string) => `const fixed = ${JSON.stringify({ skill, script })}`

const FIXED_SCRIPT = /^[ \t]*const fixed = (\{"skill":.*\})$/m

/** The skill and the script in it that a tool always runs, whichever they are. */
export function fixedScriptIn(code: string): { skill: string; script: string } | undefined {
  const { skill, script } = fieldsOf(parseJson(FIXED_SCRIPT.exec(code)?.[1] ?? ''))
  return typeof skill === 'string' && typeof script === 'string' ? { skill, script } : undefined
}
