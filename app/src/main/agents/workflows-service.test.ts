/*
 * Runs WorkflowsService on an in-memory store and checks what save keeps, refuses and hands back.
 * Tests mostly create a workflow through setUp, save over it by its id and then read it with get,
 * since the summaries from save and list carry no memory text. Files on disk appear only where a
 * memory file is given by its path.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { memoryCommon } from '../../../test/support/memory-common'
import { scratchDir } from '../../../test/support/scratch'
import type { WorkflowInput, WorkflowStep } from '../../shared/agents/workflows'
import { WorkflowsService } from './workflows-service'

/**
 * No such agent exists in these tests, and saving must still succeed, because steps are checked
 * for an id and not for what it leads to.
 */
const agentStep: WorkflowStep = { type: 'agent', agentId: 'not-on-this-machine' }

function setUp() {
  const common = memoryCommon()
  const workflows = new WorkflowsService(common)
  // Takes the last summary, as a new workflow goes to the end of the list.
  const create = (memoryFile?: WorkflowInput['memoryFile']) =>
    workflows.save({ name: 'Report', steps: [agentStep], memoryFile }).at(-1)!
  return { common, workflows, create }
}

test('a workflow survives a restart with steps as sent, and keeps id, place and creation time when edited', () => {
  const { common, workflows, create } = setUp()
  // The manual step carries an agentId that it doesn't need. It must come back too, as steps are
  // stored as sent.
  const steps: WorkflowStep[] = [agentStep, { type: 'manual', modelConfigId: 'm', stepName: 'Check', agentId: 'left' }]
  const [first] = workflows.save({ name: ' Weekly ', icon: '🧭🧭🧭', steps, memoryText: ' facts ' })
  create()
  // The new service reads the same store under another scope, so this shows both that the data was
  // stored and that scopes share it.
  common.scope = 'somebody-else'
  const restarted = new WorkflowsService(common)
  expect(restarted.list()[0]).toEqual({ ...first, name: 'Weekly', icon: '🧭🧭', steps, memoryText: 'facts' })

  // Editing the first of two shows that it keeps its place. No memory file is sent, which is why
  // the result has null.
  const edited = restarted.save({ id: first!.id, name: 'Monthly', steps: [agentStep] })
  expect(edited.map(({ name }) => name)).toEqual(['Monthly', 'Report'])
  expect(edited[0]).toMatchObject({ id: first!.id, createdAt: first!.createdAt, memoryFile: null })
})

describe('memory file', () => {
  // Columns are the title, the memory file sent with the edit, and what get answers afterwards.
  // Before each edit the workflow holds "facts.md" with the text "stored".
  test.each<[string, WorkflowInput['memoryFile'], { name: string; content: string } | null]>([
    ['sent by its name alone keeps its text', { name: 'facts.md' }, { name: 'facts.md', content: 'stored' }],
    ['sent with another bare name is empty', { name: 'other.md' }, { name: 'other.md', content: '' }],
    ['sent with a text is replaced', { name: 'facts.md', content: 'new' }, { name: 'facts.md', content: 'new' }],
    ['not sent is removed', undefined, null],
  ])('%s', (_what, memoryFile, expected) => {
    const { workflows, create } = setUp()
    const { id } = create({ name: 'facts.md', content: 'stored' })
    workflows.save({ id, name: 'Report', steps: [agentStep], memoryFile })
    expect(workflows.get(id)!.memoryFile).toEqual(expected)
  })

  test('in the encoding of Chinese Windows can be read', () => {
    const { workflows, create } = setUp()
    const path = join(scratchDir(), 'gbk.md')
    // Two bytes for each of the two characters in GBK.
    writeFileSync(path, Buffer.from([0xd4, 0xa4, 0xcb, 0xe3]))
    const { id } = create({ name: 'gbk.md', path })
    expect(workflows.get(id)!.memoryFile!.content).toBe('预算')
  })

  test('a long text is cut, and only get hands it out', () => {
    const { workflows, create } = setUp()
    const path = join(scratchDir(), 'long.md')
    // At three bytes each these are 240,000 bytes. The service reads the first 150,000, which hold
    // exactly the 50,000 characters expected. Text that is sent directly must be cut at the same
    // length.
    writeFileSync(path, '长'.repeat(80_000))
    for (const file of [{ path }, { content: '长'.repeat(80_000) }]) {
      const { id, memoryFile } = create({ name: 'LONG.MARKDOWN', ...file })
      expect(memoryFile).toEqual({ name: 'LONG.MARKDOWN' })
      expect(workflows.get(id)!.memoryFile!.content).toBe('长'.repeat(50_000))
    }
  })
})

// Each case spreads its wrong field over an otherwise valid edit of an existing workflow, so
// nothing else can cause the error.
test.each<[string, Partial<WorkflowInput>, string | RegExp]>([
  ['no name', { name: ' ' }, '多Agent编排名称不能为空'],
  ['no steps', { steps: [] }, '请至少添加一个执行步骤'],
  ['an agent step without agent', { steps: [agentStep, { type: 'agent', agentId: '' }] }, '步骤未选择 Agent'],
  ['a manual step without model', { steps: [{ type: 'manual', agentId: 'a' }] }, '手动组合步骤未选择模型'],
  ['a step of another type', { steps: [{ type: 'loop' } as never] }, '步骤类型无效'],
  ['a memory file that is no Markdown', { memoryFile: { name: 'a.txt', content: 'x' } }, /^记忆文件必须为 MD 格式/],
  ['a memory file that is gone', { memoryFile: { name: 'a.md', path: '/nowhere/a.md' } }, /ENOENT/],
])('refuses %s and changes nothing', (_what, wrong, message) => {
  const { workflows, create } = setUp()
  const { id } = create()
  // A copy, so the comparison below would notice a change to the stored workflow.
  const before = workflows.get(id)
  expect(() => workflows.save({ id, name: 'Changed', steps: [agentStep], ...wrong })).toThrow(message)
  expect(workflows.get(id)).toEqual(before)
})

test('what a caller does to its copy stays there', () => {
  const { workflows, create } = setUp()
  const { id } = create({ name: 'facts.md', content: 'stored' })
  // Emptying the steps of both copies must leave the stored ones alone.
  workflows.get(id)!.steps.length = 0
  workflows.list()[0]!.steps.length = 0
  expect(workflows.get(id)!.steps).toEqual([agentStep])
  // An unknown id is no error: the list comes back with its one workflow.
  expect(workflows.remove('unknown')).toHaveLength(1)
  expect(workflows.remove(id)).toEqual([])
})
