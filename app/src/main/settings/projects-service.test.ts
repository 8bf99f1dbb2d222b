/*
 * Runs ProjectsService on an in-memory store and real scratch folders, so both the list and the
 * disk can be checked. Creating, switching, deleting and resetting go through the public methods,
 * and a second service on the same store plays the part of a restart. The refusals are checked for
 * their messages, and bad names also for leaving no folder and no record behind.
 */
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { memoryCommon } from '../../../test/support/memory-common'
import { scratchDir } from '../../../test/support/scratch'
import { ProjectsService } from './projects-service'

test('projects are folders; one of them is current, also after a restart', () => {
  const common = memoryCommon()
  const baseDir = scratchDir()
  const projects = new ProjectsService(common)
  expect(projects.current()).toBeNull()

  const first = projects.create({ baseDir, name: ' 一号 ' }).projects[0]!
  const { projects: both, currentProjectId } = projects.create({ baseDir, name: '二号' })
  const second = both[1]!
  expect(first).toMatchObject({ name: '一号', dir: join(baseDir, '一号'), baseDir })
  expect(existsSync(first.dir)).toBe(true)
  expect(currentProjectId).toBe(second.id)

  projects.switchProject(first.id)
  // Only the store is shared with the first service, so the switch must have been saved to be seen
  // here.
  expect(new ProjectsService(common).current()).toEqual(first)
  expect(() => projects.switchProject('x')).toThrow('项目不存在')
  // The deleted project was the current one, so the first of those left takes its place.
  expect(projects.deleteProject(first.id)).toEqual({ projects: [second], currentProjectId: second.id })
  expect(projects.reset()).toEqual({ projects: [], currentProjectId: null })
  expect(existsSync(first.dir)).toBe(true)
})

// Two blanks are a non-empty string, so they pass the check for a missing name and fail only after
// trimming.
test.each(['  ', 'a/b', 'a\\b', 'a?', '..', '.', 'CON', 'a\nb'])(
  'the name %j is refused and nothing is created',
  name => {
    const baseDir = scratchDir()
    const projects = new ProjectsService(memoryCommon())
    expect(() => projects.create({ baseDir, name })).toThrow('项目名称包含非法字符')
    expect(readdirSync(baseDir)).toEqual([])
    expect(projects.list().projects).toEqual([])
  },
)

test('a folder that is a project already becomes the current one, and is listed once', () => {
  const baseDir = scratchDir()
  const projects = new ProjectsService(memoryCommon())
  const [first] = projects.create({ baseDir, name: '甲' }).projects
  projects.create({ baseDir, name: '乙' })
  // The trailing slash goes when the parent is resolved, so this is the first folder again. Its
  // record keeps its id and its place in the list.
  expect(projects.create({ baseDir: `${baseDir}/`, name: '甲' })).toMatchObject({
    projects: [first, { name: '乙' }],
    currentProjectId: first!.id,
  })
})

test('without a folder or a name there is no project', () => {
  const projects = new ProjectsService(memoryCommon())
  expect(() => projects.create()).toThrow('请选择文件夹并填写项目名称')
  expect(() => projects.create({ baseDir: '/none/here', name: 'a' })).toThrow('文件夹不存在：/none/here')
})
