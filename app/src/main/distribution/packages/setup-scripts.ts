/** The texts that an installer carries beside the application. A name is data in each of them, whatever it holds. */
import type { PackageCounts } from '../../../shared/distribution'
import { BROWSER_COMMANDS } from '../../../shell/find-browser'
import { bilingual } from '../../../system/user-language'

const BYTE_ORDER_MARK = '\uFEFF'
const forWindows = (lines: string[]): string => lines.map(line => `${line}\r\n`).join('')

export const sfxConfig = (name: string): string =>
  forWindows([
    ';!@Install@!UTF-8!',
    `Title="${name} ${bilingual('安装程序', 'Setup')}"`,
    'ExecuteFile="setup.bat"',
    ';!@InstallEnd@!',
  ])

export const setupBatContent = (): string =>
  forWindows(['@echo off', 'powershell -NoProfile -ExecutionPolicy Bypass -File "%~dp0setup.ps1"'])

/** PowerShell ends a literal at the typographic single quotes too. */
const forPowerShell = (text: string): string => `'${text.replace(/['‘’‚‛]/g, '$&$&')}'`

/**
 * For version 5.1. Paths go to .NET, which never reads them as patterns, but refuses to copy over a file that is hidden
 * or read-only. A call that fails outside `try` only skips its statement, even a whole loop.
 *
 * PowerShell ends with 1 when company policy keeps it from running the script, and so does the script when policy lets it
 * do next to nothing. Its own failures end with 2, and with 3 on a
 * full disk, by which `module.c` tells them apart.
 */
export const setupPs1Content = (name: string, exe: string): string =>
  BYTE_ORDER_MARK +
  forWindows([
    "if ($ExecutionContext.SessionState.LanguageMode -ne 'FullLanguage') { exit 1 }",
    "$ErrorActionPreference = 'Continue'",
    '$source = $PSScriptRoot',
    `$name = ${forPowerShell(name)}`,
    `$exe = ${forPowerShell(exe)}`,
    "$destination = [IO.Path]::Combine($env:LOCALAPPDATA, 'Programs', $name)",
    '$failed = $false',
    // What a corrected package no longer has must not stay behind in its skills.
    "$package = [IO.Path]::Combine($destination, 'resources', 'system-package')",
    'if ([IO.Directory]::Exists($package)) { try { [IO.Directory]::Delete($package, $true) } catch { } }',
    "try { $files = [IO.Directory]::GetFiles($source, '*', [IO.SearchOption]::AllDirectories) } catch { exit 2 }",
    'foreach ($file in $files) {',
    '  $relative = $file.Substring($source.Length + 1)',
    "  if (@('setup.bat', 'setup.ps1', 'setup.sh') -contains $relative) { continue }",
    '  try {',
    '    $target = [IO.Path]::Combine($destination, $relative)',
    '    [void][IO.Directory]::CreateDirectory([IO.Path]::GetDirectoryName($target))',
    '    if ([IO.File]::Exists($target)) { [IO.File]::SetAttributes($target, [IO.FileAttributes]::Normal) }',
    '    [IO.File]::Copy($file, $target, $true)',
    '  } catch {',
    '    $failed = $true',
    '    if (@(39, 112) -contains ($_.Exception.GetBaseException().HResult -band 0xffff)) { exit 3 }',
    '  }',
    '}',
    'if ($failed) { exit 2 }',
    '$program = [IO.Path]::Combine($destination, $exe)',
    "$link = [IO.Path]::Combine([Environment]::GetFolderPath('Desktop'), $name + '.lnk')",
    '$shortcut = (New-Object -ComObject WScript.Shell).CreateShortcut($link)',
    '$shortcut.TargetPath = $program',
    '$shortcut.WorkingDirectory = $destination',
    '$shortcut.Description = $name',
    '$shortcut.Save()',
    '$start = New-Object Diagnostics.ProcessStartInfo',
    '$start.FileName = $program',
    '$start.WorkingDirectory = $destination',
    'try { [void][Diagnostics.Process]::Start($start) } catch { exit 2 }',
  ])

