/** The tool as agents get it: the copy in a skills folder, in processes of its own. */
import { execFile } from 'node:child_process'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tripleBases } from '../../../../test/support/triples'

/**
 * Makes the bases and adds a `run` that starts the copied script in a new process, so that
 * arguments, pipes and exit codes are real ones.
 */
async function tool(lines?: string) {
  const bases = await tripleBases(lines)
  /** Without an input, the standard input stays open and silent. */
  const run = (line: string, input?: string) =>
    // biome-ignore lint/suspicious/noExplicitAny: each command has an answer of its own
    new Promise<any>(resolve => {
      // The line is cut at each space, so no argument of a test can hold one.
      const args = [bases.tavrin.cliPath(), ...line.split(' ')]
      // Node's own limit for collected output is 1 MiB, which the test with megabytes exceeds;
      // hence `maxBuffer`.
      const child = execFile(process.execPath, args, { cwd: bases.folder, maxBuffer: 1e8 }, (_, output) =>
        resolve({ ...JSON.parse(output), code: child.exitCode }),
      )
      // Only a given input closes the pipe. `import --kb 工地` without one therefore waits until the
      // tool gives up on its silent input.
      if (input) child.stdin!.end(input)
    })
  return { ...bases, run }
}

test('each command answers JSON and an exit code', async () => {
  const { run, tavrin } = await tool('甲,管,乙\n丙,管,丁')
  const cases: [string, object][] = [
    ['-h', { ok: true, root: tavrin.rootDir(), examples: { length: 8 } }],
    ['--cmd NEW --name=--新', { kb: { name: '--新' }, code: 0 }],
    ['search 甲 --k 工地', { count: 1 }],
    ['path 甲 丁 --kb 工地', { ok: true, found: false, code: 0 }],
    ['related 甲 --kb 工地 --pred 无，管', { nodes: [{ name: '乙' }] }],
    ['detail 戊 --kb 工地', { ok: false, error: '未找到实体「戊」', code: 1 }],
    ['fly', { error: '请用 --kb 指定知识库（可先用 list 查看）' }],
    ['fly --kb 工地', { error: expect.stringContaining('未知命令「fly」') }],
    ['import --kb 工地 --file a.xlsx', { error: expect.stringContaining('没有 xlsx 解析模块') }],
    ['import --kb 工地', { error: '请用 --file 指定文件，或 --text 传入内容', code: 1 }],
  ]
  // All commands run at the same time, so none may depend on what another one writes. The answers
  // may have more members than are named here.
  expect(await Promise.all(cases.map(([line]) => run(line)))).toMatchObject(cases.map(([, answer]) => answer))
})

test('for a model, a query answers in lines that leave out what is known', async () => {
  const { tavrin, kb } = await tool()
  // 李四 stands between two relations of 张三 on purpose: the answer has to bring those of one subject
  // and predicate together.
  for (const [s, p, o, source] of [
    ['张三', '负责', '塔吊', '纪要'],
    ['李四', '负责', '塔吊', '纪要'],
    ['张三', '位于', '3号楼', '纪要'],
    ['张三', '负责', '电梯', ''],
  ])
    await tavrin.addTriple(kb.id, { s, p, o, source })
  await tavrin.upsertEntity(kb.id, { name: '塔吊', type: '设备', aliases: 'T1' })
  const answer = (...args: string[]) =>
    new Promise<string>(resolve =>
      execFile(process.execPath, [tavrin.cliPath(), ...args, '--kb', kb.id, '--brief'], (_, output) => resolve(output)),
    )
  const HINT = '（省去的主语、关系和来源同上一行）'
  expect(await answer('triples')).toBe(
    `知识库「工地」：4 条关系${HINT}\n张三 —负责→ 塔吊（来源：纪要）\n→ 电梯（来源：无）\n—位于→ 3号楼（来源：纪要）\n李四 —负责→ 塔吊\n`,
  )
  // Skipping three leaves only the fourth relation. With no line above it to refer to, it names
  // its source again.
  expect(await answer('triples', '--skip', '3')).toContain('\n李四 —负责→ 塔吊（来源：纪要）\n')
  expect(await answer('detail', '塔吊')).toContain('塔吊（设备；2 条关系；又名 T1）\n张三 —负责→ 塔吊')
  // Walked from both ends, and told once.
  expect((await answer('neighbors', '张三', '--depth', '2')).match(/张三/g)).toHaveLength(1)
  // The second step is walked from 塔吊 back to 张三, yet it is told in the direction in which it was
  // stored.
  expect(await answer('path', '李四', '3号楼')).toContain(
    '李四 —负责→ 塔吊（来源：纪要）\n张三 —负责→ 塔吊\n—位于→ 3号楼\n',
  )
  expect(await answer('search', '四')).toBe('知识库「工地」：1 个实体，0 条关系\n李四（概念；1 条关系）\n')
  expect(JSON.parse(await answer('detail', '王五'))).toEqual({ ok: false, error: '未找到实体「王五」' })
})

test('megabytes pass through its pipes whole', async () => {
  const { run } = await tool()
  // Each of these characters takes three bytes in UTF-8, so about 5.4 MB pass each way, far more
  // than a pipe holds at once.
  const name = '长'.repeat(1_800_000)
  expect(await run('import --kb 工地', `甲,管,${name}`)).toMatchObject({ added: 1 })
  expect((await run('export --kb 工地')).text.includes(name)).toBe(true)
})

test('twenty runs and the application write at once, and nothing is lost', async () => {
  const { run, tavrin, kb, said } = await tool()
  let isDone = false
  const runs = Promise.all(Array.from({ length: 20 }, (_, index) => run(`add --kb 工地 --s 工具 --p 写 --o ${index}`)))
  void runs.finally(() => {
    isDone = true
  })
  let own = 0
  // Each write is awaited, which lets `isDone` change between two of them. The limit of 200 ends
  // the loop if the runs take long.
  while (!isDone && own < 200) await tavrin.addTriple(kb.id, { s: '应用', p: '写', lit: ++own })
  expect((await runs).filter(({ ok }) => !ok)).toEqual([])
  expect(said()).toHaveLength(20 + own)
  // Just the index and the base may remain: anything that writing puts beside them has to be gone.
  expect(readdirSync(tavrin.rootDir()).sort()).toEqual(['index.json', `${kb.id}.json`])
})

test('the skill folder follows the data folder and the application, but keeps an edited text', async () => {
  const { run, tavrin, settings, folder } = await tool()
  const usage = join(tavrin.skillDir(), 'SKILL.md')
  expect(readFileSync(usage, 'utf8')).toContain(tavrin.cliPath())
  // Both files are overwritten, but only the text has to stay. The script must work again, or the
  // run below could not answer.
  for (const file of [usage, tavrin.cliPath()]) writeFileSync(file, '我的')
  settings.tavrinDir = ` ${join(folder, '共享')} `
  await tavrin.list()
  // The run gets no `--data`, so it must find the new folder by itself. That folder starts without
  // bases.
  expect(await run('list')).toMatchObject({ root: join(folder, '共享'), kbs: [] })
  expect(readFileSync(usage, 'utf8')).toBe('我的')
})
