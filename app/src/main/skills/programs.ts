/**
 * The scripts and files that a skill's folder holds.
 */
import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { extname, join, relative } from 'node:path'
import type { SkillProgram, SkillProgramInventory } from '../../shared/skills'
import { entriesIn, isFolder } from '../../system/lenient-files'
import { SKIPPED_NAMES } from './folders'

const SCRIPT = /\.(py|ps1|bat|cmd|js|sh)$/i

/** Script files at any depth, in the order in which the folders list them. */
export const collectScriptFiles = async (folder: string): Promise<string[]> =>
  (await filesBelow(folder, name => SKIPPED_NAMES.has(name))).filter(path => SCRIPT.test(path))

/** A folder that is missing or can't be read holds nothing. */
async function filesBelow(folder: string, skip: (name: string) => boolean): Promise<string[]> {
  // Folders are read one after another, depth first, which keeps the listing order. A skipped name
  // prunes a whole folder, or drops a single file.
  const found: string[] = []
  for (const entry of await entriesIn(folder)) {
    if (skip(entry.name)) continue
    const path = join(folder, entry.name)
    if (entry.isDirectory()) found.push(...(await filesBelow(path, skip)))
    else found.push(path)
  }
  return found
}

/**
 * A missing folder is an answer, not a failure, hence ok with found false. byExt, hasLocalCommands
 * and needsPython are left out, so readers must cope without them.
 */
export const notFound = (skillName: string): SkillProgramInventory => ({
  ok: true,
  skillName,
  found: false,
  disabled: false,
  skillDir: '',
  programs: [],
  total: 0,
  hasScriptsDir: false,
  dataCount: 0,
  refCount: 0,
  msg: '本机还没同步到这个技能的目录（也可能已被删除）',
})

export async function takeInventory(
  skillName: string,
  skillDir: string,
  disabled: boolean,
): Promise<SkillProgramInventory> {
  // Files in the scripts folder come first, then paths in alphabetical order: scripts/z.py stands
  // before a.py, because 1 - 0 outweighs the comparison of names.
  const programs = (await Promise.all((await collectScriptFiles(skillDir)).map(path => describe(skillDir, path)))).sort(
    (a, b) => Number(b.inScripts) - Number(a.inScripts) || a.rel.localeCompare(b.rel),
  )
  const py = programs.filter(({ ext }) => ext === 'py').length
  const js = programs.filter(({ ext }) => ext === 'js').length
  // Whatever is neither py nor js counts as other: with a.py, b.js and c.sh, each of the three
  // numbers is 1. The manifest is only looked for, not read, so a broken one still sets
  // hasLocalCommands.
  return {
    ok: true,
    skillName,
    found: true,
    disabled,
    skillDir,
    hasScriptsDir: isFolder(join(skillDir, 'scripts')),
    programs,
    total: programs.length,
    byExt: { py, js, other: programs.length - py - js },
    dataCount: await countFiles(join(skillDir, 'data')),
    refCount: await countFiles(join(skillDir, 'references')),
    hasLocalCommands: existsSync(join(skillDir, 'local-commands.json')),
    needsPython: py > 0,
  }
}

async function describe(skillDir: string, path: string): Promise<SkillProgram> {
  const rel = relative(skillDir, path)
  // A file that vanished since the listing counts as 0 bytes; a rejection here would fail the
  // whole inventory through Promise.all.
  const bytes = await stat(path).then(
    status => status.size,
    () => 0,
  )
  // The extension is lowered so that X.PY is counted as py. The pattern is anchored, so
  // lib/scripts/a.py isn't in scripts.
  return { rel, abs: path, bytes, ext: extname(path).slice(1).toLowerCase(), inScripts: /^scripts[\\/]/i.test(rel) }
}

/** Names with an underscore in front are work in progress. */
const countFiles = async (folder: string): Promise<number> =>
  (await filesBelow(folder, name => name.startsWith('_') || name === 'node_modules')).length
