/** PDFium, Chromium's own PDF library, with a limit to its memory. */
import { init, type Pdfium } from '@embedpdf/pdfium'

const MB = 1024 * 1024
const MEMORY_PAGE = 64 * 1024
/** Beside the file itself. */
const MAX_MEMORY = 512 * MB

/** Its memory ends with the thread that has loaded it. */
export class PdfLibrary {
  /** The file has asked for more memory than any document needs. */
  isTooLarge = false
  /** Where functions write what they answer; `answers` reads it. */
  readonly answer: number

  private constructor(
    readonly functions: Pdfium,
    private readonly _bytes: Uint8Array,
  ) {
    const { memory, malloc } = functions.pdfium.wasmExports
    const grow = memory.grow.bind(memory)
    memory.grow = pages => {
      this.isTooLarge ||= memory.buffer.byteLength + pages * MEMORY_PAGE > MAX_MEMORY + _bytes.length
      if (this.isTooLarge) throw new RangeError('The file unpacks to too much')
      return grow(pages)
    }
    this.answer = malloc(64)
  }

  static async load(bytes: Uint8Array): Promise<PdfLibrary> {
    return new PdfLibrary(await init({ print: () => {}, printErr: () => {} }), bytes)
  }

  /** 0 for a file that is no PDF, or opens only with a password. */
  open(): number {
    const { pdfium } = this.functions
    this.functions.PDFiumExt_Init()
    const address = pdfium.wasmExports.malloc(this._bytes.length)
    pdfium.HEAPU8.set(this._bytes, address)
    return this.functions.FPDF_LoadMemDocument(address, this._bytes.length, '')
  }

  answers(count: number): number[] {
    return [...this.functions.pdfium.HEAPF32.subarray(this.answer / 4, this.answer / 4 + count)]
  }
}
