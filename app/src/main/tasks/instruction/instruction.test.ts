/*
 * Checks the instruction of a step by the text it comes to: which blocks are there, in which
 * order, and what is cut, replaced or left out. `build` fills in a request for a direct model with
 * file tools, and a test overrides what it is about. `skillDeps` and `kbDeps` stand in for skills
 * and knowledge bases, but the skills' folder is a real one, as scripts are looked for on the
 * disk. The texts of step boundaries are tested directly, without `build`.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { NO_TOOLS, runContext } from '../../../../test/support/standalone-step'
import type { AgentRecord } from '../../../shared/agents'
import type { ModelConfig } from '../../../shared/connections/chat-models'
import type { KbHit } from '../../../shared/knowledge/documents'
import type { StepTools } from '../bindings/step-tools'
import type { RunDependencies } from '../dependencies'
import type { StepPlan } from '../plans'
import { buildInstruction, type InstructionRequest } from './index'
import { stepBoundaryText } from './step-blocks'

/**
 * `buildInstruction` itself reads nothing but `standalone` of the model, so the cast leaves out
 * the rest.
 */
const DIRECT = { standalone: true } as ModelConfig
const BACKEND = { standalone: false } as ModelConfig
const AGENT = { name: '编写员', description: '写方案', memoryRules: '', memoryFiles: [] } as unknown as AgentRecord
const FILES: StepTools = { ...NO_TOOLS, files: true }

/**
 * The overrides are spread last, so an explicit null counts too: `modelConfig: null` means no
 * model, not the default one. Tests of limits set a smaller budget than these 20,000 tokens.
 */
const build = (request: Partial<InstructionRequest>, deps: Partial<RunDependencies> = {}) =>
  buildInstruction(runContext(deps), {
    agent: AGENT,
    modelConfig: DIRECT,
    tools: FILES,
    input: '写施工方案',
    kbEnabled: false,
    kbIds: [],
    budget: 20_000,
    memory: null,
    mainFile: null,
    outDir: '/out/task',
    ...request,
  })

/** The headings in the order in which they stand. */
const headings = (text: string) => [...text.matchAll(/^【([^】]+)】/gm)].map(([, heading]) => heading)

function skillDeps(...skills: { name: string; content: string; enabled?: boolean }[]): Partial<RunDependencies> {
  // Made once per call, so that a test can write scripts where the instruction will look for them.
  const home = scratchDir()
  return {
    skills: {
      // The id is the name, which lets tests put plain names into `skillIds`.
      list: () => skills.map(({ name, enabled = true }) => ({ id: name, name, enabled })) as never,
      // An unknown name gives null and an empty skill gives an empty text; the test of the three
      // skills needs both cases.
      readSkillContent: name => skills.find(skill => skill.name === name)?.content ?? null,
      awaited: () => [],
      dshSkillsDir: () => home,
      getSkillDirsForNames: () => [],
    },
  }
}

const hit = (rest: Partial<KbHit>): KbHit => ({ file: 'a.md', text: '正文', score: 0.5, ...rest })

const kbDeps = (...hits: KbHit[]): Partial<RunDependencies> => ({
  kb: {
    // Only `k` exists. Asking for `k` and `gone` gives one base for two ids, which counts as one
    // missing.
    rootsFor: ids => ids.filter(id => id === 'k').map(id => ({ id, name: '工艺库', root: 'D:\\资料\\Tessivar\\工艺' })),
    isClosed: () => false,
    // Query and ids are ignored: what is found depends on the hits given to `kbDeps` alone.
    search: async () => ({ hits, notes: [] }),
  },
})

