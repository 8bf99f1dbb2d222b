/** The tool as agents get it: the copy in a skills folder, in processes of its own. */
import { execFile } from 'node:child_process'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tripleBases } from '../../../../test/support/triples'

async function tool(lines?: string) {
  const bases = await tripleBases(lines)
  /** Without an input, the standard input stays open and silent. */
  const run = (line: string, input?: string) =>
    // biome-ignore lint/suspicious/noExplicitAny: each command has an answer of its own
    new Promise<any>(resolve => {
      const args = [bases.tavrin.cliPath(), ...line.split(' ')]
      const child = execFile(process.execPath, args, { cwd: bases.folder, maxBuffer: 1e8 }, (_, output) =>
        resolve({ ...JSON.parse(output), code: child.exitCode }),
      )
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
  expect(await Promise.all(cases.map(([line]) => run(line)))).toMatchObject(cases.map(([, answer]) => answer))
})

test('megabytes pass through its pipes whole', async () => {
  const { run } = await tool()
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
  while (!isDone && own < 200) await tavrin.addTriple(kb.id, { s: '应用', p: '写', lit: ++own })
  expect((await runs).filter(({ ok }) => !ok)).toEqual([])
  expect(said()).toHaveLength(20 + own)
  expect(readdirSync(tavrin.rootDir()).sort()).toEqual(['index.json', `${kb.id}.json`])
})

test('the skill folder follows the data folder and the application, but keeps an edited text', async () => {
  const { run, tavrin, settings, folder } = await tool()
  const usage = join(tavrin.skillDir(), 'SKILL.md')
  expect(readFileSync(usage, 'utf8')).toContain(tavrin.cliPath())
  for (const file of [usage, tavrin.cliPath()]) writeFileSync(file, '我的')
  settings.tavrinDir = ` ${join(folder, '共享')} `
  await tavrin.list()
  expect(await run('list')).toMatchObject({ root: join(folder, '共享'), kbs: [] })
  expect(readFileSync(usage, 'utf8')).toBe('我的')
})
