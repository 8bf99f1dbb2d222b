import { existsSync, lstatSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { runProcess } from '../../../system/processes'
import { buildGuardEnv, ensurePyGuard, readGuardRecords } from './index'

const PYTHON = process.env.PYTHON || '/usr/bin/python3'

let root: string
let out: string
let guardDir: string

beforeEach(() => {
  root = scratchDir()
  out = join(root, 'out')
  for (const folder of ['out/sub', 'tmp', 'photos/old', 'photos/empty', 'elsewhere']) {
    mkdirSync(join(root, folder), { recursive: true })
  }
  for (const file of ['photos/a.png', 'photos/old/b.png', 'out/own.txt', 'victim']) writeFileSync(join(root, file), 'x')
  symlinkSync(join(root, 'photos'), join(out, 'link'))
  guardDir = ensurePyGuard(join(root, 'tmp', 'guard'))
})

/** Runs Python in the output folder. The names `root` and `photos` stand for those folders, with a slash behind. */
async function python(code: string, mode: 'block' | 'warn' = 'block', env = {}, taskText = '') {
  const script = join(root, 'script.py')
  writeFileSync(
    script,
    `import os, pathlib, shutil, subprocess, sys, tempfile\nroot = ${JSON.stringify(`${root}/`)}\nphotos = root + 'photos/'\n${code}`,
  )
  const logFile = join(guardDir, 'run.jsonl')
  const base = { ...process.env, TMPDIR: join(root, 'tmp'), PYTHONIOENCODING: 'utf-8', ...env }
  const places = { guardDir, roots: [out, join(root, 'tmp')], renamesIn: [out, join(root, 'photos')], taskText }
  const guarded = buildGuardEnv({ ...places, logFile, mode, scriptPath: script }, base)
  const result = await runProcess(PYTHON, [script], { cwd: out, env: guarded })
  return {
    code: result.code,
    stdout: result.stdout.toString(),
    stderr: result.stderr.toString(),
    records: readGuardRecords(logFile),
  }
}

const photos = () => readdirSync(join(root, 'photos'), { recursive: true }).sort()

test.each([
  ['by its path', "os.remove(photos + 'a.png')"],
  ['through a path object', "pathlib.Path(photos, 'a.png').unlink()"],
  ['by bytes', "os.unlink(os.fsencode(photos + 'a.png'))"],
  ['by a path that climbs out', "os.remove('../photos/a.png')"],
  ['from another working folder', "os.chdir(photos); os.remove('a.png')"],
  ['from an open folder', "os.unlink('a.png', dir_fd=os.open(photos, os.O_RDONLY))"],
  ['through a link in its own folder', "os.remove('link/a.png')"],
  ['past a link, where the way up leads elsewhere', "os.remove('link/../victim')"],
  ['by a very long path', "os.remove(photos + './' * 1900 + 'a.png')"],
  [
    'by a path that changes while it is looked at',
    "from os import remove\nclass P:\n  n = 0\n  def __fspath__(self):\n    self.n += 1\n    return 'own.txt' if self.n < 2 else photos + 'a.png'\np = P()\nremove(p); remove(p)",
  ],
  ['as a whole folder', 'shutil.rmtree(photos)'],
  ['as what a link leads to', "shutil.rmtree('link/')"],
  ['with everything above its own folder', 'shutil.rmtree(root)'],
  ['as an empty folder', "os.rmdir(photos + 'empty')"],
  ['as an empty folder, with those above', "os.removedirs(photos + 'empty')"],
  ['after opening it for writing', "open(photos + 'a.png', 'a').close(); os.remove(photos + 'a.png')"],
  ['after making a folder that was there', 'os.makedirs(photos, exist_ok=True); shutil.rmtree(photos)'],
  ['after copying over it', "shutil.copy('own.txt', photos + 'a.png'); os.remove(photos + 'a.png')"],
  [
    'from a handler that a watched function calls',
    "os.mkdir('ro/'); os.chdir('ro')\nshutil.rmtree('gone', onerror=lambda *_: os.remove(photos + 'a.png'))",
  ],
  [
    'from another Python',
    "subprocess.run([sys.executable, '-c', 'import os, sys; os.remove(sys.argv[1])', photos + 'a.png'])",
  ],
  [
    'from a pool of processes',
    "import multiprocessing\nif __name__ == '__main__':\n  with multiprocessing.get_context('spawn').Pool(1) as pool: pool.map(os.remove, [photos + 'a.png'])",
  ],
  [
    'from a thread while another deletes',
    "import threading\nt = threading.Thread(target=os.remove, args=[photos + 'a.png'])\nshutil.rmtree('gone', onerror=lambda *_: (t.start(), t.join()))",
  ],
])("what is not the script's own stays when it is deleted %s", async (_what, code) => {
  const before = photos()
  const { stdout, stderr, records, ...run } = await python(`${code}\nprint('went on')`)
  expect({ ...run, stdout }, stderr).toEqual({ code: 0, stdout: expect.stringMatching(/went on\n$/) })
  expect(photos()).toEqual(before)
  expect([existsSync(join(root, 'victim')), existsSync(join(root, 'photos/old/b.png'))]).toEqual([true, true])
  expect(records.length).toBeGreaterThan(0)
  expect(new Set(records.map(({ kind }) => kind))).toEqual(new Set(['skipped']))
  expect(stderr.match(/脚本安全看门狗/g)).toHaveLength(1)
})

test.each([
  ['by renaming it away', "os.rename(photos + 'a.png', 'a.png')"],
  ['by replacing', "pathlib.Path(photos, 'a.png').replace('a.png')"],
  ['by renaming with all folders', "os.renames(photos + 'old/b.png', root + 'tmp/x/b.png')"],
  ['by moving it into its own folder', "shutil.move(photos + 'old', '.')"],
  ['by renaming it over another', "os.replace(photos + 'a.png', photos + 'old')"],
  ['by renaming it outside the project', "os.rename(root + 'victim', root + 'renamed')"],
])("what is not the script's own stays when it is moved %s, and the script learns of it", async (_what, code) => {
  const before = photos()
  const run = await python(`${code}\nprint('went on')`)
  expect(run).toMatchObject({ code: 1, stdout: '', records: [{ kind: 'skipped' }] })
  expect(run.stderr).toContain('PermissionError')
  expect([photos(), existsSync(join(root, 'victim'))]).toEqual([before, true])
})

test('a file of the project may get a free name, and is nobody’s to delete under that one either', async () => {
  const { code, records, stderr } = await python(`
os.rename(photos + 'a.png', photos + '张三.png')
shutil.move(photos + 'old/b.png', photos + 'old/李四.png')
pathlib.Path(photos, 'new').touch(); os.remove(photos + 'new'); os.rename(photos + '张三.png', photos + 'new')
os.remove(photos + 'new'); os.remove(photos + 'old/李四.png')`)
  expect(code, stderr).toBe(0)
  expect(photos()).toEqual(['empty', 'new', 'old', 'old/李四.png'])
  expect(records.map(({ op }) => op)).toEqual(['remove', 'remove'])
})

test.each([
  ['below the folder', 'elsewhere里的文件', 'elsewhere/a', true],
  ['the file itself', 'elsewhere/a 和 b', 'elsewhere/a', true],
  ['beside the file', 'elsewhere/a 改名', 'elsewhere/b', false],
  ['beside the folder', 'elsewhere 里的文件', 'victim', false],
])('what the user has named may get a free name: %s', async (_what, named, path, may) => {
  for (const name of 'ab') writeFileSync(join(root, 'elsewhere', name), 'x')
  const run = await python(`os.rename(root + '${path}', root + '${path}2')`, 'block', {}, `把 ${root}/${named}`)
  expect([run.code, existsSync(join(root, path))]).toEqual(may ? [0, false] : [1, true])
})

test.each([
  ['files and folders of the output folder', "os.remove('own.txt'); os.rmdir('sub')"],
  ['a link, but not what it leads to', "os.remove('link')"],
  [
    'temporary files and folders',
    'with tempfile.TemporaryDirectory() as t: open(t + "/x", "w").close()\ntempfile.NamedTemporaryFile().close()',
  ],
  ['a file that it has written elsewhere', "open(root + 'elsewhere/n', 'w').close(); os.remove(root + 'elsewhere/n')"],
  [
    'files that a path object has written',
    "p = pathlib.Path(root, 'elsewhere/n'); p.write_text('x'); p.unlink(); p.touch(); p.unlink()",
  ],
  [
    'folders that it has made, with what is in them',
    "os.makedirs(root + 'elsewhere/a/b'); open(root + 'elsewhere/a/b/c', 'w').close(); shutil.rmtree(root + 'elsewhere/a')",
  ],
  [
    'a copy that it has made in a folder',
    "shutil.copy2('own.txt', root + 'elsewhere'); os.remove(root + 'elsewhere/own.txt')",
  ],
  [
    'what it has moved there itself',
    "shutil.move('own.txt', root + 'elsewhere'); os.rename(root + 'elsewhere/own.txt', 'back.txt')",
  ],
  [
    'the draft of a file that it replaces',
    "t = tempfile.NamedTemporaryFile(dir=root + 'elsewhere', delete=False); t.close(); os.replace(t.name, root + 'elsewhere/n'); os.remove(root + 'elsewhere/n')",
  ],
  [
    'a folder with files that resist at first',
    "os.makedirs('x/y'); open('x/y/z', 'w').close()\ndef again(f, path, _): os.chmod(os.path.dirname(path), 0o700); f(path)\nshutil.rmtree('x', onerror=again)",
  ],
  [
    'nested folders that are empty, up to its own',
    "os.remove('own.txt'); os.remove('link'); os.mkdir('sub/a'); os.chdir('/'); os.removedirs(root + 'out/sub/a'); os.mkdir(root + 'out')",
  ],
  [
    'nested folders named from within, and none above',
    "os.makedirs('new/a/b'); os.chdir('new'); os.removedirs('a/b/'); assert os.listdir('.') == [] and os.getcwd()",
  ],
  [
    'what is not there, which fails as always',
    "for f in os.remove, shutil.rmtree, lambda p: os.rename(p, 'x'):\n  try: f(photos + 'gone')\n  except FileNotFoundError: pass\n  else: raise AssertionError",
  ],
  [
    'in several processes',
    "import multiprocessing\nwith multiprocessing.Pool(2) as pool: pool.map(os.remove, ['own.txt'])\nassert not os.path.exists('own.txt')",
  ],
])('a script may delete and move %s, which leaves no trace', async (_what, code) => {
  const { records, ...run } = await python(
    `${code}\nassert not os.listdir(root + 'elsewhere'), os.listdir(root + 'elsewhere')`,
  )
  expect(run).toEqual({ code: 0, stdout: '', stderr: '' })
  expect(records).toEqual([])
  expect(photos()).toHaveLength(4)
})

test('what a trusted script does is done and written down, once for each call of its own', async () => {
  const code = "shutil.rmtree(photos); shutil.move(root + 'victim', 'sub'); os.remove('own.txt')"
  const { stderr, records } = await python(code, 'warn')
  expect(records.map(({ op, target, kind, detail }) => [op, target, kind, detail])).toEqual([
    ['rmtree', join(root, 'photos'), 'allowed', ''],
    ['move', join(root, 'victim'), 'allowed', 'move->sub'],
    ['remove', join(out, 'own.txt'), 'allowed', ''],
  ])
  expect(stderr).toContain('已放行（白名单）任务范围外的删除/移动：rmtree')
  expect([existsSync(join(root, 'photos')), existsSync(join(out, 'sub/victim'))]).toEqual([false, true])
})

test('a script that never stops trying does not fill the disk with records', async () => {
  const { code, records } = await python("for _ in range(30_000): os.remove(photos + 'a.png')")
  expect({ code, records: records.length }).toEqual({ code: 0, records: 20_000 })
})

test('cleaning the temporary folder leaves the watchdog and its records', async () => {
  writeFileSync(join(root, 'tmp/junk'), '')
  const { records } = await python(`
os.remove(os.environ['QV_GUARD_LOG']) if os.path.exists(os.environ['QV_GUARD_LOG']) else None
for entry in os.scandir(root + 'tmp'): shutil.rmtree(entry) if entry.is_dir() else os.remove(entry)
shutil.rmtree(root + 'tmp')`)
  expect(records.map(({ target }) => target)).toEqual([guardDir, join(root, 'tmp')])
  expect(readdirSync(join(root, 'tmp'))).toEqual(['guard'])
})

test('functions keep what programs ask of them, and a start-up module of the installation still runs', async () => {
  writeFileSync(join(root, 'elsewhere/sitecustomize.py'), 'import builtins; builtins.installed = 1')
  const { code, stderr } = await python(
    `
import inspect, io
assert installed and open is io.open and 'mode' in inspect.signature(open).parameters
assert os.unlink in os.supports_dir_fd and shutil.rmtree.avoids_symlink_attacks and os.remove.__name__ == 'remove'
class Keeps: remove = os.remove
Keeps().remove('own.txt')
try: os.remove('nowhere')
except FileNotFoundError as error: assert error.filename == 'nowhere'
else: raise AssertionError`,
    'block',
    { PYTHONPATH: join(root, 'elsewhere') },
  )
  expect({ code, stderr }).toEqual({ code: 0, stderr: '' })
})

test("places are told apart by Windows' rules there", async () => {
  const { code, stderr } = await python(String.raw`
import ntpath, sitecustomize as guard
os.path, os.name, os.sep = ntpath, 'nt', '\\'
os.environ['QV_GUARD_ROOTS'] = r'["D:/Out/", "//server/Share"]'
guard._ROOTS = guard._root_places()
own = [r'D:\out', r'd:/OUT\a.txt', r'D:\x\..\out\a', r'\\?\D:\out\a', r'\\SERVER\share\a', r'\\?\UNC\server\share\a']
others = [r'D:\outside', r'D:\out\..\a', 'D:\\', r'C:\out\a', r'\\?\D:\a', r'\\server\share2\a']
wrong = [path for path in own + others if guard._is_own(guard._place(path)) != (path in own)]
os.path, os.name, os.sep = __import__('posixpath'), 'posix', '/'
assert not wrong, (wrong, guard._ROOTS)`)
  expect({ code, stderr }).toEqual({ code: 0, stderr: '' })
})

test('a folder of somebody else is not trusted with the watchdog', () => {
  const shared = join(root, 'shared')
  mkdirSync(shared)
  expect(lstatSync(ensurePyGuard(shared)).isDirectory()).toBe(true)
  symlinkSync(shared, join(root, 'shared-link'))
  expect(() => ensurePyGuard(join(root, 'shared-link'))).toThrow('不属于当前用户')
})
