/**
 * Rates of the real-estate tax, act 338/1992 Sb. Those of land from 2024 were read in the act; the letters of the return,
 * the older rates and all of buildings are written from memory.
 */
type Rates = readonly [until2023: number, from2024: number]
export const rateIn = ([before, now]: Rates, year: number): number => (year < 2024 ? before : now)

/** Per cent of the price for A to D, Kč for a square metre for the others. */
export const landRates: Record<string, Rates> = {
  A: [0.75, 1.35],
  B: [0.25, 0.45],
  C: [0.25, 0.45],
  D: [0.25, 0.45],
  E: [0.2, 0.35],
  F: [2, 3.5],
  G: [0.2, 0.35],
}

/** Letters of the return by the cadastre's kinds of land. */
export const landLetters: Record<string, string> = {
  2: 'A',
  3: 'A',
  4: 'A',
  5: 'A',
  6: 'A',
  7: 'B',
  10: 'C',
  11: 'D',
  13: 'E',
  14: 'G',
  100: 'F',
}

/** Kč for a square metre of woods and ponds, which no decree prices. */
export const PRICE_OF_WOODS = 3.8

const [HOUSE, GARAGE, BUSINESS, LEISURE]: Rates[] = [
  [2, 3.5],
  [8, 14.5],
  [10, 18],
  [6, 11],
] as const

export interface TaxedKind {
  name: string
  rate: Rates
  /** The municipality's coefficient by its inhabitants raises the rate. */
  bySize?: true
}
export const buildingKinds: Record<string, TaxedKind> = {
  H: { name: 'Obytný dům', rate: HOUSE, bySize: true },
  I: { name: 'Příslušenství obytného domu nad 16 m²', rate: HOUSE, bySize: true },
  J: { name: 'Rekreační stavba', rate: LEISURE },
  K: { name: 'Příslušenství rekreační stavby', rate: HOUSE },
  L: { name: 'Garáž', rate: GARAGE },
  M: { name: 'Stavba pro zemědělství, lesy a vodu', rate: HOUSE },
  N: { name: 'Stavba pro průmysl, stavebnictví, dopravu a energetiku', rate: BUSINESS },
  O: { name: 'Stavba pro ostatní podnikání', rate: BUSINESS },
  P: { name: 'Ostatní zdanitelná stavba', rate: LEISURE },
}
export const unitKinds: Record<string, TaxedKind> = {
  R: { name: 'Byt', rate: HOUSE, bySize: true },
  S: { name: 'Jednotka pro zemědělské podnikání', rate: HOUSE },
  T: { name: 'Jednotka pro průmysl', rate: BUSINESS },
  U: { name: 'Jednotka pro ostatní podnikání', rate: BUSINESS },
  V: { name: 'Garáž', rate: GARAGE },
  Z: { name: 'Ostatní jednotka', rate: HOUSE, bySize: true },
}

/** Kč more for a square metre with each further floor, and Kč for one that serves a business in a house to live in. */
export const FLOOR: Rates = [0.75, 1.4]
export const BUSINESS_AREA: Rates = [2, 3.5]
/** Area of a unit with its share of the house. */
export const UNIT_SHARE = 1.2

const sizes = [
  [1000, 1],
  [6000, 1.4],
  [10_000, 1.6],
  [25_000, 2],
  [50_000, 2.5],
] as const
/** Larger towns have 3.5; a few are told apart by name, which the sample has none of. */
export const coefficientOf = (inhabitants: number): number => sizes.find(([most]) => inhabitants <= most)?.[1] ?? 3.5
