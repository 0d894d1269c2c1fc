/*
 * Turns one piece of land or one building of a tax return into pairs of name and value that show
 * how its tax comes about. Amounts come from landFigures or buildingTaxOf, while the land's rates
 * and the coefficients are read from the entry itself. Rows that don't apply are spread in as
 * empty lists, so they leave no gap, and both kinds of entry close with the same rows for share,
 * local coefficient and total.
 */
import { crowns, formatNumber } from '../../../core/data/formatting.ts'
import { textTable } from '../../../platform/data.ts'
import { buildingTaxOf, type TaxBuilding } from '../../data/buildingTax.ts'
import { toNumber, type TaxLandType } from '../../data/landTax.ts'
import { landFigures } from '../../data/taxes.ts'

const text = textTable('rentals.tax.figures.', [
  'area',
  'built',
  'price',
  'base',
  'basicRate',
  'size',
  'rate',
  'tax',
  'business',
  'exempt',
  'share',
  'local',
  'total',
])
const kind = textTable('rentals.tax.land.', ['A', 'B', 'C', 'D', 'E', 'F', 'G'])
export const landName = ({ type }: TaxLandType) => `${type} · ${kind(type as 'A')}`
const metres = (area: number) => `${formatNumber(area)} m²`

type Figure = [name: string, value: string]

/**
 * Without a denominator, or with zero, the share reads 1/1 whatever the numerator is; a
 * denominator of 4 alone gives 1/4.
 */
const shareOf = ({ coownerNumerator = 1, coownerDenominator }: TaxLandType | TaxBuilding) =>
  coownerDenominator ? `${coownerNumerator}/${coownerDenominator}` : '1/1'
const sizeOf = (coefficient: number | undefined): Figure[] =>
  coefficient ? [[text('size'), formatNumber(coefficient)]] : []
const ending = (entry: TaxLandType | TaxBuilding, total: number): Figure[] => [
  [text('share'), shareOf(entry)],
  ...(entry.localCoefficient ? ([[text('local'), formatNumber(entry.localCoefficient)]] as Figure[]) : []),
  [text('total'), crowns(total)],
]

/** What the official form asks of land of one kind, in its order. */
export function landFacts(land: TaxLandType): Figure[] {
  const figures = landFigures(land)
  // Decides the units of the rows below: a rate of 0.75 here is shown in percent, with a base in
  // crowns, while a missing or zero one gives a base in m² and a rate in Kč/m².
  const byPrice = !!land.taxRateAD
  return [
    [text('area'), metres(figures.totalArea)],
    ...(figures.totalBuiltArea ? ([[text('built'), metres(figures.totalBuiltArea)]] as Figure[]) : []),
    ...(byPrice ? ([[text('price'), `${formatNumber(land.landPrice)} Kč/m²`]] as Figure[]) : []),
    [text('base'), byPrice ? crowns(figures.taxBaseAD) : metres(figures.taxBaseEG)],
    [text('rate'), byPrice ? `${formatNumber(land.taxRateAD)} %` : `${formatNumber(land.taxRateEG)} Kč/m²`],
    ...(land.type === 'F' ? sizeOf(land.sizeCoefficient) : []),
    [text('tax'), crowns(figures.landTax)],
    [text('exempt'), crowns(Number(figures.totalClaimForLiberationPrice))],
    ...ending(land, figures.totalLandTax),
  ]
}

/** The same of a building or a unit. */
export function buildingFacts(building: TaxBuilding): Figure[] {
  const figures = buildingTaxOf(building)
  // taxRate falls back to 0 so that its absence can't turn the basic rate into NaN; a rate of 2
  // with an increase of 1 gives a basic rate of 3.
  const { coefficient1134, taxRate = 0 } = building
  return [
    [text('area'), metres(toNumber(building.area))],
    [text('base'), metres(figures.taxBase)],
    // the rate holds the coefficient already
    ...(coefficient1134
      ? ([[text('basicRate'), `${formatNumber(taxRate + figures.increaseTaxBase)} Kč/m²`]] as Figure[])
      : []),
    ...sizeOf(coefficient1134),
    [text('rate'), `${formatNumber(Number(figures.resultTaxBase))} Kč/m²`],
    [text('tax'), crowns(figures.buildingTax)],
    ...(figures.increaseTaxBaseBusiness
      ? ([[text('business'), crowns(figures.increaseTaxBaseBusiness)]] as Figure[])
      : []),
    [text('exempt'), crowns(Number(figures.claimForLibaration))],
    ...ending(building, figures.totalTax),
  ]
}

/** An input of a tax return: a choice if it has items or is a legal relationship, else a text or a number. */
export interface TaxField<R> {
  /**
   * Only string keys of R fit, so a field that the row type lacks doesn't compile.
   */
  key: keyof R & string
  label: string
  items?: readonly { value: string; title: string }[]
  isRelationship?: boolean
  clearable?: boolean
  isText?: boolean
  /** Stored as a part of one, and typed in percent. */
  isShare?: boolean
  suffix?: string
  maximumFractionDigits?: number
}
