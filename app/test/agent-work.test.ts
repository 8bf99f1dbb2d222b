/** An agent with a skill turns an attached spreadsheet into a Word document. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { utils, write } from '@e965/xlsx'
import { expect, test, vi } from 'vitest'
import { readDocumentText } from '../src/main/documents/document-text'
import { callTools, startModelServer } from './support/model-server'
import { scratchDir } from './support/scratch'
import { taskRunner } from './support/task-runner'

// Hoisted code runs before the imports, so a module that reads PYTHON while it loads finds it set.
// A value that is already there stays; only a missing or empty one is filled in.
vi.hoisted(() => {
  process.env.PYTHON ||= '/usr/bin/python3'
})

const MAKE_REPORT = `
import json, sys
from docx import Document
rows = json.load(open(sys.argv[1], encoding="utf-8"))
report = Document()
for name, amount in rows:
    report.add_paragraph(f"{name}：{amount}")
report.save(sys.argv[2])
`

function reportSkill() {
  const home = scratchDir()
  const folder = join(home, 'report')
  mkdirSync(join(folder, 'scripts'), { recursive: true })
  writeFileSync(join(folder, 'scripts', 'make.py'), MAKE_REPORT)
  return {
    script: join(folder, 'scripts', 'make.py'),
    skills: {
      list: () => [{ id: 's1', name: 'report', enabled: true }] as never,
      readSkillContent: () => '先保存 JSON，再运行脚本生成报告。',
      awaited: () => [],
      dshSkillsDir: () => home,
      getSkillDirsForNames: () => [],
    },
  }
}

function spreadsheet(): string {
  const path = join(scratchDir(), '清单.xlsx')
  const book = utils.book_new()
  utils.book_append_sheet(book, utils.aoa_to_sheet([['钢筋', 12.5]]), '材料')
  writeFileSync(path, write(book, { type: 'buffer' }))
  return path
}

test('an attached spreadsheet becomes a Word document by way of a skill’s script', async () => {
  const { script, skills } = reportSkill()
  const path = spreadsheet()
  // The first answer holds two calls whose order matters: the script opens the plan.json that the
  // call before it saves. The second answer ends the task.
  await using server = await startModelServer([
    [
      ...callTools(
        ['save_file', { path: 'plan.json', content: '[["钢筋", 12.5]]' }],
        ['run_script', { script, args: ['plan.json', '材料报告.docx'] }],
      ),
    ],
    '报告已生成。',
  ])
  const agent = {
    id: 'a1',
    name: '报告员',
    description: '',
    modelConfigId: 'm1',
    skillIds: ['s1'],
    pluginIds: [],
    toolIds: [],
  }
  const runner = taskRunner({ baseURL: server.baseURL, agents: [agent], deps: { skills } })
  const task = await runner.finish({ mode: 'single', agentIds: ['a1'], attachments: [{ name: '清单.xlsx', path }] })

  expect(task).toMatchObject({ status: 'done', error: '', finalText: '报告已生成。' })
  // The first request shows what the model knew before it did anything: the script's full path
  // from the skill, and the sheet as text, with its name above and a tab between the cells.
  const [system, user] = server.requests[0]!.body.messages
  expect(system!.content).toContain(`  - ${script}）`)
  expect(user!.content).toContain('【工作表：材料】\n钢筋\t12.5')
  const report = task.artifacts.find(({ name }) => name === '材料报告.docx')
  // Sorted, so the order in which files were noticed doesn't matter. The plan counts as an
  // artifact too.
  expect(task.artifacts.map(({ name }) => name).toSorted()).toEqual(['plan.json', '材料报告.docx'])
  // One row makes one paragraph, and the reader ends it with two line breaks.
  expect(await readDocumentText('docx', report!.path)).toBe('钢筋：12.5\n\n')
})
