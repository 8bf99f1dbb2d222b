/*
 * Holds the static verdict on a script against samples of Python, batch, PowerShell and Node code,
 * and the search for a script's skill folder against sample paths. The samples are only read as
 * text and nothing in them is run. Windows path rules are passed in as `win32`, so the drive
 * letters mean the same on whatever system the tests run. Most cases go through `judge`, which
 * fixes the output folder and the skills folder; a case then looks at the action or at the wording
 * of the refusal.
 */
import { tmpdir } from 'node:os'
import { win32 } from 'node:path'
import { expect, test } from 'vitest'
import { evaluateScriptPolicy } from './policy'
import { findSkillDir } from './roots'

/** What becomes of a script on Windows, in the output folder D:\out. */
function judge(name: string, srcTxt: string) {
  // An absolute name replaces D:\out in `resolve`, which is how a row puts its script into a
  // skill; `a.py` becomes D:\out\a.py. With the whitelist empty, a watched script is always in
  // `block` mode.
  const place = { scriptPath: win32.resolve('D:\\out', name), workDir: 'D:\\out', skillsRoots: ['C:\\dsh\\skills'] }
  return evaluateScriptPolicy({ ...place, srcTxt, whitelist: [] }, win32)
}

// The third column is a piece of the refusal, or the action if the script isn't refused: `guard`
// for Python, `allow` for the other languages. Installing is looked for first, then work on a
// whole drive, then deletions. A line that begins with `·` names the command and its target. In
// `del D:\out\a.txt & del C:\b.txt` the first target lies in the output folder and passes, so the
// line reads `· del → C:\b.txt`. A target that isn't an absolute path gets the note that it is a
// variable.
test.each([
  ['a.py', 'import os\n# pip install docx', 'guard'],
  ['a.py', '"""pip install docx"""\nimport subprocess', 'guard'],
  ['a.py', 'raise SystemExit("run: pip install python-docx")\nsubprocess.run(["ffmpeg"])', 'guard'],
  ['a.py', 'HINT = "缺少库，请运行：pip install docx"\nos.system("chcp 65001")', 'guard'],
  ['a.py', 'sys.exit("pip install docx (once)")\nsubprocess.run(x)', 'guard'],
  ['a.py', 'parser.error("pip install docx")\nos.system("soffice")', 'guard'],
  ['a.py', 'os.system("pip install docx")', '安装'],
  ['a.py', 'cmd = f"{sys.executable} -m pip install docx"\nsubprocess.check_call(cmd)', '安装'],
  ['a.py', 'print(subprocess.getoutput("pip install docx"))', '安装'],
  ['a.bat', 'echo 请先运行 pip install docx', 'allow'],
  ['a.bat', 'if errorlevel 1 (pip install docx)', '安装'],
  ['a.bat', '"C:\\Program Files\\Python312\\Scripts\\pip.exe" install x', '安装'],
  ['a.bat', '"C:\\Program Files\\Python312\\python.exe" -m pip install x', '安装'],
  ['a.ps1', 'Write-Host "run: pip install docx"', 'allow'],
  ['a.ps1', '& $python -m pip install docx', '安装'],
  ['a.py', 'print("请先用pip install 安装")', 'guard'],
  ['a.py', 'run([sys.executable, "-m", "pip", "install", "x"])', '安装'],
  ['a.py', 'call(["pip3.exe", "uninstall", "x"])', '安装'],
  ['a.bat', 'python -m pip list', '安装'],
  ['a.py', 'import ensurepip', '安装'],
  ['a.py', 'for x in os.walk("C:\\\\"): pass', '磁盘根目录'],
  ['a.py', "os.listdir( 'd:/' )", '磁盘根目录'],
  ['a.py', '# os.remove("c:")', '磁盘根目录'],
  ['a.py', 'os.walk("C:\\\\Users")', 'guard'],
  ['a.py', 'subprocess.run(["powershell", "-c", "Get-Date"])', 'subprocess'],
  ['a.py', 'subprocess.Popen(\n  f"del /q {path}", shell=True)', 'subprocess'],
  ['a.py', 'os.system("rmdir /s /q D:\\\\photos")', 'subprocess'],
  ['a.py', 'subprocess.run([sys.executable, "delete_rows.py"])', 'guard'],
  ['a.py', 'os.system("chcp 65001")', 'guard'],
  ['a.py', "subprocess.Popen([server['cmd'], *server.get('cmd', [])], env={'cmd': 1})", 'guard'],
  ['a.py', 'subprocess.run(["ffmpeg", "-i", a])\nprint("move done")', 'guard'],
  ['a.py', 'subprocess.run([sys.executable, "x.py"]); subprocess.run(["cmd.exe", "/c", "del", p])', 'subprocess'],
  ['a.mjs', "import { rm } from 'node:fs/promises'\nawait rm('C:/a')", '· fs.delete → C:/a'],
  ['a.mjs', "import { readFile,\n unlink as drop } from 'fs/promises'; drop('C:/a')", '· fs.delete → C:/a'],
  ['a.mjs', "import * as files from 'node:fs'; files.promises.rmdir('C:/a')", '· fs.delete → C:/a'],
  ['a.js', "const p = require('fs').promises; p.unlink('C:/a')", '· fs.delete → C:/a'],
  ['a.js', "fsp.unlink('C:/a')", '· fs.delete → C:/a'],
  ['a.js', "const { rename: move } = fs.promises; move('C:/a', 'D:/out')", '· fs.delete → C:/a'],
  ['a.js', "require('fs/promises').rm('C:/a')", '· fs.delete → C:/a'],
  ['a.js', `require('child_process').execSync('del /q "C:/a"')`, '· del → C:/a'],
  [
    'a.js',
    "import { exec } from 'child_process'\nexec('cmd /c rd /s ' + folder)",
    "· rd → /s ' + folder（目标路径是变量",
  ],
  ['a.mjs', "import { rm } from 'fs/promises'; rm('D:/out/a'); confirm('C:/a'); sheet.rename('甲乙')", 'allow'],
  ['a.ps1', 'Get-ChildItem', 'allow'],
  ['a.ps1', 'Remove-Item -Recurse "D:\\Out\\tmp 1"', 'allow'],
  ['a.ps1', 'Remove-Item "C:\\dsh\\skills\\demo\\x"', '· Remove-Item → C:\\dsh\\skills\\demo\\x'],
  ['C:\\dsh\\skills\\demo\\scripts\\a.ps1', 'Remove-Item "C:\\dsh\\skills\\demo\\x"', 'allow'],
  ['a.ps1', 'Remove-Item $old', '· Remove-Item → $old（目标路径是变量'],
  ['a.ps1', 'ri $env:TEMP\\x', '· ri → $env:TEMP\\x（目标路径是变量'],
  ['a.ps1', 'Move-Item D:\\out\\a.txt E:\\shared\\', 'allow'],
  ['a.ps1', 'Move-Item E:\\photos\\a.png D:\\out', '· Move-Item → E:\\photos\\a.png'],
  ['a.ps1', 'Move-Item -Destination D:\\out -Path E:\\photos\\a.png', '· Move-Item → E:\\photos\\a.png'],
  ['a.ps1', "Move-Item -Destination 'E:\\my photos' D:\\out\\a.png", 'allow'],
  ['a.bat', 'del /q D:\\out\\a.txt', 'allow'],
  ['a.bat', 'del D:\\out\\..\\a.txt', '· del → D:\\out\\..\\a.txt'],
  ['a.bat', 'del D:\\out\\a.txt & del C:\\b.txt', '· del → C:\\b.txt'],
  ['a.bat', 'del %TEMP%\\x', '· del → %TEMP%\\x（目标路径是变量'],
  ['a.bat', 'echo rm\ndir', 'allow'],
  ['a.bat', 'rem del C:\\a\r\necho move C:\\a\r\ndir', 'allow'],
  ['a.bat', 'echo y | del C:\\a.txt', '· del → C:\\a.txt'],
  ['a.bat', 'set MSG=move C:\\photos later\necho %MSG%', 'allow'],
  ['a.bat', 'set RUN=del C:\\a.txt\n%run%', '· del → C:\\a.txt'],
  ['a.bat', 'move "E:\\photos\\a.png" D:\\out', '· move → E:\\photos\\a.png'],
  ['a.bat', 'robocopy D:\\out E:\\photos /E /MIR', '· robocopy → D:\\out E:\\photos /E /MIR（目标路径是变量'],
  ['a.bat', 'robocopy D:\\out E:\\photos /E', 'allow'],
  ['a.ps1', 'Write-Host "del old files" # rm them', 'allow'],
  ['a.ps1', "$move = 1; $title = 'how to move files'", 'allow'],
  ['a.ps1', 'cmd /c "del E:\\photos\\a.png"', '· del → E:\\photos\\a.png'],
  ['a.bat', "set a=it's & del C:\\b.txt", '· del → C:\\b.txt'],
  ['a.bat', 'if exist "D:\\out\\a b" del "C:\\a b"', '· del → C:\\a b'],
  ['a.ps1', 'Get-ChildItem E:\\photos | Remove-Item', '· Remove-Item → 管道传来的文件（目标路径是变量'],
  ['a.ps1', 'dir E:\\photos |\n  Move-Item -Destination D:\\out', '· Move-Item → -Destination D:\\out（目标路径是变量'],
  ['a.ps1', 'Get-ChildItem E:\\photos | % { $_.Delete() }', '· Delete → $_（目标路径是变量'],
  ['a.ps1', 'foreach ($photoFile in $all) { $photoFile.MoveTo("D:\\out") }', '· MoveTo → $photoFile'],
  ['a.ps1', '(Get-Item E:\\photos\\a.png).Delete()', '· Delete → (Get-Item E:\\photos\\a.png)'],
  ['a.ps1', 'dir E:\\photos | ForEach-Object -MemberName Delete', '· Delete → ForEach-Object'],
  ['a.ps1', "[System.IO.Directory]::Delete('E:\\photos', $true)", '· Delete → E:\\photos'],
  ['a.ps1', "[IO.File]::Delete('D:\\out\\a.txt'); $table.Rows(1).Delete()", 'allow'],
  ['a.ps1', '$photos = @(gci E:\\photos)\nforeach ($x in $photos) { $x.Delete() }', '· Delete → $x'],
  ['a.ps1', '$rows = $sheet.Rows\nforeach ($x in $rows) { $x.Delete() }', 'allow'],
  ['a.ps1', "[IO.FileInfo]::new('E:\\photos\\a.png').Delete()", '· Delete → [IO.FileInfo]'],
  ['a.ps1', "(dir E:\\photos).ForEach('Delete')", '· Delete → ForEach'],
  ['a.ps1', "$system.DeleteFile('E:\\photos\\a.png')", '· Delete → E:\\photos\\a.png'],
  ['a.ps1', "[Microsoft.VisualBasic.FileIO.FileSystem]::DeleteFile('D:\\out\\a.png')", 'allow'],
  ['a.ps1', "$how = '/MIR'\nrobocopy D:\\out E:\\photos `\n $how", '· robocopy →'],
  ['a.bat', 'powershell "Get-ChildItem E:\\photos | Remove-Item"', '· Remove-Item → 管道传来的文件'],
  ['a.ps1', 'Get-ChildItem E:\\photos | Clear-Content', '· Clear-Content → 管道传来的文件'],
  ['a.ps1', 'gci E:\\photos | Rename-Item -NewName { $_.Name + ".old" }', '· Rename-Item → -NewName'],
  ['a.ps1', 'gci E:\\photos | % { Rename-Item $_.FullName "$i.jpg" }', '· Rename-Item → $_.FullName'],
  ['a.ps1', 'Rename-Item "E:\\out\\a.txt" "b.txt"', 'allow'],
  ['a.ps1', 'Write-Host "下一步 | Rename-Item"', 'allow'],
  ['a.bat', 'powershell "(Get-ChildItem E:\\photos).Delete()"', '· Delete → (Get-ChildItem'],
  ['a.js', "fs.rmSync('D:\\\\out\\\\x', { recursive: true })", 'allow'],
  ['a.js', 'fs.unlinkSync(name)', '· fs.delete → name（目标路径是变量'],
  ['a.mjs', "import { rmSync } from 'fs'\nrmSync('E:/photos', { recursive: true })", '· fs.delete → E:/photos'],
  ['a.mjs', "await fs.promises.unlink('E:/photos/a.png')", '· fs.delete → E:/photos/a.png'],
  ['a.mjs', "fs.renameSync('E:/photos/a.png', 'D:/out/a.png')", '· fs.delete → E:/photos/a.png'],
])('%s with the text %j: %s', (name, text, outcome) => {
  // Only a refusal has a message. Part of it is enough, so a row may leave out the note behind the
  // target or the advice that follows.
  const decision = judge(name, text)
  expect(decision.action === 'reject' ? decision.message : decision.action).toContain(outcome)
})

