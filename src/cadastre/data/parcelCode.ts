type Code = string | number | null | undefined

/**
 * A parcel's code as it is compared and stored: "1234/5", and "st. 12" of a building parcel. Leases and real estates
 * are matched by "st." in small letters, extracts and the map take it in any.
 */
export function parcelCode(code: Code, building: 'st.' | 'any case' = 'any case'): string {
  const tight = String(code ?? '').replace(/\s/g, '')
  return tight.replace(building === 'st.' ? /st\./ : /st\./i, 'st. ')
}

/** A sheet's number as the office writes it, however it was typed. */
export const sheetNumber = (number: string): string => number.replace(/\s/g, '').replace(/^0+(?=\d)/, '')

/** A sheet by its number, which other cadastral areas have too. */
export const sheetKey = (area: string, number: string): string => `${area}-${number}`

export const areaCode = (code: Code): string => String(code ?? '').replace(/\s/g, '')
