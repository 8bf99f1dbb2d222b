/**
 * Runs a script of a skill. This text is copied into the folders of tools, so it needs nothing but Node's own modules.
 * `run` never throws: what goes wrong is a result with `ok` false.
 */
const { spawn, spawnSync } = require('node:child_process')
const fs = require('node:fs')
const os = require('node:os')
const path = require('node:path')

const SCRIPT_OK = ['.py', '.js', '.mjs', '.cjs', '.ps1', '.bat', '.cmd', '.sh']
const OUT_CAP = 204800

/** What is still on its way through the pipes when a process has ended arrives within this time. */
const DRAIN_MS = 200

const trimmed = value => String(value ?? '').trim()
const extensionOf = file => path.extname(file).toLowerCase()

function attempt(work, otherwise) {
  try {
    return work()
  } catch {
    return otherwise
  }
}

const statOf = file => attempt(() => fs.statSync(file))
const namesIn = folder => attempt(() => fs.readdirSync(folder), [])

function resolveSkillDir(skill) {
  const name = trimmed(skill)
  const isFolder = folder => statOf(folder)?.isDirectory()
  const refuse = error => ({ dir: '', error })
  if (!name) return refuse('缺少参数 skill（技能名）')
  if (path.isAbsolute(name)) return isFolder(name) ? { dir: path.resolve(name) } : refuse(`给的技能目录不存在：${name}`)
  if (/[/\\]|\.\./.test(name)) return refuse('技能名不合法（只填技能名，如 my-skill）')
  const home = path.resolve(trimmed(process.env.DSH_HOME) || path.join(os.homedir(), '.dsh'))
  const skills = path.join(home, 'skills')
  const roots = [skills, `${skills}-disabled`, path.join(skills, 'disabled'), process.env.SKILLS_DISABLED_DIR]
  const dir = roots.flatMap(root => (root ? [path.join(root, name)] : [])).find(isFolder)
  if (dir) return { dir }
  const examples = namesIn(skills).slice(0, 8).join('、') || '（读不到技能列表）'
  return refuse(`本机没找到技能目录「${name}」（查找位置：${skills}）。本机现有技能举例：${examples}`)
}

function* filesBelow(folder, levels = 2) {
  for (const name of namesIn(folder)) {
    if (name === '__pycache__' || name.startsWith('.')) continue
    const file = path.join(folder, name)
    const stat = statOf(file)
    if (stat?.isFile()) yield { file, stat }
    else if (stat?.isDirectory() && levels > 0) yield* filesBelow(file, levels - 1)
  }
}

/** Empty for a script that may run. */
function refusalOf(skillDir, script, abs) {
  if (!script) return '缺少参数 script（脚本相对技能目录的路径，如 scripts\\verify.py）'
  if (abs !== skillDir && !abs.startsWith(skillDir + path.sep)) return `脚本路径跑出技能目录了，已拒绝：${script}`
  if (!fs.existsSync(abs)) {
    const scripts = filesBelow(skillDir).filter(({ file }) => SCRIPT_OK.includes(extensionOf(file)))
    const names = [...scripts.take(30)].map(({ file }) => path.relative(skillDir, file))
    return `技能目录里没有这个脚本：${script}。本技能现有脚本：${names.join('、') || '（一个都没有）'}`
  }
  if (SCRIPT_OK.includes(extensionOf(abs))) return ''
  return `不支持的脚本类型：${extensionOf(abs) || '(无扩展名)'}（支持 ${SCRIPT_OK.join(' ')}）`
}