test('what steps have in common stands before what changes from step to step', async () => {
  const skills = skillDeps({ name: 'writer', content: '---\nname: writer\n---\n按章节写。' })
  const deps = { ...skills, ...kbDeps(hit({})) }
  const tools = { ...FILES, skillIds: ['writer'] }
  const memory = { text: '先写大纲', file: null }
  const first = await build({ tools, kbEnabled: true, kbIds: ['k'], memory }, deps)
  // The first four headings are stable blocks, the others varying ones. Skills are added after the
  // search, because they get what is left of the budget, and still stand before its results.
  expect(headings(first.instruction)).toEqual([
    ...['角色设定', '平台身份与定位（重要）', '工具与文件生成说明（重要）', '已绑定技能'],
    ...['执行记忆（多Agent编排共享，本步骤及后续步骤必须严格遵循）', '本地知识库检索结果'],
    '本地知识库范围约束（最高优先级，覆盖技能说明/执行记忆/工作流描述里的一切相反说法）',
  ])
  // Another input and no hits, as in a later step of the same task; skills and memory stay the
  // same.
  const second = await build(
    { tools, kbEnabled: true, kbIds: ['k'], memory, input: '别的' },
    { ...skills, ...kbDeps() },
  )
  const prefix = first.instruction.slice(0, first.instruction.indexOf('【执行记忆'))
  // Makes sure that the shared beginning reaches as far as the skills; a shorter one would prove
  // little.
  expect(prefix).toContain('按章节写。')
  expect(second.instruction.startsWith(prefix)).toBe(true)
})

test.each([
  ['a direct model without anything', { tools: NO_TOOLS }, ['输出要求']],
  ['a direct model with tools', {}, ['工具与文件生成说明（重要）']],
  ['the agent backend', { modelConfig: BACKEND }, ['文件输出约束（重要）', '本环境工具使用说明（重要）']],
  ['no model at all', { modelConfig: null }, []],
] satisfies [string, Partial<InstructionRequest>, string[]][])(
  '%s is told about its tools',
  async (_what, request, expected) => {
    // The first two headings, role and identity, are there in every case and are dropped.
    expect(headings((await build(request)).instruction).slice(2)).toEqual(expected)
  },
)

test('only tools that the step really has are described', async () => {
  const describe = {
    describeForAgent: (tools: { name: string }[]) => `【本 Agent 绑定的工具（Tool）】${tools[0]!.name}`,
  }
  const boundTools = [{ id: 't', name: '算量', fnName: 'tool_a', enabled: true }]
  const custom = await build({ tools: { ...FILES, boundTools: boundTools as never } }, { tools: describe as never })
  expect(custom.instruction).toContain('\n【本 Agent 绑定的工具（Tool）】算量\n')

  const mcpPlugins = [{ kind: 'mcp' as const, id: 'm', name: '地图' }]
  const { instruction } = await build({ tools: { ...NO_TOOLS, mcpPlugins } })
  expect(instruction).toContain('- MCP 工具：你绑定了 MCP 插件「地图」')
  // The step has a plug-in but no file tools, so it must not hear of one that it can't call.
  expect(instruction).not.toContain('save_file')
})

test('a picture service comes with its workflow, for agents that search', async () => {
  const http = { kind: 'http' as const, id: 'h', name: '图片库', baseUrl: 'http://127.0.0.1:9' }
  const searcher = { ...AGENT, name: '图片处理师' }
  const { instruction } = await build({ agent: searcher, tools: { ...FILES, services: [http] } })
  // Dropped are role, identity and tools. The service blocks are stable and so precede the two on
  // input, though those are added earlier.
  expect(headings(instruction).slice(3)).toEqual([
    '外部 HTTP 服务调用',
    '本步图片获取作业流程（覆盖一切冲突说法，必须严格执行）',
    '本步输入依据（图片职责步骤专用，覆盖一切冲突说法）',
    '本地知识库只是文字资料库，与本步无关',
  ])
  expect(instruction).toContain(`把图片复制到 ${join('/out/task', '图片')}，`)
  // The mark of an expired folder speaks of searching, which makes nobody a searcher.
  for (const agent of [AGENT, { ...AGENT, description: '资料在 D:/Tessivar/方案库' }]) {
    expect((await build({ agent, tools: { ...FILES, services: [http] } })).instruction).not.toContain(
      '本步图片获取作业流程',
    )
  }
})

