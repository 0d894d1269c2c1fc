/*
 * Sows, changes, ends and removes crops at random, as further steps for the life of the fields.
 * Each step resolves its random number to a present field, group or crop, and new crops get their
 * usual dates from sow(). Steps that save a crop again build the input with formOf(), which leaves
 * out what a form doesn't carry. The steps that remove and re-enter therefore choose only crops
 * that can be rebuilt from it without loss.
 */
import * as fc from 'fast-check'
import { endOfDay } from '../../core/data/dates.ts'
import { same } from '../../platform/data.ts'
import { type Life, step } from '../../platform/testing.ts'
import { type FieldCrop, FieldCrops, FieldCropsApi } from '../data/fieldCrops.ts'
import { Fields } from '../data/fields.ts'
import { FieldsGroups } from '../data/fieldsGroups.ts'

/** Wheat, barley and rape. */
const WINTER_CROPS = ['105', '97', '260']
/**
 * The last two are not in WINTER_CROPS, so sow() gives them a date in spring.
 */
const CROPS = [...WINTER_CROPS, '96', '433']
/** Phacelia, between the harvest and the winter. */
const CATCH_CROP = '70'

type Land = { land_area_id: string } | { land_areas_group_id: string }

/** Winter crops go into the ground in the autumn before. */
export function sow(life: Life, land: Land, crop_id: string, year: number, more: Partial<FieldCrop> = {}) {
  // The year is that of the harvest. '105' for 2026 stands from 20 September 2025 to 10 August
  // 2026, '96' from 15 March 2026; months count from 0.
  const valid_from = WINTER_CROPS.includes(crop_id) ? new Date(year - 1, 8, 20) : new Date(year, 2, 15)
  // What is passed in more comes last and so replaces the dates worked out here, which the catch
  // crop relies on.
  const crop = { ...land, crop_id, valid_from, valid_to: new Date(year, 7, 10, 23, 59, 59), alone: true, ...more }
  return life.call(FieldCropsApi.createOrUpdateFieldsCrop, crop)
}

const chosen = fc.nat(50)
/**
 * Selects and sorts as fieldsOf() in life.ts does, which itself imports the steps from here.
 */
const fields = () => Fields.find({ archived: null, valid_to: null }, { sort: { created: 1, name: 1, _id: 1 } }).fetch()
const groups = () => FieldsGroups.find({ archived: null }).fetch()
/**
 * Crops that have a parent are left out. The conditions passed in come last and could replace the
 * ones before them.
 */
const crops = (which = {}) =>
  FieldCrops.find({ archived: null, parent_id: null, ...which }, { sort: { created: 1, _id: 1 } }).fetch()

/**
 * A crop without a field of its own must name a group that can still be found, or this throws.
 * Archived groups aren't filtered out.
 */
const landOf = ({ land_area_id, land_areas_group_id }: FieldCrop) =>
  land_area_id ? [land_area_id] : FieldsGroups.findOne(land_areas_group_id)!.land_areas.map(each => each.land_area_id)
/**
 * One field in common is enough, however small the part of it that either group covers.
 */
const areOnOneField = (one: FieldCrop, other: FieldCrop) => landOf(one).some(id => landOf(other).includes(id))

/**
 * Empty values are left out altogether instead of being sent as undefined, and the components go
 * along only with a mixture. The _id is missing, so a caller that wants to update has to add it,
 * and otherwise a new crop is entered. Neither covered_area nor passed_on is carried over.
 */
const formOf = (crop: FieldCrop) => {
  const { land_area_id, land_areas_group_id, crop_id, valid_from, valid_to, crops, mixture, fertilizer } = crop
  return {
    ...(land_area_id ? { land_area_id } : { land_areas_group_id }),
    crop_id,
    valid_from,
    ...(valid_to && { valid_to }),
    ...(fertilizer && { fertilizer }),
    ...(mixture && { mixture, crops }),
  }
}
const named = ({ crop_name, valid_from }: FieldCrop) => `${crop_name} since ${valid_from.toLocaleDateString('cs')}`