const forShell = (text: string): string => `'${text.replaceAll("'", "'\\''")}'`

export const setupShContent = (name: string, exe: string): string => String.raw`#!/bin/sh
name=${forShell(name)}
destination=${'$'}{XDG_DATA_HOME:-$HOME/.local/share}/Programs/$name
program=$destination/${forShell(exe)}
config=${'$'}{XDG_CONFIG_HOME:-$HOME/.config}/user-dirs.dirs
[ ! -r "$config" ] || . "$config"
desktop=${'$'}{XDG_DESKTOP_DIR:-$HOME/Desktop}
cd "$(dirname "$0")" && mkdir -p "$destination" "$desktop" || exit 1
chmod -R u+w "$destination"
rm -rf "$destination/resources/system-package"
failed=0
for entry in * .[!.]*; do
  case $entry in setup.bat | setup.ps1 | setup.sh) continue ;; esac
  [ ! -e "$entry" ] || said=$(LC_ALL=C cp -R -- "$entry" "$destination/" 2>&1) || failed=1
  case $said in *'No space left'* | *'quota exceeded'*) exit 3 ;; esac
done
[ $failed = 0 ] || exit 1
command=$(printf %s "$program" | sed 's/["$${'`'}]/\\\\&/g; s/%/%%/g')
printf '[Desktop Entry]\nType=Application\nName=%s\nExec="%s"\nPath=%s\n' "$name" "$command" "$destination" >"$desktop/$name.desktop"
chmod +x "$desktop/$name.desktop"
browser=$OLTRANE_BROWSER
for command in ${BROWSER_COMMANDS.join(' ')}; do browser=${'$'}{browser:-$(command -v $command)}; done
if [ -z "$browser" ]; then
  echo '已安装，但没有找到用来显示界面的浏览器：请安装 Google Chrome、Chromium 或 Microsoft Edge，再从桌面快捷方式打开。'
  echo 'Installed, but no browser was found to show the window. Please install Google Chrome, Chromium or Microsoft Edge, and open it from the desktop.'
  exit 0
fi
nohup "$program" "$@" </dev/null >/dev/null 2>&1 &
`

export const README_NAMES = ['封装说明.txt', 'About this package.txt'] as const

export const readmeName = (): string => bilingual(...README_NAMES)

export const readmeContent = (name: string, counts: PackageCounts): string =>
  BYTE_ORDER_MARK + bilingual(chineseReadme, englishReadme)(name, counts)

const chineseReadme = (name: string, { skills, agents, teams }: PackageCounts): string => `【${name}】智能体封装包

本软件基于「Oltrane」封装，内置已搭建的系统技能/系统Agent/系统团队。

· 系统技能：${skills} 个
· 系统Agent：${agents} 个
· 系统多Agent团队：${teams} 个

使用说明：双击本包中的 .exe 即自动安装并创建桌面快捷方式。

说明：本包只封装技能/Agent/团队的「配置与技能文件」，不包含本地知识库的文档与向量数据库；
接收方安装后，若 Agent 绑定了本地知识库，需自行在【本地知识库】重建同名知识库并重新绑定、调试。
`

const englishReadme = (name: string, { skills, agents, teams }: PackageCounts): string => `${name}: a package of agents

This application is built on Oltrane and brings ready-made system skills, agents and teams.

- System skills: ${skills}
- System agents: ${agents}
- System teams: ${teams}

To install it, double-click the .exe of this package. It installs by itself and puts a shortcut on the desktop.

The package holds the settings of skills, agents and teams and the files of the skills, but neither the documents nor
the vectors of local knowledge bases. Where an agent is bound to one, create a knowledge base of the same name under
"Local knowledge base" after installing, bind it again and try it.
`
