/*
 * Tests what skills and flows do with tools: steps saved for a skill, flows exported as skills,
 * scripts turned into tools, and the scan of a text for addresses. Nearly every test starts from
 * its own flowServices, so none depends on what another has saved. The export tests mostly read
 * the Markdown that exportSkill returns, while taskWith runs a whole task and shows what the model
 * was told, offered and able to call. The script tests run the converted scripts and compare what
 * they print.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { addScript, connectModel, fixed, flowServices, links, node, toolNode } from '../../../../test/support/flows'
import { callTools } from '../../../../test/support/model-server'
import { skillText, writeFiles } from '../../../../test/support/skills'
import { isToolWorthy } from '../../../shared/flows/skill-tools'
import { scanText } from './scan'

type Services = ReturnType<typeof flowServices>

const install = ({ skills, folder }: Services, name: string, files = {}) =>
  skills.installFromDir(writeFiles(join(folder, name), { 'SKILL.md': skillText(name), ...files }))

/** Runs a task with this one skill, whose model calls these functions. Answers its first request. */
async function taskWith(services: Services, skillName: string, calls: string[]) {
  // The model's two answers are set beforehand: first it calls the given functions, then it says a
  // plain text, which ends the task.
  const server = await connectModel(services, [
    callTools(...calls.map((name): [string, object] => [name, { text: '甲' }])),
    '完成',
  ])
  const skillIds = services.skills.list().flatMap(({ id, name }) => (name === skillName ? id : []))
  const { id } = services.run.startTask({ mode: 'manual', message: '照技能做', skillIds })
  // startTask returns before the task is over. The requests and the audit below are complete only
  // once it is done.
  await expect.poll(() => services.run.listTasks().find(task => task.id === id)?.status).toBe('done')
  // The first request shows what the model knew before it had called anything.
  const { messages, tools } = server.requests[0]!.body
  // The two lists hold different names: functions has the function names that were offered, called
  // has the tool names of the calls that succeeded.
  return {
    text: messages.map(({ content }) => content).join('\n'),
    functions: tools.map((tool: { function: { name: string } }) => tool.function.name) as string[],
    called: services.tools.auditTail().flatMap(({ kind, name, ok }) => (kind === 'invoke' && ok ? name : [])),
  }
}

test('a task is told the steps whose tools are enabled, and can call them', async () => {
  const services = flowServices()
  const { skillTools, tools, echo } = services
  await install(services, 'kit')
  const [first, second] = ['first', 'second'].map(name => addScript(services, name, 'return 1'))
  const inputs = [{ param: 'text', from: 'node', nodeId: 'b' }, fixed('more', '乙')]
  // The blanks around the name are on purpose: the task finds these steps under "kit".
  skillTools.save(' kit ', [toolNode('a', first!.id), toolNode('b', second!.id), toolNode('c', echo.id, { inputs })])
  // Step c takes its text from node b, which this list lacks. The refused save must leave the
  // earlier steps alone, as the text below still has step 1 and step 3.
  expect(() => skillTools.save('kit', [toolNode('c', echo.id, { inputs })])).toThrow('引用的上游节点不存在')
  // Disabled after saving, so step 2 drops out of what the task is told. The numbers do not close
  // up: c stays step 3 and still speaks of the result of step 2.
  tools.setEnabled(second!.id, false)
  const { text, functions, called } = await taskWith(services, 'kit', [first!.fnName, echo.fnName])
  expect(text).toContain(
    `- 第1步 · a：调用工具 first（函数名 ${first!.fnName}）；无参数；这一步失败必须停下来。\n- 第3步 · c：调用工具 echo（函数名 ${echo.fnName}）；参数：text=第2步结果的 整个结果；more=固定值「乙」；`,
  )
  expect(text).toContain('④ 变量只在本技能这一轮内有效。')
  expect(functions).not.toContain(second!.fnName)
  expect(called.sort()).toEqual(['echo', 'first'])
})