/** What people do with crops. */
export const cropSteps = {
  sow: step({
    given: fc.record({ chosen, crop: chosen, year: fc.constantFrom(2025, 2026, 2027), inGroup: fc.boolean() }),
    weight: 3,
    async take(life, { chosen, crop, year, inGroup }) {
      const group = inGroup ? life.pick(groups(), chosen) : undefined
      // Also taken when a group was wanted but none exists. At least one field has to be there, as
      // its _id is read without a check.
      const field = group ? undefined : life.pick(fields(), chosen)
      const crop_id = life.pick(CROPS, crop)!
      await sow(life, group ? { land_areas_group_id: group._id } : { land_area_id: field!._id }, crop_id, year)
      return `${crop_id} on ${(group ?? field)!.name} for ${year}`
    },
  }),
  'sow a mixture': step({
    given: fc.record({ chosen, year: fc.constantFrom(2025, 2026, 2027) }),
    async take(life, { chosen, year }) {
      const field = life.pick(fields(), chosen)!
      // '96' is the crop itself and '433' the further component.
      const mixture = { mixture: true, crops: [{ crop_id: '433' }] as FieldCrop['crops'] }
      await sow(life, { land_area_id: field._id }, '96', year, mixture)
      return `on ${field.name} for ${year}`
    },
  }),
  'sow a catch crop': step({
    given: fc.record({ chosen, year: fc.constantFrom(2025, 2026) }),
    async take(life, { chosen, year }) {
      const field = life.pick(fields(), chosen)!
      // Fits between the end that sow() gives to a crop, 10 August, and the sowing of winter crops
      // on 20 September.
      const time = { valid_from: new Date(year, 7, 15), valid_to: new Date(year, 8, 15) }
      await sow(life, { land_area_id: field._id }, CATCH_CROP, year, { fertilizer: true, ...time })
      return `on ${field.name} in ${year}`
    },
  }),
  'save a crop as it is': step({
    given: chosen,
    keeps: 'everything',
    async take(life, chosen) {
      const crop = life.pick(crops(), chosen)
      if (!crop) return undefined
      await life.call(FieldCropsApi.createOrUpdateFieldsCrop, { _id: crop._id, ...formOf(crop) })
      return named(crop)
    },
  }),
  'choose another crop and the former one again': step({
    given: chosen,
    keeps: 'everything',
    async take(life, chosen) {
      const crop = life.pick(crops(), chosen)
      if (!crop) return undefined
      // Only the crop is sent, with no dates or land. The former value was read before the loop
      // and comes last; for a crop that is '433' already both calls write the same.
      for (const crop_id of ['433', crop.crop_id])
        await life.call(FieldCropsApi.createOrUpdateFieldsCrop, { _id: crop._id, crop_id })
      return named(crop)
    },
  }),
  'remove a crop and enter it again': step({
    given: chosen,
    keeps: 'everything',
    async take(life, chosen) {
      // a group's crop that is entered later is for the group as it is then, and no form knows a part of a field
      const whole = { land_area_id: { $ne: null }, covered_area: null, passed_on: { $ne: true } }
      const crop = life.pick(crops(whole), chosen)
      if (!crop) return undefined
      await life.call(FieldCropsApi.removeFieldsCrop, { _id: crop._id })
      // The record was read before the removal, so the form can still be filled in from it.
      await life.call(FieldCropsApi.createOrUpdateFieldsCrop, formOf(crop))
      return named(crop)
    },
  }),
  'remove a crop that went on with other land and enter it again': step({
    given: chosen,
    keeps: 'everything',
    async take(life, chosen) {
      // Such a crop ended when its land went over to other fields. The search goes on to the
      // fields that name this one as their predecessor, then to the same crop on them, starting at
      // the very moment when the first one ended.
      const wentOn = crops({ land_area_id: { $ne: null }, covered_area: null, passed_on: true })
      const crop = life.pick(wentOn, chosen)
      const became = crop && Fields.find({ previous_field_id: crop.land_area_id, archived: null }).fetch()
      const later = became?.flatMap(({ _id }) =>
        crops({ land_area_id: _id, crop_id: crop!.crop_id, valid_from: crop!.valid_to }),
      )
      // what somebody has changed since on one of the parts is no longer the crop that was sown
      const isWhole = later?.length && later.length === became!.length
      // nor does any form know that land which came to a part since has none of it
      const isChanged = (next: FieldCrop) =>
        next.passed_on || next.covered_area || !same(next.valid_to, later![0]!.valid_to)
      // With two successors and the crop on only one of them, 1 is not 2 and the step does
      // nothing. Different ends on the parts rule it out as well, since one entry can have just
      // one end.
      if (!crop || !isWhole || later.some(isChanged)) return undefined
      await life.call(FieldCropsApi.removeFieldsCrop, { _id: crop._id })
      const { valid_to } = later[0]!
      // The end comes from the continuation: sown in September, passed on in May and harvested in
      // August, the crop is entered from September to August.
      await life.call(FieldCropsApi.createOrUpdateFieldsCrop, formOf({ ...crop, valid_to }))
      return named(crop)
    },
  }),
  'end a crop tomorrow': step({
    given: chosen,
    keeps: 'past',
    async take(life, chosen) {
      const valid_to = endOfDay(life.day(1))
      // Begun already and lasting beyond tomorrow, so the new end always shortens the crop and
      // never falls before its start.
      const growing = crops({ valid_from: { $lt: new Date() }, valid_to: { $gt: valid_to } })
      const crop = life.pick(growing, chosen)
      // who ends it where another one was sown in spring says that this had all the land
      const isSownOver = (other: FieldCrop) =>
        other.valid_from.getFullYear() > crop!.valid_from.getFullYear() && areOnOneField(crop!, other)
      // A crop from September 2025 is left alone if the same field also has a growing one from
      // March 2026. The first check has to stay in front, as isSownOver reads the chosen crop.
      if (!crop || growing.some(isSownOver)) return undefined
      await life.call(FieldCropsApi.createOrUpdateFieldsCrop, { _id: crop._id, valid_to })
      return named(crop)
    },
  }),
}
