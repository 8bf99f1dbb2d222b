/*
 * Runs the translate functions of forms.ts against the real form tables and pins two things: the
 * platform's own words turn English, and words of users and models come back unchanged. The bare
 * import of '.' is there for its side effect, which puts those tables on globalThis.ENGLISH. Most
 * tables of cases are checked twice, first in Chinese, where the text must come back as it went
 * in, then after setLang('en'). The last test guards the running time of the patterns instead of
 * their wording.
 */
import { runInThisContext } from 'node:vm'
import { afterEach, expect, test } from 'vitest'
import { PATIENCE_MS } from '../../../test/support/patience.mts'
import type { MessageKind } from '../teams'
import { translateMessage, translateRemarks, translateSentence, translateStandIn, translateTeamCall } from './forms'
import { managerMessages } from './phrases/manager-messages'
import { remarks } from './phrases/remarks'
import { roundEndings } from './phrases/round-endings'
import { roundMessages } from './phrases/round-messages'
import { sentences } from './phrases/sentences'
import { standIns } from './phrases/stand-ins'
import { teamCalls } from './phrases/team-calls'
import '.'
import { setLang } from './texts'

// The language outlives a single test. Without this reset, a case that expects its text unchanged
// before it calls setLang('en') would start in the English left by the case before.
afterEach(() => setLang('zh'))

// A place counts the holes of the Chinese side from 1, so {3} beside a Chinese text with two holes
// is reported: filled() would find no hole for it. The character ranges also cover Chinese
// punctuation and full-width forms, so a leftover ： or 「 fails too. Comparing the filtered list
// with an empty one makes a failure print the offending pairs.
test('the English of every form is free of Chinese, and names only holes that there are', () => {
  const messages = [roundMessages, roundEndings, managerMessages].flatMap(byKind => Object.values(byKind).flat())
  const wrong = [...messages, ...sentences, ...standIns, ...remarks, ...teamCalls].filter(([chinese, english]) => {
    const holes = chinese.match(/\{\w+\}/g)?.length ?? 0
    const places = [...english.matchAll(/\{(\d)\}/g)].map(([, place]) => Number(place))
    return /[\u3000-\u303f\u4e00-\u9fff\uff00-\uffef]/.test(english) || places.some(place => place > holes)
  })
  expect(wrong).toEqual([])
})

// The assignment row holds traps for filled(). "1 files" stays, because grammar runs before the
// user's words go in. "{2}" stays, because the values are put in by a single pass that doesn't
// read them again. "$&" stays, because a replacer function's result is taken literally. The first
// row has no form for its kind, and a task isn't searched for remarks, so all of it stays.
test.each<[MessageKind, string, string]>([
  ['task', '修改意见：取消', '修改意见：取消'],
  [
    'assign',
    '@保存 请执行：删除，1 files {2} $&\r\n取消\n交付要求：保存；删除\n备注：确定',
    '@保存 Your assignment: 删除，1 files {2} $&\r\n取消\nDeliverables: 保存; 删除\nNote: 确定',
  ],
  [
    'deliver',
    '成果汇报：保存\n备注：取消\n\n📎 产出文件：a.md、删除.md',
    'Result: 保存\n备注：取消\n\n📎 Files: a.md, 删除.md',
  ],
  ['system', '待跟进事项：\n1. 保存 未完成（stopped）', 'Open items:\n1. 保存 was stopped'],
  ['inspect', '答：保存\n已用 3秒。', 'Answer: 保存\n已用 3秒。'],
  ['system', '契约已达纠偏上限（1 次），本轮停止。', 'The contract has reached the limit of 1 redo. The round stops.'],
  [
    'error',
    '本轮编排失败：项目经理任务拆解未正常完成（failed：文件夹不存在：D:\\保存）',
    "The round failed: The project manager's planning didn't finish (failed: The folder does not exist: D:\\保存)",
  ],
  [
    'error',
    '本轮编排失败：项目经理拆解出的子任务没有一条能对应到本群主业务Agent。原始输出：保存\n取消',
    "The round failed: None of the plan's assignments names a member of this team. The project manager's answer: 保存\n取消",
  ],
])('in a message only the platform’s words are translated: %s', (kind, text, english) => {
  // Without English tables translateMessage returns early, so this holds whatever forms the row
  // would match.
  expect(translateMessage({ teamId: 't', kind, text })).toBe(text)
  setLang('en')
  expect(translateMessage({ teamId: 't', kind, text })).toBe(english)
})

