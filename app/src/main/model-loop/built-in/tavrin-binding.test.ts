import { expect, test } from 'vitest'
import { tvKbArgGuard } from './tavrin-binding'

const NAMES: Record<string, string> = { kb1: '质量 规范', kb2: '安全' }
const deps = {
  getSettings: () => ({}),
  getUserDataDir: () => '/data',
  skills: { dshSkillsDir: () => '/skills' },
  tavrin: {
    rootDir: () => '/data/store',
    boundKbs: (ids: string[]) => ids.map(id => ({ id, name: NAMES[id]!, desc: '', entities: 0, triples: 0 })),
  },
}
const guard = (boundTvKbIds: string[], args: string, script = '/skills/tavrin/Tavrin-CLI.js') =>
  tvKbArgGuard({ deps }, { script, argsList: args.split(' '), cwd: '/data/out', boundTvKbIds })

test.each([
  ['what lists all bases shows its own', 'list', 'stats --kb kb1', '列库命令已自动改为'],
  ['a missing base is added', 'search --q 混凝土', 'search --q 混凝土 --kb kb1', '已自动补上'],
  ['a name becomes the id', 'search --kb 质量规范 --q x', 'search --kb kb1 --q x', ''],
  ['a name behind an equals sign too', 'search --kb=质量规范 --q x', 'search --kb=kb1 --q x', ''],
  ['the id stays as it is written', 'add --kb KB1 --s a', 'add --kb KB1 --s a', ''],
  ['another base is put right', 'triples --kb kb9', 'triples --kb kb1', '模型给的「kb9」不是'],
  ['of several bases none slips through', 'path --kb kb1 --k kb9 --q x', 'path --kb kb1 --q x', '「kb9」不是'],
  ['nor when the right one comes last', 'path --kb kb9 --q x --kb kb1', 'path --q x --kb kb1', ''],
  ['the command may follow its options', '--kb kb9 export', '--kb kb1 export', '「kb9」不是'],
  ['or be an option itself', '--cmd overview', 'stats --kb kb1', '列库命令已自动改为'],
  ['no word becomes the command', '--x --k a stats remove --kb kb9', '--x --kb kb1 stats remove --kb kb1', ''],
  ['help is for everybody', 'help', 'help', ''],
])('with one base bound, %s', (_what, given, used, note) => {
  const answer = guard(['kb1'], given)
  expect(answer).toMatchObject({ block: false, note: expect.stringContaining(note) })
  expect(answer.block || answer.argsList.join(' ')).toBe(used)
})

test.each([
  [[], 'search --kb kb1', '未绑定任何三元组知识库'],
  [['kb1'], 'delete --kb kb1', '不允许新建/删除/改名知识库'],
  [['kb1'], '--kb kb1 --q x remove', '不允许新建/删除/改名知识库'],
  [['kb1'], '--=x help remove --kb kb9', '不允许新建/删除/改名知识库'],
  [['kb1'], 'stats --kb kb1 --data /elsewhere', '不得使用 --data'],
  [['kb1'], 'import --kb kb1 --file ../store/kb9.json', '不得指向知识库的数据目录'],
  [['kb1'], 'export --kb kb1 --out=/data/store/kb9.json', '不得指向知识库的数据目录'],
  [['kb1', 'kb2'], 'search --q x', '请用 --kb 指定本 Agent 绑定的三元组知识库之一：「质量 规范」(kb1)、「安全」(kb2)'],
  [['kb1', 'kb2'], 'entity-upsert --kb kb9', '「kb9」不是本 Agent 绑定的三元组知识库'],
])('with the bases %j bound, "%s" is refused', (bound, args, message) => {
  expect(guard(bound, args)).toMatchObject({ block: true, message: expect.stringContaining(message) })
})

test('other scripts and callers without bindings are left alone', () => {
  expect(guard([], 'delete', '/skills/x/cli.js')).toMatchObject({ block: false, argsList: ['delete'] })
  const call = { script: 'tavrin-cli.js', argsList: ['delete'], cwd: '/', boundTvKbIds: null }
  expect(tvKbArgGuard({ deps }, call)).toMatchObject({ block: false, argsList: ['delete'] })
})
