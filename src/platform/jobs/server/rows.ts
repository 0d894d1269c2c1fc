import { deserialize, serialize } from 'node:v8'

export interface Packed {
  data: Uint8Array
  /** Where each row ends in it. */
  ends: Uint32Array
}

/** More than any farm has of anything that it sends at once. */
const MOST_ROWS = 200_000
const MOST_BYTES = 64 * 2 ** 20

/** A list written out, row by row; nothing for one that is too long. */
export function packed(rows: readonly unknown[]): Packed | undefined {
  if (rows.length > MOST_ROWS) return undefined
  const written: Buffer[] = []
  const ends = new Uint32Array(rows.length)
  let size = 0
  for (const [i, row] of rows.entries()) {
    const bytes = serialize(row)
    ends[i] = size += bytes.length
    if (size > MOST_BYTES) return undefined
    written.push(bytes)
  }
  return { data: Buffer.concat(written), ends }
}

/**
 * A long list that another thread has made. Each row is read when it is asked for: all at once would hold up everybody, and
 * fill the memory that all share.
 */
export class Rows<Row> {
  readonly #packed: Packed
  constructor(packed: Packed) {
    this.#packed = packed
  }

  get length(): number {
    return this.#packed.ends.length
  }

  at(i: number): Row | undefined {
    const { data, ends } = this.#packed
    return i in ends ? (deserialize(data.subarray(ends[i - 1] ?? 0, ends[i])) as Row) : undefined
  }

  *[Symbol.iterator](): Generator<Row> {
    for (let i = 0; i < this.length; i++) yield this.at(i)!
  }
}
