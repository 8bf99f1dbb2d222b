/*
 * Runs whole steps against a scripted model server and checks both what the step returns and what
 * it sent. Each script supplies the replies, either as a list or as a function of the request and
 * its index, so a test can cut an answer, refuse a request or call tools at a chosen moment. The
 * step appends answers and tool results to one conversation and sends it again with each request,
 * which is why many expectations read only the last request. Files and scripts are real ones in
 * the step's working directory.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  callTools,
  type ModelRequest,
  type Reply,
  type Script,
  startModelServer,
} from '../../../test/support/model-server'
import { NO_TOOLS, standaloneStep } from '../../../test/support/standalone-step'
import { tripleBases } from '../../../test/support/triples'

// Hoisted code runs before the imports are evaluated, so a module that reads these variables while
// loading already finds them. Set in the plain module body, they would come too late for that.
vi.hoisted(() => {
  process.env.DSH_AUTO_RESUME_WAIT_MS = '10'
  // An interpreter that the environment names is kept; the path is used only where the variable is
  // unset or empty.
  process.env.PYTHON ||= '/usr/bin/python3'
})

const FILES = { ...NO_TOOLS, files: true }

/** A step that can save files and run scripts, on a server that follows the script. */
async function stepWithTools(script: Script, options: Partial<Parameters<typeof standaloneStep>[0]> = {}) {
  const server = await startModelServer(script)
  // The caller's inputs are merged here and passed last below, otherwise options.inputs would
  // replace the merged object and drop FILES. The merge is shallow: a test that gives its own
  // tools replaces FILES whole and has to spread it again.
  const inputs = { tools: FILES, ...options.inputs }
  return {
    ...standaloneStep({ baseURL: server.baseURL, ...options, inputs }),
    requests: server.requests,
    [Symbol.asyncDispose]: server.close,
  }
}

/**
 * Gives the results in the order of their calls, over all rounds that the request repeats. A
 * folded result is plain text and no JSON, so this throws on a conversation in which something has
 * been folded.
 */
const resultsIn = ({ body }: ModelRequest): Record<string, unknown>[] =>
  body.messages.filter(({ role }) => role === 'tool').map(({ content }) => JSON.parse(content))

const save = (path: string, content = '甲') => callTools(['save_file', { path, content }])
/**
 * No function of this name is offered to the step, so this call fails each time, whatever its
 * arguments are.
 */
const READ = callTools(['read_file', { path: 'a.txt' }])

test('a step that has worked for hours still goes on after an interruption', async () => {
  // Only Date is faked. The clock's sums then jump with the set time, while its timers and the
  // server's traffic go on in real time.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  await using step = await stepWithTools(({ index }) => {
    // Eight complete answers each restart the step's clock. When the ninth is cut, 9 × 19 = 171
    // minutes have passed, but only the 19 since the last restart count, so the step may still
    // resume.
    vi.setSystemTime(Date.now() + 19 * 60_000)
    if (index < 8) return save(`${index}.txt`)
    return index === 8 ? ['一半', { cut: true }] : ['，全部完成']
  })
  expect(await step.run()).toMatch(/^一半，全部完成/)
})

test('carries out calls that arrive in interleaved pieces, and gives the model their real results', async () => {
  // The path is known only once the step has its working directory. The script's function reads
  // the variable when a request arrives, so it must be assigned before run() is called.
  let script = ''
  await using step = await stepWithTools(({ index }) => {
    const calls = callTools(
      ['save_file', { path: 'plan.json', content: '{"a":1}' }],
      ['run_script', { script, args: ['R&D', '3'] }],
    )
    const usage = { prompt_tokens: 5, completion_tokens: 2 }
    if (index === 0) return { pieces: ['先存计划。', ...calls, { usage }], chunkBytes: 40 }
    return ['完成', { usage: { prompt_tokens: 9, completion_tokens: 1 } }]
  })
  script = join(step.workDir, 'gen.py')
  writeFileSync(script, 'import sys\nprint(sys.argv[1:])\nsys.exit(int(sys.argv[2]))')

  expect(await step.run()).toBe('完成')
  expect(readFileSync(join(step.workDir, 'plan.json'), 'utf8')).toBe('{"a":1}')
  const [{ body: first }, { body: second }] = step.requests as [ModelRequest, ModelRequest]
  expect(first.tools.map((tool: { function: { name: string } }) => tool.function.name)).toEqual([
    'save_file',
    'run_script',
  ])
  expect(first).toMatchObject({ tool_choice: 'auto', stream: true, stream_options: { include_usage: true } })
  // The conversation only grows: system and user message stay as they were, and behind them come
  // the answer with both calls and then one result for each, matched by its id.
  expect(second.messages.slice(0, 2)).toEqual(first.messages)
  const [, , asked, saved, ran] = second.messages
  expect(asked).toMatchObject({ role: 'assistant', content: '先存计划。' })
  expect([saved!.tool_call_id, ran!.tool_call_id]).toEqual(asked!.tool_calls!.map(({ id }) => id))
  expect(JSON.parse(saved!.content)).toMatchObject({ success: true, path: join(step.workDir, 'plan.json') })
  // The script exits with its second argument, so exit code 3 shows that the arguments arrived in
  // order. The ampersand would split the command if a shell read it unquoted.
  expect(JSON.parse(ran!.content)).toMatchObject({ exitCode: 3, stdout: expect.stringContaining("['R&D', '3']") })
  // The sums of both requests: 5 + 9 and 2 + 1. No total was reported, so it is input plus output,
  // and because both usages came from the server nothing is marked as estimated.
  expect(step.step.tokens).toEqual({ input: 14, output: 3, total: 17, estimated: false })
  const shown = step.eventTypes().filter(type => type.startsWith('tool/'))
  // The second call begins only after the first has its result.
  expect(shown).toEqual(['tool/call', 'tool/result', 'tool/call', 'tool/result'])
})

