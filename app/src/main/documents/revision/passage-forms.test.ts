/** Each way in which models show two changes brings in both, and nothing of the way itself. */
import { expect, test } from 'vitest'
import { changedText } from '.'

const PAYMENT = '第二条 付款期限为30天。'
const PENALTY = '第三条 违约金为1%。'
const CONTRACT = `采购合同\n\n第一条 交货期为三十日。\n\n${PAYMENT}\n\n${PENALTY}\n\n第四条 争议提交仲裁。\n`
const [LATER, MORE] = [PAYMENT.replace('30', '45'), PENALTY.replace('1%', '3%')]

test.each([
  ['pairs', `【原文】${PAYMENT}\n【改为】${LATER}\n【原文】${PENALTY}\n【改为】${MORE}\n【完】`],
  [
    'pairs with remarks in and behind them',
    `**【原文】** ${PAYMENT}\n**【改为】** ${LATER}\n\n**【原文】** ${PENALTY}\n**【改为】** ${MORE}（由1%提高到3%）\n\n以上两处已按您的要求修改，其他条款保持不变。`,
  ],
  [
    'pairs in one line, with bold marks',
    `**【原文】**付款期限为30天**【改为】**付款期限为45天\n**【原文】**违约金为1%**【改为】**违约金为3%（比例由1%改为3%）\n**【完】**`,
  ],
  ['half quotations', '【原文】30天\n【改为】45天\n【原文】1%\n【改为】3%'],
  ['the changed part alone', `（前略）\n\n${LATER}\n\n${MORE}\n\n（后略）`],
])('%s', (_what, answer) => {
  const { content, unplaced } = changedText(CONTRACT, answer, '付款期限改为45天，违约金改为3%')
  expect([content, unplaced]).toEqual([CONTRACT.replace('30', '45').replace('1%', '3%'), []])
})

test.each([
  ['**30天**', '**45天**'],
  ['付款期限为**30天**。', '付款期限为**45天**（从2027年3月起改为**60天**）。'],
])('what is bold or in brackets in a passage stays so: %s', (old, now) => {
  const text = '第二条 付款期限为**30天**。\n\n第三条 违约金为1%。\n'
  const answer = `【原文】${old}【改为】${now}\n**【原文】**1%**【改为】**3%\n**【完】**`
  const changed = text.replace(old, now).replace('1%', '3%')
  expect(changedText(text, answer, '改为45天').content).toBe(changed)
})

const SECRET = '第三条 双方保密。'
test.each([
  ['as asked', `【原文】${PAYMENT}\n【此后新增】${SECRET}\n【原文】${PENALTY}\n【改为】${MORE}\n【完】`],
  [
    'each pair closed',
    `【原文】${PAYMENT}【此后新增】\n${SECRET}\n【完】\n\n【原文】${PENALTY}【改为】${MORE}【完】\n以上。`,
  ],
  [
    'in bold, with titles',
    `在第二条后新增：\n\n**【原文】** ${PAYMENT}\n**【此后新增】** ${SECRET}\n\n把比例改为：\n**【原文】** ${PENALTY}\n**【改为】** ${MORE}`,
  ],
])('what comes behind a passage leaves it: %s', (_what, answer) => {
  const { content, unplaced } = changedText(CONTRACT, answer, '加一条保密，违约金改为3%')
  expect(content).toBe(CONTRACT.replace(PAYMENT, `${PAYMENT}\n\n${SECRET}`).replace(PENALTY, MORE))
  expect(unplaced).toEqual([])
})

test('the closing mark, and labels such as "修改后：", may be text themselves', () => {
  const text = '第九章 重逢\n\n修改后：待定\n\n全书终【完】\n'
  const answer = '【原文】修改后：待定【改为】修改后：见附件\n【原文】全书终【完】【改为】第一部终【完】\n【完】'
  expect(changedText(text, answer, '改成第一部').content).toBe('第九章 重逢\n\n修改后：见附件\n\n第一部终【完】\n')
})

test('a new clause at the end of a passage is no title of the next one', () => {
  const more = `${LATER}\n\n第三条 双方保密。`
  const answer = `第二条后面加一条，第三条改比例：\n【原文】${PAYMENT}\n【改为】${more}\n【原文】${PENALTY}\n【改为】${MORE}\n【完】`
  const { content } = changedText(CONTRACT, answer, '加一条保密，违约金改为3%')
  expect(content).toBe(CONTRACT.replace(PAYMENT, more).replace(PENALTY, MORE))
})

test('a table of changes in the text itself is text', () => {
  const record = '# 修订记录\n\n| 修改前 | 修改后 |\n| --- | --- |\n| 三十日 | 六十日 |\n'
  const version = record.replace('六十日 |', '九十日 |')
  expect(changedText(record, version, '六十日改成九十日').content).toBe(version)
})

test('a part of a figure is another figure, and what no pair finds is told', () => {
  const text = '运输量为100吨，误差1.1%。\n'
  expect(changedText(text, '【原文】1%\n【改为】3%', '损耗率改成3%')).toMatchObject({ content: text, unplaced: ['3%'] })
})

test.each([
  ['甲方：宏达纸箱厂\n乙方：彩云纸箱厂', '宏达纸箱厂'],
  ['起租日：2026年3月3日\n到期日：2027年3月3日', '2026年3月3日'],
  ['夏季：每天清洗水箱。\n冬季：每周清洗水箱。', '每天清洗水箱。'],
])('labels that stand beside each other are text: %s', (answer, line) => {
  const { content } = changedText(`说明\n\n${line}\n\n其余照旧办理。\n`, answer, '两种都写明')
  expect(content).toContain(answer.split('\n')[0])
})

test.each([
  '（合同其余条款不变）',
  '(The rest of the agreement remains unchanged.)',
  'All other clauses remain the same.',
])('whoever leaves out the rest may say so in any words: %s', rest => {
  const text = '第一条 付款\n\n甲方在30天内付款。\n\n第二条 交货\n\n6月到货。\n\n第三条 期限\n\n合同期24个月。\n'
  const answer = `第一条 付款\n\n甲方在45天内付款。\n\n${rest}`
  expect(changedText(text, answer, '付款期限改为45天').content).toBe(text.replace('30', '45'))
  const whole = text.replace('30', '45').replace('第三条', '（价格不变。）\n\n第三条')
  expect(changedText(text, whole, '付款期限改为45天，注明价格').content).toBe(whole)
})

test('a note that something stays as it is may be what was wanted', () => {
  const text = '第一条 租金\n\n每月租金9000元。\n\n第二条 押金\n\n押金18000元。\n'
  const answer = '第一条 租金\n\n每月租金9000元。\n\n（租金两年内不变）'
  const { content } = changedText(text, answer, '注明租金两年不变')
  expect(content).toBe(text.replace('9000元。', '9000元。\n\n（租金两年内不变）'))
})
