import { Units } from '../../core/data/units.ts'
import type { Activity } from './activityRecords.ts'

export type ActivityInput = NonNullable<Activity['inputs']>[number]

const isRelative = (unit: string | undefined) => !!unit && Units.RELATIVE_UNIT_VALUES.includes(unit)

export const isSameProduct = (one: ActivityInput, other: ActivityInput): boolean =>
  one.input_id === other.input_id && one.input_name === other.input_name && one.store_item_id === other.store_item_id

/** The dose in the unit of another one. Nothing where one of them is spread over land and there is none, or in pieces. */
export function doseIn(unit: string | undefined, input: ActivityInput, area: number): number | undefined {
  const { dose = 0, dose_unit } = input
  if (dose_unit === unit) return dose
  if (!unit || !dose_unit || (isRelative(unit) !== isRelative(dose_unit) && !area)) return undefined
  return Units.convert(dose_unit, unit, dose, area)
}

/** The inputs of a record with further ones: more of a product that it has is added to it, in the unit it has there. */
export function addInputs(
  stored: readonly ActivityInput[],
  added: readonly ActivityInput[],
  area: number,
): ActivityInput[] {
  const joined = [...added]
  const apart: ActivityInput[] = []
  for (const input of [...stored].reverse()) {
    const place = joined.map(other => isSameProduct(other, input)).lastIndexOf(true)
    const more = place < 0 ? undefined : doseIn(input.dose_unit, joined[place]!, area)
    if (more === undefined) apart.unshift(input)
    // it stays the same entry, so that its stock move does too
    else joined[place] = { ...input, ...joined[place]!, ...entryOf(input), dose: (input.dose ?? 0) + more }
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
