/** The text of a Word file and what somebody has marked in it by hand, as python-docx reads them. */
import { findPython } from '../../system/interpreters'
import { statOf } from '../../system/lenient-files'
import { runProcess } from '../../system/processes'
import { errorText } from '../../system/util'

/** A run of text with formatting of its own, not its style's. */
export interface DocxMark {
  /** Its paragraph, from 1, among those of the body or of its cell. */
  p: number
  t: string
  /** "B", "I", "U", and "C" with the six digits of a colour. */
  s: string[]
}

export type DocxAnnotations =
  | {
      ok: true
      paras: string[]
      marks: DocxMark[]
      /** The marked texts as a reader sees them: word processors cut one into runs wherever its script changes. */
      passages: string[]
    }
  | { ok: false; err: string }

export const MAX_DOCUMENT_BYTES = 30 * 1024 * 1024
const TIMEOUT_MS = 20_000
const MAX_OUTPUT_BYTES = 8 * 1024 * 1024
const REMEMBERED = 60

/**
 * Black and white mark nothing: headings and table heads have them. Nor does a value that python-docx refuses, such as
 * the colour "red" of a web system's export. A merged cell is listed once for each of its parts.
 */
const READ_MARKS = `
import itertools, json, os, sys
def answer(**fields):
    print(json.dumps(fields, ensure_ascii=False))
    sys.exit()
try:
    from docx import Document
except Exception:
    answer(err='no-docx')
try:
    document = Document(os.environ['P'])
except Exception as error:
    answer(err='open:' + type(error).__name__)
paras, marks, passages, cells = [], [], [], set()
def value(owner, name):
    try:
        return getattr(owner, name)
    except Exception:
        return None
def letters(run):
    found = [name[0].upper() for name in ('bold', 'italic', 'underline') if value(run, name)]
    colour = str(value(run.font.color, 'rgb'))
    return found if colour in ('None', '000000', 'FFFFFF') else found + ['C' + colour]
def scan(paragraphs):
    for number, paragraph in enumerate(paragraphs, 1):
        text = paragraph.text
        if not text.strip():
            continue
        paras.append(text)
        for style, runs in itertools.groupby((run for run in paragraph.runs if run.text), letters):
            texts = [run.text for run in runs] if style else []
            marks.extend(dict(p=number, t=each[:200], s=style) for each in texts if each.strip())
            if ''.join(texts).strip():
                passages.append(''.join(texts)[:200])
scan(document.paragraphs)
try:
    for cell in (cell for table in document.tables for row in table.rows for cell in row.cells):
        if cell._tc not in cells:
            cells.add(cell._tc)
            scan(cell.paragraphs)
except Exception:
    pass
answer(paras=paras, marks=marks, passages=passages)
`

/** Reads each state of a file once, however many ask for it. */
export class WordMarks {
  private readonly _read = new Map<string, Promise<DocxAnnotations>>()

  /** Nothing for files that are missing, empty, too large or no .docx. */
  async of(path: string): Promise<DocxAnnotations | undefined> {
    const state = /\.docx$/i.test(path) ? await statOf(path) : undefined
    if (!state || state.size <= 2 || state.size > MAX_DOCUMENT_BYTES) return undefined
    const key = `${path}|${state.size}|${state.mtimeMs}`
    const reading = this._read.get(key) ?? read(path).catch(error => failure(errorText(error)))
    this._read.set(key, reading)
    if (this._read.size > REMEMBERED) this._read.delete(this._read.keys().next().value!)
    return reading
  }
}

const failure = (err: string): DocxAnnotations => ({ ok: false, err })

async function read(path: string): Promise<DocxAnnotations> {
  const { code, stdout, stderr, timedOut } = await runProcess(findPython(), ['-c', READ_MARKS], {
    env: { ...process.env, P: path, PYTHONIOENCODING: 'utf-8' },
    timeoutMs: TIMEOUT_MS,
    // One byte more than is allowed, so that a longer output shows.
    maxOutputBytes: MAX_OUTPUT_BYTES + 1,
  })
  if (timedOut) return failure('解析超时')
  if (code !== 0) return failure(lastLine(stderr) || `exit ${code}`)
  if (stdout.length > MAX_OUTPUT_BYTES) return failure('文档文字过多')
  try {
    const { err, paras, marks = [], passages = [] } = JSON.parse(lastLine(stdout))
    return err || !Array.isArray(paras) ? failure(err || 'bad-parse') : { ok: true, paras, marks, passages }
  } catch {
    return failure('bad-parse')
  }
}

const lastLine = (output: Buffer): string => output.toString().trim().split('\n').at(-1)!
