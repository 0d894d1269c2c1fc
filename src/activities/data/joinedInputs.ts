import { type Day, dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { Units } from '../../core/data/units.ts'
import type { Activity } from './activityRecords.ts'
import { differenceIn, isBlank, joinFields } from './joiningFields.ts'
import { waysOfInput } from './joiningRules.ts'
import { shiftsOf } from './workTime.ts'

export type ActivityInput = NonNullable<Activity['inputs']>[number]

const isRelative = (unit: string | undefined) => !!unit && Units.RELATIVE_UNIT_VALUES.includes(unit)

export const isSameProduct = (one: ActivityInput, other: ActivityInput): boolean =>
  one.input_id === other.input_id && one.input_name === other.input_name && one.store_item_id === other.store_item_id

export const isLivestock = ({ input_type }: Pick<ActivityInput, 'input_type'>): boolean =>
  input_type === 'pasture' || input_type === 'stalling' || input_type === 'work_with_animals'

/** When products were used in a merged work, whose books tell of one time for all its fields. */
export const daysOfProducts = (work: Activity): Day[] =>
  work.inputs?.some(input => !isLivestock(input))
    ? [...new Set(shiftsOf(work).map(({ from_date }) => dayOf(from_date)))].sort()
    : []

/** The dose in the unit of another one. Nothing where one of them is spread over land and there is none, or in pieces. */
export function doseIn(
  unit: string | undefined,
  input: Pick<ActivityInput, 'dose' | 'dose_unit'>,
  area: number,
): number | undefined {
  const { dose = 0, dose_unit } = input
  if (dose_unit === unit) return dose
  if (!unit || !dose_unit || (isRelative(unit) !== isRelative(dose_unit) && !area)) return undefined
  return Units.convert(dose_unit, unit, dose, area)
}

const sum = (parts: readonly { dose: number }[]) => parts.reduce((whole, { dose }) => whole + dose, 0)

/**
 * The inputs without what came with one of these ids. Whoever got no answer to a change of many records gives it once
 * more, maybe with another dose: it takes the place of the first one.
 */
export function withoutRepeated(
  stored: readonly ActivityInput[],
  given: readonly Pick<ActivityInput, 'id'>[],
): ActivityInput[] {
  const again = new Set(given.map(({ id }) => id))
  return stored.flatMap(input => {
    const { added = [], dose = 0 } = input
    const kept = added.filter(({ id }) => !again.has(id))
    if (again.has(input.id)) return kept.length ? [{ ...input, dose: sum(kept), added: kept }] : []
    if (kept.length === added.length) return [input]
    return [{ ...input, dose: round(dose - sum(added) + sum(kept), 9), added: kept }]
  })
}

/** Whoever adds more of a product need not say again what it was used for. */
function asBefore<V extends object>(given: V, stored: object): V {
  const told = Object.entries(given).filter(([, value]) => !isBlank(value))
  return { ...stored, ...Object.fromEntries(told) } as V
}
const parts = ['fertilizer', 'seed', 'protection'] as const
const withPurpose = (given: ActivityInput, stored: ActivityInput): ActivityInput => ({
  ...given,
  ...Object.fromEntries(
    parts.flatMap(part => (stored[part] ? [[part, asBefore(given[part] ?? {}, stored[part])]] : [])),
  ),
})

/**
 * The inputs of a record with further ones: more of a product that it has is added to it, in the unit it has there. What
 * was used for something else stays an entry of its own.
 */
export function addInputs(
  stored: readonly ActivityInput[],
  added: readonly ActivityInput[],
  area: number,
): ActivityInput[] {
  const joined = [...added]
  const apart: ActivityInput[] = []
  for (const input of withoutRepeated(stored, added).reverse()) {
    const place = joined
      .map(other => isSameProduct(other, input) && !differenceIn(waysOfInput, [input, withPurpose(other, input)]))
      .lastIndexOf(true)
    const more = place < 0 ? undefined : doseIn(input.dose_unit, joined[place]!, area)
    if (more === undefined) {
      apart.unshift(input)
      continue
    }
    const whole = joined[place]!
    const doses = whole.added ?? [{ id: whole.id, dose: whole.dose ?? 0 }]
    const inUnit = whole.dose ? more / whole.dose : 1
    // it stays the same entry, so that its stock move does too
    joined[place] = {
      ...whole,
      ...joinFields(waysOfInput, [input, withPurpose(whole, input)]),
      dose: (input.dose ?? 0) + more,
      added: [...(input.added ?? []), ...doses.map(({ id, dose }) => ({ id, dose: dose * inUnit }))],
    }
  }
  return [...apart, ...joined]
}

/** An amount that was meant for several records: this one's share of it. Doses per hectare hold for each. */
export const shared = (inputs: readonly ActivityInput[], ratio: number): ActivityInput[] =>
  inputs.map(input =>
    input.dose !== undefined && Units.ABSOLUTE_UNIT_VALUES.includes(input.dose_unit ?? '')
      ? { ...input, dose: input.dose * ratio }
      : input,
  )
