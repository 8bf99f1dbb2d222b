/*
 * Checks which words keep a place for a picture, what each place asks for, and how the text reads
 * once every place is replaced.
 */
import { expect, test } from 'vitest'
import { nameIn, placesIn, wishIn } from './picture-places'

/** With what each place wants, and what the text says once the pictures are there. */
test.each([
  ['在此插入图片：塔吊平面布置图', ['塔吊平面布置图'], '塔吊平面布置图'],
  ['【图片：配电柜】', ['配电柜'], '配电柜'],
  ['[图片: 配电柜（东侧）]', ['配电柜（东侧）'], '配电柜（东侧）'],
  ['（图：站台）', ['站台'], '站台'],
  ['[Photo: the new pump]', ['the new pump'], 'The new pump'],
  ['Insert picture here: tower crane', ['tower crane'], 'Tower crane'],
  ['插入图3：塔吊', ['3：塔吊'], '图3：塔吊'],
  ['在此插入图片', [''], ''],
  ['Insert image here.', [''], ''],
  ['此处插图 脚手架。', ['脚手架。'], '脚手架'],
  ['配电柜的安装（图：配电柜）按规范进行。', ['配电柜'], '配电柜的安装（下图：配电柜）按规范进行。'],
  ['布置如下（在此插入图片）。', [''], '布置如下。'],
  ['The pump (figure: pump room) is new.', ['pump room'], 'The pump (picture below: pump room) is new.'],
])('%s keeps a place', (text, wishes, after) => {
  const places = placesIn(text)
  expect(places.map(wishIn)).toEqual(wishes)
  // A place that is the whole text becomes a bare name; one within a sentence keeps its bracket
  // and gets a word such as 下图.
  const isLine = places[0] === text
  expect(places.reduce((now, place) => now.replace(place, nameIn(place, isLine)), text)).toBe(after)
})

// These speak of pictures without keeping a place: 图：塔吊, for one, would count only inside a
// bracket.
test.each([
  '点击“插入图片”按钮，选择文件。',
  '插入图片的步骤如下',
  'To add your logo, click Insert picture.',
  '塔吊（见图3）的基础',
  '图片来源：本公司',
  '图：塔吊',
  '第一条 付款方式',
])('%s keeps none', text => expect(placesIn(text)).toEqual([]))
