/** The low byte of every character: turns what a file writer gives as binary text into the file's bytes. */
export const toArrayBuffer = (text: string): ArrayBuffer =>
  Uint8Array.from({ length: text.length }, (_, i) => text.charCodeAt(i)).buffer

/** The value as a pattern that finds just this text. */
export const escapeRegex = (value: string | number): string => String(value).replace(/[.*+?=^!:${}()|[\]/\\]/g, '\\$&')
