import { t, textTable } from '../../platform/data.ts'
import { UnitTable, type UnitOption } from './tables/units.ts'

export type { UnitOption, UnitValue } from './tables/units.ts'

/** What a unit measures, and how many of the smallest unit of its kind it holds. */
const measures = new Map<string, readonly [kind: 'weight' | 'volume' | 'pieces', size: number]>([
  ['g', ['weight', 1]],
  ['kg', ['weight', 1_000]],
  ['t', ['weight', 1_000_000]],
  ['ml', ['volume', 1]],
  ['l', ['volume', 1_000]],
  ['ks', ['pieces', 1]],
])
const PER_HECTARE = '/ha'

const isRelative = (unit: string) => UnitTable.RELATIVE_UNIT_VALUES.includes(unit)
const withoutHectare = (unit: string) => (isRelative(unit) ? unit.slice(0, -PER_HECTARE.length) : unit)

interface Dose {
  dose: number
  dose_unit: string
}

/** An amount as a dose per hectare. Spread over no land it stays the amount it is. */
function transformToRelative(dose: number, unit: string, area: number | undefined): Dose {
  if (!measures.has(unit) || !area) return { dose, dose_unit: unit }
  return { dose: dose / area, dose_unit: unit + PER_HECTARE }
}

function transformToAbsolute(dose: number, unit: string, area: number | undefined): Dose {
  if (!isRelative(unit)) return { dose, dose_unit: unit }
  return { dose: dose * (area ?? 0), dose_unit: withoutHectare(unit) }
}

/** Nothing where the units measure different things: a litre has no weight until somebody names its density. */
function absoluteUnitConversion(from: string, to: string, value: number): number | undefined {
  if (from === to) return value
  const [a, b] = [measures.get(from), measures.get(to)]
  return a && b && a[0] === b[0] ? (value * a[1]) / b[1] : undefined
}

/**
 * The value in another unit, for a land of so many hectares. Nothing where that cannot be said: between weight, volume
 * and pieces, and for an amount that is to be spread over no land.
 */
function convert(from: string, to: string, value: number, area?: number): number | undefined {
  if (from === to) return value
  const converted = absoluteUnitConversion(withoutHectare(from), withoutHectare(to), value)
  if (converted === undefined || isRelative(from) === isRelative(to)) return converted
  if (isRelative(from)) return converted * (area ?? 0)
  return area ? converted / area : undefined
}

/** Kilograms for a weight, litres for a volume; a dose per hectare stays one. */
function weightToBaseValue(dose: number, unit: string): number {
  const measure = measures.get(withoutHectare(unit))
  return measure && measure[0] !== 'pieces' ? (dose * measure[1]) / 1_000 : dose
}

const named = [
  'g',
  'g/ha',
  'ml',
  'ml/ha',
  'kg',
  'kg/ha',
  'l',
  'l/ha',
  'l/100km',
  't',
  't/ha',
  'ks',
  'ks/ha',
  'm3',
  'vj',
]
const nameOf = textTable('common.units.', named)

/** The unit's text for the reader; empty for what is no unit. */
function getUnitTranslation(unit: string | null | undefined): string {
  const code = unit?.toLowerCase() ?? ''
  return named.includes(code) ? nameOf(code) : ''
}

const everyUnit: readonly UnitOption[] = [...UnitTable.ALL, UnitTable.L_KM, UnitTable.AU]

const bulkUnits = {
  L_BULK_EVERY: () => t('packages.farm-lib.Units.bulkEvery'),
  L_BULK_ALL: () => t('packages.farm-lib.Units.bulkAll'),
}

/**
 * How litres entered for many activities at once are meant: for each of them, or for all together. Neither is stored:
 * what an activity keeps is its own litres.
 */
function getBulkUnit<N extends keyof typeof bulkUnits>(name: N): { value: N; label: string } {
  return { value: name, label: bulkUnits[name]() }
}

/** The units in which amounts are stored, and how they turn into each other. */
export const Units = {
  ...UnitTable,
  transformToRelative,
  transformToAbsolute,
  absoluteUnitConversion,
  convert,
  weightToBaseValue,
  getUnitTranslation,
  getLabelFromValue: (value: string | null | undefined): string | undefined =>
    everyUnit.find(unit => unit.value === value)?.label,
  /** "kg" for "kg/ha": in what a total is counted. */
  getAbsoluteUnit: withoutHectare,
  getBulkUnit,
}