// A script with many deletions must not bury the one that surely reaches outside. Nine commands
// are more than the message lists, so both the limit and the order show.
test('a refusal names six targets, those outside first', () => {
  // The eight `%X%` can't be told, and the one known path comes last in the script. It would fall
  // beyond the limit if the message kept the script's order.
  const decision = judge('a.bat', `${'del %X%\n'.repeat(8)}del C:\\a.txt`)
  // The flag `m` lets `^` match at each line within the message, and the advice around the list
  // has no line that starts with a dot. If the script weren't refused, `null` would fail the check
  // of the length.
  const details = decision.action === 'reject' ? decision.message.match(/^· .*/gm) : null
  expect(details).toHaveLength(6)
  expect(details?.[0]).toBe('· del → C:\\a.txt')
})

// The targets here are variables, yet the script isn't refused: for Python the decision leaves
// them to the watchdog and hands over the roots it may delete in.
test('scripts may delete in the output folder, the temporary one and that of their own skill', () => {
  // The path differs in case from the skills folder given to `judge`, and the second call has
  // spaces around its dot and before its bracket. Both must still be recognised.
  const decision = judge('C:\\DSH\\skills\\Demo\\scripts\\run.py', 'os.remove(x)\n\nshutil . move (a, b)')
  // The skill's folder is the skills folder as it was given, joined with the first part below it
  // in lower case: `\demo\scripts\run.py` yields `demo`. The temporary folder is that of the
  // machine running the test. Of the deletions only `op` and `line` are compared, but their number
  // must match.
  expect(decision).toMatchObject({
    action: 'guard',
    mode: 'block',
    roots: ['D:\\out', tmpdir(), 'C:\\dsh\\skills\\demo'],
    deletions: [
      { op: 'os.remove(', line: 1 },
      { op: 'shutil.move(', line: 3 },
    ],
  })
})

