/*
 * Checks the encoding, line ends and chcp line that batchFileBytes gives a batch file. The cases
 * before asOnWindows run as on another system, so their order matters.
 */
import { expect, test } from 'vitest'
import { asOnWindows } from '../../test/support/windows'
import { batchFileBytes } from './batch-file'

const saved = async (text: string, encoding: string) => new TextDecoder(encoding).decode(await batchFileBytes(text))

test('a batch file is in the code page in which the command shell reads it', async () => {
  // Elsewhere it can only be meant for a Windows that nobody knows.
  expect(await saved('@echo off\ncopy a.txt D:\\资料\\', 'utf-8')).toBe(
    '@chcp 65001>nul\r\n@echo off\r\ncopy a.txt D:\\资料\\',
  )
  expect(await saved('@echo off\nCHCP 65001 >nul\necho 完成', 'utf-8')).toBe(
    '@echo off\r\nCHCP 65001 >nul\r\necho 完成',
  )

  asOnWindows({ cmd: 'echo "Active code page: 936"' })
  expect(await saved('@echo off\nchcp 65001 >nul\r\necho “完成”（甲）', 'gbk')).toBe(
    '@echo off\r\nchcp 936 >nul\r\necho “完成”（甲）',
  )
  expect(await saved('echo plain\n', 'latin1')).toBe('echo plain\r\n')
  // GBK has no emoji, so this text can't stay in code page 936 and gets UTF-8 with a chcp line.
  expect(await saved('echo 😀 完成', 'utf-8')).toBe('@chcp 65001>nul\r\necho 😀 完成')
})
