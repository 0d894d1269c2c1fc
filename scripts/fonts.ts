// The program's font with only what Czech and English texts need: a third of what its package brings. Whatever else a
// name may hold still comes from the package's own files, which the browser then loads by itself.
import * as fontkit from 'fontkit'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { brotliCompressSync, brotliDecompressSync } from 'node:zlib'
import type { Plugin } from 'vite'
import { cache, root } from './tools.ts'

const range = (from: number, to: number) =>
  String.fromCodePoint(...Array.from({ length: to - from + 1 }, (_, i) => from + i))
/** Czech names have their German and Slovak neighbours; numbers and units come with every kind of space. */
const kept = {
  latin: `${range(0x20, 0x7e)}${range(0xa0, 0xbe)}ÁÄÉÍÓÔÖÚÜÝßáäéíóôöúüý×÷${range(0x2000, 0x200b)}\u202f–—‘’‚“”„•…‰€™−`,
  'latin-ext': 'ČčĎďĚěĹĺĽľŇňŔŕŘřŠšŤťŮůŽž',
}
type Part = keyof typeof kept
export const parts = Object.keys(kept) as Part[]
export const original = (part: Part) =>
  join(root, 'node_modules', '@fontsource-variable', 'inter', 'files', `inter-${part}-wght-normal.woff2`)

/** Tables by the numbers that stand for their names in a WOFF 2 file, as far as this font has them. */
const TAGS: Record<number, string> = {
  0: 'cmap',
  1: 'head',
  2: 'hhea',
  3: 'hmtx',
  4: 'maxp',
  5: 'name',
  6: 'OS/2',
  7: 'post',
  10: 'glyf',
  11: 'loca',
  26: 'GDEF',
  27: 'GPOS',
  28: 'GSUB',
  48: 'gvar',
}
const OTHER = 63
/** A table's place in the head of the file, less its length, which follows. */
interface Table {
  tag: string
  head: Buffer
  /** Unpacked length of a table that is stored in a shape of its own. */
  unpacked?: number
  data: Buffer
}

/** Reads numbers one after another. */
class Reader {
  at = 0
  readonly bytes: Buffer
  constructor(bytes: Buffer) {
    this.bytes = bytes
  }
  take(length: number): Buffer {
    return this.bytes.subarray(this.at, (this.at += length))
  }
  byte = () => this.bytes[this.at++]!
  word = () => this.take(2).readUInt16BE()
  /** Seven bits a byte. */
  long(): number {
    let value = 0
    for (;;) {
      const byte = this.byte()
      value = value * 128 + (byte & 127)
      if (byte < 128) return value
    }
  }
  /** One byte for small numbers, up to three for others. */
  short(): number {
    const first = this.byte()
    if (first === 253) return this.word()
    return first === 255 ? this.byte() + 253 : first === 254 ? this.byte() + 506 : first
  }
}

function long(value: number): Buffer {
  const bytes = [value & 127]
  while ((value >>= 7)) bytes.unshift((value & 127) | 128)
  return Buffer.from(bytes)
}
const words = (...values: number[]) => Buffer.from(values.flatMap(value => [value >> 8, value & 255]))

function tablesOf(file: Buffer): Table[] {
  const reader = new Reader(file)
  reader.at = 48
  const found = Array.from({ length: file.readUInt16BE(12) }, () => {
    const begun = reader.at
    const kind = reader.byte()
    const tag = (kind & 63) === OTHER ? reader.take(4).toString('latin1') : (TAGS[kind & 63] ?? '')
    const head = file.subarray(begun, reader.at)
    const length = reader.long()
    const isShaped = (tag === 'glyf' || tag === 'loca') && kind >> 6 === 0
    return isShaped ? { tag, head, unpacked: length, length: reader.long() } : { tag, head, length }
  })
  const all = new Reader(brotliDecompressSync(reader.take(file.readUInt32BE(20))))
  return found.map(({ length, ...table }) => ({ ...table, data: all.take(length) }))
}

