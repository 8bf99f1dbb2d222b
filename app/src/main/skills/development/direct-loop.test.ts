/*
 * Runs the self-driven model loop end to end against a local model server whose answers each test
 * scripts. `direct` ties the server to a development service; the reply callback sees a request
 * and the session's folder, and returns text, calls, a cut or an error. A test then starts or
 * finishes a session and checks the result, the recorded requests, the events told and the files
 * on disk. Whatever a session should find beforehand, such as an installed skill or a link, has to
 * be written after `direct` and before `finish` or `start`.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  callTools,
  type ModelRequest,
  type Piece,
  type Reply,
  startModelServer,
} from '../../../../test/support/model-server'
import { isRunning, pidIn } from '../../../../test/support/processes'
import { scratchDir } from '../../../../test/support/scratch'
import { skillDevelopment } from '../../../../test/support/skill-development'
import { skillText, writeFiles } from '../../../../test/support/skills'
import type { SkillDevResult } from '../../../shared/skills/development'
import { slugifyName } from '.'

// A PYTHON that is set and not empty wins over this default.
process.env.PYTHON ||= '/usr/bin/python3'

/**
 * Replies below put this key into their error texts, so that a test can check that it never shows
 * up in the events.
 */
const KEY = 'sk-very-secret'

/**
 * The server has to come first, because the service needs its address. The callback may still name
 * `development`, declared two lines later: it runs only when a request arrives, long after that
 * constant is set.
 */
async function direct(reply: (request: ModelRequest, dir: string) => Reply) {
  const server = await startModelServer(request => reply(request, development.dir))
  // Registered at once, so the server is closed even if the test fails.
  onTestFinished(server.close)
  const development = skillDevelopment({ baseURL: server.baseURL, apiKey: KEY, standalone: true })
  return { ...development, requests: server.requests }
}

/**
 * A function's name with its arguments. Where a test needs broken JSON it passes a string in place
 * of the object.
 */
const save = (dir: string, file: string, content: string): [string, object] => [
  'save_file',
  { path: join(dir, file), content },
]
const saveSkill = (dir: string) => callTools(save(dir, 'SKILL.md', skillText('demo')))
/**
 * Marks an answer as stopped by the output limit, which the loop answers with a request to go on.
 */
const LIMIT: Piece = { finish: 'length' }
/**
 * Each answer that carries this adds 11 tokens, so a total tells how many answers were counted: 22
 * means two, 44 means four.
 */
const usage: Piece = { usage: { prompt_tokens: 10, completion_tokens: 1 } }
/**
 * Reads the tool results out of the conversation that a request sends back, oldest first. It
 * parses whole JSON, so it works only for results that stay under the loop's length limit.
 */
const resultsIn = ({ body }: ModelRequest) =>
  body.messages.filter(({ role }) => role === 'tool').map(({ content }) => JSON.parse(content))

// Each refusal makes the client drop or add one thing, and what it has learnt holds for the later
// round too.
test('an endpoint that streams nothing and wants its thoughts back is served, in every round', async () => {
  const { finish, requests, told } = await direct(({ body }, dir) => {
    if (body.stream_options) return { status: 400, error: 'no stream_options' }
    if (body.stream) return { status: 422, error: 'no stream' }
    // Two messages, system and user, mean that this is still the first round; the assistant's turn
    // with its calls later stands at index 2.
    if (body.messages.length === 2) return [{ reasoning: '想' }, ...saveSkill(dir), usage]
    return 'reasoning_content' in body.messages[2]! ? ['好', '了', usage] : { status: 400, error: 'reasoning_content!' }
  })
  expect(await finish()).toMatchObject({ ok: true, name: 'demo', tokens: { input: 20, output: 2, total: 22 } })
  // One digit per request: 2 has both stream fields, 1 only `stream`, 0 neither. The third request
  // gets the calls, the fourth is refused for its missing `reasoning_content`, the fifth gets the
  // final text.
  expect(requests.map(({ body }) => Number('stream' in body) + Number('stream_options' in body)).join('')).toBe('21000')
  // The thought 想 isn't told, because reasoning is pushed only from an event stream.
  expect(told('delta')).toEqual([{ kind: 'text', text: '好了' }])
})

