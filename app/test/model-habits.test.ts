/** One whole road of each subject over models that behave as real ones do. What users get must be whole and true. */
import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { connectModel, flowServices } from './support/flows'
import { HABITS, type Habit, withHabits } from './support/model-habits'
import { callTools, type ModelRequest, type Script, startModelServer } from './support/model-server'
import { skillDevelopment } from './support/skill-development'
import { skillText } from './support/skills'
import { type Asked, json, linesOf, planOf, saves } from './support/team-models'
import { teamAtWork } from './support/team-round'
import { scriptOf } from './support/tools'

// Vitest runs this ahead of the imports, so the variable is set before any module of the
// application is loaded. As a plain statement it would come after them.
vi.hoisted(() => {
  process.env.DSH_AUTO_RESUME_WAIT_MS = '10'
})

/** So long that a cut falls into its middle. */
const textOn = (subject: string): string =>
  Array.from({ length: 30 }, (_, index) => `${subject}第 ${index + 1} 条：先"验收"，后浇筑。`).join('\n')

/**
 * What test.each spreads over a test: the name fills the %s in the title, the habits are the
 * second argument.
 */
type Row = [name: string, habits: Habit[]]

/** Each habit alone, and then all together. */
function allBut(...others: Habit[]): Row[] {
  // The excluded habits are missing from the single rows and from the combined one. With n habits
  // left there are n + 1 rows.
  const habits = HABITS.filter(habit => !others.includes(habit))
  return [...habits.map((habit): Row => [habit, [habit]]), ['does all of that', habits]]
}

/** The real services over a folder of the test, with one model. */
async function services(habits: Habit[], script: Script) {
  // The script passes through withHabits before it is connected, so every service here meets the
  // model with its habits. Only one is connected, and the first configuration is therefore its
  // own.
  const made = flowServices()
  await connectModel(made, withHabits(script, habits))
  return { ...made, modelId: made.models.list().configs[0]!.id }
}

/**
 * Serves both as the model's answers and as the expected files, so a lost or doubled line makes
 * the comparison fail. The quotation marks in each line must also survive being packed into JSON.
 */
const CHAPTERS = { 甲: textOn('模板'), 乙: textOn('钢筋') }

async function teamRound(habits: Habit[]) {
  const answers = {
    plan: planOf('甲 乙<甲'),
    甲: saves('甲.md', CHAPTERS.甲),
    乙: saves('乙.md', CHAPTERS.乙),
    lines: linesOf(Object.values(CHAPTERS).join()),
    // It can only merge what it was given.
    merge: ({ text }: Asked) => {
      // A chapter counts as given only when its whole text is in the request. One that was cut on
      // the way drops out of the merged document, and the comparison with both chapters fails.
      const given = Object.values(CHAPTERS).filter(chapter => text.includes(chapter))
      return json({ mergedDoc: given.join('\n\n'), verdict: 'delivered', summary: '都写完了' })
    },
  }
  const team = await teamAtWork(answers, {}, habits)
  const { status, finalFile } = await team.run('写一份说明')
  const { text = '' } = team
    .services()
    .teams.history(team.id)
    .findLast(({ kind }) => kind === 'final')!
  const folder = finalFile && dirname(finalFile)
  const files = folder ? Object.keys(CHAPTERS).map(name => join(folder, name, `${name}.md`)) : []
  const document = finalFile && readFileSync(finalFile, 'utf8')
  // Only those paths count that the round's final message names, so the user is told where each
  // chapter lies. Without a final file the list is empty from the start.
  return { status, document, files: files.filter(file => text.includes(file)) }
}

// The habit of claiming files is left out of all these tables. It can't lead to a whole result and
// has its own test at the end.
test.each(allBut('claims its files'))('a team’s round, with a model that %s', async (_name, habits) => {
  const { status, document, files } = await teamRound(habits)
  expect([status, document]).toEqual(['done', `${CHAPTERS.甲}\n\n${CHAPTERS.乙}\n`])
  expect(files.map(file => readFileSync(file, 'utf8'))).toEqual(Object.values(CHAPTERS))
})