function fileOf(old: Buffer, tables: Table[]): Buffer {
  const heads = tables.flatMap(({ head, unpacked, data }) => [
    head,
    ...(unpacked === undefined ? [] : [long(unpacked)]),
    long(data.length),
  ])
  const packed = brotliCompressSync(Buffer.concat(tables.map(({ data }) => data)))
  const body = Buffer.concat([...heads, packed])
  const length = 48 + body.length
  const file = Buffer.concat([old.subarray(0, 48), body, Buffer.alloc(-length & 3)])
  file.writeUInt32BE(file.length, 8)
  file.writeUInt16BE(tables.length, 12)
  file.writeUInt32BE(packed.length, 20)
  return file
}

/** The same outlines by the same numbers, those that aren't wanted empty; `wanted` grows by the parts of others. */
function cutOutlines(glyf: Buffer, wanted: Set<number>): Buffer {
  const count = glyf.readUInt16BE(4)
  const all = new Reader(glyf)
  all.at = 36
  const streams = Array.from({ length: 7 }, (_, i) => new Reader(all.take(glyf.readUInt32BE(8 + 4 * i))))
  const [contours, points, flags, steps, composites, boxes, instructions] = streams as [Reader, Reader, Reader, Reader, Reader, Reader, Reader] // prettier-ignore
  const hasBox = boxes.take(4 * ((count + 31) >> 5))
  const glyphs = Array.from({ length: count }, (_, id) => {
    const from = streams.map(stream => stream.at)
    const parts: number[] = []
    const ends = contours.take(2).readInt16BE()
    let hasInstructions = ends > 0
    if (ends > 0) {
      let total = 0
      for (let i = 0; i < ends; i++) total += points.short()
      for (const flag of flags.take(total)) {
        const kind = flag & 127
        steps.at += kind < 84 ? 1 : kind < 120 ? 2 : kind < 124 ? 3 : 4
      }
    } else if (ends < 0) {
      for (let more = true; more;) {
        const kind = composites.word()
        parts.push(composites.word())
        composites.at += (kind & 1 ? 4 : 2) + (kind & 8 ? 2 : kind & 0x40 ? 4 : kind & 0x80 ? 8 : 0)
        hasInstructions ||= (kind & 0x100) !== 0
        more = (kind & 0x20) !== 0
      }
    }
    if (hasInstructions) instructions.at += steps.short()
    if (hasBox[id >> 3]! & (0x80 >> (id & 7))) boxes.at += 8
    return { parts, data: streams.map((stream, i) => stream.bytes.subarray(from[i], stream.at)) }
  })
  // a set gives out what is added on the way, too
  for (const id of wanted) for (const part of glyphs[id]!.parts) wanted.add(part)

  const boxed = Buffer.from(hasBox.map((byte, i) => byte & bits(i, wanted)))
  const written = streams.map((stream, i) => {
    const data = glyphs.map((glyph, id) =>
      wanted.has(id) ? glyph.data[i]! : Buffer.alloc(stream === contours ? 2 : 0),
    )
    return Buffer.concat(stream === boxes ? [boxed, ...data] : data)
  })
  const head = Buffer.from(glyf.subarray(0, 36))
  written.forEach((stream, i) => head.writeUInt32BE(stream.length, 8 + 4 * i))
  // whatever follows has a bit for each outline, which an empty one doesn't read
  return Buffer.concat([head, ...written, glyf.subarray(all.at)])
}

const bits = (byte: number, wanted: Set<number>) =>
  Array.from({ length: 8 }, (_, i) => (wanted.has(8 * byte + i) ? 0x80 >> i : 0)).reduce((all, bit) => all | bit)

