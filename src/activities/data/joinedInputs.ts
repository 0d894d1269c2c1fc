import { round } from '../../core/data/numbers.ts'
import { Units } from '../../core/data/units.ts'
import type { Activity } from './activityRecords.ts'

export type ActivityInput = NonNullable<Activity['inputs']>[number]

const isRelative = (unit: string | undefined) => !!unit && Units.RELATIVE_UNIT_VALUES.includes(unit)

export const isSameProduct = (one: ActivityInput, other: ActivityInput): boolean =>
  one.input_id === other.input_id && one.input_name === other.input_name && one.store_item_id === other.store_item_id

export const isLivestock = ({ input_type }: ActivityInput): boolean =>
  input_type === 'pasture' || input_type === 'stalling' || input_type === 'work_with_animals'

/** The dose in the unit of another one. Nothing where one of them is spread over land and there is none, or in pieces. */
export function doseIn(unit: string | undefined, input: ActivityInput, area: number): number | undefined {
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

/** The inputs of a record with further ones: more of a product that it has is added to it, in the unit it has there. */
export function addInputs(
  stored: readonly ActivityInput[],
  added: readonly ActivityInput[],
  area: number,
): ActivityInput[] {
  const joined = [...added]
  const apart: ActivityInput[] = []
  for (const input of withoutRepeated(stored, added).reverse()) {
    const place = joined.map(other => isSameProduct(other, input)).lastIndexOf(true)
    const more = place < 0 ? undefined : doseIn(input.dose_unit, joined[place]!, area)
    if (more === undefined) {
      apart.unshift(input)
      continue
    }
    const whole = joined[place]!
    const parts = whole.added ?? [{ id: whole.id, dose: whole.dose ?? 0 }]
    const inUnit = whole.dose ? more / whole.dose : 1
    // it stays the same entry, so that its stock move does too
    joined[place] = {
      ...input,
      ...whole,
      ...entryOf(input),
      dose: (input.dose ?? 0) + more,
      added: [...(input.added ?? []), ...parts.map(({ id, dose }) => ({ id, dose: dose * inUnit }))],
    }
  }
  return [...apart, ...joined]
}

const entryOf = ({ id, dose_unit, item_move_id }: ActivityInput) => ({
  id,
  ...(dose_unit && { dose_unit }),
  ...(item_move_id && { item_move_id }),
})

/** An amount that was meant for several records: this one's share of it. Doses per hectare hold for each. */
export const shared = (inputs: readonly ActivityInput[], ratio: number): ActivityInput[] =>
  inputs.map(input =>
    input.dose !== undefined && Units.ABSOLUTE_UNIT_VALUES.includes(input.dose_unit ?? '')
      ? { ...input, dose: input.dose * ratio }
      : input,
  )
