/*
 * Checks that the head of a skill's text is read leniently and written strictly. Small texts built
 * by `skill` go through `parseSkillFrontmatter`, which has to answer with the values or with null.
 * `updateFrontMatter` is compared as exact text, and its result is also read back, so that writer
 * and reader can't drift apart.
 */
import { describe, expect, test } from 'vitest'
import { parse } from 'yaml'
import { parseSkillFrontmatter, updateFrontMatter } from './front-matter'

const skill = (...lines: string[]) => ['---', ...lines, '---', 'Text'].join('\n')

describe('parseSkillFrontmatter', () => {
  // Rows name just the keys they are about, as `toMatchObject` ignores the rest. Of repeated keys
  // the last one counts: ` name: a` and then `name: b-2` gives `b-2`.
  test.each<[string, string, object]>([
    ['a mark before the text', `\uFEFF${skill('name: a', 'description: b')}`, { name: 'a', description: 'b' }],
    ['Windows line ends', skill('name: a', 'description: b').replaceAll('\n', '\r\n'), { name: 'a', description: 'b' }],
    ['colons in a value', skill('name: a', 'description: see http://x: y'), { description: 'see http://x: y' }],
    ['quotes at both ends', skill('name: "a"', "description: 'b'"), { name: 'a', description: 'b' }],
    ['a quote at one end', skill('name: a', 'description: "b" c'), { description: '"b" c' }],
    ['indented and repeated keys', skill(' name: a', 'name: b-2', 'description: c', 'no pair'), { name: 'b-2' }],
    [
      'a value on the next lines',
      skill('name: a', 'description:', '  Use when: b', '  comes'),
      { description: 'Use when: b comes' },
    ],
    [
      'a value over several lines',
      skill('name: a', 'description: Use when: b', '  or: c'),
      { description: 'Use when: b or: c' },
    ],
    ['a quoted value with signs', skill('name: a', 'description: "say: \\"b\\" # c"'), { description: 'say: "b" # c' }],
    [
      'remarks, and signs that YAML refuses',
      skill('name: a # b', 'description: @c: [d] e'),
      { name: 'a', description: '@c: [d] e' },
    ],
    ['a closing line that goes on', '---\nname: a\ndescription: b\n--- end', { name: 'a' }],
  ])('understands %s', (_what, text, expected) => {
    expect(parseSkillFrontmatter(text)).toMatchObject(expected)
  })

  // Indented lines belong to the key above them, so neither `other` nor the later `Bob` may
  // replace `a`. YAML refuses `description: b: c`, but each entry is parsed by itself, so only
  // that one is read as it stands.
  test.each(['description: b', 'description: b: c'])('takes no name from below another key, beside %s', line => {
    const text = skill('metadata:', '  name: other', '  description: other', 'name: a', line, 'author:', '  name: Bob')
    expect(parseSkillFrontmatter(text)).toMatchObject({ name: 'a', description: line.slice('description: '.length) })
  })

  test.each([
    ['no description', skill('name: a')],
    ['an empty description', skill('name: a', 'description:')],
    ['a blank line before it', `\n${skill('name: a', 'description: b')}`],
    ['no end', '---\nname: a\ndescription: b\n'],
    ...['A', 'a_b', '-a', 'a-', 'a--b', '../a', 'a/b'].map(name => [
      `the name ${name}`,
      skill(`name: ${name}`, 'description: b'),
    ]),
  ])('refuses %s', (_what, text) => {
    expect(parseSkillFrontmatter(text!)).toBeNull()
  })
})

describe('updateFrontMatter', () => {
  test('changes the lines that count and leaves the rest as it was', () => {
    // The second `name` is the one that counts, so the first stays. `$&` would insert the matched
    // text if the value ever went through a plain string replacement.
    const text = skill('name: old', 'license: MIT', 'name: older', 'description: $& old')
    expect(updateFrontMatter(`\uFEFF${text}`, 'new', 'with $& and\r\n two lines')).toBe(
      skill('name: old', 'license: MIT', 'name: new', 'description: with $& and two lines'),
    )
  })

  // Without quotes YAML would take these for a nested pair with a remark, a broken string, a list
  // and a boolean.
  test.each(['用于: 周报 #1', '"a" and \'b\'', '- a', 'true'])('writes %s so that YAML reads the same', description => {
    const text = updateFrontMatter(skill('name: old', 'description: x', '  y'), 'new', description)
    // Splitting at the hyphens works only as long as no description in the table contains `---`.
    const head = text.split('---')[1]!
    expect([parse(head), parseSkillFrontmatter(text)]).toEqual(Array(2).fill({ name: 'new', description }))
  })

  // A description of blanks is trimmed to nothing and counts as not given.
  test('keeps the old description when none is given', () => {
    expect(updateFrontMatter(skill('name: old', 'description: b'), 'new', ' ')).toBe(
      skill('name: new', 'description: b'),
    )
  })

  test('gives a text without one its own', () => {
    const text = updateFrontMatter('# Title\n', 'new', 'b')
    expect(parseSkillFrontmatter(text)).toEqual({ name: 'new', description: 'b' })
    expect(text.endsWith('\n# Title\n')).toBe(true)
  })
})

// The signs differ in how they keep line breaks, but all breaks become single spaces afterwards,
// so one expected value fits all four.
test.each(['|', '|-', '>', '>-'])('a description behind %s is its indented lines, which set no other key', sign => {
  const text = `---\r\nname: pdf\r\ndescription: ${sign}\r\n  Reads PDFs.\r\n\r\n  name: other\r\nlicense: MIT\r\n---\r\n正文`
  expect(parseSkillFrontmatter(text)).toEqual({ name: 'pdf', description: 'Reads PDFs. name: other', license: 'MIT' })
  // The whole old entry goes, its indented lines included. The head gets plain line ends, while
  // everything from the closing hyphens on keeps its `\r\n`.
  expect(updateFrontMatter(text, 'new', '新')).toBe('---\nname: new\ndescription: 新\nlicense: MIT\n---\r\n正文')
  expect(parseSkillFrontmatter(updateFrontMatter(text, 'new', ''))?.description).toBe('Reads PDFs. name: other')
})
