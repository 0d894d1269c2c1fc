const fraction = /^(\d{1,15})(?: ?\/ ?(\d{1,15}))?$/
const decimal = /^(\d{1,3})(?:[.,](\d{1,9}))?( ?%)?$/

/** A share like "1/2": whole numbers, and never more than all of it, which is also written "1". */
export function isShare(part: string): boolean {
  const [, above, below = 1] = fraction.exec(part.trim()) ?? []
  return Number(above) > 0 && Number(above) <= Number(below)
}

const common = (a: number, b: number): number => (b ? common(b, a % b) : a)

/** The share that a file's cell means: a fraction, a decimal number or per cents. Nothing for what can't be one. */
export function shareFrom(written: string): string | undefined {
  const text = written.replace(/\s+/g, ' ').trim()
  if (text.includes('/') && isShare(text)) return text
  const [, ones, tenths = '', percent] = decimal.exec(text) ?? []
  if (ones === undefined) return undefined
  const above = Number(ones + tenths)
  const below = 10 ** tenths.length * (percent ? 100 : 1)
  const shared = common(above, below)
  const share = `${above / shared}/${below / shared}`
  return isShare(share) ? share : undefined
}
