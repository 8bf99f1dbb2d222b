/*
 * These tests check how a step keeps the model's answer and the platform's notes apart while its
 * output holds both. Notes go in through addNotes, and are then read back through answerOf,
 * notesOf and aftermathOf rather than from the text. Stored outputs that hold everything in one
 * string go through takeApart first. One table with samples of the note kinds is also run through
 * the English translation, so a sentence without an English form shows up here.
 */
import { expect, onTestFinished, test } from 'vitest'
import '../../shared/english'
import { translateRemarks } from '../../shared/english/forms'
import { CHINESE, setLang } from '../../shared/english/texts'
import type { StepNote, StepText } from '../../shared/tasks'
import { addNotes, aftermathOf, answerOf, notesOf, noteText } from './step-notes'
import { takeApart } from './store/old-notes'

/**
 * The order matters: the first two kinds are not among those that aftermathOf picks, the other
 * four are. That is why NOTES.slice(2) can serve as the expected aftermath.
 */
const NOTES: StepNote[] = [
  { kind: 'resumed', times: 2 },
  { kind: 'missing-files', paths: ['/a/甲.docx'], foundAt: ['/b/甲.docx'], hint: 'skill' },
  { kind: 'changed-by-others', path: '/a/合同.docx', before: '/k/合同.docx' },
  { kind: 'originals', paths: ['/k/一.docx', '/k/二.docx'] },
  { kind: 'restored', path: '/a/报告.md', unfinished: '/a/报告（未写完）.md' },
  { kind: 'unanswered', calls: ['call_http_api {"path":"/张三"}'] },
]

test('a step’s output is the answer with the notes behind it, and each is still known by itself', () => {
  const step: StepText = { output: '第一章', notes: [] }
  addNotes(step, ...NOTES.slice(0, 2))
  addNotes(step, ...NOTES.slice(2))
  expect(step.output).toBe(['第一章', ...NOTES.map(noteText)].join('\n\n'))
  expect([answerOf(step), notesOf(step, 'missing-files'), aftermathOf(step)]).toEqual([
    '第一章',
    [NOTES[1]],
    NOTES.slice(2),
  ])
})

test('a stored output that has both in one text is taken apart, and reads as before', () => {
  // Puts two phrases back into an older wording, so takeApart has to recognise sentences that
  // noteText no longer produces. Notes without these phrases pass through unchanged.
  const atThatTime = (note: StepNote) =>
    noteText(note)
      .replace('用户给的文件在本步期间有改动', '本步改动了用户给的文件')
      .replace('其他人或别的任务', '其他人')
  const output = ['第一章', ...NOTES.map(atThatTime)].join('\n\n')
  const step: StepText = { output }
  takeApart(step)
  const words = (notes: StepNote[]) => notes.map(atThatTime).sort()
  expect([step.output, answerOf(step)]).toEqual([output, '第一章'])
  // The missing-files note comes back as an old-doubt that holds only its text, and so stays out
  // of the aftermath. The other five are compared as sorted words, because neither their kinds nor
  // their order need survive.
  expect(words(notesOf(step, 'old-doubt'))).toEqual([noteText(NOTES[1]!)])
  expect(words(aftermathOf(step))).toEqual(words([NOTES[0]!, ...NOTES.slice(2)]))
})

test('a file that was put back later is no longer told as one that could not be', () => {
  const step: StepText = { output: '第一章', notes: [] }
  // Both files start as not restored. The restored note for 报告.md then removes only the entry with
  // the same path, so 附录.md stays and the new note comes last.
  for (const path of ['/a/报告.md', '/a/附录.md']) addNotes(step, { kind: 'not-restored', path, before: `/k${path}` })
  addNotes(step, NOTES[4]!)
  expect(step.notes).toEqual([{ kind: 'not-restored', path: '/a/附录.md', before: '/k/a/附录.md' }, NOTES[4]])
})