test('an exported flow is a skill whose tools a task can call', async () => {
  const services = flowServices()
  const { flows, skills, echo } = services
  const off = addScript(services, 'off', 'return 1')
  // A bracket, a colon before a blank and a # all mean something in YAML, yet the description has
  // to come back from the list of skills as it was written.
  const desc = '[审] 步骤: 先读 # 再写'
  const { id } = flows.save({
    name: '评审',
    desc,
    nodes: [
      toolNode('a', echo.id, { inputs: [{ param: 'text', from: 'input' }] }),
      toolNode('b', off.id, { disabled: true }),
    ],
  })
  // Exported twice, because the second export has to replace the first: the match below allows
  // exactly one skill of this name.
  await flows.exportSkill(id)
  const { skillName, md } = await flows.exportSkill(id)
  expect(skillName).toBe(`flow-${id.slice(-4)}`)
  expect(skills.list().filter(({ name }) => name === skillName)).toMatchObject([{ description: desc }])
  expect(md).toContain(
    `- text\n\n## 执行顺序\n1. 调用工具「a」（函数名 ${echo.fnName}）：参数 text=用户输入的「text」\n2. 调用工具「b」（函数名 ${off.fnName}）：无参数（已禁用，跳过这一步）\n`,
  )
  // The Markdown still lists the disabled step with a note, but the task must not be offered its
  // tool.
  const { functions, called } = await taskWith(services, skillName, [echo.fnName])
  expect(functions).not.toContain(off.fnName)
  expect(called).toEqual(['echo'])
})

test('an exported flow says which step follows which', async () => {
  const { flows, echo } = flowServices()
  const ask = { prompt: '评审 {{item}}' }
  // The loop's body is judge, bad and note; each.done leads on to sum. Numbers follow the links
  // and not the list of nodes: loose stands seventh here but becomes step 9, since nothing leads
  // to it, and end becomes step 8.
  const { id } = flows.save({
    name: '评审',
    nodes: [
      toolNode('list', echo.id),
      node('each', 'loop', { list: '{{last}}', collect: 'all' }),
      node('judge', 'llm', ask),
      node('bad', 'branch', { cond: { left: '{{aiText}}', op: 'falsy' } }),
      toolNode('note', echo.id),
      toolNode('sum', echo.id),
      toolNode('loose', echo.id),
      node('enough', 'branch', { cond: { left: '{{all}}' }, disabled: true }),
      toolNode('end', echo.id),
    ],
    edges: links('list>each', 'each>judge', 'judge>bad', 'bad>note', 'each.done>sum', 'sum>enough', 'enough>end'),
  })
  const { md } = await flows.exportSkill(id)
  const steps = md.split('\n').filter(line => /^\d\. (?:调|循|判)/.test(line))
  // The first part of a line, what the step does, is cut off, and the rest says where to go. A
  // line with one part only is kept whole, which is why some entries are patterns: step 1 is
  // followed by step 2 and needs no word about it.
  expect(steps.map(line => line.split('；').slice(1).join('；') || line)).toEqual([
    expect.stringMatching(/^1\. .*无参数$/),
    '循环体是第 3、4、5 步，每轮从第 3 步开始；全部轮次做完后接着到第 6 步',
    expect.stringMatching(/^3\. .*aiText）$/),
    '「是」接着到第 5 步；「否」这一轮做完，回到第 2 步',
    '这一轮做完，回到第 2 步',
    expect.stringMatching(/^6\. .*无参数$/),
    expect.stringMatching(/^7\. .*（已禁用，跳过这一步）$/),
    '到此结束',
    '没有连线通到这一步，不要执行',
  ])
})

