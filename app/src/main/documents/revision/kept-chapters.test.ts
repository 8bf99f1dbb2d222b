import { expect, test } from 'vitest'
import { changedFigures, keptIn, lostIn } from './kept-chapters'

const PIT = '# 一、工程概况\n\n基坑深度为 5 米，位于滨江路 18 号，采用灌注桩支护。\n'
const WATER = '# 二、降水\n\n沿基坑四周布置 12 口降水井，每天观测水位两次。\n'
const RESCUE = '# 三、应急预案\n\n发现渗漏时立即停止开挖，由值班长通知监理和设计单位。\n'
const ALL = [PIT, WATER, RESCUE]

test.each<[what: string, merged: string, lost: string[]]>([
  ['as it is', ALL.join('\n'), []],
  ['with another figure', ALL.join('\n').replace('5 米', '6.5 米'), []],
  ['under a shorter heading', ALL.join('\n').replace('三、应急预案', '3 应急'), []],
  [
    'in other words',
    ALL.join('\n').replace(/发现渗漏.*/, '一旦发现渗漏，马上停止开挖；值班长负责通知监理、设计。'),
    [],
  ],
  ['in one chapter', `# 方案\n\n${ALL.map(text => text.split('\n')[2]).join('\n')}`, []],
  ['without the last chapter', PIT + WATER, ['三、应急预案']],
  ['with a title alone', `${PIT}${WATER}# 三、应急预案\n\n（略）\n`, ['三、应急预案']],
  ['too short', '略', ['一、工程概况', '二、降水', '三、应急预案']],
])('a merge has all chapters or lacks some: %s', (_what, merged, lost) => {
  expect(lostIn(ALL, merged)).toEqual(lost)
})

test('chapters after one form are told apart by what each alone says', () => {
  const [first, second] = ['1号泵房每周检修一次，由甲班负责。', '2号泵房每周检修一次，由甲班负责。']
  expect(lostIn([first, second], `${first}\n${second}`)).toEqual([])
  expect(lostIn([first, second], first)).toEqual([second.slice(0, 20)])
  expect(lostIn([first, first], first)).toEqual([])
})

test('who takes facts from notes doesn’t repeat them, and a text may end in the middle of another', () => {
  const notes = '# 调研\n\n深度 5 米，地下水位高，周边有管线，需要降水。'
  expect(keptIn([notes, PIT], PIT + WATER).texts.map(({ isRepeated }) => isRepeated)).toEqual([false, true])
  const long = Array.from({ length: 30 }, (_, place) => `第${place}段由第${place * 7}组负责，材料编号为${place * 31}。`)
  const isCut = (text: string) => keptIn([long.join('\n')], text).isBrokenOff
  expect([isCut(long.slice(0, 12).join('\n')), isCut(long.join('\n')), isCut(PIT)]).toEqual([true, false, false])
})

test('changed figures are told with both lines, and numbers of chapters are none', () => {
  const merged = ALL.join('\n').replace('5 米', '6.5 米').replace('二、', '2. ')
  expect(changedFigures(ALL, merged)).toMatchObject([{ before: expect.stringContaining('5 米'), figures: ['6.5'] }])
})