/** Six names: more than are listed. */
const paths = [...'abcdef'].map(name => `/a/${name}.docx`)
/**
 * The Record type demands an entry for each kind except the two old ones, so a new kind can't be
 * left out of the English test. The samples cover the branches of noteText, such as empty and
 * filled paths.
 */
const EACH: Record<Exclude<StepNote['kind'], 'old-note' | 'old-doubt'>, object[]> = {
  resumed: [{ times: 2 }],
  'cut-off': [{}],
  'missing-files': [
    { paths, foundAt: paths, hint: 'skill' },
    { paths, foundAt: [], hint: 'standalone' },
  ],
  'no-word-files': [{ paths }],
  'document-made': [
    { path: '/a.docx', drafts: [] },
    { path: '/a.docx', drafts: ['a.md', 'b.md'] },
  ],
  'changed-by-others': [
    { path: '/a.docx', before: '' },
    { path: '/a.docx', before: '/b.docx' },
    { path: '/a.docx', before: '', theirs: '/c.docx' },
    { path: '/a.docx', before: '/b.docx', theirs: '/c.docx' },
  ],
  originals: [{ paths }],
  edited: [{ paths }],
  lacking: [{ paths }],
  earlier: [{ paths }],
  restored: [
    { path: '/a.docx', unfinished: '/b.docx' },
    { path: '/a.docx', unfinished: '' },
  ],
  'not-restored': [{ path: '/a.docx', before: '/b.docx' }],
  'taken-back': [{ path: '/a.docx', at: '/b.docx' }],
  'not-taken-back': [{ path: '/a.docx', original: '/b.docx', reason: '磁盘空间不足' }],
  'worked-in': [{ path: '/a.docx' }, { path: '/a.docx', isWhole: true }],
  'worked-in-beside': [{ path: '/a.docx', at: '/b.docx' }],
  'made-new': [
    { path: '/a.docx', from: '/b.docx' },
    { path: '/a.docx', from: '' },
  ],
  'own-is-old': [{ path: '/a.docx', from: '/b.docx' }],
  joined: [{ path: '/a.docx', from: '/b.docx' }],
  'not-joined': [{ path: '/a.docx', from: '/b.docx' }],
  undecided: [{ paths }],
  'not-changed': ['stopped', 'too-long', 'unreadable'].map(why => ({ path: '/a.docx', at: '/b.md', why })),
  'not-worked-in': [{ path: '/a.docx', texts: ['Clause 1', 'x'.repeat(50)] }],
  stayed: [{ path: '/a.docx', texts: ['Clause 1'] }],
  'not-written': [{ paths, reason: '未能保存：磁盘空间不足' }],
  unchanged: [{ paths }, { paths: [] }],
  untouched: [{ count: 2, paths }],
  'pictures-left': [{ paths }],
  'without-skills': [{ names: ['writing'] }],
  unanswered: [{ calls: ['send {"to":"a"}', 'send {"to":"b"}'] }],
  'carried-out': [{ calls: ['send {"to":"a"}'] }],
  'not-done': [{ calls: ['send {"to":"a"}'] }],
}

test('in English mode each note is English', () => {
  setLang('en')
  // The language is shared state, so it is set back even when the expectation fails.
  onTestFinished(() => setLang('zh'))
  const notes = Object.entries(EACH).flatMap(([kind, all]) => all.map(note => ({ kind, ...note }) as StepNote))
  const read = notes.map(note => translateRemarks(`Done.\n\n${noteText(note)}`))
  // Corner brackets are removed first, so that they don't count as Chinese by themselves.
  // Comparing the filtered list with an empty one makes a failure print the untranslated texts.
  expect(read.filter(text => CHINESE.test(text.replaceAll(/[「」]/g, '')))).toEqual([])
})

test('what a model writes is never taken for a note', () => {
  // The output ends in the exact words of a note, but the step already has a list of notes, so the
  // whole text must remain the answer.
  const output = `原文：\n${noteText(NOTES[3]!)}`
  const step: StepText = { output, notes: [] }
  takeApart(step)
  expect([answerOf(step), aftermathOf(step)]).toEqual([output, []])
})