// Each attempt saves the script, counts 11 tokens and then meets the 504. The first attempt and
// three resumptions make eight requests and 44 tokens.
test('a gateway’s failure is resumed three times, from what is written', async () => {
  const { finish, requests, told } = await direct(({ body }, dir) =>
    body.messages.length === 2
      ? [...callTools(save(dir, 'scripts/a.py', 'print(41 + 1)')), usage]
      : { status: 504, error: 'upstream is gone' },
  )
  expect(await finish()).toMatchObject({
    cancelled: false,
    message: expect.stringMatching(/HTTP 504.*\n（提示/),
    tokens: { total: 44 },
  })
  expect(told('status').flatMap(({ text }) => text.match(/\d\/3/) ?? [])).toEqual(['1/3', '2/3', '3/3'])
  // A resumed attempt starts a new conversation, so the files already written have to be in its
  // system prompt. Only the two requests of the first attempt lack them.
  const knows = requests.map(({ body }) =>
    body.messages[0]!.content.includes('【scripts/a.py（已写出）】\nprint(41 + 1)'),
  )
  expect(knows).toEqual([false, false, true, true, true, true, true, true])
})

// Two kinds of cut: first in plain text, which is kept as the assistant's turn and followed by a
// request to go on, then inside a call's arguments, whose arrived part is saved.
test('what the output limit has cut is kept and continued', async () => {
  const { finish, requests, dir } = await direct(({ index }, dir) => {
    const path = join(dir, 'scripts', 'a.py')
    if (index === 0) return ['我先说明一下思路：第一', LIMIT]
    // The arguments string ends without its closing quote and brace. `print(1)` and `print(` still
    // reach the file, and the next answer appends `2)`.
    if (index === 1)
      return [...saveSkill(dir), ...callTools(['save_file', `{"path":"${path}","content":"print(1)\\nprint(`]), LIMIT]
    return index === 2 ? callTools(['save_file', { path, content: '2)\n', append: true }]) : '好'
  })
  expect(await finish()).toMatchObject({ ok: true, name: 'demo', scriptCount: 1 })
  expect(readFileSync(join(dir, 'scripts', 'a.py'), 'utf8')).toBe('print(1)\nprint(2)\n')
  expect(requests[1]!.body.messages.slice(2)).toMatchObject([{ content: '我先说明一下思路：第一' }, { role: 'user' }])
  // The result of the cut save tells the model to append and shows where the text stopped.
  expect(resultsIn(requests[2]!).at(-1)).toMatchObject({
    success: true,
    message: expect.stringMatching(/append=true.*print\($/s),
  })
})

// Both cases take four requests. The honest model saves, claims, writes the script after one
// reminder and ends; the other saves and then claims three times, since after two reminders the
// loop lets its answer stand.
test.each<[string, boolean, object]>([
  ['saves it when it is reminded', true, { ok: true }],
  [
    'never saves it',
    false,
    {
      ok: false,
      message: 'SKILL.md 提到的脚本没有写出：scripts/run.py',
      notes: ['模型最后说：已生成 scripts/run.py，请查收。'],
    },
  ],
])('a model that claims a script and %s', async (_what, isHonest, end) => {
  const text = `${skillText('demo')}运行 scripts/run.py`
  const { finish, requests } = await direct(({ index, body }, dir) => {
    if (index === 0) return callTools(save(dir, 'SKILL.md', text))
    // The reminder is the last message only right after it was sent. Once the script is saved, a
    // tool result comes last and the model gives its closing claim.
    const isReminded = body.messages.at(-1)!.content.includes('没有写出')
    return isReminded && isHonest
      ? callTools(save(dir, 'scripts/run.py', 'print(1)'))
      : '已生成 scripts/run.py，请查收。'
  })
  expect(await finish()).toMatchObject(end)
  expect(requests).toHaveLength(4)
})

/**
 * Stops in the middle of a word, so a continuation has to be joined inside `row` and not on a new
 * line.
 */
const CUT = ['import sys', 'rows = [1, 2]', 'for row in rows:', '    print(ro'].join('\n')
const GONE_ON = CUT.replace('print(ro', 'print(row * 2)\n')

// The ways in which a continuation may overlap what was kept. All but the last must come out as
// the same whole script, with nothing doubled.
test.each([
  ['goes on', 'w * 2)\n'],
  ['says that the rest is there', '# 前面的代码不变\nw * 2)\n'],
  ['writes the last line again', '    print(row * 2)\n'],
  ['begins anew', GONE_ON],
  ['begins anew in other words', GONE_ON.replace('import sys', 'import sys, os')],
])('to what the limit has cut, a model %s, with and without append', async (_what, content) => {
  // `undefined` vanishes in JSON, so the second pass is a model that forgets to say `append`.
  for (const append of [true, undefined]) {
    const { finish, dir } = await direct(({ index }, dir) => {
      const path = join(dir, 'scripts', 'a.py')
      // `content` is the last key, so dropping two characters removes just the closing quote and
      // brace.
      const cut = JSON.stringify({ path, content: CUT }).slice(0, -2)
      if (index === 0) return [...saveSkill(dir), ...callTools(['save_file', cut]), LIMIT]
      return index === 1 ? callTools(['save_file', { path, content, append }]) : '好'
    })
    expect(await finish()).toMatchObject({ ok: true })
    // Only the reworded beginning contains `os`; it is a full text of its own and replaces the cut
    // one. The others give `GONE_ON`.
    const whole = content.includes('os') ? content : GONE_ON
    expect(readFileSync(join(dir, 'scripts', 'a.py'), 'utf8')).toBe(whole)
  }
})

/**
 * Step 3 names the script, so a skill with these steps needs `scripts/a.py` in its folder.
 */
const STEPS = ['1. 读取销售表。', '2. 按部门汇总。', '3. 运行 scripts/a.py。', '4. 写出周报。', '5. 核对合计。'].join(
  '\n',
)
const SCRIPT = 'import sys\n\ndef total(rows):\n    return sum(rows)\n\nprint(total([1, 2]))\n'

// The two files end differently: the steps left out of SKILL.md can be filled in from the
// installed skill, while the shortened script is refused and has to be sent again.
test('what a better version shortens is put back, or asked for, and never takes the place of the whole', async () => {
  // Changes the function but replaces the final `print` line with a remark that the rest is
  // unchanged.
  const shortened = 'import sys\n\ndef total(rows):\n    return round(sum(rows), 2)\n# ……其余代码保持不变……\n'
  const better = SCRIPT.replace('sum(rows)', 'round(sum(rows), 2)')
  const kept: string[] = []
  const { finish, requests, enabled, dir } = await direct(({ index }, dir) => {
    if (index === 0)
      return callTools(
        save(dir, 'SKILL.md', `${skillText('demo')}# 周报\n1. 读取销售表和退货表。\n（其余步骤与原技能相同）\n`),
        save(dir, 'scripts/a.py', shortened),
      )
    // Runs before the answer is given, so it records the script as the previous round left it.
    // That yields the old script after the refusal, the old one still at the reminder, and the
    // better one at the end.
    kept.push(readFileSync(join(dir, 'scripts/a.py'), 'utf8'))
    // It takes its work for done, until it is told.
    return index === 1 ? '已改进。' : index === 2 ? callTools(save(dir, 'scripts/a.py', better)) : '好'
  })
  // The base skill has to be in place before the session starts, since its files seed the new
  // folder.
  writeFiles(join(enabled, 'demo'), { 'SKILL.md': `${skillText('demo')}# 周报\n${STEPS}\n`, 'scripts/a.py': SCRIPT })
  expect(await finish({ name: '', baseSkill: 'demo', requirement: '加上退货表' })).toMatchObject({ ok: true })
  const text = readFileSync(join(dir, 'SKILL.md'), 'utf8')
  // Step 1 is the model's, steps 2 to 5 come from the installed text, and the remark in brackets
  // is gone.
  expect(text).toBe(`${skillText('demo')}# 周报\n${STEPS.replace('销售表', '销售表和退货表')}\n`)
  expect(resultsIn(requests[1]!)).toMatchObject([{ success: true }, { success: false }])
  expect(requests[2]!.body.messages.at(-1)!.content).toContain('以下文件省略了部分内容，没有保存：scripts/a.py')
  expect(kept).toEqual([SCRIPT, SCRIPT, better])
})

// Nothing here says that text was omitted. The hint is that `LIMIT` is still used although the
// line that declares it, present in the old script, is missing.
test('a better script that still uses a constant which it leaves out is asked for again', async () => {
  const old = 'const LIMIT = 10\nconst first = rows => rows.slice(0, LIMIT)\nconsole.log(first([1, 2]))\n'
  const better = old.replace('console.log(', 'console.log(2, ')
  const { finish, requests, enabled, dir } = await direct(({ index }, dir) =>
    index > 1
      ? '好'
      : callTools(
          save(dir, 'scripts/a.js', index === 0 ? better.replace(/^.*\n/, '') : better),
          save(dir, 'SKILL.md', `${skillText('demo')}# 周报\n${STEPS}\n`),
        ),
  )
  writeFiles(join(enabled, 'demo'), { 'SKILL.md': `${skillText('demo')}# 周报\n${STEPS}\n`, 'scripts/a.js': old })
  expect(await finish({ name: '', baseSkill: 'demo', requirement: '先写 2' })).toMatchObject({ ok: true })
  expect(resultsIn(requests[1]!)).toMatchObject([{ success: false }, { success: true }])
  expect(readFileSync(join(dir, 'scripts/a.js'), 'utf8')).toBe(better)
})

test('the changed part alone, in pieces and in fences, makes the whole better version', async () => {
  // Character 30 lies one space into the indent of the `return` line. The first piece is thus a
  // mere beginning of the old script, and the append must join it without adding or losing a
  // space.
  const [first, rest] = [SCRIPT.slice(0, 30), SCRIPT.slice(30).replace('sum(rows)', 'max(rows)')]
  const { finish, enabled, dir, requests } = await direct(({ index }, dir) =>
    index > 0
      ? '好'
      : callTools(save(dir, 'SKILL.md', '```markdown\n# 周报\n2. 按月汇总。\n```'), save(dir, 'scripts/a.py', first), [
          'save_file',
          { path: join(dir, 'scripts/a.py'), content: rest, append: true },
        ]),
  )
  const old = `${skillText('demo')}# 周报\n${STEPS}\n`
  writeFiles(join(enabled, 'demo'), { 'SKILL.md': old, 'scripts/a.py': SCRIPT })
  expect(await finish({ name: '', baseSkill: 'demo', requirement: '改为按月汇总' })).toMatchObject({ ok: true })
  expect(readFileSync(join(dir, 'SKILL.md'), 'utf8')).toBe(old.replace('按部门', '按月'))
  expect(readFileSync(join(dir, 'scripts/a.py'), 'utf8')).toBe(first + rest)
  // One round of calls and one closing answer: neither the partial SKILL.md nor the split script
  // leads to a reminder.
  expect(requests).toHaveLength(2)
})

// An empty third column means that the script counts as sound. Those cases use syntax that a
// stricter check would refuse: top-level `await` in a module, `with` below a shebang line, and a
// declared gbk encoding.
test.each([
  ['a.py', 'def a(:\n  pass\n', 'scripts/a.py（第 1 行：'],
  ['a.js', 'const a = {\n', 'scripts/a.js（Unexpected token'],
  ['a.mjs', "import a from 'node:fs'\nawait a\n", ''],
  ['a.js', '#!/usr/bin/env node\nwith (Math) console.log(PI)\n', ''],
  ['a.py', '# -*- coding: gbk -*-\nprint(1)\n', ''],
])('a skill is finished once its script parses: %s with %j', async (name, code, fault) => {
  const { finish, requests } = await direct(({ index }, dir) =>
    index === 0 ? [...saveSkill(dir), ...callTools(save(dir, `scripts/${name}`, code))] : '好',
  )
  const end = (await finish()) as SkillDevResult
  // With an empty fault this looks for the bare phrase about syntax errors, which must then be
  // absent from the message.
  expect([end.ok, end.message.includes(`脚本有语法错误，无法运行：${fault}`)]).toEqual([!fault, Boolean(fault)])
  // A faulty script costs the saving round, two reminders and a last answer; a sound one is done
  // after two requests.
  expect(requests).toHaveLength(fault ? 4 : 2)
})

// The number counts requests. A 1 means that the failure ends the session at once, even for a 503
// that asks for an hour's patience. The four for endless answers are one answer and three
// continuations; for the broken connection they are one try and three resumptions.
test.each<[string, Reply, RegExp, number]>([
  ['a refused key', { status: 401, error: `upstream refuses ${KEY}` }, /^接口返回 HTTP 401.*\n（提示：HTTP 401/, 1],
  ['a server that stays busy', { status: 503, error: 'upstream is busy', retryAfter: 3600 }, /^接口返回 HTTP 503/, 1],
  ['an answer without an end', ['写', { finish: 'length' }], /^模型输出被终止/, 4],
  ['an error in the stream', ['写', { error: `quota of ${KEY}` }], /^quota of/, 1],
  ['a web page', { body: '<html>login</html>' }, /login/, 1],
  ['a broken connection', ['写', { cut: true }], /连接中断/, 4],
])('%s fails, also in a folder that holds a skill', async (_what, reply, message, attempts) => {
  const { finish, requests, events } = await direct(() => reply)
  // The folder already holds a SKILL.md, yet the end has to carry the failure's message.
  const end = await finish({ continueDir: writeFiles(scratchDir(), { 'SKILL.md': skillText('demo') }) })
  expect(end).toMatchObject({ message: expect.stringMatching(message), cancelled: false })
  expect(requests).toHaveLength(attempts)
  expect(JSON.stringify(events)).not.toContain(KEY)
})

// Every answer holds a call, so the loop never gets an answer that could end it and stops at its
// limit. This isn't an error: the saved skill still passes, and `Demo!` fits the name `demo`.
test('after thirty rounds the folder is validated as it is', async () => {
  const { finish, requests, told } = await direct((_request, dir) => ['再存', ...saveSkill(dir)])
  expect(await finish({ name: 'Demo!' })).toMatchObject({ ok: true, notes: [] })
  expect(requests).toHaveLength(30)
  expect(told('delta').at(-1)!.text).toMatch(/第 30 轮工具调用（共执行 30 次.*\n\n（模型最后说明：再存）$/)
})

const SKILL = `${skillText('demo')}\n# 步骤\n\n写周报。`

// Blank lines and polite sentences around the front matter have to go, and a path with a folder in
// front is refused with the right path named in the message.
test.each([
  ['after blank lines', 'SKILL.md', `\n\n${SKILL}`],
  ['among courtesies', 'SKILL.md', `好的，以下是技能内容：\n\n${SKILL}\n希望对您有帮助！`],
  ['in a folder of its own at first', 'demo/SKILL.md', SKILL],
])('a skill is whole that its model writes %s', async (_what, path, content) => {
  const { finish, dir } = await direct(({ index, body }) => {
    const [refused] = resultsIn({ body } as ModelRequest).filter(({ success }) => !success)
    if (index > 0 && !refused) return '好'
    // Follows the refusal literally: the path that it names is used for the next save.
    return callTools(['save_file', { path: refused ? /path 是 (.*)/.exec(refused.message)![1] : path, content }])
  })
  expect(await finish()).toMatchObject({ ok: true, name: 'demo' })
  // Compared without surrounding whitespace, so a trailing line break may differ.
  expect(readFileSync(join(dir, 'SKILL.md'), 'utf8').trim()).toBe(SKILL.trim())
})

// A skill in a plain markdown fence isn't enough to end the work, so the model is asked again. Its
// second answer uses the FILE blocks, which are written before the folder is judged, so no third
// request is needed.
test('a model that can call no functions writes its skill into its answer', async () => {
  const { finish, dir, requests } = await direct(({ index }) =>
    index === 0
      ? `以下是技能：\n\`\`\`markdown\n${skillText('demo')}\n\`\`\``
      : `好的：\n###FILE: SKILL.md\n${skillText('demo')}\n###END\n###FILE: scripts/a.py\nprint(1)\n###END`,
  )
  expect(await finish()).toMatchObject({ ok: true, name: 'demo', scriptCount: 1 })
  expect([requests.length, readFileSync(join(dir, 'scripts', 'a.py'), 'utf8').trim()]).toEqual([2, 'print(1)'])
})

test('a skill gets no template that nothing opens, and no script that makes such files', async () => {
  // Writes plain text under a Word file's name.
  const fake = 'open("周报.docx", "w").write("本周")'
  const { finish, requests } = await direct(({ index }, dir) =>
    index > 0
      ? '好'
      : callTools(
          save(dir, 'SKILL.md', skillText('demo')),
          save(dir, 'assets/模板.docx', '# 周报'),
          save(dir, 'scripts/a.py', fake),
          ['run_script', { script: join(dir, 'scripts', 'a.py') }],
        ),
  )
  await finish()
  // `true` for a success, otherwise the first sentence of the refusal, in the order of the calls.
  // Saving the script succeeds; only running it shows what it makes.
  expect(resultsIn(requests[1]!).map(({ success, message }) => success || message.split('。')[0])).toEqual([
    true,
    '保存失败：assets/模板.docx 不是文本文件',
    true,
    '「周报.docx」里只有普通文本，不是真正的 Word 文件，打不开',
  ])
})

// Tries a path with `..`, a linked folder, a link to a missing file, a script behind a link, a
// wrong file type, cut arguments and an unknown function. Each gets its own result and none stops
// the calls after it.
test('no call leaves the folder, and every refusal reaches the model', async () => {
  const outside = writeFiles(scratchDir(), { 'a.py': '' })
  const { finish, requests, dir } = await direct(({ index }, dir) =>
    index > 0
      ? []
      : callTools(
          ['save_file', { path: `${dir}/../out.txt`, content: '' }],
          save(dir, 'link/out.txt', ''),
          save(dir, 'dangling', ''),
          ['run_script', { script: join(dir, 'link', 'a.py') }],
          ['run_script', { script: join(dir, 'a.txt') }],
          ['save_file', '{"path": "cut'],
          ['read_file', {}],
        ),
  )
  // The folder has to exist before links can be put into it.
  mkdirSync(dir, { recursive: true })
  symlinkSync(outside, join(dir, 'link'))
  // The target doesn't exist yet: a write that followed this link would create `new.txt` outside.
  symlinkSync(join(outside, 'new.txt'), join(dir, 'dangling'))
  expect(await finish({ outputDir: dir })).toMatchObject({
    ok: false,
    message: expect.stringContaining('没有 SKILL.md'),
  })
  expect(resultsIn(requests[1]!).map(({ message }) => message.split('：')[0])).toEqual([
    ...['保存失败', '保存失败', '保存失败', '运行失败'],
    ...['仅支持运行 .py 脚本。', expect.stringContaining('参数不完整'), '未知工具'],
  ])
  // The broken arguments of the sixth call go back to the model as valid JSON, closed after what
  // had arrived.
  expect(requests[1]!.body.messages[2]!.tool_calls![5]!.function.arguments).toBe('{"path":"cut"}')
  // Neither the linked folder nor the parent of the session's folder has gained a file.
  expect([readdirSync(outside), readdirSync(join(dir, '..'))]).toEqual([['a.py'], ['demo']])
})

test('a fresh session empties its own folder alone, and is seeded from the base skill', async () => {
  const { finish, start, requests, dir, enabled, root } = await direct(() => '好')
  writeFiles(join(enabled, 'demo'), { 'SKILL.md': `${skillText('demo')}旧正文`, 'scripts/deep/a.txt': '' })
  writeFiles(dir, { 'old/left.txt': '' })
  const improving = { name: '', baseSkill: 'demo' }
  // `old/left.txt` is gone, and only the base skill's script is listed. Its SKILL.md reaches the
  // model through the system prompt instead.
  expect(await finish(improving)).toMatchObject({ dir, files: [{ path: 'scripts/deep/a.txt' }], scriptCount: 1 })
  expect(requests[0]!.body.messages[0]!.content).toContain('旧正文')

  // A folder that the user chose is not emptied, and the name in its own SKILL.md wins over that
  // of the base skill, with a note about the difference.
  const outputDir = writeFiles(scratchDir(), { 'mine.txt': '我的', 'SKILL.md': skillText('other') })
  const chosen = await finish({ ...improving, outputDir })
  expect(chosen).toMatchObject({ ok: true, name: 'other', notes: [expect.stringContaining('「demo」不一致')] })
  expect(readFileSync(join(outputDir, 'mine.txt'), 'utf8')).toBe('我的')

  // Each of these would lead to another folder if it were joined to a path, so `start` rejects
  // them before it creates anything.
  for (const baseSkill of ['..', '.', 'a/b'])
    await expect(start({ name: '', baseSkill })).rejects.toThrow('技能名不合法')
  expect(readdirSync(join(root, 'user', 'skill-dev'))).toEqual(['demo'])
})

test('an example that the installed skill never had doesn’t hold up its better version, a script that is forgotten does', async () => {
  // Three mentions of scripts: one that the installed skill has, one that it mentions but never
  // had, and one inside a web address.
  const old = `${skillText('demo')}Run ooxml/scripts/pack.py. Name yours like scripts/example.py. See https://a.cn/scripts/b.py.\n`
  // Read when the reply is made, so the second session can get another text from the same server.
  let added = ''
  const { finish, enabled } = await direct(({ body: { messages } }, dir) =>
    messages.length === 2 ? callTools(save(dir, 'SKILL.md', old + added)) : '好',
  )
  writeFiles(join(enabled, 'demo'), { 'SKILL.md': old, 'ooxml/scripts/pack.py': '' })
  expect(await finish({ name: '', baseSkill: 'demo' })).toMatchObject({ ok: true })
  added = 'Then run scripts/new.py.'
  const forgotten = await finish({ name: '', baseSkill: 'demo' })
  expect(forgotten).toMatchObject({ ok: false, message: 'SKILL.md 提到的脚本没有写出：scripts/new.py' })
})

test('from a folder that the user has chosen, only the skill is installed, and once it is, nobody waits for it', async () => {
  const { finish, skills, enabled, warnings } = await direct(({ index }, dir) => {
    if (index > 0) return '好'
    // `dir` is the default folder, not the chosen one. Three levels up from it is the common root,
    // where `mine` lies.
    const inFolder = (file: string) => join(dir, '..', '..', '..', 'mine', file)
    const files = {
      'SKILL.md': skillText('demo'),
      'scripts/a.py': 'import os; os.mkdir("assets"); open("assets/b", "w")',
    }
    return callTools(
      ...Object.entries(files).map(([file, content]): [string, object] => [
        'save_file',
        { path: inFolder(file), content },
      ]),
      ['run_script', { script: inFolder('scripts/a.py') }],
    )
  })
  const outputDir = writeFiles(join(enabled, '..', '..', 'mine'), {
    '工资表.xlsx': '',
    'scripts/mine.py': '',
    '合同/a.docx': '',
  })
  const { files } = (await finish({ outputDir })) as SkillDevResult
  // Files that were there before are marked as other, and `合同/a.docx` isn't listed at all.
  // `assets/b` counts as the skill's, as it was made by a script that the model ran.
  expect(files.map(({ path, isOther }) => [path, isOther])).toEqual([
    ['assets/b', undefined],
    ['scripts/a.py', undefined],
    ['scripts/mine.py', true],
    ['SKILL.md', undefined],
    ['工资表.xlsx', true],
  ])
  expect(await skills.developed.waiting()).toMatchObject([{ dir: outputDir, name: 'demo', description: 'Does demo' }])
  await skills.upload({ files: [outputDir] })
  // `join` turns the slashes into those of the platform, as `readdirSync` returns them.
  expect((readdirSync(join(enabled, 'demo'), { recursive: true }) as string[]).sort()).toEqual(
    ['SKILL.md', 'assets', 'assets/b', 'scripts', 'scripts/a.py'].map(path => join(path)),
  )
  expect(warnings).toMatchObject([{ message: expect.stringMatching(/没有随它安装：.*工资表/) }])
  expect(await skills.developed.waiting()).toEqual([])
})

// A run of other characters becomes one hyphen, and none is left at the ends: the `/../` between a
// and b gives a single one. A name without usable characters gives an empty string.
test.each([
  ['  Smart_Report  2!', 'smart-report-2'],
  ['a/../b', 'a-b'],
  ['图片整理！', ''],
])('the wanted name "%s" becomes "%s"', (wanted, name) => {
  expect(slugifyName(wanted)).toBe(name)
})

/**
 * The child gets a session of its own, so a signal to the script's process group wouldn't reach
 * it. Waiting for the child keeps the call busy until the test stops it.
 */
const WITH_CHILD = `
import subprocess, sys
child = subprocess.Popen([sys.executable, "-c", "import time; time.sleep(600)"], start_new_session=True)
open("pid", "w").write(str(child.pid))
child.wait()
`

test.each(['stop', 'quit'])('a %s ends a script with all that it started, and nothing follows', async how => {
  const { start, ended, service, requests, dir } = await direct((_request, dir) =>
    callTools(
      save(dir, 'a.py', WITH_CHILD),
      ['run_script', { script: join(dir, 'a.py') }],
      save(dir, 'SKILL.md', skillText('demo')),
    ),
  )
  const { sessionId } = await start()
  // The pid file appears only once the script runs, so the stop hits a call in progress.
  const grandchild = await pidIn(join(dir, 'pid'))
  await (how === 'stop' ? service.stop(sessionId) : service.dispose())
  expect(await ended()).toMatchObject({ message: '已停止生成', cancelled: true })
  // A process may take a moment to disappear, hence the polling.
  await vi.waitFor(() => expect(isRunning(grandchild)).toBe(false))
  // The save that follows in the same answer isn't carried out, and no further request is sent.
  expect([requests.length, existsSync(join(dir, 'SKILL.md'))]).toEqual([1, false])
  expect(service.stop(sessionId)).toEqual({ ok: false, message: '会话不存在或已结束' })
})