const WORD = /(?<!\S)([^\s"'=]+=)?(?:"([^"]*)"|'([^']*)')(?!\S)|\S+/g

/** A command line, a list that came as JSON, or a single path that needs no quotes. */
function splitArgs(text, cwd) {
  // A number as it was written: "1250.10", and all digits of a bill's.
  const list = attempt(() =>
    JSON.parse(text, (_key, value, context) => (typeof value === 'number' ? (context?.source ?? value) : value)),
  )
  if (Array.isArray(list)) return list.map(String)
  if (/\s/.test(text) && statOf(path.resolve(cwd, text))) return [text]
  return [...text.matchAll(WORD)].map(([whole, name = '', a, b]) => ((a ?? b) === undefined ? whole : name + (a ?? b)))
}

const PYTHON_MISSING = '这里需要 Python，但这台电脑上没有找到。请到 python.org 下载并安装 Python 3，装好后再试一次'
const isPython = program => /(^|[\\/])python[\d.]*(\.exe)?$/i.test(program)

function findPython() {
  const named = trimmed(process.env.SKILL_PYTHON) || trimmed(process.env.PYTHON)
  return named && (!path.isAbsolute(named) || fs.existsSync(named)) ? named : 'python'
}

function commandFor(script, args) {
  switch (extensionOf(script)) {
    case '.py':
      return { cmd: findPython(), args: [script, ...args] }
    case '.ps1':
      return { cmd: 'powershell', args: ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-File', script, ...args] }
    case '.bat':
    case '.cmd':
      return { cmd: 'cmd', args: ['/c', script, ...args] }
    case '.sh':
      return { cmd: 'bash', args: [script, ...args] }
    default: {
      const own = fs.existsSync(process.execPath) ? process.execPath : 'node'
      return { cmd: process.env.SKILL_NODE || own, args: [script, ...args] }
    }
  }
}

/**
 * A batch file reads its arguments a second time, without their escapes. A quote then ends the quoted text, a variable
 * can be cut down to a quote, and behind a line break everything is lost.
 */
const isTrap = argument =>
  /[\r\n]|%[^%]+:~|%[^%][^%:]*:[^%]*=/.test(argument) || (argument.includes('"') && /[&|<>^]/.test(argument))

/** The command shell takes one line, in which nothing but the script's name may be a command. */
function shellLine([, script, ...args]) {
  const escaped = text => text.replace(/[()\][%!^"`<>&|;, *?]/g, '^$&')
  const quoted = text => `"${text.replace(/(?<!\\)(\\*)"/g, '$1$1\\"').replace(/(?<!\\)(\\+)$/, '$1$1')}"`
  return ['/d', '/s', '/c', `"${[script, ...args.map(quoted)].map(escaped).join(' ')}"`]
}

/** The script stays in the tool's own group, so that the end of the tool reaches all that it has left behind. */
function endTree(pid) {
  if (process.platform === 'win32') spawnSync('taskkill', ['/pid', String(pid), '/T', '/F'], { windowsHide: true })
  const parentOf = id => attempt(() => /^.*\) \S (\d+)/s.exec(fs.readFileSync(`/proc/${id}/stat`, 'utf8'))[1])
  const running = namesIn('/proc').map(id => [Number(id), Number(parentOf(id))])
  const tree = [pid]
  for (const member of tree) tree.push(...running.flatMap(([id, parent]) => (id && parent === member ? [id] : [])))
  for (const member of tree) attempt(() => process.kill(member, 'SIGKILL'))
}

/** A batch file prints in the encoding of its system, what it runs perhaps in UTF-8: each line is read for itself. */
const textOf = bytes => bytes.toString('latin1').split('\n').map(lineText).join('\n')

function lineText(line) {
  const bytes = Buffer.from(line, 'latin1')
  const text = bytes.toString()
  const count = characters => text.match(characters)?.length ?? 0
  // The last character of a long output may be cut.
  return count(/\ufffd/g) * 4 > count(/[\u0800-\ufffc]/g) ? new TextDecoder('gb18030').decode(bytes) : text
}

function exec({ cmd, args }, cwd, timeoutMs) {
  return new Promise(resolve => {
    const throughShell = cmd === 'cmd'
    const outcome = { exitCode: -1, stdout: '', stderr: '', timedOut: false }
    let child
    try {
      child = spawn(cmd, throughShell ? shellLine(args) : args, {
        cwd,
        env: { ...process.env, PYTHONIOENCODING: 'utf-8', PYTHONUTF8: '1' },
        stdio: ['ignore', 'pipe', 'pipe'],
        windowsHide: true,
        windowsVerbatimArguments: throughShell,
      })
    } catch (error) {
      return resolve({ ...outcome, error: `启动进程失败：${error.message}` })
    }
    const printed = { stdout: Buffer.alloc(0), stderr: Buffer.alloc(0) }
    for (const name of ['stdout', 'stderr']) {
      child[name]?.on('data', chunk => {
        if (printed[name].length < 4 * OUT_CAP) printed[name] = Buffer.concat([printed[name], chunk])
      })
    }
    let timer = setTimeout(() => {
      outcome.timedOut = true
      endTree(child.pid)
    }, timeoutMs)
    const settle = ending => {
      clearTimeout(timer)
      // Something that the script has started may hold them for ever.
      child.stdout?.destroy()
      child.stderr?.destroy()
      resolve({ ...outcome, stdout: textOf(printed.stdout), stderr: textOf(printed.stderr), ...ending })
    }
    child.once('error', ({ code, message }) => {
      settle({ error: code === 'ENOENT' && isPython(cmd) ? PYTHON_MISSING : `进程启动失败：${message}` })
    })
    child.once('exit', exitCode => {
      // Windows has a stub in the place of a Python that isn't installed, which points to its Store.
      if (exitCode === 9009 && isPython(cmd)) return settle({ error: PYTHON_MISSING })
      clearTimeout(timer)
      timer = setTimeout(() => setImmediate(settle, { exitCode }), DRAIN_MS)
      child.once('close', () => settle({ exitCode }))
    })
  })
}

function newFiles(folder, since) {
  const written = filesBelow(folder).filter(({ stat }) => stat.mtimeMs >= since - 1000)
  return [...written.take(20)].map(({ file, stat }) => ({ path: file, bytes: stat.size }))
}

const clip = text =>
  text.length > OUT_CAP ? `${text.slice(0, OUT_CAP)}\n…（输出过长，已截断，原始长度 ${text.length} 字符）` : text

async function run(params) {
  const start = Date.now()
  const given = params ?? {}
  const { dir: skillDir, error: noSkill } = resolveSkillDir(given.skill)
  if (!skillDir) return { ok: false, error: noSkill }
  const refuse = error => ({ ok: false, error, skillDir })

  const script = trimmed(given.script).replace(/^[/\\]+/, '')
  const abs = path.resolve(skillDir, script.replaceAll('\\', '/'))
  const refusal = refusalOf(skillDir, script, abs)
  if (refusal) return refuse(refusal)
  const cwd = path.resolve(trimmed(given.cwd) || path.dirname(abs))
  const args = Array.isArray(given.args) ? given.args.map(String) : splitArgs(trimmed(given.args), cwd)
  if (!fs.existsSync(cwd)) return refuse(`工作目录不存在：${cwd}`)
  const command = commandFor(abs, args)
  const trap = command.cmd === 'cmd' ? args.find(isTrap) : undefined
  if (trap !== undefined) return refuse(`这个参数无法安全地传给批处理脚本：${trap.slice(0, 100)}`)

  const timeoutMs = Math.min(3600000, Math.max(5000, (Number(given.timeoutSec) || 600) * 1000))
  const { error: notStarted, exitCode, timedOut, stdout, stderr } = await exec(command, cwd, timeoutMs)
  const facts = { skillDir, script, abs, ...command, cwd, durationMs: Date.now() - start }
  if (notStarted) return { ok: false, error: notStarted, ...facts, stderr: clip(stderr) }
  let error = ''
  if (timedOut) error = `脚本执行超时（${Math.round(timeoutMs / 1000)} 秒）已强制结束`
  else if (exitCode !== 0) error = `脚本退出码 ${exitCode}（不是 0，说明它报了错，看 stderr）`
  const files = ['.py', '.js'].includes(extensionOf(abs)) ? newFiles(cwd, start) : []
  return { ok: !error, error, ...facts, exitCode, stdout: clip(stdout), stderr: clip(stderr), files }
}

module.exports = { run }