test.each(allBut('calls everything twice', 'claims its files'))(
  'a flow’s plan and repair, with a model that %s',
  async (_name, habits) => {
    // Plan and repair differ only in the arguments of the second node. With {} the echo gets no
    // text and the trial run fails; with {{notice}} it gets what the first node wrote.
    const flowWith = (args: object) =>
      JSON.stringify({
        name: '交底',
        nodes: [
          { key: 'a', kind: 'llm', label: '写交底', prompt: '写一份交底', outputVar: 'notice' },
          { key: 'b', kind: 'tool', label: '存档', tool: 'echo', args, store: { kept: 'text' } },
        ],
        edges: [{ from: 'a', to: 'b' }],
      })
    const { flowAi, flows } = await services(habits, ({ body: { messages } }) => {
      // One model gets three kinds of request: the plan, the repair and the flow's own first node.
      // The evidence of failure is looked for first, so a repair that also quotes the description
      // isn't answered with the broken plan.
      const asked = messages.map(({ content }) => content).join()
      if (asked.includes('【试跑失败证据】')) return flowWith({ text: '{{notice}}' })
      return asked.includes('【用户描述的流程】') ? flowWith({}) : textOn('交底')
    })
    const { id } = flows.save(await flowAi.plan({ text: '写一份交底并存档' }))
    const repaired = await flowAi.repair({ id })
    expect(repaired).toMatchObject({ ok: true, fixed: true, result: { vars: { kept: textOn('交底') } } })
  },
)

test.each(allBut('misnames things', 'calls everything twice', 'claims its files'))(
  'a tool’s draft, with a model that %s',
  async (_name, habits) => {
    // JSON.stringify turns the thirty lines into one string literal, with its breaks and quotation
    // marks escaped. The doubled backslash leaves \n for the script; a single one would put a real
    // line break into its string.
    const code = scriptOf(`
  const { keyword } = params || {}
  if (!keyword) return { ok: false, error: "缺少参数 keyword" }
  return { ok: true, lines: [${JSON.stringify(textOn('说明'))}, keyword].join("\\n") }`)
    const params = [{ name: 'keyword', type: 'string', required: true }]
    const reply = JSON.stringify({ name: '查价', desc: '查材料价', params, code, note: '' })
    const { toolAi, tools, modelId } = await services(habits, () => reply)
    const draft = await toolAi.draft({ modelId, hint: '按关键词查材料价' })
    // The code must come out of the model's answer character for character. It is then installed
    // and run, which shows that it also works.
    expect(draft).toMatchObject({ code, problems: [] })
    const answer = await tools.invoke(tools.install(draft).id, { keyword: '水泥' })
    expect(answer).toMatchObject({ success: true, result: { lines: `${textOn('说明')}\n水泥` } })
  },
)

test.each(allBut('calls everything twice', 'claims its files'))(
  'an extraction, with a model that %s',
  async (_name, habits) => {
    // Numbered from 10 to 29, so that sorting as text keeps their order. With 1 to 20, 构件10 would
    // come before 构件2.
    const names = Array.from({ length: 20 }, (_, index) => `构件${index + 10}`)
    const reply = JSON.stringify(names.map(subject => ({ subject, predicate: '最大限值', object: '1.8m' })))
    const { tavrin, tavrinExtract, modelId } = await services(habits, () => reply)
    const { id } = await tavrin.create({ name: '工地' })
    tavrinExtract.start({ kbId: id, modelConfigId: modelId, text: textOn('构件') })
    // start returns while the job is still under way, so its counts can be read only after this.
    await vi.waitFor(() => expect(tavrinExtract.status().running).toBe(false))
    expect(tavrinExtract.status().job).toMatchObject({ status: 'done', created: names.length, errors: [] })
    const { rows } = tavrin.triples(id, { limit: 500 })
    expect(rows.map(({ sName }) => sName).toSorted()).toEqual(names)
  },
)

/**
 * The scripts keep no state. What has been done so far is read from the tool results that each
 * request carries, so a repeated or continued request gets a fitting answer.
 */
const resultsIn = ({ body: { messages } }: ModelRequest): string =>
  messages.flatMap(({ role, content }) => (role === 'tool' ? content : [])).join()