test('an agent that follows an exported flow has every text whole, as the flow has it', async () => {
  const { flows, echo } = flowServices()
  // The fence, the table and the blank line inside the prompt would mean something to Markdown,
  // and the repeated sentence alone adds 360 characters. A prompt that was shortened, escaped or
  // put on one line would not pass.
  const prompt = `审阅第 {{序}} 份合同：{{合同}}\n\n${'逐条核对付款条款。'.repeat(40)}\n\`\`\`\n| 条款 | 结论 |\n\`\`\`\n最后只回答「合格」或「不合格」。`
  const system = '你是公司的法务。'
  const value = `尊敬的客户：${'您好。'.repeat(60)}此致敬礼`
  const { id } = flows.save({
    name: '审合同',
    nodes: [
      node('each', 'loop', { list: '{{合同们}}', itemVar: '合同', indexVar: '序', maxItems: 5 }),
      node('judge', 'llm', { prompt, system, format: 'json' }),
      node('letter', 'vars', { set: [{ name: '信', value }] }),
      toolNode('send', echo.id, { onError: 'continue', store: { file: { path: '信.txt', contentPath: 'text' } } }),
    ],
    edges: links('each>judge', 'judge>letter', 'letter>send'),
  })
  const { md } = await flows.exportSkill(id)
  // The line breaks on both sides make sure that the text stands by itself, with nothing before or
  // after it on its lines.
  for (const text of [prompt, system, value]) expect(md).toContain(`\n${text}\n`)
  // Takes loops, calls and variable steps. Calls of the model and of a tool begin with the same
  // character, so steps[1] is judge and steps[3] is send.
  const steps = md.split('\n').filter(line => /^\d\. [循调组]/.test(line))
  expect(steps[0]).toContain('；只处理前 5 项；每轮的当前项是 {{合同}}；每轮的序号是 {{序}}；')
  expect(steps[1]).toContain('；必须用下面「第 2 步的提示词」的全文；必须用下面「第 2 步的系统提示」的全文')
  expect(steps[3]).toContain('结果写入文件 信.txt（取 text）；失败就跳过，继续往下走')
})

test('in English mode a flow’s skill holds no word of Chinese', async () => {
  vi.stubEnv('QUOR_VANE_LANG', 'en')
  // Runs when an assertion fails too, so the English setting does not leak into other tests.
  onTestFinished(() => void vi.unstubAllEnvs())
  const { flows, echo } = flowServices()
  const { id } = flows.save({
    name: 'Review',
    nodes: [
      toolNode('read', echo.id, { inputs: [{ param: 'text', from: 'input' }], store: { vars: [{ name: 'all' }] } }),
      node('each', 'loop', { list: '{{all}}', itemVar: 'clause', indexVar: 'number', collect: 'notes', maxItems: 5 }),
      node('judge', 'llm', { prompt: 'Check {{clause}}. '.repeat(20), format: 'json' }),
      node('fine', 'branch', { cond: { left: '{{aiText}}', op: 'contains', right: 'fine' } }),
      node('letter', 'vars', { set: [{ name: 'copy', from: 'node', nodeId: 'read' }] }),
      toolNode('loose', echo.id, { disabled: true, onError: 'continue' }),
    ],
    edges: links('read>each', 'each>judge', 'judge>fine', 'each.done>letter'),
  })
  const { md } = await flows.exportSkill(id)
  // Covers Chinese punctuation, the common characters and the full-width forms, so even a single
  // comma or colon left over from the Chinese wording fails.
  expect(md).not.toMatch(/[\u3000-\u303f\u4e00-\u9fff\uff00-\uffef]/)
  expect(md).toContain(
    `1. Call the tool "read" (function ${echo.fnName}) with text=the user's input "text"; keep the result as the variable all\n`,
  )
  // Neither way out of the branch has a link, so both end the round and go back to the loop, step
  // 2. letter hangs on each.done and comes after the body as step 5.
  expect(md).toContain(
    '\n4. Decide: {{aiText}} contains fine → if so take "yes", otherwise "no"; ' +
      '"yes": the round ends here: back to step 2; "no": the round ends here: back to step 2\n' +
      '5. Set variables: copy=the whole result of step 1; end here\n',
  )
})