test('an answer cut at its length limit still saves what arrived, and runs no half command', async () => {
  await using step = await stepWithTools([
    [
      ...callTools(
        ['save_file', { path: 'a.md', content: '甲' }],
        ['run_script', '{"script":"/x/gen.py","args":["--delete'],
        ['save_file', '{"path":"b.md","content":"第一章\\n第二'],
      ),
      { finish: 'length' },
    ],
    '接着写',
  ])
  expect(await step.run()).toBe('接着写')
  expect(readFileSync(join(step.workDir, 'b.md'), 'utf8')).toBe('第一章\n第二')
  const [, , asked] = step.requests[1]!.body.messages
  // The cut arguments go back as valid JSON, or parsing them here would throw. The middle call is
  // run_script, which has no path.
  expect(asked!.tool_calls!.map(call => JSON.parse(call.function.arguments).path)).toEqual(['a.md', undefined, 'b.md'])
  expect(resultsIn(step.requests[1]!).map(({ success }) => success)).toEqual([true, false, true])
  const salvaged = step.step.events.filter(({ type }) => type === 'tool/call-args-salvaged').at(-1)
  // The event lists the keys before the __salvaged mark is taken out. The arguments that go back
  // to the model don't carry that mark.
  expect(salvaged?.data.keys).toEqual(['path', 'content', '__salvaged'])
})

test('an answer that is interrupted is joined with its continuation', async () => {
  await using step = await stepWithTools([
    ['先存。', ...save('a.txt')],
    ['方案分三', { finish: 'length' }],
    ['章，第一', { cut: true }],
    '章是概况。',
  ])
  // Two interruptions, one by the length limit and one by a broken connection, make two resumes.
  // The words before the tool call aren't part of the answer, because its start moves behind them
  // when the calls are added.
  expect([await step.run(), step.step._autoResumeCount]).toEqual(['方案分三章，第一章是概况。', 2])
})

test('an interruption before the first word sends the same conversation again', async () => {
  await using step = await stepWithTools([save('a.txt'), [{ reasoning: '想' }, { cut: true }], '完成'])
  expect(await step.run()).toMatch(/^完成/)
  const [, interrupted, next] = step.requests.map(({ body }) => body.messages)
  // Thoughts alone count as nothing written. Without text of the model's to stand between them, a
  // second user message would follow the first or a tool's result, so no directive is added.
  expect(next).toEqual(interrupted)
})

// The last number is the count of requests: two that are answered, plus one refused in the first
// case and two in the second. The refusals come only once, so the second round already leaves out
// what was refused.
test.each([
  ['refuses stream_options', (body: ModelRequest['body']) => Boolean(body.stream_options), 3],
  ['doesn’t stream at all', (body: ModelRequest['body']) => Boolean(body.stream), 4],
])('serves an endpoint that %s', async (_what, isRefused, requests) => {
  const replies: Reply[] = [save('a.txt'), '完成']
  await using step = await stepWithTools(({ body }) =>
    isRefused(body) ? { status: 400, error: 'Unsupported parameter: stream' } : (replies.shift() ?? '多余'),
  )
  expect(await step.run()).toBe('完成')
  expect([step.requests.length, existsSync(join(step.workDir, 'a.txt'))]).toEqual([requests, true])
})

