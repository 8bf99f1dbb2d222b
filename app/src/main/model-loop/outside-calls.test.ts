/*
 * Pins down which calls count as changing something outside: an interface is judged by its method,
 * path and name, a plug-in's tool by what it declares or else by its words, a script by its code,
 * name and description. Many rows look alike but come out differently, so a looser or stricter
 * word match shows up here.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../test/support/scratch'
import { fixingLine } from '../../shared/flows/skill-tools'
import type { HttpBinding, McpBinding } from '../../shared/tools'
import { type DescribedTool, isQuestion, pluginRefusal, toolActs } from './outside-calls'

/**
 * The cast hides that only `method` is filled in; code that reads another field of the binding
 * gets `undefined` in these tests.
 */
const http = (method: string) => ({ runtime: 'http', http: { method } as HttpBinding }) as const
/**
 * `isReadOnly` has three states: left out, the plug-in says nothing and the tool's name decides;
 * true or false overrules the name.
 */
const mcp = (toolName: string, isReadOnly?: boolean) =>
  ({ runtime: 'mcp', mcp: { toolName, isReadOnly } as McpBinding }) as const

// POST alone doesn't decide: `/orders` is no question, `/orders/search?page=1` is one. Whole words
// count, so `/listings` isn't taken for a list, and a name that both queries and orders is no
// question.
test.each([
  ['GET', '/orders', '', true],
  ['POST', '/orders', '', false],
  ['POST', '/orders/search?page=1', '', true],
  ['POST', '/order/queryList/{id}', '', true],
  ['POST', '/listings', 'Create a listing', false],
  ['POST', '/api/order', '查询订单', true],
  ['POST', '/api/order', '查询并下单', false],
  ['POST', '/guests', 'Check in guest', false],
  ['DELETE', '/list', '', false],
])('%s %s, called "%s", is a question: %s', (method, path, name, is) => {
  expect(isQuestion(method, path, name)).toBe(is)
})

test('a file that holds an error has been read, and a plug-in that says nothing of its tools is judged by its words', () => {
  const found = '{"error":"disk full"}'
  expect(pluginRefusal({ name: 'read_file', isReadOnly: true }, found)).toBeUndefined()
  // The same text counts as a refusal here, because this tool doesn't declare that it only reads.
  expect(pluginRefusal({ name: 'get_order' }, found)?.reason).toBe('disk full')
})

// In names a changing word outweighs a reading one, as in `search_and_replace`. In code the call
// matters, not the printed words: `print("Delete old rates")` beside a plain `urlopen(url)` only
// fetches.
test.each<[string, DescribedTool & { code?: string }, boolean]>([
  ['an interface by its method, not by its name', { name: '查询库存', ...http('POST') }, true],
  ['one that only reads', { name: '发送记录', ...http('get') }, false],
  ['a plug-in’s tool by its own name', { name: '发送邮件', ...mcp('mail_searchMessages') }, false],
  ['one that looks and then changes', { name: '改字', ...mcp('search_and_replace') }, true],
  ['one of which nothing is known', { name: '查询', ...mcp('run') }, true],
  ['one that changes what it names last', { name: '名单', ...mcp('delete_list') }, true],
  ['one that checks somebody in', { name: '入住', ...mcp('checkIn') }, true],
  ['one of which its plug-in says that it only reads', { name: '周报', ...mcp('report', true) }, false],
  ['one whose plug-in says the contrary of its name', { name: '回执', ...mcp('getReceipt', false) }, true],
  ['a script by its code', { name: '周报', code: "fetch(url, { method: 'POST', body })" }, true],
  ['one that names a body', { name: '入账', code: 'req = urllib.request.Request(url, data=body)\nurlopen(req)' }, true],
  ['one over a session', { name: '入账', code: 's = requests.Session()\ns.post(url, json=body)' }, true],
  ['one over curl', { name: '入账', code: "execFileSync('curl', ['-d', '@bill.json', url])" }, true],
  ['one for a database', { name: '入账', code: 'cur.execute("UPDATE `dbo`.`bills` SET paid = 1")' }, true],
  ['the script of a skill', { name: '周报', code: fixingLine('kit', 'mailer.py') }, true],
  ['a script that says so', { name: '发送周报', code: 'require("./own").run()' }, true],
  ['one over curl, line by line', { name: '入账', code: "curl $url \\\n  -H 'A: b' \\\n  -d '{}'" }, true],
  ['one whose description says so', { name: '周报', desc: '把周报发送给客户', code: 'require("./own").run()' }, true],
  ['a script for a workbook', { name: 'workbook to text', code: '1 + 1' }, false],
  ['a script that calculates', { name: '工程量', code: '1 + 1' }, false],
  ['a script that only fetches', { name: '汇率', code: 'print("Delete old rates"); urlopen(url).read()' }, false],
])('%s is known to change something outside, or not to', (_what, { code, ...tool }, acts) => {
  const folder = scratchDir()
  const entryPath = join(folder, 'main.js')
  writeFileSync(entryPath, code ?? '')
  // Written for every row, but meant for the one whose code merely names `mailer.py` in the skill
  // `kit`; the mail import is found only by following that name.
  writeFileSync(join(folder, 'mailer.py'), 'import smtplib')
  const folderOfSkill = (name: string) => (name === 'kit' ? folder : undefined)
  // `tool` is spread last, so the HTTP and plug-in rows replace the `node` runtime, and the rest
  // are judged as scripts.
  expect(toolActs({ runtime: 'node', entryPath, ...tool }, folderOfSkill)).toBe(acts)
})
