/** What we use of PDFium, Chromium's own PDF library, as WebAssembly. Its functions take addresses in its memory. */
declare module '@embedpdf/pdfium' {
  interface Pdfium {
    pdfium: {
      /**
       * Three views of the same memory. An address counts bytes, so it is divided by 4 to index
       * the two 32-bit views. Growing the memory detaches its old buffer, and views made before
       * that can no longer be used.
       */
      HEAPU8: Uint8Array
      HEAPF32: Float32Array
      HEAP32: Int32Array
      wasmExports: { malloc(bytes: number): number; memory: { buffer: ArrayBuffer; grow(pages: number): number } }
    }
    PDFiumExt_Init(): void
    FPDF_LoadMemDocument(address: number, length: number, password: string): number
    FPDF_GetPageCount(document: number): number
    /**
     * Answers 0 for a page that can't be loaded.
     */
    FPDF_LoadPage(document: number, index: number): number
    FPDF_ClosePage(page: number): void
    FPDFPage_CountObjects(page: number): number
    FPDFPage_GetObject(page: number, index: number): number
    FPDFPageObj_GetType(object: number): number
    /**
     * Each side is written to an address of its own, bottom before top.
     */
    FPDFPageObj_GetBounds(object: number, left: number, bottom: number, right: number, top: number): boolean
    FPDFPageObj_GetMatrix(object: number, matrix: number): boolean
    FPDFFormObj_CountObjects(form: number): number
    FPDFFormObj_GetObject(form: number, index: number): number
    FPDFPath_CountSegments(path: number): number
    FPDFPath_GetPathSegment(path: number, index: number): number
    FPDFPath_GetDrawMode(path: number, fill: number, stroke: number): boolean
    FPDFPathSegment_GetPoint(segment: number, x: number, y: number): boolean
    FPDFPathSegment_GetType(segment: number): number
    FPDFPathSegment_GetClose(segment: number): boolean
    FPDFText_LoadPage(page: number): number
    FPDFText_ClosePage(text: number): void
    FPDFText_CountChars(text: number): number
    FPDFText_GetUnicode(text: number, index: number): number
    /**
     * The address equals the one found by walking the page's objects, which lets signs be matched
     * to the text that drew them.
     */
    FPDFText_GetTextObject(text: number, index: number): number
    FPDFText_GetCharAngle(text: number, index: number): number
    FPDFText_IsGenerated(text: number, index: number): number
    /**
     * Writes four floats in the order left, top, right, bottom, unlike the bounds of an object.
     */
    FPDFText_GetLooseCharBox(text: number, index: number, box: number): boolean
  }
  export function init(options: object): Promise<Pdfium>
}
