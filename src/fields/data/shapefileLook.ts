/** The three files of a layer that say how it is written. */
export interface LayerFiles {
  shp: Uint8Array
  dbf?: Uint8Array | undefined
  cpg?: Uint8Array | undefined
}

const viewOf = ({ buffer, byteOffset, byteLength }: Uint8Array) => new DataView(buffer, byteOffset, byteLength)

/** The first corner in the file; its head tells an extent too, but not every program fills it in. */
function firstCorner(shp: Uint8Array): [x: number, y: number] | undefined {
  const view = viewOf(shp)
  const [HEAD, POLYGONS] = [100, [5, 15, 25]]
  for (let at = HEAD; at + 60 <= shp.length; at += 8 + Math.max(0, view.getInt32(at + 4)) * 2) {
    if (!POLYGONS.includes(view.getInt32(at + 8, true))) continue
    const corner = at + 52 + 4 * view.getInt32(at + 44, true)
    if (corner + 16 <= shp.length) return [view.getFloat64(corner, true), view.getFloat64(corner + 8, true)]
  }
  return undefined
}

/** No degree has four digits; the metres of the national grid have six or seven. */
export const isNational = ({ shp }: LayerFiles): boolean =>
  firstCorner(shp)?.some(coordinate => Math.abs(coordinate) > 1000) ?? false

/**
 * The letters of a table. Programs write "1252" out of habit, and what they then write of Czech names is 1250; so only what
 * can't be a habit is believed.
 */
export function lettersOf({ dbf, cpg }: LayerFiles): string {
  const said = cpg ? String.fromCharCode(...cpg.subarray(0, 40)) : ''
  if (/utf-?8|65001/i.test(said)) return 'utf-8'
  if (/8859-?2/i.test(said)) return 'iso-8859-2'
  if (!dbf || dbf.length < 32) return 'utf-8'
  const [CENTRAL_EUROPE, LANGUAGE] = [0xc8, 29]
  if (/1250/.test(said) || dbf[LANGUAGE] === CENTRAL_EUROPE) return 'windows-1250'
  return isUtf8(dbf.subarray(viewOf(dbf).getUint16(8, true))) ? 'utf-8' : 'windows-1250'
}

/** Text of another encoding that has letters beyond the English ones practically never is. */
function isUtf8(bytes: Uint8Array): boolean {
  let following = 0
  for (const byte of bytes) {
    const goesOn = byte >= 0x80 && byte < 0xc0
    // a column that is full may cut the last letter in two
    if (following && !goesOn) {
      if (byte !== 0x20) return false
      following = 0
    } else if (following) following--
    else if (goesOn) return false
    else if (byte >= 0xf0) following = 3
    else if (byte >= 0xe0) following = 2
    else if (byte >= 0xc0) following = 1
  }
  return true
}

/** The first rows of a table with their texts, for a look before it is imported. */
export function firstRows(
  dbf: Uint8Array,
  count: number,
  read: (bytes: Uint8Array) => string,
): Record<string, string>[] {
  const view = viewOf(dbf)
  const [rows, begin, length] = [view.getUint32(4, true), view.getUint16(8, true), view.getUint16(10, true)]
  const columns: { name: string; from: number; length: number }[] = []
  for (let at = 32, from = 1; at + 32 <= begin && dbf[at] !== 13; at += 32) {
    const name = read(dbf.subarray(at, at + 11)).replace(/\0.*$/s, '')
    columns.push({ name, from, length: dbf[at + 16]! })
    from += dbf[at + 16]!
  }
  return Array.from({ length: Math.min(rows, count) }, (_, row) => {
    const start = begin + row * length
    const textOf = ({ from, length }: (typeof columns)[number]) =>
      read(dbf.subarray(start + from, start + from + length)).trim()
    return Object.fromEntries(columns.map(column => [column.name, textOf(column)]))
  })
}
