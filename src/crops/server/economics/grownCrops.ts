import { dayOf } from '../../../core/data/dates.ts'
import { FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { Fields } from '../../../fields/data/fields.ts'
import { type CropOnField, cropsOnFields, successorsOf } from '../../../fields/data/grownCrops.ts'
import { alive, overlapping } from '../../../fields/data/validity.ts'
import { matcher, ownedWhere } from '../../../platform/data.ts'
import { answer } from '../../../platform/server.ts'
import { EconomicsApi } from '../../data/economics/economicsApi.ts'
import { bearingSince } from '../../data/economics/land.ts'

const READ = {
  size: 1,
  archived: 1,
  created: 1,
  valid_from: 1,
  valid_to: 1,
  previous_field_id: 1,
  joined_into: 1,
  'land_area.KULTURA': 1,
} as const

answer(EconomicsApi.getGrownCrops, ({ dateFrom, dateTo }) => {
  // what was archived since still bore its crop then
  const isGone = matcher({ $or: [{ archived: { $lt: dateFrom } }, { valid_to: { $lt: dateFrom } }] })
  const fields = Fields.find(ownedWhere(), { fields: READ }).frozen()
  const kept = new Map(fields.filter(field => !isGone(field)).map(field => [field._id, field]))
  // what has ended just before may still be harvested
  const during = overlapping(bearingSince(dateFrom), dateTo)
  // of two on one field the one that began last is the field's crop
  const newestFirst = { sort: { valid_from: -1, _id: -1 } } as const
  const entered = FieldCrops.find(ownedWhere({ ...alive, parent_id: null, ...during }), newestFirst).frozen()
  const isOfPeriod = matcher(during)
  const crops = cropsOnFields(entered, kept, dayOf(dateTo)).filter(
    crop => kept.has(crop.land_area_id) && isOfPeriod(crop),
  )
  return [...crops, ...grownSince(crops, successorsOf(fields))].map(
    ({ _id, crop_id, crop_name, valid_from, valid_to, land_area_id }) => {
      return { _id, crop_id, crop_name, valid_from, valid_to, land_area_id }
    },
  )
})

/**
 * Land that was divided, joined or measured from a past day on has works since then that were written down on what it was
 * before. They are for what grows there now.
 */
function grownSince(crops: readonly CropOnField[], successors: ReturnType<typeof successorsOf>): CropOnField[] {
  const on = new Map<string, CropOnField[]>()
  for (const crop of crops) on.set(crop.land_area_id, [...(on.get(crop.land_area_id) ?? []), crop])
  return [...successors].flatMap(([land_area_id, later]) =>
    later.flatMap(field =>
      (on.get(field._id) ?? []).map(crop => ({
        ...crop,
        land_area_id,
        valid_from: crop.valid_from > field.valid_from ? crop.valid_from : field.valid_from,
      })),
    ),
  )
}