test('gives a model its thoughts back when it wants them', async () => {
  await using step = await stepWithTools(({ body, index }) => {
    if (index === 0) return [{ reasoning: '先存' }, ...save('a.txt')]
    return 'reasoning_content' in body.messages[2]!
      ? '完成'
      : { status: 400, error: 'Missing `reasoning_content` field' }
  })
  expect(await step.run()).toBe('完成')
  // The first request has no third message yet. The second leaves the thoughts out and is refused;
  // only the third carries them.
  expect(step.requests.map(({ body }) => Object(body.messages[2]).reasoning_content)).toEqual([
    undefined,
    undefined,
    '先存',
  ])
})

test('learns the window that an endpoint names, for this step and for later ones', async () => {
  const refusal = "This model's maximum context length is 9000 tokens. However, your prompt contains more."
  await using step = await stepWithTools(
    ({ body }) => (JSON.stringify(body).length > 20_000 ? { status: 400, error: refusal } : '完成'),
    { inputs: { tools: FILES, fullUser: '长'.repeat(200_000) } },
  )
  // More than fits at first sight goes out only when nothing is known of the window.
  step.context.ctxCache.set('test::m::0', 1_000_000)
  expect(await step.run()).toBe('完成')
  expect(step.requests).toHaveLength(2)
  expect(step.context.ctxCache.get('test::m::0')).toBe(9000)
})

// The refusal names the window that is already configured, so there is nothing to learn from it.
// As JSON each tab takes two characters, so the text has 12,000 × 6 = 72,000 and must shrink below
// the server's 40,000.
test('a request that is refused although it seems to fit is shortened too', async () => {
  const refusal = "This model's maximum context length is 32768 tokens."
  await using step = await stepWithTools(
    ({ body }) => (JSON.stringify(body).length > 40_000 ? { status: 400, error: refusal } : '完成'),
    { modelConfig: { contextWindow: 32_768 }, inputs: { fullUser: '12.5\t'.repeat(12_000) } },
  )
  expect(await step.run()).toBe('完成')
  expect(step.requests).toHaveLength(2)
})

