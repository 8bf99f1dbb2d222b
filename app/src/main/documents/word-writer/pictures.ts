/**
 * Pictures of a Word file, in their own size unless somebody has named a width, as far as the page has room for it.
 * Cameras note how they were held; who shows such a picture turns it.
 */
import { readFileSync } from 'node:fs'
import { A4, MARGIN } from './content'

export interface Picture {
  bytes: Uint8Array
  type: 'png' | 'jpeg'
  /** In pixels, as they are stored. */
  width: number
  height: number
  /** Clockwise, in degrees. */
  turn: number
}

/** Nothing for what isn't there, or is of another kind. */
export function readPicture(path: string): Picture | undefined {
  try {
    const bytes = readFileSync(path)
    if (bytes.readUInt32BE(0) === 0x89504e47) {
      return { bytes, type: 'png', width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20), turn: 0 }
    }
    return bytes.readUInt16BE(0) === 0xffd8 ? jpeg(bytes) : undefined
  } catch {
    return undefined
  }
}

const TURNS: Record<number, number> = { 3: 180, 6: 90, 8: 270 }

function jpeg(bytes: Buffer): Picture | undefined {
  let turn = 0
  for (let at = 2; at < bytes.length; at += 2 + bytes.readUInt16BE(at + 2)) {
    const marker = bytes[at + 1]!
    if (marker === 0xe1) turn = TURNS[orientationIn(bytes.subarray(at + 4, at + 2 + bytes.readUInt16BE(at + 2)))] ?? 0
    // Frames are marked C0 to CF, but for three that hold tables.
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
    if (isFrame) {
      return { bytes, type: 'jpeg', height: bytes.readUInt16BE(at + 5), width: bytes.readUInt16BE(at + 7), turn }
    }
  }
  return undefined
}

const ORIENTATION = 0x0112

/** 0 where it isn't said. */
function orientationIn(exif: Buffer): number {
  if (exif.toString('latin1', 0, 4) !== 'Exif') return 0
  const tiff = exif.subarray(6)
  const isLittle = tiff.toString('latin1', 0, 2) === 'II'
  const short = (at: number) => (isLittle ? tiff.readUInt16LE(at) : tiff.readUInt16BE(at))
  const first = isLittle ? tiff.readUInt32LE(4) : tiff.readUInt32BE(4)
  const entries = Array.from({ length: short(first) }, (_, index) => first + 2 + index * 12)
  const entry = entries.find(at => short(at) === ORIENTATION)
  return entry === undefined ? 0 : short(entry + 8)
}

/** Word's units: 635 for a twentieth of a point, 9525 for a pixel. */
const ROOM = { width: (A4.width - 2 * MARGIN) * 635, height: (A4.height - 2 * MARGIN) * 635 * 0.8 }
const PIXEL = 9525
const LENGTHS: Record<string, number> = {
  '%': ROOM.width / 100,
  cm: 360_000,
  mm: 36_000,
  in: 914_400,
  pt: 12_700,
  px: PIXEL,
  '': PIXEL,
}

/** 0 for what isn't a width. */
export function lengthOf(said = ''): number {
  const [, number, unit = ''] = /^(\d{1,9}(?:\.\d{1,9})?)(\D*)$/.exec(said) ?? []
  return (Number(number) || 0) * (LENGTHS[unit.trim().toLowerCase()] ?? 0)
}

const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006'
const LINKS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'

interface Shown {
  /** The part that holds the picture. */
  link: string
  id: number
  words: string
  /** Such as "50%" or "8cm". */
  width?: string
}

/** A paragraph of its own, on one page with what stands below it. */
export function pictureXml({ width, height, turn }: Picture, { link, id, words, width: wanted }: Shown): string {
  const isUpended = turn % 180 !== 0
  const [wide, high] = isUpended ? [height, width] : [width, height]
  // Some programs add the room beyond a turned picture to its height once more.
  const room = isUpended ? ROOM.height * 0.6 : ROOM.height
  const scale = Math.min(lengthOf(wanted) / wide || PIXEL, ROOM.width / wide, room / high)
  const [cx, cy] = [width, height].map(pixels => Math.round(pixels * scale)) as [number, number]
  // Of such a picture Word is told the size before the turn.
  const beyond = isUpended ? Math.round((cx - cy) / 2) : 0
  const [above, beside] = [Math.max(0, beyond), Math.max(0, -beyond)]
  const name = `name="${id}" descr="${attribute(words)}"`
  return (
    '<w:p><w:pPr><w:keepNext/><w:jc w:val="center"/></w:pPr><w:r><w:drawing>' +
    `<wp:inline xmlns:wp="${DRAWING}/wordprocessingDrawing" distT="0" distB="0" distL="0" distR="0">` +
    `<wp:extent cx="${cx}" cy="${cy}"/><wp:effectExtent l="${beside}" t="${above}" r="${beside}" b="${above}"/>` +
    `<wp:docPr id="${id}" ${name}/><a:graphic xmlns:a="${DRAWING}/main"><a:graphicData uri="${DRAWING}/picture">` +
    `<pic:pic xmlns:pic="${DRAWING}/picture"><pic:nvPicPr><pic:cNvPr id="${id}" ${name}/><pic:cNvPicPr/></pic:nvPicPr>` +
    `<pic:blipFill><a:blip xmlns:r="${LINKS}" r:embed="${link}"/><a:stretch><a:fillRect/></a:stretch></pic:blipFill>` +
    `<pic:spPr><a:xfrm${turn ? ` rot="${turn * 60_000}"` : ''}><a:off x="0" y="0"/><a:ext cx="${cx}" cy="${cy}"/></a:xfrm>` +
    '<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></pic:spPr></pic:pic></a:graphicData></a:graphic></wp:inline>' +
    '</w:drawing></w:r></w:p>'
  )
}

const attribute = (text: string): string =>
  text
    .toWellFormed()
    .replace(/[\u0000-\u001f\ufffe\uffff]/g, ' ')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('"', '&quot;')
