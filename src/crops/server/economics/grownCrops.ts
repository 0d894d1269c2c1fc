/*
 * Answers which crops grew on the farm's fields in a period, by laying the entered crops over the
 * fields that were not gone before it began.
 */
import { dayOf } from '../../../core/data/dates.ts'
import { FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { Fields } from '../../../fields/data/fields.ts'
import { cropsOnFields } from '../../../fields/data/grownCrops.ts'
import { alive, overlapping } from '../../../fields/data/validity.ts'
import { matcher, ownedWhere } from '../../../platform/data.ts'
import { answer } from '../../../platform/server.ts'
import { EconomicsApi } from '../../data/economics/economicsApi.ts'

const READ = {
  size: 1,
  archived: 1,
  created: 1,
  valid_from: 1,
  valid_to: 1,
  'land_area.KULTURA': 1,
} as const

answer(EconomicsApi.getGrownCrops, ({ dateFrom, dateTo }) => {
  // what was archived since still bore its crop then
  const isGone = matcher({ $or: [{ archived: { $lt: dateFrom } }, { valid_to: { $lt: dateFrom } }] })
  const fields = Fields.find(ownedWhere(), { fields: READ }).frozen()
  // With a period from 1 January, a field archived in May stays and one archived the December
  // before drops out.
  const kept = new Map(fields.filter(field => !isGone(field)).map(field => [field._id, field]))
  const during = overlapping(dateFrom, dateTo)
  // of two on one field the one that began last is the field's crop
  const newestFirst = { sort: { valid_from: -1, _id: -1 } } as const
  const entered = FieldCrops.find(ownedWhere({ ...alive, parent_id: null, ...during }), newestFirst).frozen()
  const isOfPeriod = matcher(during)
  // A group's crop comes out as a row for each field, so land and period are checked on the rows
  // as well.
  return cropsOnFields(entered, kept, dayOf(dateTo))
    .filter(crop => kept.has(crop.land_area_id) && isOfPeriod(crop))
    .map(({ _id, crop_id, crop_name, valid_from, valid_to, land_area_id }) => {
      return { _id, crop_id, crop_name, valid_from, valid_to, land_area_id }
    })
})
