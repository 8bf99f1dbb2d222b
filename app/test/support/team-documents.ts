/** Word files as members deliver them. */
import { withDocx } from './word'

/** A paragraph, a picture of this width in pixels, and a table, each with the author's name; behind what is in `base`. */
export function writeIllustratedDocx(file: string, author: string, width: number, base: string | null = null): string {
  const lines = `
import fitz, io
file, author, width = args
d.add_paragraph(author + '的正文')
d.add_picture(io.BytesIO(fitz.Pixmap(fitz.csRGB, (0, 0, int(width), 9), False).tobytes('png')))
d.add_table(1, 1).cell(0, 0).text = author + '的表格'
d.save(file)`
  withDocx(base, lines, file, author, String(width))
  return file
}
