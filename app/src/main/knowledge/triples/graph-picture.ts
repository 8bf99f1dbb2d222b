/** The picture that the page has drawn of a graph, as the bytes of a file. */

export interface GraphPicture {
  kind?: string
  name?: string
  dataUrl?: string
  /** In pixels. */
  width?: number
  height?: number
}

const WRONG_FORM = '图谱数据格式不正确'

export function pngBytes(dataUrl = ''): Buffer {
  const [, data] = /^data:image\/png;base64,(.+)$/.exec(dataUrl) ?? []
  if (!data) throw new Error(WRONG_FORM)
  return Buffer.from(data, 'base64')
}

/** One page, filled by a JPEG at 96 pixels to the inch. */
export function imageDataUrlToPdf(dataUrl = '', pixelWidth?: number, pixelHeight?: number): Buffer {
  const [, type = '', data] = /^data:image\/(png|jpe?g);base64,(.+)$/i.exec(dataUrl) ?? []
  if (!data) throw new Error(WRONG_FORM)
  if (type.toLowerCase() === 'png') {
    throw new Error('PDF 导出需要 JPEG 图像数据（界面已自动改用 JPEG），请升级软件或改用 PNG 导出')
  }
  const width = Math.max(1, Math.round(Number(pixelWidth) || 1200))
  const height = Math.max(1, Math.round(Number(pixelHeight) || 800))
  const [pageWidth, pageHeight] = [width, height].map(pixels => Math.round((pixels * 72) / 96))
  // In Latin-1 a character is a byte, so lengths are offsets.
  const jpeg = Buffer.from(data, 'base64').toString('latin1')
  const content = `q\n${pageWidth} 0 0 ${pageHeight} 0 0 cm\n/Im0 Do\nQ\n`
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${pageWidth} ${pageHeight}] /Resources << /XObject << /Im0 5 0 R >> >> /Contents 4 0 R >>`,
    `<< /Length ${content.length} >>\nstream\n${content}endstream`,
    `<< /Type /XObject /Subtype /Image /Width ${width} /Height ${height} /ColorSpace /DeviceRGB /BitsPerComponent 8 /Filter /DCTDecode /Length ${jpeg.length} >>\nstream\n${jpeg}\nendstream`,
  ]
  let file = '%PDF-1.4\n'
  let table = 'xref\n0 6\n0000000000 65535 f \n'
  for (const [index, object] of objects.entries()) {
    table += `${String(file.length).padStart(10, '0')} 00000 n \n`
    file += `${index + 1} 0 obj\n${object}\nendobj\n`
  }
  return Buffer.from(`${file}${table}trailer\n<< /Size 6 /Root 1 0 R >>\nstartxref\n${file.length}\n%%EOF\n`, 'latin1')
}