// Patterns are tried only at the start of a line and must reach a line's end, so （模型未输出文本） behind
// "它说" stays Chinese. The blank line and the final line break must survive as well: byForms puts
// each break back behind its line.
test('a remark is found between a model’s lines, but not inside one', () => {
  setLang('en')
  expect(translateRemarks('保存\n\n【软件自动续接 1/3】因网络/连接中断。\n它说（模型未输出文本）\n')).toBe(
    '保存\n\n[Auto-resume 1/3] The connection broke.\n它说（模型未输出文本）\n',
  )
  // Two forms in a row: the first must stop at its own line's end, or 【用户补充要求】 would be swallowed
  // as the user's words and stay Chinese.
  expect(translateRemarks('继续完成：写标书\n【用户补充要求】保存')).toBe('Finish: 写标书\n[Added] 保存')
})

// The purpose behind the colon is translated only when it is a known one as a whole. 任务预审 alone
// becomes "pre-review", but inside 删除任务预审中的错误 the same characters stay.
test.each([
  ['「标书组」经理：任务预审', '"标书组" 经理: pre-review'],
  ['「标书组」甲：删除任务预审中的错误', '"标书组" 甲: 删除任务预审中的错误'],
  ['管理群：目标拆解', 'Management group: splitting the goal'],
])('a team’s call reads as what it is: %s', (title, english) => {
  expect(translateTeamCall(title)).toBe(title)
  setLang('en')
  expect(translateTeamCall(title)).toBe(english)
})

// Reasons are translated by a nested call while names are not: in the row with 编排「取消」, 取消 and 保存
// stay, and the reason behind the colon reads just as it does alone in the last row.
test.each([
  ['在 2 跳内未找到「保存」到「取消」的路径', 'Within 2 hops there is no path from "保存" to "取消"'],
  [
    '知识库「删除」：找不到知识库文件夹（可能已移动、改名或删除）',
    'Knowledge base "删除": The folder is gone (moved, renamed or deleted?)',
  ],
  ['📁 输出目录：D:\\保存（您指定的位置）', '📁 Output folder: D:\\保存 (your choice)'],
  ['1. 第2段｜保存｜💬 取消', '1. paragraph 2 | 保存｜💬 取消'],
  ['编排「取消」在第 2 步失败（保存）：知识库名称不能为空', 'In "取消" step 2 failed (保存): A base needs a name'],
  ['知识库名称不能为空', 'A base needs a name'],
])('what a sentence names stays: %s', (text, english) => {
  expect(translateSentence(text)).toBe(text)
  setLang('en')
  expect(translateSentence(text)).toBe(english)
})

// A form has to cover the whole line: 手动模式 is translated, but with " 2" behind it the text counts
// as somebody's own name and stays.
test.each([
  ['手动模式', 'Manual'],
  ['手动模式 2', '手动模式 2'],
  ['例：「停止录屏」。保存', '例：「停止录屏」。保存'],
])('of somebody’s words only those that the platform has put there are translated: %s', (text, english) => {
  setLang('en')
  expect(translateStandIn(text)).toBe(english)
})

// The line repeats the form's fixed words 20,000 times, about 140,000 characters, which would make
// a backtracking pattern try one split after another. The lookahead built by holeAt ends a hole at
// the first place where the next words begin. A regular expression blocks the event loop, so a
// timer couldn't end it; the timeout of node:vm interrupts it and throws. Code run by
// runInThisContext sees globals but no local variables, hence the assignment to globalThis.
test('a line that repeats the words of a form holds nobody up', () => {
  const line = `调用外部 MCP 插件「甲」的工具 乙${'」的工具 甲（'.repeat(20_000)}`
  setLang('en')
  const isTranslated = () => translateRemarks(line).startsWith('Calls the tool 乙')
  Object.assign(globalThis, { isTranslated })
  expect(runInThisContext('isTranslated()', { timeout: PATIENCE_MS })).toBe(true)
})
