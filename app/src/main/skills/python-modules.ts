/**
 * Which of the Python modules that a skill's scripts import are there on this machine.
 */
import type { PythonDepsProbe } from '../../shared/skills'
import { PythonMissingError, runProcess } from '../../system/processes'
import { findPython } from '../../system/python'

const PROBE_TIMEOUT_MS = 15_000

/**
 * Finds modules without importing them, so nothing of a skill runs. The current folder leaves the search path before
 * anything is imported, because a file there could pass for one of Python's own modules.
 */
const PROBE =
  'import sys; sys.path[:] = [p for p in sys.path if p]; import json, importlib.util as u; ' +
  'print(json.dumps({"v": sys.version.split()[0], "m": {n: u.find_spec(n) is not None for n in json.loads(sys.argv[1])}}))'

/** Part of Python itself. What is missing here is simply looked for and found. */
const PY_STDLIB = new Set(
  `abc argparse array asyncio atexit base64 bisect builtins bz2 calendar cmath cmd codecs collections colorsys concurrent
  configparser contextlib copy csv ctypes dataclasses datetime decimal difflib dis email enum errno faulthandler filecmp
  fileinput fnmatch fractions functools gc getopt getpass glob gzip hashlib heapq hmac html http imaplib importlib inspect
  io ipaddress itertools json keyword linecache locale logging lzma math mimetypes mmap modulefinder msilib
  multiprocessing netrc numbers operator optparse os pathlib pdb pickle pickletools platform plistlib poplib posix pprint
  profile pstats pty pwd py_compile queue quopri random re readline reprlib resource runpy sched secrets select selectors
  shlex shutil signal site smtplib socket sqlite3 ssl stat statistics string stringprep struct subprocess sys sysconfig
  tarfile tempfile textwrap threading time timeit tkinter token tokenize trace traceback tracemalloc tty types typing
  unicodedata unittest urllib uu uuid venv warnings wave weakref webbrowser winreg winsound xml xmlrpc zipfile zipimport
  zlib`.split(/\s+/),
)

/** Modules whose package has another name. */
const PY_PACKAGE_HINTS = new Map(
  Object.entries({
    fitz: 'PyMuPDF',
    docx: 'python-docx',
    PIL: 'Pillow',
    cv2: 'opencv-python',
    yaml: 'PyYAML',
    bs4: 'beautifulsoup4',
    sklearn: 'scikit-learn',
    pptx: 'python-pptx',
    win32com: 'pywin32',
    win32: 'pywin32',
    pythoncom: 'pywin32',
    xlsxwriter: 'XlsxWriter',
    dotenv: 'python-dotenv',
    dateutil: 'python-dateutil',
    charset_normalizer: 'charset-normalizer',
  }),
)

/** `import a.b as c, d` or `from a.b import c`; a sentence that begins with one of these words is neither. */
const IMPORT =
  /^[ \t]*(?:import[ \t]+([A-Za-z_]\w*)(?:\.\w+)*(?:[ \t]+as[ \t]+\w+)?[ \t]*(?:[,;#\r]|$)|from[ \t]+([A-Za-z_]\w*)(?:\.\w+)*[ \t]+import\b)/gm

/** Modules that a text imports, without Python's own. */
export const collectImportedModules = (text: string): string[] =>
  [...text.matchAll(IMPORT)]
    .map(([, imported, from]) => (imported ?? from)!)
    .filter(name => !name.startsWith('_') && !PY_STDLIB.has(name))

export async function probePythonDeps(modules: string[]): Promise<PythonDepsProbe> {
  const pythonPath = findPython()
  const named = modules.map(mod => ({ mod, pip: PY_PACKAGE_HINTS.get(mod) ?? mod }))
  const failed = (error: string): PythonDepsProbe => ({ checked: true, pythonPath, version: '', missing: named, error })

  let wasStarted = false
  const run = await runProcess(pythonPath, ['-c', PROBE, JSON.stringify(modules)], {
    onStart: () => {
      wasStarted = true
    },
    timeoutMs: PROBE_TIMEOUT_MS,
  }).catch((error: Error) => error)
  if (run instanceof PythonMissingError) return failed(run.message)
  if (run instanceof Error)
    return failed(`${wasStarted ? 'Python 不可用' : '无法启动 Python'}（${pythonPath}）：${run.message}`)
  if (run.code !== 0) {
    return failed(`Python 探测失败（${pythonPath}，exit ${run.code}）：${run.stderr.toString().slice(0, 200)}`)
  }
  try {
    const answer: { v: string; m: Record<string, boolean> } = JSON.parse(
      run.stdout.toString().trim().split('\n').at(-1)!,
    )
    const deps = named.map(module => ({ ...module, found: answer.m[module.mod] === true }))
    return {
      checked: true,
      pythonPath,
      version: answer.v,
      deps,
      missing: deps.filter(({ found }) => !found),
      error: null,
    }
  } catch (error) {
    return failed(`解析 Python 探测结果失败：${(error as Error).message}`)
  }
}
