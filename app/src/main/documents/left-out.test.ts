/*
 * Gives shortened versions of a Markdown text and of a Python script to `wholeText` and
 * `wholeCode`, and compares what comes back with the full original. Three outcomes matter: the gap
 * is filled from the old file, a complete version returns unchanged, or the answer is undefined
 * because nothing shows where the missing part belongs.
 */
import { expect, test } from 'vitest'
import { wholeText } from './left-out'
import { wholeCode } from './left-out-code'

const STEPS = ['1. 读取销售表。', '2. 按部门汇总。', '3. 画柱状图。', '4. 写出周报。', '5. 核对合计。']
/**
 * The English row below cuts this after 30 characters, right behind the first step's line break,
 * so a change up to there moves the cut.
 */
const SKILL = `# 周报\n\n每周五汇总。\n\n## 流程\n${STEPS.join('\n')}\n\n## 注意\n- 需要 openpyxl。\n`

test.each<[string, string, string[] | undefined]>([
  [
    'the other steps',
    `# 周报\n\n每周五汇总。\n\n## 流程\n1. 读取销售表和退货表。\n（其余步骤与原技能相同）\n`,
    ['1. 读取销售表和退货表。', ...STEPS.slice(1), '- 需要 openpyxl。'],
  ],
  [
    'a stretch of them',
    `# 周报\n\n每周五汇总。\n\n## 流程\n1. 读取销售表。\n2. 按月汇总。\n（步骤3-5保持不变）\n6. 发到群里。\n`,
    [STEPS[0]!, '2. 按月汇总。', ...STEPS.slice(2), '6. 发到群里。'],
  ],
  [
    'everything',
    `# 周报\n\n## 导出\n运行 scripts/pdf.py。\n\n……其余内容同原技能……\n`,
    ['运行 scripts/pdf.py。', ...STEPS],
  ],
  [
    'the steps behind',
    `# 周报\n\n## 流程\n${STEPS[0]}\n2. 按月汇总。\n（后面几步沿用旧版）\n`,
    ['2. 按月汇总。', ...STEPS.slice(2)],
  ],
  ['all but one step, without a word', `## 流程\n${STEPS[0]}\n2. 按月汇总。\n`, ['2. 按月汇总。', ...STEPS.slice(2)]],
  [
    'the rest, and says so in other words',
    `# 周报\n\n每周五汇总。\n\n## 流程\n1. 读取销售表和退货表。\n……（画图等步骤不变）……\n`,
    ['1. 读取销售表和退货表。', ...STEPS.slice(1)],
  ],
  ['in English', `${SKILL.slice(0, 30)}\n(Remaining steps as in the original skill)\n`, STEPS],
])('a text that leaves out %s gets it back', (_what, version, lines) => {
  // The wish names nothing to remove, which lets a bare excerpt count as a part: in the row
  // without a word, 3 lines against 10 are fewer than half, and 2 of the 3 are old ones.
  const whole = wholeText(version, SKILL, '增加退货表，按月汇总')
  // Order and additional lines aren't checked here, just that each expected line is there.
  expect(whole?.split('\n').filter(line => lines!.includes(line))).toEqual(expect.arrayContaining(lines!))
  expect(whole).not.toMatch(/同原技能|相同|保持不变|沿用|Remaining/)
})

// The second row has old lines alone, a share of 1, so it passes for a deliberate cut and not for
// an excerpt.
test.each([
  `# 周报\n\n## 步骤\n1. 读表。\n2. 汇总。\n\n## 样例\n一、销售\n……\n\n## 注意\n- [ ] 合计一致\n- 原表保持不变。\n\n【注意】不改动原表\n`,
  `# 周报\n\n## 流程\n${STEPS[0]}\n`,
  `${SKILL}- 其余内容保持不变。\n`,
  `${SKILL}\n\`\`\`\n（以下内容相同）\n\`\`\`\n`,
  '# 别的\n只有一步。\n',
  '# 新周报\n\n1. 填写金额。\n（必填，保留两位小数）\n2. 发送。\n（其他表格的格式相同）\n',
  `${SKILL}示例：\n……\n`,
])('a text that says all itself stays: %#', version => expect(wholeText(version, SKILL, '')).toBe(version))

