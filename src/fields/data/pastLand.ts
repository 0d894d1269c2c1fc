import { dayOf } from '../../core/data/dates.ts'
import type { Field } from './fieldRecords.ts'

/** What a field had on a past day: the registry measures land anew now and then, and work is counted on what was there. */
export function hectaresOn(field: Pick<Field, 'parcel' | 'size' | 'can_update'>, day: Date): number | undefined {
  const { parcel, size, can_update } = field
  // whoever draws the outline himself has measured it himself too
  if (!can_update) return size
  const asked = dayOf(day)
  const version = parcel?.PARCELAVERZE?.filter(
    ({ PARCELAVERZEOD: from, PARCELAVERZEDO: to }) => dayOf(from) <= asked && (!to || dayOf(to) >= asked),
  ).at(-1)
  return version?.VYMERA === undefined ? size : Number(version.VYMERA)
}