test('a long conversation is folded before it reaches the window, and stays well-formed', async () => {
  const answers = 24
  await using step = await stepWithTools(
    ({ index }) => (index < answers ? save(`${index}.txt`, '字'.repeat(600)) : '完成'),
    { modelConfig: { contextWindow: 8000 } },
  )
  expect(await step.run()).toBe('完成')
  const { messages } = step.requests.at(-1)!.body
  // Folding replaces the content of old results but removes no message: system and user message,
  // then 24 pairs of call and result, make 50. Each call must keep its result.
  expect(messages).toHaveLength(2 + 2 * answers)
  for (const call of messages.flatMap(({ tool_calls }) => tool_calls ?? [])) {
    expect(JSON.parse(call.function.arguments)).toHaveProperty('path')
  }
  expect(messages[3]!.content).toMatch(/^\[较早轮次的工具结果已折叠：save_file 已执行/)
  expect(messages.at(-1)!.content).toMatch(/^{"success":true/)
})

test('a request that can’t fit is never sent', async () => {
  await using step = await stepWithTools(['多余'], {
    modelConfig: { contextWindow: 1500 },
    inputs: { tools: FILES, fullUser: '长'.repeat(9000) },
  })
  await expect(step.run()).rejects.toThrow(/^本步上下文已达该模型（m）窗口上限：约 \d+ token \/ 上限 1500 token，/)
  expect(step.requests).toHaveLength(0)
})

test('after the third identical failure a finished step can still answer; the next one ends it for good', async () => {
  const wrong = callTools(['save_file', { path: '/elsewhere/aborted.txt', content: '甲' }])
  // The warning is written into the third result only. A fourth identical failure would throw, but
  // the model answers instead.
  await using finished = await stepWithTools([wrong, wrong, wrong, '报告已写好。'])
  expect(await finished.run()).toBe('报告已写好。')
  const warnings = resultsIn(finished.requests.at(-1)!).map(({ warning }) => warning)
  expect(warnings).toEqual([undefined, undefined, expect.stringContaining('连续失败 3 次')])

  // The unknown function fails under a key of its own and doesn't reset the count, since only a
  // success clears it. The failures of save_file are thus numbers 1, 2, 3 and 4, and the fourth
  // ends the step before the last call of that answer.
  await using step = await stepWithTools([wrong, READ, wrong, wrong, [...wrong, ...READ], '多余'])
  await expect(step.run()).rejects.toThrow(/^已停止本步：「save_file」用完全相同的参数连续失败 4 次/)
  expect(step.requests).toHaveLength(5)
  const [, unknown] = resultsIn(step.requests[2]!)
  expect(unknown!.message).toMatch(/^未知工具「read_file」：.*本步可用工具：save_file \/ run_script。/)
})

test('the round limit ends the step after the resumes are used up', async () => {
  await using step = await stepWithTools(({ index }) => ['还在写', ...save(`${index}.txt`)], {
    deps: { getSettings: () => ({ maxToolRounds: 2 }) },
  })
  const output = await step.run()
  expect(output).toMatch(/^（⚠️ 任务执行到第 2 轮工具调用（共执行 8 次工具操作）时达到单步工具调用次数上限（2 次）/)
  expect(output).toMatch(/\n\n（模型最后说明：还在写）$/)
  // Eight requests with one call each are four stretches of two rounds: the first and three
  // resumes. Only then does the limit end the step.
  expect([step.step._roundLimitHit, step.requests.length]).toEqual([true, 8])
  expect(step.step._autoResumeNotes?.[0]).toContain('因本步工具调用达到单轮上限（2 次）')
})

test('older results are folded after as many rounds as the user has set', async () => {
  await using step = await stepWithTools(({ index }) => (index < 9 ? save(`${index}.txt`) : '完成'), {
    deps: { getSettings: () => ({ toolResultCompactAfter: 8 }) },
  })
  await step.run()
  const folded = step.requests.map(({ body }) => body.messages.filter(({ content }) => /^\[较早/.test(content)).length)
  // Request n carries n results. Eight are still sent in full; with the ninth the limit of 8 is
  // passed and the three oldest are folded at once, which leaves six.
  expect(folded).toEqual([0, 0, 0, 0, 0, 0, 0, 0, 0, 3])
})

test('a model without a last word answers with its last remark or result, never with the request', async () => {
  // Each script holds two empty answers, because a single one doesn't end the step, as the next
  // test shows.
  await using silent = await stepWithTools([[], []])
  expect(await silent.run()).toBe('（模型未输出文本）')
  await using remark = await stepWithTools([['已保存。', ...save('a.txt')], [], []])
  expect(await remark.run()).toBe('已保存。')
})

test('a model that falls silent in the middle of its work goes on with it', async () => {
  await using step = await stepWithTools([['先写甲。', ...save('a.txt')], [], save('b.txt'), '写好了'])
  expect(await step.run()).toBe('写好了')
  expect(existsSync(join(step.workDir, 'b.txt'))).toBe(true)
})

test('after a stop no call of that answer and no further request follows', async () => {
  await using step = await stepWithTools(({ index }) => [...save(`${index}.txt`), ...save('later.txt')])
  const push = step.context.pushStepEvent
  step.context.pushStepEvent = (of, task, event) => {
    push(of, task, event)
    // The stop comes while the first result is being reported. The next call checks for it before
    // anything else and throws, so the file of the second call isn't written.
    if (event.type === 'tool/result') step.stop()
  }
  await expect(step.run()).rejects.toMatchObject({ cancelled: true })
  expect([existsSync(join(step.workDir, 'later.txt')), step.requests.length]).toEqual([false, 1])
})

test('a step that inserts pictures runs the prepared script only', async () => {
  await using step = await stepWithTools(({ index }) => {
    if (index === 1) return '完成'
    return callTools(
      ['save_file', { path: 'x.py', content: '1' }],
      ['run_script', { script: join(step.workDir, 'other.py') }],
      ['run_script', { path: ` ${join(step.workDir, '_dsh_insert_images.py')}` }],
    )
  })
  const preset = join(step.workDir, '_dsh_insert_images.py')
  writeFileSync(preset, 'print("ok")')
  writeFileSync(join(step.workDir, 'other.py'), 'print("other")')
  // Set after the step exists, since the path of the prepared script depends on its working
  // directory.
  step.inputs.scriptPolicy = { preset }
  await step.run()
  const [saved, other, inserted] = resultsIn(step.requests[1]!)
  expect(saved!.message).toContain('禁止保存或新建任何文件')
  expect(other).toMatchObject({ success: false, exitCode: -1, message: expect.stringContaining(preset) })
  expect(inserted).toMatchObject({ success: true, stdout: expect.stringContaining('ok') })
})

test('of a result of megabytes the step records only the beginning', async () => {
  const tool = { id: 't', name: '查价', fnName: 'tool_price', enabled: true }
  const tools = {
    buildSchema: () => ({ type: 'function', function: { name: 'tool_price', description: '', parameters: {} } }),
    invoke: async () => ({ success: true, result: { price: 4200 }, raw: { rows: '钢'.repeat(3_000_000) } }),
  }
  await using step = await stepWithTools([callTools(['tool_price', {}]), '完成'], {
    deps: { tools: tools as never },
    inputs: { tools: { ...FILES, boundTools: [tool as never] } },
  })
  await step.run()
  const { data } = step.step.events.find(({ type }) => type === 'tool/result')!
  expect(data).toMatchObject({ success: true, result: { price: 4200 } })
  // Each member is cut by itself at 50,000 characters. The small ones keep their values and their
  // shape, while the huge one becomes a shortened text.
  expect(JSON.stringify(data).length).toBeLessThan(60_000)
})

test('a model reads all that a query of triples finds, page by page where they are very many', async () => {
  const point = (index: number) => `第${index}项：基坑周边两米内不得堆放材料，堆载不大于设计规定的限值，并每日巡查记录`
  const lines = (from: number, to: number, subject: string) =>
    Array.from({ length: to - from }, (_, at) => ({
      s: subject,
      p: '审核项',
      lit: point(from + at),
      source: '要点.docx',
    }))
  const { tavrin, kb } = await tripleBases()
  await tavrin.addTriples(kb.id, [...lines(0, 60, '深基坑'), ...lines(60, 1000, '脚手架')])
  const script = tavrin.cliPath()
  const ask = (...args: string[]) => callTools(['run_script', { script, args: ['triples', '--kb', kb.id, ...args] }])
  const skips: string[] = []
  await using step = await stepWithTools(
    ({ index, body }) => {
      if (index === 0) return ask('--q', '深基坑')
      // A result that has more to give names the number to skip to, and the model follows it. The
      // first query's result leads to the second query; after that, a result without such a number
      // ends the step.
      const skip = /--skip (\d+)/.exec(body.messages.at(-1)!.content)?.[1]
      if (index > 1 && !skip) return ['完成']
      if (skip) skips.push(skip)
      return ask('--q', '脚手架', ...(skip ? ['--skip', skip] : []))
    },
    { deps: { tavrin }, inputs: { tools: { ...FILES, tvKbIds: [kb.id] } } },
  )
  await step.run()
  const [few, ...pages] = resultsIn(step.requests.at(-1)!).map(({ stdout }) => String(stdout))
  // A point counts only when its line has come through to its last word, so one that was clipped
  // would be noticed.
  const pointsIn = (text: string) => [...text.matchAll(/第(\d+)项：[^\n]*记录/g)].map(([, index]) => Number(index))
  expect(pointsIn(few!)).toEqual(Array.from({ length: 60 }, (_, index) => index))
  // This leaves about four characters a line beside the text itself, too few to repeat subject,
  // predicate and source on every line.
  expect(few!.length).toBeLessThan(60 * (point(10).length + 4) + 100)
  expect(pages.length).toBe(skips.length + 1)
  // The pages together give items 60 to 999 in order, with no gap and no duplicate where one page
  // ends and the next begins.
  expect(pages.flatMap(pointsIn)).toEqual(Array.from({ length: 940 }, (_, index) => index + 60))
})

test('custom tools are offered with their own description; a stop neither waits for them nor forgets what had begun', async () => {
  const tool = { id: 't', name: '发送清单', fnName: 'tool_sum', enabled: true }
  const invoked: unknown[] = []
  const tools = {
    buildSchema: () => ({ type: 'function', function: { name: 'tool_sum', description: '', parameters: {} } }),
    invoke: async (_tool: unknown, params: unknown) => {
      invoked.push(params)
      // The second call never settles, so the step can only end if the stop breaks off the wait
      // for it.
      return invoked.length === 1 ? { success: true, sum: 3 } : new Promise(() => {})
    },
  }
  await using step = await stepWithTools(() => callTools(['tool_sum', { a: invoked.length }]), {
    deps: { tools: tools as never },
    inputs: { tools: { ...FILES, boundTools: [tool as never] } },
  })
  // Not awaited yet, so that the test can go on while the step runs. The expectation is attached
  // before the stop, so the rejection is handled when it comes.
  const stopped = expect(step.run()).rejects.toMatchObject({ cancelled: true })
  await vi.waitFor(() => expect(invoked).toEqual([{ a: 0 }, { a: 1 }]))
  expect(resultsIn(step.requests[1]!)).toEqual([{ success: true, sum: 3 }])
  step.stop()
  await stopped
  // The call that was under way stays recorded as begun: it may have taken effect outside, though
  // no result ever came.
  expect(step.step.outsideCalls).toMatchObject([{ state: 'done' }, { state: 'begun' }])
})
