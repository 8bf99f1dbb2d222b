/** What the number of a clause or an item says about the line that is meant. */
import { expect, test } from 'vitest'
import { changedText, type Wanted } from '.'

const counted = (names: readonly string[]) => names.map((name, at) => `${at + 1}. ${name}`).join('\n')
const ROTA = ['张师傅', '李师傅', '王师傅', '赵师傅', '钱师傅']

test.each<[string, Wanted, string, string[]]>([
  ['a name that stands elsewhere, too', '第4班换成张师傅', '4. 张师傅', ROTA.with(3, '张师傅')],
  ['one name for two items', '第4、5班都换成李师傅', '4. 李师傅\n5. 李师傅', ROTA.with(3, '李师傅').with(4, '李师傅')],
  [
    'two items that change places',
    '第1班和第4班对调',
    '1. 赵师傅\n4. 张师傅',
    ROTA.with(0, '赵师傅').with(3, '张师傅'),
  ],
  [
    'the whole list without its first item',
    { words: '张师傅不值班了，去掉', isAll: true },
    counted(ROTA.slice(1)),
    ROTA.slice(1),
  ],
  [
    'a part of the list with one more',
    '王师傅后面加上孙师傅',
    '3. 王师傅\n4. 孙师傅\n5. 赵师傅',
    ROTA.toSpliced(3, 0, '孙师傅'),
  ],
])('of short lines, the number says which is meant: %s', (_what, wish, version, now) => {
  expect(changedText(`${counted(ROTA)}\n`, version, wish).content.replace(/^\d\. /gm, '')).toBe(`${now.join('\n')}\n`)
})

test.each(['十一、', '11. '])('a clause that comes back as "%s" with its first sentence is that clause', number => {
  const clauses = ['十、通知以书面为准。', '十一、双方对资料保密。', '十二、本合同一式两份。']
  const more =
    '未经书面同意，任何一方不得向第三方披露图纸、报价、客户名单和履行中知悉的其他经营信息，合同终止后三年内仍然有效。'
  const { content } = changedText(clauses.join('\n'), `${number}双方对资料保密。${more}`, '保密那条写详细些')
  expect(content).toBe(clauses.with(1, `${clauses[1]}${more}`).join('\n'))
})