// None of these lies below the known skills folder, so the path itself is searched for a folder
// named `skills`, in any case. The last such folder counts, hence `Skills\b` in the second row. In
// the third, `..` is resolved first, which leaves E:\kits\run.py and no skill.
test.each([
  ['E:\\kits\\skills\\demo\\run.py', 'E:\\kits\\skills\\demo'],
  ['E:\\skills\\a\\Skills\\b\\run.py', 'E:\\skills\\a\\Skills\\b'],
  ['E:\\kits\\skills\\..\\run.py', ''],
  ['E:\\kits\\run.py', ''],
])('the skill of %s lies in "%s"', (script, folder) => {
  expect(findSkillDir(script, ['C:\\dsh\\skills'], win32)).toBe(folder)
})

test('a long script is judged at all: a search that began anew at every call would take hours', () => {
  // About 13.5 million characters in which no bracket is ever closed. Looking for the end of each
  // call separately would read the rest of the text up to a million times.
  const python = judge('a.py', `${'subprocess.run( '.repeat(500_000)}\n${'os.remove( '.repeat(500_000)}`)
  // The long runs of blanks do the same to a pattern that tries each blank as a new start.
  const powerShell = judge('a.ps1', `del ${' '.repeat(5_000_000)}`.repeat(2))
  // No time is compared; slowness shows as a test that doesn't finish in time. The `del` without
  // an absolute path counts as a target that can't be told, so PowerShell is refused where Python
  // is watched.
  expect([python.action, powerShell.action]).toEqual(['guard', 'reject'])
})
