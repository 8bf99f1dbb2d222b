/**
 * The plain text of Word files.
 */

import { runProcess } from '../../system/processes'
import { readDocumentText } from './document-text'

const AUTOMATION_TIMEOUT_MS = 30_000
const AUTOMATION_MAX_BYTES = 4 * 1024 * 1024

/** The path comes in the environment, where no quote or character of it can change the script. */
const READ_WITH_WORD = `
$ErrorActionPreference = 'Stop'
$word = New-Object -ComObject Word.Application
try {
  $word.Visible = $false
  $word.DisplayAlerts = 0
  # No macro of the document runs.
  $word.AutomationSecurity = 3
  $document = $word.Documents.Open($env:MEMFILE, $false, $true)
  $text = $document.Content.Text
  $document.Close($false)
} finally {
  $word.Quit()
}
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
[Console]::Out.Write($text)
`

/** Without what stands around the text, which would get into the middle of whatever it is joined to. */
export const readDocxText = (path: string): Promise<string> => readDocumentText('docx-body', path)

/** Old Word files are read by Word itself. Where it is missing or refuses, the text is empty. */
export async function readDocText(path: string): Promise<string> {
  try {
    const { code, stdout } = await runProcess('powershell.exe', ['-NoProfile', '-Command', READ_WITH_WORD], {
      env: { ...process.env, MEMFILE: path },
      timeoutMs: AUTOMATION_TIMEOUT_MS,
      // One byte more than is allowed, so that a longer output shows.
      maxOutputBytes: AUTOMATION_MAX_BYTES + 1,
    })
    return code === 0 && stdout.length <= AUTOMATION_MAX_BYTES ? stdout.toString('utf8') : ''
  } catch {
    return ''
  }
}
