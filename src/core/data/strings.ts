/** The low byte of every character: turns what a file writer gives as binary text into the file's bytes. */
export const toArrayBuffer = (text: string): ArrayBuffer =>
  Uint8Array.from({ length: text.length }, (_, i) => text.charCodeAt(i)).buffer

/** The value as a pattern that finds just this text. */
export const escapeRegex = (value: string | number): string => String(value).replace(/[.*+?=^!:${}()|[\]/\\]/g, '\\$&')

/**
 * A text for a file that spreadsheets open. They run whatever begins like a formula, and names come from outside too; the
 * mark ahead of it makes it a text.
 */
export const withoutFormula = (text: string): string =>
  /^[=@+\-\t\r]/.test(text) && !/^(\+|-*)[\d\s.,]*$/.test(text) ? `'${text}` : text