/**
 * Every line of the text gets its own #, or the script would be no valid Python.
 */
const SKILL = {
  'SKILL.md': `${skillText('demo')}\n${textOn('步骤')}\n`,
  'scripts/count.py': `# ${textOn('注释').replaceAll('\n', '\n# ')}\nprint(42)\n`,
}

async function developSkill(habits: Habit[]) {
  const script: Script = request => {
    const results = resultsIn(request)
    // Saves the first file whose confirmation isn't among the results yet, then the next, then
    // runs the script, and ends once an exit code has been reported.
    const missing = Object.entries(SKILL).find(([path]) => !results.includes(`已保存 ${path}`))
    if (missing) return callTools(['save_file', { path: join(development.dir, missing[0]), content: missing[1] }])
    if (results.includes('退出码')) return '技能已写好。'
    return callTools(['run_script', { script: join(development.dir, 'scripts', 'count.py') }])
  }
  await using server = await startModelServer(withHabits(script, habits))
  // The server comes first because its address is needed here. The script above uses `development`
  // nevertheless, as it runs only when a request arrives, and none does before finish().
  const development = skillDevelopment({ standalone: true, apiKey: 'sk-test', baseURL: server.baseURL })
  return { end: await development.finish(), dir: development.dir }
}

test.each(allBut('writes loose JSON', 'wraps its JSON', 'claims its files'))(
  'a skill’s development, with a model that %s',
  async (_name, habits) => {
    const { end, dir } = await developSkill(habits)
    expect(end).toMatchObject({ ok: true, name: 'demo', scriptCount: 1 })
    for (const [path, text] of Object.entries(SKILL)) expect(readFileSync(join(dir, path), 'utf8')).toBe(text)
  },
)

async function workWithTools(habits: Habit[]) {
  const { run, agents, modelId, echo } = await services(habits, request => {
    const results = resultsIn(request)
    if (!results.includes('4200')) return callTools(['tool_echo', { text: '钢筋 4200' }])
    if (!results.includes('已保存：')) return callTools(['save_file', { path: '报告.md', content: textOn('报告') }])
    return textOn('汇报')
  })
  agents.save({ name: '助手', modelConfigId: modelId, toolIds: [echo.id], skillIds: ['writing'] })
  const { id } = run.startTask({ mode: 'single', agentIds: [agents.list()[0]!.id], message: '写一份报告' })
  await vi.waitFor(() => expect(run.getTask(id).endedAt).toBeTruthy())
  return run.getTask(id)
}

test.each(allBut('writes loose JSON', 'wraps its JSON', 'claims its files'))(
  'a task with tools, with a model that %s',
  async (_name, habits) => {
    const { status, finalText, artifacts } = await workWithTools(habits)
    // The platform adds how often it went on by itself.
    expect([status, finalText.split('\n\n（说明：')[0]]).toEqual(['done', textOn('汇报')])
    // Exactly one artifact with the whole text, even from a model that makes each call twice.
    expect(artifacts.map(({ path }) => readFileSync(path, 'utf8'))).toEqual([textOn('报告')])
  },
)

test('a chapter that is an answer, continued after a cut, stands alone in the team’s document', async () => {
  // The chapter is given as plain text, not through saves, so its two halves must be joined
  // without a seam. No merge is scripted: a single chapter is the document.
  const team = await teamAtWork({ plan: planOf('甲'), 甲: CHAPTERS.甲 }, {}, ['is cut short'])
  const { finalFile } = await team.run('写一份说明')
  expect(readFileSync(finalFile!, 'utf8')).toBe(`${CHAPTERS.甲}\n`)
})

test('a file that a model only claims to have saved is no result', async () => {
  const claims: Habit[] = ['claims its files']
  // It is asked for the file without which there is no skill, and writes that one.
  expect(await developSkill(claims)).toMatchObject({ end: { files: [{ path: 'SKILL.md' }] } })
  // The answers end as if all were done, but an artifact needs a file that was really saved.
  // Without one the team's round fails as well.
  expect(await workWithTools(claims)).toMatchObject({ artifacts: [] })
  expect(await teamRound(claims)).toMatchObject({ status: 'failed', document: null, files: [] })
})
