import { shareSown } from '../../activities/data/sownHectares.ts'
import { addDays, type Day, dayOf, localInstant } from '../../core/data/dates.ts'
import { type Harvest, harvestsOf, yearIn } from '../../crops/data/harvests.ts'
import { isOnMeadow } from '../../crops/data/meadows.ts'
import { addUnder, owned, ownedAlive, ownedWhere } from '../../platform/data.ts'
import { archiveCrop, type FieldCrop, FieldCrops, growToo } from './cropRecords.ts'
import { overlaps } from './cropOverlaps.ts'
import { onNewLand } from './cropReports.ts'
import { type Field, Fields, withoutOutline } from './fieldRecords.ts'
import {
  type FieldsGroup,
  FieldsGroups,
  hectaresLeft,
  membersEver,
  membersOn,
  withoutOutlines,
} from './groupRecords.ts'
import { asMeasuredOn } from './pastLand.ts'
import { mayBeOtherLand } from './sizeChange.ts'
import { alive, overlapping } from './validity.ts'

/** A crop as it stood on one field, also where it was entered for a group. */
export type CropOnField = FieldCrop & { land_area_id: string }

/**
 * The crops as they stood on the fields up to a day, the fields' own first. What a group consists of now, and whether there
 * still is one, changes nothing in what grew there.
 */
export function cropsOnFields(
  crops: readonly Readonly<FieldCrop>[],
  fields: ReadonlyMap<string, Readonly<Field>>,
  until: Day,
): CropOnField[] {
  const day = localInstant(until, '23:59')
  const own = crops.flatMap(crop =>
    crop.land_area_id ? [{ ...asMeasuredOn(crop, day), land_area_id: crop.land_area_id }] : [],
  )
  const ofGroups = crops.filter(crop => !crop.land_area_id)
  if (!ofGroups.length) return own
  const groups = new Map(
    FieldsGroups.find(ownedWhere(), withoutOutlines)
      .frozen()
      .map(group => [group._id, group]),
  )
  const onField = new Map<string, CropOnField[]>()
  for (const crop of own) addUnder(onField, crop.land_area_id, crop)
  // a field that was divided or joined has kept what grew there by a group as crops of its own
  const hasKept = ({ _id, valid_to }: Readonly<Field>, crop: FieldCrop) =>
    !!valid_to && !!onField.get(_id)?.some(kept => kept.crop_id === crop.crop_id && overlaps(kept, crop))
  return [
    ...own,
    ...ofGroups.flatMap(crop => {
      const group = groups.get(crop.land_areas_group_id ?? '')
      if (!group) return []
      return [...new Set(membersEver(group).map(member => member.land_area_id))].flatMap(id => {
        const field = fields.get(id)
        const grown = field && grownByGroup(crop, group, field, until)
        return grown && !hasKept(field, grown) ? [{ ...grown, land_area_id: id }] : []
      })
    }),
  ]
}

/** The crop of a group as it was on one field: in the harvests in which that belonged to the group. */
export function grownByGroup(
  crop: Readonly<FieldCrop>,
  group: Readonly<FieldsGroup>,
  field: Readonly<Field>,
  until: Day,
): FieldCrop | undefined {
  const end = crop.valid_to ? dayOf(crop.valid_to) : undefined
  const isGrassland = isOnMeadow({ cropId: crop.crop_id, end }, field)
  const all = harvestsOf({ sown: dayOf(crop.valid_from), end, isGrassland }, until)
  const had = all.flatMap(harvest => {
    // a field that took another's place since the crop was entered has left it what was harvested before
    if (crop.created < field.created && harvest.to < dayOf(field.valid_from)) return []
    const day = dayOfGroup(crop, harvest, field)
    const isGivenUp = !!group.archived && group.archived <= day
    const member = !isGivenUp && membersOn(group, day).find(each => each.land_area_id === field._id)
    return member ? [{ harvest, member }] : []
  })
  const [first, last] = [had[0], had.at(-1)]
  if (!first || !last) return undefined
  return {
    ...crop,
    covered_area: hectaresLeft(field, last.member.covered_area, localInstant(last.harvest.to)),
    ...(first.harvest !== all[0] && { valid_from: localInstant(first.harvest.from) }),
    ...(last.harvest !== all.at(-1) && { valid_to: localInstant(last.harvest.to, '23:59:59.999') }),
  }
}

/**
 * Whoever changes a group in autumn means the next season. A crop that is entered later is for the group as it is then, and a
 * field that took the place of another belongs to it from its beginning.
 */