test('hits share the budget, name their source and bring their section once', async () => {
  // Both hits share this section of 6000 characters, which must be printed once. With the first
  // hit's own 6000, it is far more than the budget of 3000 tokens lets through.
  const parent = { heading: '二', path: ['一', '二'], text: '上文'.repeat(3000) }
  const long = '字'.repeat(6000)
  const result = await build(
    { kbEnabled: true, kbIds: ['k', 'gone'], budget: 3000 },
    {
      ...kbDeps(
        hit({
          text: long,
          parent,
          scoreType: '向量相似度',
          vecScore: 0.81,
          kbName: '工艺库',
          headingPath: ['一', '二'],
        }),
        hit({ text: 'b\n  c', parent, score: 7, scoreType: '关键词相关度', vecScore: 0.2 }),
      ),
    },
  )
  // The kind of score decides which number is shown: here 0.81 and not the default 0.5, for the
  // second hit 7 and not 0.2.
  expect(result.instruction).toContain('[1] 【工艺库】来源文件：a.md（向量相似度 0.81）\n所属章节：一 / 二\n字字')
  expect(result.instruction).toContain('[2] 来源文件：a.md（关键词相关度 7）\nb\n  c')
  expect(result.instruction.match(/〔父\d〕.*/g)).toEqual(['〔父1〕a.md 的章节「一 / 二」：'])
  expect(result.instruction.length).toBeLessThan(6000)
  expect(result).toMatchObject({ kbUsed: true, kbRoot: 'D:\\资料\\Tessivar\\工艺' })
  expect(result.kbHits[1]).toMatchObject({ text: 'b\n  c', score: 7, parent: { path: ['一', '二'] } })
  // What is kept for the user isn't cut like the instruction: the hit stays whole at 6000
  // characters, and only its section is shortened to 300.
  expect([result.kbHits[0]!.text.length, result.kbHits[0]!.parent?.text.length]).toEqual([6000, 300])
})

test.each([
  ['none is selected', { kbEnabled: true }, '【尚未配置】', { kbUsed: false, kbRoot: '' }],
  ['nothing is found', { kbEnabled: true, kbIds: ['k'] }, '本次检索未命中相关内容。', { kbUsed: true }],
])('knowledge bases are on, but %s', async (_what, request, text, expected) => {
  // Without a base there is no search and `kbUsed` is false; a search that finds nothing still
  // counts as one.
  const result = await build(request, kbDeps())
  expect(result.instruction).toContain(text)
  expect(result).toMatchObject({ ...expected, kbHits: [] })
})

test.each([
  [true, '请改用下方检索结果'],
  [false, '不要读取或引用'],
])(
  'folders of the older tool are marked as expired, except those that the user has selected (searched: %s)',
  async (kbEnabled, advice) => {
    // Three paths: one of the older tool, one inside the selected base though written with other
    // slashes and case, and one of a skill. Only the first is replaced.
    const text =
      '资料在 D:\\Tessivar\\工艺库\\a.docx。另见 d:/资料/tessivar/工艺/b，技能在 D:\\Tessivar\\skills\\x\\run.py'
    const { instruction } = await build({ memory: { text, file: null }, kbEnabled, kbIds: ['k'] }, kbDeps())
    expect(instruction).toContain(
      `资料在 \u26A0\uFE0F（历史资料库路径，已失效：本机知识库目录以软件「设置 → 本地知识库」为准，${advice}）。另见 d:/资料/tessivar/工艺/b，技能在 D:\\Tessivar\\skills\\x\\run.py`,
    )
  },
)

