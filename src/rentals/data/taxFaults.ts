/*
 * Finds what would make the tax of a return wrong, in rows that already carry the typed changes.
 * Each check gives an object with a key for every faulty field, so an empty object means that the
 * row is right. Parcels and buildings are checked by themselves, while prices and coefficients are
 * checked for a cadastral area as a whole. The same checks then tell whether one entry can be
 * relied on and how many faults a return has.
 */
import type { TaxBuilding } from './buildingTax.ts'
import { toNumber, type TaxCadastralArea, type TaxLandType, type TaxParcel } from './landTax.ts'
import { type AreaChange, isFarmland } from './taxDrafts.ts'
import { landTypesOf } from './taxes.ts'

/** By the field that it stands at, the key of what is wrong with it. */
export type TaxFaults<T> = { [K in keyof T]?: `rentals.tax.faults.${Fault}` }
type Fault =
  | 'noArea'
  | 'negative'
  | 'builtTooLarge'
  | 'exemptTooLarge'
  | 'noReason'
  | 'noExemptArea'
  | 'noExemptPart'
  | 'ended'
  | 'tooMuch'
  | 'noPrice'
  | 'noSize'
  | 'local'
  | 'localOfFields'

/**
 * The cast is needed because Object.fromEntries loses the field names; the compiler therefore
 * doesn't check the key written here.
 */
const negative = <T extends object>(row: T, keys: readonly (keyof T)[]): TaxFaults<T> =>
  Object.fromEntries(
    keys.filter(key => toNumber(row[key]) < 0).map(key => [key, 'rentals.tax.faults.negative']),
  ) as never

/**
 * The last year is still exempt: 2025 has ended for a return of 2026, 2026 hasn't. A year of 0
 * means no end, and without a reason the year isn't looked at.
 */
const exemptionFaults = (row: Pick<TaxParcel, 'claimForLiberation' | 'claimForLiberationLastYear'>, year: number) => ({
  ...(row.claimForLiberation &&
    toNumber(row.claimForLiberationLastYear) > 0 &&
    toNumber(row.claimForLiberationLastYear) < year && {
      claimForLiberationLastYear: 'rentals.tax.faults.ended' as const,
    }),
})

/** What would make the tax of a parcel wrong. */
export function parcelFaults(plat: TaxParcel, year: number): TaxFaults<TaxParcel> {
  const [area, built, exempt] = [
    toNumber(plat.overlay_area),
    toNumber(plat.builtArea),
    toNumber(plat.claimForLiberationArea),
  ]
  // Later entries replace earlier ones at the same field, so negative comes last: −1 m² built on
  // −5 m² is reported as negative, not as too large. Math.max keeps a house larger than its parcel
  // from faulting an exempt area of 0 too.
  return {
    ...exemptionFaults(plat, year),
    ...(!area && { overlay_area: 'rentals.tax.faults.noArea' }),
    ...(built > area && { builtArea: 'rentals.tax.faults.builtTooLarge' }),
    // what stands under a taxed building pays nothing, so it can't be exempt as well
    ...(exempt > Math.max(0, area - built) && { claimForLiberationArea: 'rentals.tax.faults.exemptTooLarge' }),
    ...(exempt && !plat.claimForLiberation && { claimForLiberation: 'rentals.tax.faults.noReason' }),
    ...(!exempt && plat.claimForLiberation && { claimForLiberationArea: 'rentals.tax.faults.noExemptArea' }),
    ...negative(plat, ['overlay_area', 'builtArea', 'claimForLiberationArea']),
  }
}

/**
 * The exempt part is a share of the building, so 1 is all of it and 1.5 too much. A part and a
 * reason need each other; whichever is missing gets the fault.
 */
export function buildingFaults(building: TaxBuilding, year: number): TaxFaults<TaxBuilding> {
  const part = toNumber(building.areaRatio)
  return {
    ...exemptionFaults(building, year),
    ...(!toNumber(building.area) && { area: 'rentals.tax.faults.noArea' }),
    ...(part > 1 && { areaRatio: 'rentals.tax.faults.tooMuch' }),
    ...(part && !building.claimForLiberation && { claimForLiberation: 'rentals.tax.faults.noReason' }),
    ...(!part && building.claimForLiberation && { areaRatio: 'rentals.tax.faults.noExemptPart' }),
    ...negative(building, ['area', 'numberOfFloors', 'areaForBusiness', 'areaRatio']),
  }
}