function dayOfGroup({ valid_from, created }: Readonly<FieldCrop>, { to }: Harvest, field: Readonly<Field>): Date {
  const autumn = `${yearIn(to)}-09-01`
  const days = [localInstant(to < autumn ? to : autumn), valid_from, created, field.valid_from]
  return new Date(Math.max(...days.map(day => day?.getTime() ?? 0)))
}

/** The group's crop that a field has kept as its own when its land changed. */
export const keptFromGroup = ({ kept_of }: FieldCrop): FieldCrop | undefined =>
  kept_of ? FieldCrops.findOne(ownedAlive(kept_of)) : undefined

/** The other way round: what fields have kept of a group's crop; with `archived` what was deleted together with it. */
export const keptByFields = ({ _id }: FieldCrop, archived: Date | null = null): FieldCrop[] =>
  FieldCrops.find(ownedWhere({ archived, parent_id: null, kept_of: _id })).fetch()

/** What has all of its field needs no hectares. */
const asOwn = ({ covered_area }: FieldCrop, { size = 0 }: Readonly<Field>): Partial<FieldCrop> => ({
  land_areas_group_id: undefined,
  covered_area: mayBeOtherLand(size, covered_area ?? size) ? covered_area : undefined,
})

// what stays for years is harvested again
const nextYear = (): Day => dayOf(addDays(new Date(), 366))

/** The id of a group's crop on one of its fields, until that has a record of its own: `ownRecord` makes one once it is changed there. */
const idOnField = (crop: FieldCrop, field: Readonly<Field>): string => `${crop._id} ${field._id}`

/** The crops of a field as if those that it has by its groups were its own: something else may be sown on it, or on a part. */
export function cropsAsOwn(crops: readonly FieldCrop[], field: Readonly<Field>): FieldCrop[] {
  const own = crops.filter(crop => crop.land_area_id)
  // some enter a crop for a field and its group
  const isEntered = (crop: FieldCrop) => own.some(each => each.crop_id === crop.crop_id && overlaps(each, crop))
  return cropsOnFields(crops, new Map([[field._id, field]]), nextYear()).flatMap(crop => {
    if (own.some(({ _id }) => _id === crop._id)) return crop
    if (isEntered(crop)) return []
    return { ...crop, ...asOwn(crop, field), ...onNewLand(crop, field.valid_from), _id: idOnField(crop, field) }
  })
}

/**
 * The id of the record that a field has of its own, for one by `idOnField`; any other comes back as it is. Where the group still has
 * the crop, each of its fields gets it as its own first.
 */
export function ownRecord(_id: string): string {
  const [ofGroup = '', land_area_id] = _id.split(' ')
  const crop = land_area_id ? FieldCrops.findOne(owned(ofGroup)) : undefined
  if (!crop?.land_areas_group_id) return _id
  if (!crop.archived) sowOnFields(crop)
  const { crop_id, valid_from, valid_to } = crop
  const there = { ...alive, parent_id: null, land_area_id, crop_id, ...overlapping(valid_from, valid_to) }
  const found = FieldCrops.find(ownedWhere(there)).fetch()
  // parts of it may have made way since
  const lastDay = (each: FieldCrop) => Number(each.valid_to ?? Infinity)
  return found.sort((one, other) => lastDay(other) - lastDay(one))[0]?._id ?? _id
}

/** The crop of a group as if it had been sown on each of its fields by itself, so that one of them can have another. */
export function sowOnFields(crop: FieldCrop): void {
  const group = FieldsGroups.findOne(owned(crop.land_areas_group_id ?? []), withoutOutlines)!
  const ids = membersEver(group).map(member => member.land_area_id)
  const fields = new Map(
    Fields.find(owned(ids), withoutOutline)
      .frozen()
      .map(field => [field._id, field]),
  )
  const own = FieldCrops.find(ownedWhere({ ...alive, parent_id: null, land_area_id: { $in: ids } })).frozen()
  for (const { land_area_id, ...grown } of cropsOnFields([...own, crop], fields, nextYear()))
    if (grown._id === crop._id) {
      const field = fields.get(land_area_id)!
      const { created } = grown
      const record = { land_area_id, ...asOwn(grown, field), ...onNewLand(grown, field.valid_from) }
      // a sowing on a part would take the hectares that it has by the group
      const { covered_area } = shareSown({ ...grown, ...record }, field) ? grown : record
      // a plan is known by having been entered before its first day
      growToo(grown, { ...record, created, covered_area })
    }
  archiveCrop(crop)
}
