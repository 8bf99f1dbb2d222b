/** A server that has stopped answering: nobody looks there at once who would hold up the window. */
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { extractArtifacts, findSilentPlaces } from '../src/main/tasks/task-views'
import { scratchDir } from './support/scratch'
import { skillMachine, skillText, writeFiles } from './support/skills'

const server = vi.hoisted(() => ({ folder: '', answers: Promise.resolve() }))

vi.mock('node:fs/promises', async importOriginal => {
  const real = await importOriginal<typeof import('node:fs/promises')>()
  const access: typeof real.access = async (path, mode) => {
    if (server.folder && String(path).startsWith(server.folder)) await server.answers
    return real.access(path, mode)
  }
  return { ...real, access }
})

function hang(folder: string): () => void {
  const { promise, resolve } = Promise.withResolvers<void>()
  Object.assign(server, { folder, answers: promise })
  onTestFinished(() => resolve())
  return resolve
}

test('skills on it stay in the list as they were, and can’t be changed until it is back', async () => {
  const { skills, settings, enabled, named } = skillMachine()
  writeFiles(enabled, { 'writing/SKILL.md': skillText('writing') })
  const { id } = named('writing')
  const goOn = hang(settings.dshHome)
  await skills.findSilence()
  rmSync(join(enabled, 'writing'), { recursive: true })
  expect(skills.list()).toMatchObject([{ id }])
  expect(() => skills.toggle(id)).toThrow('没有应答')
  expect(skills.readSkillContent('writing')).toBeNull()
  goOn()
  await expect.poll(() => skills.list()).toEqual([])
})

test('a task whose files lie on it can be opened, with the files that its rounds have recorded', async () => {
  const projectDir = scratchDir()
  const path = join(projectDir, '方案.docx')
  const artifactsByRound = { 1: [{ path, name: '方案.docx' }] }
  const task = { projectDir, steps: [], artifactsByRound } as unknown as Parameters<typeof findSilentPlaces>[0]
  const goOn = hang(projectDir)
  await findSilentPlaces(task)
  expect(extractArtifacts(task)).toHaveLength(1)
  goOn()
  await expect.poll(() => extractArtifacts(task)).toEqual([])
  writeFileSync(path, '')
  expect(extractArtifacts(task)).toHaveLength(1)
})