/** Of what is asked for a whole cadastral area. */
export type AreaFaults = TaxFaults<Omit<AreaChange, '_id' | 'regionOffice'>>
/**
 * Both bounds are allowed. A missing value or 0 isn't outside, which leaves a coefficient optional
 * unless the caller also asks for it.
 */
const isOutside = (value: number | undefined, least: number, most: number) => !!value && (value < least || value > most)

/** What the tax in a cadastral area can't be counted with, or without. */
export function areaFaults(land: TaxCadastralArea | undefined, buildings: readonly TaxBuilding[]): AreaFaults {
  const types = land ? landTypesOf(land) : []
  const farmland = types.filter(({ type }) => isFarmland(type))
  // Only these rows depend on the size of the municipality. Without them the list is empty and no
  // coefficient is asked for.
  const sizes = [
    ...types.filter(({ type }) => type === 'F').map(({ sizeCoefficient }) => sizeCoefficient),
    ...buildings.filter(({ bySize }) => bySize).map(({ coefficient1134 }) => coefficient1134),
  ]
  // Buildings belong here because withTyped gives them the same localCoefficient as land that
  // isn't farmland.
  const others = [...types.filter(({ type }) => !isFarmland(type)), ...buildings]
  // One wrong row is enough to fault the whole area. Farmland keeps its coefficient in
  // localCoefficient too, but its fault goes to fieldCoefficient, where it is typed, and its upper
  // bound is 1.5 instead of 5.
  return {
    ...(farmland.some(({ landPrice = 0 }) => landPrice <= 0) && { price: 'rentals.tax.faults.noPrice' }),
    ...(sizes.some(size => !size || isOutside(size, 0.3, 5)) && { sizeCoefficient: 'rentals.tax.faults.noSize' }),
    ...(others.some(({ localCoefficient }) => isOutside(localCoefficient, 0.5, 5)) && {
      localCoefficient: 'rentals.tax.faults.local',
    }),
    ...(farmland.some(({ localCoefficient }) => isOutside(localCoefficient, 0.5, 1.5)) && {
      fieldCoefficient: 'rentals.tax.faults.localOfFields',
    }),
  }
}

const isEmpty = (faults: object) => !Object.keys(faults).length
/** Whether the figures of one entry can be relied on. */
export const isLandRight = (land: TaxLandType, year: number): boolean =>
  isEmpty(areaFaults({ landTypes: [land] }, [])) && land.plats.every(plat => isEmpty(parcelFaults(plat, year)))
/**
 * Checked as if it were alone in its area, so faults of its neighbours don't count against it.
 */
export const isBuildingRight = (building: TaxBuilding, year: number): boolean =>
  isEmpty(areaFaults(undefined, [building])) && isEmpty(buildingFaults(building, year))

/** How many things keep a return from being right. */
export function countFaults(
  land: readonly TaxCadastralArea[],
  buildings: readonly TaxBuilding[],
  year: number,
): number {
  // Codes come from both lists, so an area with buildings alone is checked too, and one with both
  // only once. Each code should have a single land entry, as find takes the first.
  const codes = new Set([...land, ...buildings].map(({ c_katuz }) => c_katuz))
  const faults = [
    ...land.flatMap(landTypesOf).flatMap(({ plats }) => plats.map(plat => parcelFaults(plat, year))),
    ...buildings.map(building => buildingFaults(building, year)),
    ...[...codes].map(code =>
      areaFaults(
        land.find(({ c_katuz }) => c_katuz === code),
        buildings.filter(({ c_katuz }) => c_katuz === code),
      ),
    ),
  ]
  // Counts fields, not rows: a parcel with two wrong fields adds 2, while a missing price adds 1
  // for its area, however many parcels need it.
  return faults.reduce((sum, one) => sum + Object.keys(one).length, 0)
}
