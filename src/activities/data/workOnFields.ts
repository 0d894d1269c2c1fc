import { Units } from '../../core/data/units.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import type { Activity } from './activityRecords.ts'
import { isLivestock } from './joinedInputs.ts'

type Amount = number | null | undefined

/** How much of fields that were divided since is land of those that are looked at; all of any other. */
export type FormerShares = ReadonlyMap<string, number>

/** Hectares that a work has covered of some of its fields. */
export const hectaresOn = (work: Activity, fieldIds: readonly string[], shares?: FormerShares): number =>
  (work.land_areas ?? [])
    .filter(({ land_area_id }) => fieldIds.includes(land_area_id))
    .reduce(
      (sum, row) => sum + computeActivityCompleteArea({ land_areas: [row] }) * (shares?.get(row.land_area_id) ?? 1),
      0,
    )

/**
 * A work as it was done on some of its fields: what was written down for all of them together is shared out by hectares.
 * A dose per hectare, and animals, are the same on each.
 */
export function workOnFields<W extends Activity>(work: W, fieldIds: readonly string[], shares?: FormerShares): W {
  const { inputs, activity_data: data, water, fuel } = work
  const share = hectaresOn(work, fieldIds, shares) / computeActivityCompleteArea(work)
  // nobody knows how it was shared where no land is measured
  if (!share || share === 1) return work
  const part = <A extends Amount>(amount: A, unit: string | null | undefined): A =>
    amount && Units.ABSOLUTE_UNIT_VALUES.includes(unit ?? '') ? ((amount * share) as A) : amount
  return {
    ...work,
    ...(inputs && {
      inputs: inputs.map(input => (isLivestock(input) ? input : { ...input, dose: part(input.dose, input.dose_unit) })),
    }),
    ...(data && {
      activity_data: { ...data, yield: part(data.yield, data.yield_unit), amount: part(data.amount, data.unit) },
    }),
    ...(water && { water: { ...water, amount: part(water.amount, water.unit) } }),
    // older records have no unit and mean litres
    ...(fuel && { fuel: { ...fuel, consumed: part(fuel.consumed, fuel.unit || Units.L.value) } }),
  }
}
