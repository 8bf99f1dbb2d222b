/*
 * Checks what the health report says of a skill folder: its structure, the files its text mentions
 * and the Python modules it imports. The first test goes through a real install and waits for the
 * emitted report, while the others call `checkHealth` or `probePythonDeps` directly. Which Python
 * gets asked depends on the `PYTHON` variable, which is stubbed before each test and restored
 * after it.
 */
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { scratchDir } from '../../../test/support/scratch'
import { skillMachine, skillText, writeFiles } from '../../../test/support/skills'
import { checkHealth } from './health'
import { probePythonDeps } from './python-modules'

beforeEach(() => void vi.stubEnv('PYTHON', process.env.PYTHON || 'python3'))
afterEach(() => void vi.unstubAllEnvs())

test('after an install the page hears what is missing: scripts, files and Python modules', async () => {
  // An empty file on `PYTHONPATH` is enough for Python to find the module, so nothing has to be
  // installed.
  const installed = writeFiles(scratchDir(), { 'oltrane_present.py': '' })
  vi.stubEnv('PYTHONPATH', installed)
  const { skills, reports } = skillMachine()
  // The sentence "from the results, import what you need" looks like an import but must add no
  // module. `own` counts as brought along because a folder has that name, and `from . import y`
  // names no module at all.
  const source = writeFiles(scratchDir(), {
    'SKILL.md': `${skillText('report')}Run \`scripts/run.py\`, ./scripts/gone.sh and scripts\\rules.json.
from the results, import what you need
from oltrane_missing.deep import thing
`,
    'scripts/run.py':
      'import json, os\nimport oltrane_present as p\n  from helper import x\nimport own.part\nfrom . import y',
    'scripts/helper.py': '\uFEFFimport win32com.client\n',
    'scripts/rules.json': '{}',
    'scripts/own/deep/part.py': '',
  })
  await skills.installFromDir(source)
  // The report may arrive after the install has resolved.
  await vi.waitFor(() => expect(reports).toHaveLength(1))
  // `missing` is compared exactly: modules from scripts come before those from the text. The order
  // of `helper` and `own` is left open.
  expect(reports[0]).toEqual({
    name: 'report',
    ok: false,
    stage: 'health',
    structure: [
      { ok: true, label: 'SKILL.md 存在' },
      { ok: true, label: 'frontmatter 合法（技能名：report）' },
      { ok: true, label: 'scripts 目录存在（共 3 个脚本/资源文件）' },
      { ok: true, label: expect.stringMatching(/^已识别技能自带模块：(helper、own|own、helper)（随包脚本/) },
    ],
    refs: [
      { ref: 'scripts/run.py', found: true },
      { ref: 'scripts/gone.sh', found: false },
      { ref: 'scripts\\rules.json', found: true },
    ],
    python: {
      checked: true,
      pythonPath: process.env.PYTHON,
      version: expect.stringMatching(/^3\.\d+/),
      deps: expect.arrayContaining([{ mod: 'oltrane_present', pip: 'oltrane_present', found: true }]),
      missing: [
        { mod: 'win32com', pip: 'pywin32', found: false },
        { mod: 'oltrane_missing', pip: 'oltrane_missing', found: false },
      ],
      error: null,
      state: 'missing',
    },
    selfModules: expect.arrayContaining(['helper', 'own']),
  })
})

describe('Python', () => {
  const folder = () => writeFiles(scratchDir(), { 'SKILL.md': skillText('a'), 'a.py': 'import numpy' })

  test('is not asked when nothing needs it', async () => {
    // If this Python were asked, the report would hold an error instead of null.
    vi.stubEnv('PYTHON', '/nowhere/python')
    const dir = writeFiles(scratchDir(), { 'SKILL.md': skillText('a'), 'a.py': 'import json' })
    expect(await checkHealth('a', dir)).toMatchObject({ ok: true, python: null })
  })

  test.each([
    ['is missing', undefined, /^这里需要 Python/],
    ['fails', 'echo broken >&2; exit 3', /exit 3）：broken/],
    ['says something else', 'echo hello', /^解析 Python 探测结果失败/],
  ])('that %s is part of the report', async (_what, script, error) => {
    const python = join(scratchDir(), 'python')
    // Without a script the path stays empty, which is the case of a missing Python. Otherwise a
    // shell script plays its part and must be made executable.
    if (script) {
      writeFiles(join(python, '..'), { python: `#!/bin/sh\n${script}\n` })
      chmodSync(python, 0o755)
    }
    vi.stubEnv('PYTHON', python)
    // Even when the probe fails, the module it was asked about is listed as missing.
    expect(await checkHealth('a', folder())).toMatchObject({
      ok: false,
      python: { state: 'error', error: expect.stringMatching(error), missing: [{ mod: 'numpy', pip: 'numpy' }] },
    })
  })
})

test('a folder without a valid text is not healthy', async () => {
  const dir = writeFiles(scratchDir(), { 'notes.txt': '' })
  // Arrays must match in length: without `SKILL.md` there is no entry on its front matter, so two
  // remain instead of three.
  expect(await checkHealth('a', dir)).toMatchObject({ ok: false, structure: [{ ok: false }, { ok: true }] })
  writeFiles(dir, { 'SKILL.md': skillText('Not Valid') })
  expect(await checkHealth('a', dir)).toMatchObject({
    ok: false,
    structure: [{ ok: true }, { ok: false }, { ok: true }],
  })
})

// The second path lies below a file instead of a folder, so the start fails in another way than
// for a missing program.
test.each([
  ['/nowhere/python', '这里需要 Python，但这台电脑上没有找到'],
  [`${process.execPath}/python`, `无法启动 Python（${process.execPath}/python`],
])('a Python at %s that doesn’t start says so', async (python, message) => {
  vi.stubEnv('PYTHON', python)
  const { error } = await probePythonDeps(['docx']).finally(() => vi.unstubAllEnvs())
  expect(error).toContain(message)
})