/** How the wanted outlines grow bolder. */
function cutWeights(gvar: Buffer, wanted: Set<number>): Buffer {
  const [axes, shared, count] = [gvar.readUInt16BE(4), gvar.readUInt16BE(6), gvar.readUInt16BE(12)]
  const isLong = (gvar.readUInt16BE(14) & 1) === 1
  const begin = gvar.readUInt32BE(16)
  const offset = (id: number) => begin + (isLong ? gvar.readUInt32BE(20 + 4 * id) : 2 * gvar.readUInt16BE(20 + 2 * id))
  const head = Buffer.alloc(20 + 4 * (count + 1))
  gvar.copy(head, 0, 0, 20)
  const tuples = gvar.subarray(gvar.readUInt32BE(8)).subarray(0, 2 * axes * shared)
  head.writeUInt32BE(head.length, 8)
  head.writeUInt16BE(1, 14)
  head.writeUInt32BE(head.length + tuples.length, 16)
  const data: Buffer[] = []
  let length = 0
  for (let id = 0; id < count; id++) {
    if (wanted.has(id)) data.push(gvar.subarray(offset(id), offset(id + 1)))
    length += wanted.has(id) ? data.at(-1)!.length : 0
    head.writeUInt32BE(length, 20 + 4 * (id + 1))
  }
  return Buffer.concat([head, tuples, ...data])
}

/** Figures of one width, the only exchange of outlines that the program asks for: "tnum" for every script. */
function exchanges(pairs: [from: number, to: number][]): Buffer {
  const sorted = pairs.toSorted(([a], [b]) => a - b)
  const coverage = words(1, sorted.length, ...sorted.map(([from]) => from))
  const tag = (name: string) => Buffer.from(name, 'latin1')
  return Buffer.concat([
    words(1, 0, 10, 30, 44),
    words(1),
    tag('DFLT'),
    words(8),
    words(4, 0),
    words(0, 0xffff, 1, 0),
    words(1),
    tag('tnum'),
    words(8),
    words(0, 1, 0),
    words(1, 4),
    words(1, 0, 1, 8),
    words(2, 6 + 2 * sorted.length, sorted.length, ...sorted.map(([, to]) => to)),
    coverage,
  ])
}

export function cut(part: Part): { file: Buffer; characters: number[] } {
  const source = readFileSync(original(part))
  const font = fontkit.create(source) as fontkit.Font
  const characters = Array.from(kept[part], sign => sign.codePointAt(0)!).filter(code =>
    font.hasGlyphForCodePoint(code),
  )
  const even = characters.flatMap((code): [number, number][] => {
    const from = font.glyphForCodePoint(code).id
    const to = font.layout(String.fromCodePoint(code), ['tnum']).glyphs[0]!.id
    return from === to ? [] : [[from, to]]
  })
  const wanted = new Set([0, ...characters.map(code => font.glyphForCodePoint(code).id), ...even.flat()])

  const change: Record<string, (data: Buffer) => Buffer | undefined> = {
    glyf: data => cutOutlines(data, wanted),
    gvar: data => cutWeights(data, wanted),
    // names of outlines are for those who draw them
    post: data => Buffer.concat([words(3, 0), data.subarray(4, 32)]),
    GSUB: () => (even.length ? exchanges(even) : undefined),
  }
  // signs from another file have no neighbours in this one to move closer to
  if (part !== 'latin') change.GPOS = change.GDEF = () => undefined
  const tables = tablesOf(source).flatMap(table => {
    const data = change[table.tag] ? change[table.tag]!(table.data) : table.data
    return data ? [{ ...table, data }] : []
  })
  return { file: fileOf(source, tables), characters }
}

/** Puts the cut files ahead of the whole ones: of two that have a sign, browsers take the one named last. */
export const cutFonts: Plugin = {
  name: 'cut-fonts',
  enforce: 'pre',
  transform(code, id) {
    if (!/[\\/]kit[\\/]browser[\\/]styles\.css$/.test(id)) return undefined
    const folder = join(cache, 'fonts')
    mkdirSync(folder, { recursive: true })
    const faces = parts.map(part => {
      const { file, characters } = cut(part)
      const path = join(folder, `inter-${part}.woff2`)
      writeFileSync(path, file)
      const address = relative(dirname(id), path).replaceAll('\\', '/')
      const codes = characters.map(code => `U+${code.toString(16)}`).join()
      return `@font-face{font-family:Inter;font-weight:100 900;font-display:swap;src:url('${address}') format('woff2');unicode-range:${codes}}`
    })
    return { code: [code, ...faces].join('\n'), map: null }
  },
}
