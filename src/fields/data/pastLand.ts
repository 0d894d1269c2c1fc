import { dayOf } from '../../core/data/dates.ts'
import type { Field } from './fieldRecords.ts'

/** What a field had on a past day: the registry measures land anew now and then, and work is counted on what was there. */
export function hectaresOn(field: Pick<Field, 'parcel' | 'size' | 'can_update'>, day: Date): number | undefined {
  const { parcel, size, can_update } = field
  const versions = parcel?.PARCELAVERZE ?? []
  // whoever draws the outline himself has measured it himself too; who only stops the updates has the land as it was
  if (!can_update && Number(versions.at(-1)?.VYMERA) !== size) return size
  const asked = dayOf(day)
  const version = versions
    .filter(({ PARCELAVERZEOD: from, PARCELAVERZEDO: to }) => dayOf(from) <= asked && (!to || dayOf(to) >= asked))
    .at(-1)
  return Number(version?.VYMERA) || size
}

/** The field with the hectares of a day, for lists of that day. */
export function fieldOn<F extends Parameters<typeof hectaresOn>[0]>(field: F, day: Date): F {
  const size = hectaresOn(field, day)
  if (size === undefined || size === field.size) return field
  // documents carry functions, which a plain copy would lose
  return Object.assign(Object.create(Object.getPrototypeOf(field) as object) as F, field, { size })
}

interface WorkOnFields {
  land_areas?:
    | readonly { land_area_id?: string | null; covered_area?: number | null; full_area?: number | null }[]
    | null
    | undefined
}

/**
 * What a field had for a finished work, given what is known of its hectares on that day. Nobody keeps what a farmer's own
 * measure was before he corrected it or drew the field anew, but the work has noted it, and the land that was worked has been
 * there.
 */
export function hectaresForWork(
  { _id, can_update }: Pick<Field, '_id' | 'can_update'>,
  { land_areas }: WorkOnFields,
  known: number | undefined,
): number | undefined {
  const places = (land_areas ?? []).filter(({ land_area_id }) => land_area_id === _id)
  const noted = !can_update && places[0]?.full_area
  const worked = places.reduce((sum, { covered_area }) => sum + (Number(covered_area) || 0), 0)
  const hectares = noted || known
  return hectares && Math.max(hectares, worked)
}
