/**
 * A text for a file that spreadsheets open. They run whatever begins like a formula, and names come from outside too; the
 * mark ahead of it makes it a text.
 */
export const withoutFormula = (text: string): string =>
  /^[=@+\-\t\r]/.test(text) && !/^(\+|-*)[\d\s.,]*$/.test(text) ? `'${text}` : text
