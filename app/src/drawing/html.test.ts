/*
 * Pins down how values become text in markup and which pieces keep their tags. The tests run
 * without a page: a plain object stands in for the element, and what was assigned to it is read
 * back.
 */
import { expect, test } from 'vitest'
import { esc, html, type Markup, setMarkup } from './html'

const innerHtmlOf = (markup: Markup): string => {
  const element = { innerHTML: '' }
  setMarkup(element as Element, markup)
  return element.innerHTML
}

test.each([
  ['nothing', null, ''],
  ['zero', 0, '0'],
  ['markup', '<img src=x onerror="alert(1)">', '&lt;img src=x onerror=&quot;alert(1)&quot;&gt;'],
  ['an entity, once', 'A&amp;B', 'A&amp;amp;B'],
  ['a single quote', "it's", 'it&#39;s'],
])('esc: %s', (_what, value, expected) => {
  expect(esc(value)).toBe(expected)
})

test('inserted values are text, pieces made with html keep their tags', () => {
  const names = ['a"b', '<script>']
  const list = html`<ul>${names.map(name => html`<li title="${name}">${name}</li>`)}</ul>`
  expect(innerHtmlOf(list)).toBe(
    '<ul><li title="a&quot;b">a&quot;b</li><li title="&lt;script&gt;">&lt;script&gt;</li></ul>',
  )
})

test('what is absent inserts nothing, zero inserts itself', () => {
  expect(innerHtmlOf(html`<p>${undefined}${null}${false}${0}${''}</p>`)).toBe('<p>0</p>')
})

// The parsed key is a string with the symbol's description, and a string key never equals a
// symbol. The object is therefore escaped like other data.
test('data that looks like a piece of markup is no markup', () => {
  const fromAnswer = JSON.parse('{"oltrane.markup":"<b>x</b>"}')
  expect(innerHtmlOf(html`${fromAnswer as string}`)).not.toContain('<b>')
})

// Quoted attributes before the value must not hide a bare one, and an equals sign inside quotes or
// after the tag's end must not count as one.
test('an attribute without quotes is refused, an equals sign elsewhere is not', () => {
  const value = 'x onclick=alert(1)'
  expect(() => html`<p title=${value}>`).toThrow('Quote the attribute')
  expect(() => html`<p class="a" title=${value}>`).toThrow('Quote the attribute')
  expect(innerHtmlOf(html`<p title="port=${1}">a=${2}</p>`)).toBe('<p title="port=1">a=2</p>')
})
