// The digest names texts, it protects nothing. Neither side's own one serves both browser and server.

const shifts = [
  [7, 12, 17, 22],
  [5, 9, 14, 20],
  [4, 11, 16, 23],
  [6, 10, 15, 21],
] as const
const sines = Array.from({ length: 64 }, (_, i) => Math.floor(Math.abs(Math.sin(i + 1)) * 2 ** 32))

/** The text's UTF-8 bytes. */
function bytesOf(text: string): number[] {
  const bytes = encodeURIComponent(text.replace(/[\uD800-\uDFFF]/gu, '\uFFFD')).match(/%[0-9A-F]{2}|[^%]/g) ?? []
  return bytes.map(byte => (byte.length === 3 ? Number.parseInt(byte.slice(1), 16) : byte.charCodeAt(0)))
}

/** Words of four bytes, the lowest first: the text, a one bit, zeros, and the length in bits. */
function wordsOf(bytes: number[]): Uint32Array {
  const words = new Uint32Array(((bytes.length + 8) >> 6) * 16 + 16)
  ;[...bytes, 0x80].forEach((byte, i) => (words[i >> 2]! |= byte << ((i % 4) * 8)))
  words[words.length - 2] = bytes.length * 8
  return words
}

/** 32 lower-case hexadecimal digits. */
export function md5(text: string): string {
  const words = wordsOf(bytesOf(text))
  const state = Uint32Array.of(0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476)
  for (let start = 0; start < words.length; start += 16) {
    let [a, b, c, d] = state as unknown as [number, number, number, number]
    for (let i = 0; i < 64; i++) {
      const round = i >> 4
      const mixed = [(b & c) | (~b & d), (d & b) | (~d & c), b ^ c ^ d, c ^ (b | ~d)][round]!
      const word = [i, 5 * i + 1, 3 * i + 5, 7 * i][round]! % 16
      const sum = (a + mixed + sines[i]! + words[start + word]!) | 0
      const shift = shifts[round]![i % 4]!
      ;[a, b, c, d] = [d, (b + ((sum << shift) | (sum >>> (32 - shift)))) | 0, b, c]
    }
    ;[a, b, c, d].forEach((value, i) => (state[i]! += value))
  }
  return [...new Uint8Array(state.buffer)].map(byte => byte.toString(16).padStart(2, '0')).join('')
}
