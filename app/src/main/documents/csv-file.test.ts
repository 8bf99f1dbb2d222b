import { expect, test } from 'vitest'
import { csvText } from './csv-file'

test.each([
  [
    [
      { 名称: '螺栓, M8', 单价: 1.5 },
      { 名称: '"大"号', 备注: null },
    ],
    '\ufeff名称,单价,备注\r\n"螺栓, M8",1.5,\r\n"""大""号",,\r\n',
  ],
  ['[{"id": 1745678901234567891, "tags": ["a", "b"]}]', 'id,tags\r\n1745678901234567891,"[""a"",""b""]"\r\n'],
  ['```json\n[{"a": 1}]\n```', 'a\r\n1\r\n'],
  ['| a | b |\n|---|--:|\n| x | 1,250 |\n| y | |\n', 'a,b\r\nx,"1,250"\r\ny,\r\n'],
  ['```csv\na,b\n1,2\n```', 'a,b\n1,2'],
  [[['a', 1], ['b']], 'a,1\r\nb\r\n'],
  [{ ok: true, rows: [{ a: 1 }, { a: 2 }] }, 'a\r\n1\r\n2\r\n'],
  ['{"a":1,"b":"x"}', 'a,b\r\n1,x\r\n'],
  [['甲', '乙'], '\ufeff甲\r\n乙\r\n'],
  ['名称,数量\n甲,1', '\ufeff名称,数量\n甲,1'],
  ['[备注] 甲,1', '\ufeff[备注] 甲,1'],
])('%j as a CSV file', (value, text) => {
  expect(csvText(value)).toBe(text)
})
