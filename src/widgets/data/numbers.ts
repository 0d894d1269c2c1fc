import { language } from '../../platform/data.ts'

/** A number in the user's language. */
export function writeNumber(value: number, mostDecimals = 2, leastDecimals = 0): string {
  return value.toLocaleString(language(), {
    minimumFractionDigits: leastDecimals,
    maximumFractionDigits: mostDecimals,
  })
}

/**
 * A typed number: comma and point both start the decimals, blanks group, and what follows the number ("3,5 t") is
 * ignored. Where the language itself groups with commas, a comma before three digits does so.
 */
export function readNumber(text: string): number | null {
  const commasGroup = writeNumber(1000).includes(',')
  const plain = (commasGroup ? text.replace(/,(?=\d{3}(\D|$))/g, '') : text).replace(/\s/g, '').replaceAll(',', '.')
  const number = Number.parseFloat(plain)
  return Number.isFinite(number) ? number : null
}
