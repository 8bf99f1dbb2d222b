/*
 * Checks with sentences in Chinese and English when a task's text counts as asking for a screen
 * recording, and what follows from the verdict: whether a script may run, which skill ids stay in
 * the list, and which lines of a text are enough to keep. Each table row is one wording or
 * situation with its expected answer. The tests share no state, so a new wording can be added as a
 * row of its own.
 */
import { expect, test } from 'vitest'
import { checkScriptInvocation, filterSkillIds, isRecordingRequested, recordingWishesIn } from './skill-gate'

// A refusal anywhere outweighs a request, so "开始录屏，但不要录制声音" is false although it opens with an
// order. Without a refusal one matching line is enough: after the \r\n, "录屏演示" is judged from its
// own beginning.
test.each([
  ['帮我录屏', true],
  ['开始录屏 60 秒', true],
  ['录一段电脑操作', true],
  ['录制一段大约十秒的屏幕', true],
  ['录屏 30 秒并输出到桌面', true],
  ['写一份周报\r\n录屏演示', true],
  ['请把录屏段剪进视频', true],
  ['马上录下我的操作', true],
  ['视频里要有真实录屏段', false],
  ['请写周报。真实录屏已有', false],
  ['不要录屏，直接用现有素材', false],
  ['开始录屏，但不要录制声音', false],
  ['', false],
  ['Record my screen', true],
  ['Please record the screen for 60 seconds.', true],
  ['Could you start a screen recording?', true],
  ['Write the weekly report and record my screen while you do', true],
  ['Open the form. Then record my desktop, please', true],
  ["Don't forget to record my screen", true],
  ['Record who was on site', false],
  ['Record the screen size of each PC', false],
  ['Write a guide on how to record the screen', false],
  ['Users open the menu and record the screen', false],
  ['The video needs a real screen recording', false],
  ["Record my screen, but don't record the sound", false],
  ['Use what is there, without recording', false],
  ['Start recording attendance in the sheet', false],
])('whether "%s" asks for a recording: %s', (text, asked) => {
  expect(isRecordingRequested(text)).toBe(asked)
})

/**
 * The script's own name gives nothing away, so these rows depend on the folder, whose capitals
 * must not matter.
 */
const RECORDER = 'C:\\Users\\me\\.dsh\\skills\\Screen-Recorder\\scripts\\go.py'

// The last two columns are viaLocalCommand and the expected answer. A command of the user's own
// stands in for a request but doesn't overrule a refusal. The last row passes because the folder's
// name has to fill a whole part of the path.
test.each([
  ['asked for', RECORDER, '帮我录屏', false, true],
  ['with slashes, not asked for', RECORDER.replaceAll('\\', '/'), '视频里要有真实录屏段', false, false],
  ['by the name of its script', '/elsewhere/Record_Screen.py', '写周报', false, false],
  ["through the user's own command", RECORDER, '演示', true, true],
  ['forbidden, although a command would start it', RECORDER, '不要录屏，直接用现有素材', true, false],
  ['asked for in English', RECORDER, 'Record my screen', false, true],
  ['forbidden in English', RECORDER, 'Make the film. Please do not start any screen recording', true, false],
  ['another skill', 'C:\\x\\skills\\screen-recorder-notes.py', '写周报', false, true],
])('the recorder runs: %s', (_what, scriptPath, taskText, viaLocalCommand, allow) => {
  expect(checkScriptInvocation({ scriptPath, taskText, viaLocalCommand }).allow).toBe(allow)
})

test('a skill that nobody asked for is left out of the list', () => {
  const skills = {
    list: () => [
      { id: '1', name: 'word' },
      { id: '2', name: 'Screen-Recorder-2' },
    ],
  }
  // The empty id disappears without being reported. The last one is missing from the list of
  // skills, so it is judged by the id itself.
  const ids = ['1', '', '2', 'screen-recorder']
  expect(filterSkillIds(ids, { text: '写周报', skills })).toEqual({
    ids: ['1'],
    dropped: ['Screen-Recorder-2', 'screen-recorder'],
  })
  expect(filterSkillIds(ids, { text: '开始录屏', skills }).ids).toEqual(['1', '2', 'screen-recorder'])
})

// Refusals have to be kept along with requests: if the third row lost its second line, its verdict
// would turn to true.
test.each([
  ['写方案', false],
  ['做教程\n请开始录屏', true],
  ['请开始录屏\n还是不要录屏', false],
])('what is kept of the user’s words is judged as all of them: %j', (words, isAsked) => {
  expect(isRecordingRequested(recordingWishesIn(words))).toBe(isAsked)
})
