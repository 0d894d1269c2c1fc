import { type Field, Fields } from '../../../fields/data/fieldRecords.ts'
import { FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { ownedWhere } from '../../../platform/data.ts'
import { type Pass, seasons } from './seasons.ts'

/** A number from 0 to 1 that is always the same for a text: the sample farm is the same on every computer. */
export function chance(text: string): number {
  let hash = 2_166_136_261
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16_777_619)
  hash = Math.imul(hash ^ (hash >>> 15), 2_246_822_519)
  return ((hash ^ (hash >>> 13)) >>> 0) / 2 ** 32
}

/** A pass that is due on a field. */
export interface Job {
  pass: Pass
  field: Field
  crop: string | undefined
  day: Date
}

const MEADOW = '426'

/** Everything that is to be done on the farm's fields since the records began, in the order of the days. */
export function jobsSince(begin: Date, now: Date): Job[] {
  const jobs: Job[] = []
  const fields = new Map(Fields.find(ownedWhere({ archived: null })).map(field => [field._id, field]))
  for (const { land_area_id, crop_id, crop_name, valid_to } of FieldCrops.find(
    ownedWhere({ archived: null }),
  ).frozen()) {
    const field = fields.get(land_area_id ?? '')
    if (!field) continue
    const every = Array.from({ length: now.getFullYear() - begin.getFullYear() + 1 }, (_, i) => begin.getFullYear() + i)
    for (const year of crop_id === MEADOW ? every : valid_to ? [valid_to.getFullYear()] : []) {
      for (const pass of seasons[crop_id] ?? []) {
        const [month, date, yearBefore] = pass.on
        const day = new Date(yearBefore ? year - 1 : year, month - 1, date)
        if (day >= begin && day < now) jobs.push({ pass, field, crop: crop_name, day })
      }
    }
  }
  return jobs.sort((one, other) => one.day.getTime() - other.day.getTime() || compare(one.field, other.field))
}
const compare = ({ name: one = '' }: Field, { name: other = '' }: Field) => (one < other ? -1 : one > other ? 1 : 0)