test('scripts of one name become a tool each, which runs that script alone', async () => {
  const services = flowServices()
  const { skillTools, tools } = services
  // Three of these scripts come down to the name "run", once the scripts folder and the extension
  // are gone. The fourth lies in a lib folder and is not worth a tool.
  await install(services, 'kit', {
    'run.py': 'print("top")',
    'scripts/run.py': 'print("python")',
    'scripts/run.js': 'console.log("node")',
    'scripts/lib/other.py': 'print("other")',
  })
  // The user's own tool already holds the plain name, so the numbers start at 2.
  const own = addScript(services, '技能脚本 kit · run', 'return "mine"')
  const { created } = await skillTools.programsToTools('kit', [])
  expect(created.map(({ name }) => name)).toEqual([2, 3, 4].map(count => `技能脚本 kit · run ${count}`))
  // Paths left undefined work like an empty list. The second run has to find the three tools again
  // and keep their ids and names.
  expect(await skillTools.programsToTools('kit', undefined)).toMatchObject({ created: [], updated: created })
  // Each call asks for another script. That "other" is missing from the output proves that the
  // fixed script wins.
  const results = await Promise.all(created.map(({ id }) => tools.test(id, { script: 'scripts/lib/other.py' })))
  expect(results.map(({ result }) => (result as { stdout: string }).stdout.trim()).sort()).toEqual([
    'node',
    'python',
    'top',
  ])
  expect((await tools.test(own.id)).result).toBe('mine')
})

test('a path with a blank that a flow fills in reaches a script as one argument', async () => {
  const services = flowServices()
  // The bar between the arguments shows where one ends and the next begins.
  await install(services, 'kit', { 'show.py': 'import sys\nprint("|".join(sys.argv[1:]))' })
  const { created } = await services.skillTools.programsToTools('kit', [])
  const shown = async (args: string) => {
    const inputs = [{ param: 'args', from: 'const', value: args }]
    const nodes = [toolNode('t', created[0]!.id, { inputs })]
    const { result } = await services.runOnce(nodes, [], { path: 'D:\\我的 文件\\a.json', line: '--in a --out b' })
    return (result as { stdout: string }).stdout.trim()
  }
  expect(await shown('--in {{ path }} --out="{{path}}/x"')).toBe(
    '--in|D:\\我的 文件\\a.json|--out=D:\\我的 文件\\a.json/x',
  )
  // A path that is the whole template stays one argument despite its blank, whereas the line of
  // options below is split into four.
  expect(await shown('{{path}}')).toBe('D:\\我的 文件\\a.json')
  expect(await shown('{{line}}')).toBe('--in|a|--out|b')
  // The number is above 2 to the power of 53, so reading it as a JavaScript number would change
  // its last digits. It must arrive digit for digit.
  expect(await shown('["--id", 1745678901234567891, "{{path}}"]')).toBe(
    '--id|1745678901234567891|D:\\我的 文件\\a.json',
  )
})

test('libraries, tests and examples are not worth a tool', () => {
  const paths = [
    'scripts\\lib\\kb.py',
    'Tests/x.py',
    'run_demo.py',
    'test_x.py',
    'x_test.py',
    'conftest.py',
    '.venv/a.py',
  ]
  // library/latest.py only begins like lib and test, so it has to pass: whole names count, not
  // their first letters.
  expect([...paths, 'library/latest.py'].filter(isToolWorthy)).toEqual(['library/latest.py'])
})

test('a scan tells interfaces from documents', () => {
  const text =
    '见 http://a.cn/x/api/list. 和（http://a.cn/g/setup.pdf）\r\n调用 https://b.cn/p，http://a.cn/x/api/list\nhttp://c.cn HTTP://d.cn'
  expect(scanText(text, ['https://b.cn']).map(({ url, line, kind, covered }) => [url, line, kind, covered])).toEqual([
    ['http://a.cn/x/api/list', 1, 'api', false],
    ['http://a.cn/g/setup.pdf', 1, 'doc', false],
    ['https://b.cn/p', 2, 'api', true],
    ['http://c.cn', 3, 'unknown', false],
  ])
  // 25 different addresses go in and 20 come out: that is the limit for one scan.
  expect(scanText(Array.from({ length: 25 }, (_, index) => `http://a.cn/${index}`).join(' '), [])).toHaveLength(20)
})
