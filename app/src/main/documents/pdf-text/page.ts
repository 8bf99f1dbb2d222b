/** What stands on a page of a PDF, and where: its signs in the order of the file, and the rules drawn around them. */
import { type Box, boxOf, GAP, type Matrix, moved, type Point, product, type Sign, turned } from './geometry'
import type { PdfLibrary } from './library'
import { withRepeated } from './repeated-texts'

/** Of a rule, two of the sides are almost the same. */
export type Rule = Box

export interface PdfPage {
  signs: Sign[]
  rules: Rule[]
}

/** Of the largest tables, drawn cell by cell. A drawing has more. */
const MAX_RULES = 20_000
const RULE_WIDTH = 3

/** The library's own codes for a hyphen that breaks a word at the end of its line. */
const LINE_END_HYPHENS = [2, 0xfffe]
export const SOFT_HYPHEN = '\u00ad'

const TEXT = 1
const PATH = 2
const FORM = 5
const MAX_DEPTH = 8
const LINE = 0
const MOVE = 2

interface Shown {
  address: number
  type: number
  matrix: Matrix
}

/** Nothing for a page that is broken. */
export function readPage(library: PdfLibrary, document: number, index: number): PdfPage | undefined {
  const { functions } = library
  const page = functions.FPDF_LoadPage(document, index)
  if (!page) return undefined
  const text = functions.FPDFText_LoadPage(page)
  const objects = objectsOf(library, page)
  const quarters = quartersOf(library, text)
  const toReader = <Shape extends Box>(shape: Shape): Shape => ({ ...shape, ...turned(shape, quarters) })
  const signs = signsOf(library, text, objects).map(toReader)
  const rules = rulesOf(library, objects).map(toReader)
  functions.FPDFText_ClosePage(text)
  functions.FPDF_ClosePage(page)
  return { signs, rules }
}

/** A wide table may lie across the page. Most of the text tells. */
function quartersOf({ functions }: PdfLibrary, text: number): number {
  const counts = [0, 0, 0, 0]
  for (let index = functions.FPDFText_CountChars(text) - 1; index >= 0; index--) {
    const quarter = Math.round(functions.FPDFText_GetCharAngle(text, index) / (Math.PI / 2)) & 3
    counts[quarter]!++
  }
  return counts.indexOf(Math.max(...counts))
}

/** All that is drawn, also by what a page only refers to. */
function objectsOf(library: PdfLibrary, page: number): Shown[] {
  const { functions, answer } = library
  const objects: Shown[] = []
  const visit = (count: number, objectAt: (index: number) => number, outer: Matrix, depth: number) => {
    for (let index = 0; index < count; index++) {
      const address = objectAt(index)
      const type = functions.FPDFPageObj_GetType(address)
      const hasOwn = (type === PATH || type === FORM) && functions.FPDFPageObj_GetMatrix(address, answer)
      const matrix = hasOwn ? product(library.answers(6), outer) : outer
      if (type !== FORM) objects.push({ address, type, matrix })
      else if (depth < MAX_DEPTH) {
        const inner = functions.FPDFFormObj_CountObjects(address)
        visit(inner, each => functions.FPDFFormObj_GetObject(address, each), matrix, depth + 1)
      }
    }
  }
  visit(functions.FPDFPage_CountObjects(page), index => functions.FPDFPage_GetObject(page, index), [], 0)
  return objects
}

function signsOf(library: PdfLibrary, text: number, objects: readonly Shown[]): Sign[] {
  const { functions, answer } = library
  const signs: Sign[] = []
  /** For each text that is drawn, its signs. */
  const owners = new Map<number, Sign[]>()
  const count = functions.FPDFText_CountChars(text)
  for (let index = 0; index < count; index++) {
    const code = functions.FPDFText_GetUnicode(text, index)
    const sign = LINE_END_HYPHENS.includes(code) ? SOFT_HYPHEN : String.fromCodePoint(code)
    if (sign === '\r' || sign === '\0') continue
    const isGap = sign === ' ' && functions.FPDFText_IsGenerated(text, index)
    if (sign === '\n' || isGap) {
      signs.push({ ...(signs.at(-1) ?? NOWHERE), text: isGap ? GAP : sign })
    } else if (functions.FPDFText_GetLooseCharBox(text, index, answer)) {
      const [left = 0, top = 0, right = 0, bottom = 0] = library.answers(4)
      const shown = { left, top, right, bottom, text: sign }
      signs.push(shown)
      const owner = functions.FPDFText_GetTextObject(text, index)
      const own = owners.get(owner)
      if (own) own.push(shown)
      else owners.set(owner, [shown])
    }
  }
  const texts = objects.filter(({ type }) => type === TEXT)
  if (texts.every(({ address }) => owners.has(address))) return signs
  return withRepeated(
    signs,
    texts.map(shown => ({ place: placeOf(library, shown), signs: owners.get(shown.address) })),
  )
}

function placeOf(library: PdfLibrary, { address, matrix }: Shown): Box {
  const { functions, answer } = library
  functions.FPDFPageObj_GetBounds(address, answer, answer + 4, answer + 8, answer + 12)
  const [left = 0, bottom = 0, right = 0, top = 0] = library.answers(4)
  return boxOf([moved([left, bottom], matrix), moved([right, top], matrix)])
}

/** A line is drawn as such, or as a thin area. */
function rulesOf(library: PdfLibrary, objects: readonly Shown[]): Rule[] {
  const rules: Rule[] = []
  for (const object of objects) {
    if (object.type === PATH) rules.push(...rulesOfPath(library, object))
    if (rules.length > MAX_RULES) return []
  }
  return rules
}

function rulesOfPath(library: PdfLibrary, { address: path, matrix }: Shown): Rule[] {
  const { functions, answer } = library
  const count = functions.FPDFPath_CountSegments(path)
  if (count > MAX_RULES) return []
  const shapes: Point[][] = []
  for (let index = 0; index < count; index++) {
    const segment = functions.FPDFPath_GetPathSegment(path, index)
    const type = functions.FPDFPathSegment_GetType(segment)
    functions.FPDFPathSegment_GetPoint(segment, answer, answer + 4)
    const [x = 0, y = 0] = library.answers(2)
    const point = moved([x, y], matrix)
    if (type === MOVE || !shapes.length) shapes.push([point])
    else if (type === LINE) shapes.at(-1)!.push(point)
    // A curve is no part of a table.
    else return []
    const shape = shapes.at(-1)!
    if (functions.FPDFPathSegment_GetClose(segment)) shape.push(shape[0]!)
  }
  functions.FPDFPath_GetDrawMode(path, answer, answer + 4)
  const [isFilled, isStroked] = functions.pdfium.HEAP32.subarray(answer / 4, answer / 4 + 2)
  const areas = isFilled ? shapes.map(boxOf) : []
  const lines = isStroked ? shapes.flatMap(shape => shape.slice(1).map((to, index) => boxOf([shape[index]!, to]))) : []
  return [...areas, ...lines].filter(isRule)
}

const NOWHERE: Box = { left: 0, right: 0, bottom: 0, top: 0 }

const isRule = ({ left, right, bottom, top }: Box): boolean =>
  Math.min(right - left, top - bottom) <= RULE_WIDTH && Math.max(right - left, top - bottom) > RULE_WIDTH
