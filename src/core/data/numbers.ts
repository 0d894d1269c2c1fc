import { language } from '../../platform/data.ts'

const formats = new Map<string, Intl.NumberFormat>()

/** Making a format takes longer than writing a thousand numbers with it, so each is made once. */
function numberFormat(locale: string, mostDecimals: number, leastDecimals = 0): Intl.NumberFormat {
  const name = `${locale} ${leastDecimals} ${mostDecimals}`
  let format = formats.get(name)
  if (!format) {
    format = new Intl.NumberFormat(locale, {
      minimumFractionDigits: leastDecimals,
      maximumFractionDigits: mostDecimals,
    })
    formats.set(name, format)
  }
  return format
}

/**
 * The number with its decimal point moved. Moving it in the number's own decimal text is exact, where a multiplication
 * would turn 1.005 into 100.49999999999999.
 */
function shifted(value: number, places: number): number {
  if (!Number.isFinite(value)) return value
  const [digits, exponent = '0'] = String(value).split('e')
  return Number(`${digits}e${Number(exponent) + places}`)
}

const roundedUp = (value: number, places: number) => shifted(Math.round(shifted(value, places)), -places)

/** Halves go away from zero: 1.005 is 1.01, and -2.5 is -3. */
export function round(value: number, places = 0): number {
  return value < 0 ? -roundedUp(-value, places) : roundedUp(value, places)
}

/** Rounded to so many places, yet always written with two. Halves go up, so -2.5 becomes "-2.00". */
export const roundFixed = (value: number, places = 0): string => roundedUp(value, places).toFixed(2)

/** "3 000 000,13" as Czechs write it, with hard spaces and no needless zeros. */
export function toLocaleFixed(value: number, places = 2): string {
  const rounded = round(value, places) + 0 // a zero without a sign
  return numberFormat('cs-CZ', places).format(rounded)
}

/** A number in the user's language. */
export function writeNumber(value: number, mostDecimals = 2, leastDecimals = 0): string {
  return numberFormat(language(), mostDecimals, leastDecimals).format(value)
}

/**
 * A typed number with or without its unit: "3,5 t", "Kč 2 150 000". Comma and point both start the decimals, blanks
 * group. So does every comma and point before the last, and a mark that comes twice.
 */
export function readNumber(text: string): number | null {
  const plain = text.replace(/\s/g, '').replace(/[−–]/g, '-')
  const [written] = /^-?[.,]?\d[\d.,]*|-?\d[\d.,]*/.exec(plain) ?? []
  if (!written) return null
  const last = written.search(/[.,]\d*$/)
  const groups = last < 0 || written.indexOf(written[last]!) < last
  const whole = (groups ? written : written.slice(0, last)).replace(/[.,]/g, '')
  return Number.parseFloat(groups ? whole : `${whole}.${written.slice(last + 1)}`)
}

/** One mark at most, or thousands in groups of three, and the other mark before the decimals. */
const WRITTEN = /^-?(\d*([.,]\d*)?|\d{1,3}(,\d{3})+(\.\d+)?|\d{1,3}(\.\d{3})+(,\d+)?)$/
/** Whether a text is one number, whatever unit stands at it: "5+5" and "1e2" are two, "abc" is none, "5,,5" a slip. */
export function isNumberText(text: string): boolean {
  const plain = text.replace(/\s/g, '').replace(/[−–]/g, '-').replace(/m[23]/g, 'm')
  // told in two steps: a pattern of both would try a long row of marks from each of them anew
  const [number = '', ...others] = (plain.match(/-?[\d.,]+/g) ?? []).filter(part => /\d/.test(part))
  return !!number && !others.length && WRITTEN.test(number)
}

export const NumberHelpers = {
  /** Each value as often as its weight says. */
  weightedSum: (values: readonly number[], weights: readonly number[]): number =>
    values.reduce((sum, value, i) => sum + value * (weights[i] ?? 0), 0),

  /** Nothing has a mean where nothing weighs. */
  weightedMean(values: readonly number[], weights: readonly number[]): number | undefined {
    const weight = weights.reduce((sum, each) => sum + each, 0)
    return weight ? NumberHelpers.weightedSum(values, weights) / weight : undefined
  },
}