test('at most three skills come along, each with the scripts and paths of this machine', async () => {
  const former = 'C:\\Users\\me\\.tessivar\\skills'
  const deps = skillDeps(
    { name: 'off', content: '不用', enabled: false },
    { name: 'gen', content: `---\na: b\n---\n运行 ${former}\\gen\\scripts\\run.py，不是 ${former}\\general\\run.py` },
    { name: 'empty', content: '' },
    ...['two', 'three', 'four'].map(name => ({ name, content: `${name}。` })),
  )
  const home = join(deps.skills!.dshSkillsDir(), 'gen')
  for (const file of [
    'scripts/run.py',
    'scripts/bin/x.CMD',
    'tools/no.py',
    'scripts/__pycache__/no.py',
    '.hidden.js',
    'read.txt',
  ]) {
    // The `..` takes the file name off again, which leaves the folder to be made.
    mkdirSync(join(home, file, '..'), { recursive: true })
    writeFileSync(join(home, file), '')
  }
  const skillIds = ['off', 'gen', 'empty', 'gone', 'two', 'three', 'four']
  const { instruction } = await build({ tools: { ...FILES, skillIds } }, deps)
  // Disabled, empty and unknown skills take none of the three places; `four` comes too late.
  expect([...instruction.matchAll(/技能「(\w+)」说明/g)].map(([, name]) => name)).toEqual(['gen', 'two', 'three'])
  // Only the whole folder name counts: `general` begins with `gen` but keeps its old path.
  expect(instruction).toContain(`说明：运行 ${home}\\scripts\\run.py，不是 ${former}\\general\\run.py\n`)
  // Of the six files two are listed, and the ending may be in capitals. The bracket closes the
  // list, so it follows the last script.
  expect(instruction.match(/^ {2}- .*$/gm)?.toSorted()).toEqual([
    `  - ${join(home, 'scripts/bin/x.CMD')}`,
    `  - ${join(home, 'scripts/run.py')}）`,
  ])
  // The other blocks leave 500 tokens or fewer of these 600, too little for skills.
  const tight = await build({ tools: { ...FILES, skillIds }, budget: 600 }, deps)
  expect(tight.instruction).not.toContain('【已绑定技能】')
})

test('triple knowledge bases come with commands that use their ids', async () => {
  const tavrin = {
    rootDir: () => '',
    boundKbs: (ids: string[]) => ids.map(id => ({ id, name: `库${id}`, desc: '', entities: 3, triples: 5 })),
    cliPath: () => {
      // Without the script's path the instruction must still come about, with a placeholder for
      // the folder.
      throw new Error('no skill')
    },
  }
  const { instruction } = await build({ tools: { ...FILES, tvKbIds: ['7', '8'] } }, { tavrin })
  expect(instruction).toContain('  2) 「库8」（id：8）：实体 3 个 / 关系 5 条\n')
  expect(instruction).toContain(`run_script 执行脚本 ${join('<技能目录>', 'tavrin-cli.js')}，`)
  // With several bases, the sample commands take the id of the first.
  expect(instruction).toContain('- 检索实体：args = ["search","--kb","7","--q","<关键词>"]\n')
})

test('each step of a chain is told which steps are over and which are to come', () => {
  const plans = ['编写', '审核', '汇总'].map(agentName => ({ agentName }) as StepPlan)
  const [first, middle, last] = plans.map(({ agentName }, at) => stepBoundaryText('标书', plans, at, agentName))
  expect(first).toContain('后面的步骤（审核、汇总）')
  expect(first).not.toContain('均已完成')
  expect(middle).toMatch(/后面的步骤（汇总）.*前面的步骤（编写）均已完成/)
  expect(last).toMatch(/这是最后一步.*前面的步骤（编写、审核）均已完成/)
})

test('a document outside the task’s folder is the exception to its rules', async () => {
  const path = join(scratchDir(), '合同.txt')
  writeFileSync(path, '第一条')
  const told = async (outDir: string) => (await build({ mainFile: { path, mode: 'existing' }, outDir })).instruction
  expect(await told('/out/task')).toContain('唯一的例外是主载体文件本身')
  // Here the document's own folder is the output folder, so the rules already cover it.
  expect(await told(dirname(path))).not.toContain('唯一的例外')
})