/**
 * The last line calls both functions, so leaving out either one is noticeable. The rows below cut
 * this text with `replace`, which silently does nothing once a pattern no longer matches.
 */
const CODE = `import sys

def load(path):
    rows = open(path).read().split()
    return rows

def total(rows):
    return sum(map(int, rows))

if __name__ == '__main__':
    print(total(load(sys.argv[1])))
`

test('a function of a script may become a method, or come from elsewhere', () => {
  const run = 'function run(folder) {\n  return new Files().load(folder)\n}\n'
  const files = 'class Files {\n  load(folder) {\n    return [folder]\n  }\n}\n'
  const old = `function load(folder) {\n  return [folder]\n}\n${run.replace('new Files().', '')}`
  // Without `true`, the method's head `load(folder) {` would look like a call of a function that
  // nobody defines, and the answer would be undefined.
  for (const code of [files + run, `const {\n  read: load,\n} = require('./files')\n${run}`])
    expect(wholeCode(code, old, true)).toBe(code)
})

// In "the end", the three lines of `load` match although the import differs, so all behind `return
// rows` is put back. In the last row, filling the gap would still leave definitions alone, with
// nothing that runs them, hence undefined.
test.each<[string, string, string | undefined]>([
  ['nothing', CODE, CODE],
  [
    'the end, and says so outside of a comment',
    CODE.replace('import sys', 'import sys, os').replace(/\ndef total[\s\S]*/, '\n其余代码不变\n'),
    CODE.replace('import sys', 'import sys, os'),
  ],
  ['nothing, and says so', `${CODE}# 其余代码不变\n`, CODE],
  [
    'the end',
    CODE.replace('import sys', 'import sys, os').replace(/\ndef total[\s\S]*/, '\n# rest of the code unchanged\n'),
    CODE.replace('import sys', 'import sys, os'),
  ],
  [
    'the middle',
    CODE.replace(/\ndef load[\s\S]*return rows\n/, '\n# ……代码保持不变……\n').replace('print(', 'print("合计", '),
    CODE.replace('print(', 'print("合计", '),
  ],
  ...[
    '# ……读文件的部分与原来相同……',
    '# 读文件的部分与原来相同',
    '# ... load() stays the same ...',
    '# the function that reads the file is unchanged from the original',
  ].map((remark): [string, string, string] => [
    `what "${remark}" names`,
    CODE.replace(/\ndef load[\s\S]*return rows\n/, `\n${remark}\n`).replace('print(', 'print("合计", '),
    CODE.replace('print(', 'print("合计", '),
  ]),
  [
    'nothing, and speaks of what stays',
    CODE.replace('    rows =', '    # 保留原文\n    # same as before\n    rows ='),
    CODE.replace('    rows =', '    # 保留原文\n    # same as before\n    rows ='),
  ],
  ['nothing, and says what it spares', `"""\n汇总\n原文件不变\n"""\n${CODE}`, `"""\n汇总\n原文件不变\n"""\n${CODE}`],
  ['what it calls', CODE.replace(/def load[\s\S]*return rows\n/, '# load 沿用原版'), undefined],
  ['what it does with a function', CODE.replace(/ {4}rows =[\s\S]*return rows\n/, '    ...  # 同原版\n'), undefined],
  ['all but a changed function', 'def total(rows):\n    return round(sum(map(int, rows)), 2)\n', undefined],
  ['what nothing tells the place of', `import os\n# ... existing code ...\nprint(1)\n`, undefined],
  ['two functions without a word', `import sys\n\ndef load(path):\n    return []\n# 其他函数保持不变\n`, undefined],
  ['more than its marks tell', `import sys\n# ...\n    return sum(map(int, rows))\n`, undefined],
])('a script that leaves out %s', (_what, version, whole) => {
  // Blank lines don't count: a remark behind the complete script is replaced by the old file's
  // last empty line, which leaves one too many.
  const lines = (code: string | undefined) => code?.split('\n').filter(line => line.trim())
  expect(lines(wholeCode(version, CODE))).toEqual(lines(whole))
})
