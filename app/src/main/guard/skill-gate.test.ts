import { expect, test } from 'vitest'
import {
  backendPrompt,
  checkScriptInvocation,
  filterSkillIds,
  isRecordingRequested,
  recordingWishesIn,
  requestIn,
} from './skill-gate'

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

const RECORDER = 'C:\\Users\\me\\.dsh\\skills\\Screen-Recorder\\scripts\\go.py'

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
  const ids = ['1', '', '2', 'screen-recorder']
  expect(filterSkillIds(ids, { text: '写周报', skills })).toEqual({
    ids: ['1'],
    dropped: ['Screen-Recorder-2', 'screen-recorder'],
  })
  expect(filterSkillIds(ids, { text: '开始录屏', skills }).ids).toEqual(['1', '2', 'screen-recorder'])
})

test.each([
  ['the user has worded the request', '请开始录屏', undefined, true],
  ['the rules before it ask for nothing', '写方案', undefined, false],
  ['a fixed line seems to ask', '绝不启动录屏', '写方案', false],
  ['a fixed line forbids what the user wants', '不得真实录屏', '做教程\n请开始录屏', true],
  ['the user takes it back', '做教程', '请开始录屏\n还是不要录屏', false],
])('the backend hears only the user: %s', (_what, request, userWords, isAsked) => {
  const prompt = backendPrompt('需要录屏时用技能', request, userWords && recordingWishesIn(userWords))
  expect(isRecordingRequested(requestIn(prompt))).toBe(isAsked)
})
