import { crc32, deflateSync, inflateSync } from 'node:zlib'

const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])

/** A picture of red, green, blue and opacity for each pixel, row by row. */
export function png(width: number, height: number, pixels: Uint8Array): Buffer {
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  header.set([8, 6], 8) // 8 bits, with opacity
  const row = width * 4
  const rows = Buffer.alloc(height * (row + 1)) // each row begins with its filter, none
  for (let y = 0; y < height; y++) rows.set(pixels.subarray(y * row, (y + 1) * row), y * (row + 1) + 1)
  return Buffer.concat([signature, chunk('IHDR', header), chunk('IDAT', deflateSync(rows)), chunk('IEND')])
}

function chunk(type: string, data: Buffer = Buffer.alloc(0)): Buffer {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data])
  const framed = Buffer.alloc(body.length + 8)
  framed.writeUInt32BE(data.length, 0)
  framed.set(body, 4)
  framed.writeUInt32BE(crc32(body), body.length + 4)
  return framed
}

export interface Picture {
  width: number
  height: number
  /** Bytes of each pixel. */
  bands: number
  /** Pixel by pixel, row by row. */
  pixels: Uint8Array
}

/** By the colour type: shades of grey, colours, and each of them with opacity. */
const bandsOf: Readonly<Record<number, number>> = { 0: 1, 2: 3, 4: 2, 6: 4 }

/** Reads what satellites send: 8 bits a band, no palette. Fails on anything else, and on a file that has lost its end. */
export function readPng(file: Buffer): Picture {
  if (!file.subarray(0, 8).equals(signature)) throw new Error('This is no PNG')
  const pieces: Buffer[] = []
  let header: Buffer | undefined
  for (let at = 8, type = ''; type !== 'IEND';) {
    const length = file.readUInt32BE(at)
    type = file.toString('latin1', at + 4, at + 8)
    const data = file.subarray(at + 8, at + 8 + length)
    if (type === 'IHDR') header = data
    if (type === 'IDAT') pieces.push(data)
    at += length + 12
  }
  const [depth, colours = -1, , , interlaced] = header?.subarray(8) ?? []
  const bands = bandsOf[colours]
  if (!header || depth !== 8 || !bands || interlaced) throw new Error('A PNG of another kind')
  const [width, height] = [header.readUInt32BE(0), header.readUInt32BE(4)]
  const size = height * (width * bands + 1)
  const rows = inflateSync(Buffer.concat(pieces), { maxOutputLength: size })
  if (rows.length !== size) throw new Error('A PNG without its end')
  return { width, height, bands, pixels: unfiltered(rows, width * bands, bands) }
}

/** Each row says by its first byte which neighbours its bytes were taken from. */
function unfiltered(rows: Buffer, length: number, bands: number): Uint8Array {
  const height = rows.length / (length + 1)
  const pixels = new Uint8Array(length * height)
  for (let y = 0; y < height; y++) {
    const filter = rows[y * (length + 1)]
    const row = y * length
    for (let x = 0; x < length; x++) {
      const left = x < bands ? 0 : pixels[row + x - bands]!
      const above = y ? pixels[row + x - length]! : 0
      const corner = y && x >= bands ? pixels[row + x - length - bands]! : 0
      const guess = [0, left, above, (left + above) >> 1, nearest(left, above, corner)][filter!]!
      pixels[row + x] = rows[y * (length + 1) + 1 + x]! + guess
    }
  }
  return pixels
}

/** Whichever of the neighbours comes closest to what they let expect. */
function nearest(left: number, above: number, corner: number): number {
  const expected = left + above - corner
  const [toLeft, toAbove, toCorner] = [left, above, corner].map(value => Math.abs(expected - value)) as [
    number,
    number,
    number,
  ]
  if (toLeft <= toAbove && toLeft <= toCorner) return left
  return toAbove <= toCorner ? above : corner
}
