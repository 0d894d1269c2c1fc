// Until December 2026 a crop that a field had kept of its group's, when its land changed, didn't say whose it was: what was put
// right for the group left it as it had been. Where that is certain it is noted, once, when the server starts.
import { dayOf } from '../../core/data/dates.ts'
import { same } from '../../platform/data.ts'
import { convertFirst, transact } from '../../platform/server.ts'
import { type FieldCrop, FieldCrops } from '../data/cropRecords.ts'
import { sownAs } from '../data/fieldCrops.ts'
import { type Field, Fields, withoutOutline } from '../data/fieldRecords.ts'
import { grownByGroup } from '../data/grownCrops.ts'
import { type FieldsGroup, FieldsGroups, membersEver, withoutOutlines } from '../data/groupRecords.ts'
import { isOfGroup } from '../data/passedOnCrops.ts'

/** What the field had of the group's crops until others took its place. */
function grownBefore(field: Field, group: FieldsGroup, crops: readonly FieldCrop[]): FieldCrop[] {
  const { former = [] } = group
  const last = former.findIndex(({ until }) => until > field.valid_to!)
  const then = former[last]
  if (!then) return []
  const groupThen = { ...group, archived: null, land_areas: then.land_areas, former: former.slice(0, last) }
  return crops.flatMap(crop => grownByGroup(crop, groupThen, field, dayOf(then.until)) ?? [])
}

/** What has been entered for the field since it was written down that others took its place. */
function enteredSince({ _id, joined_into }: Field): FieldCrop[] {
  const next = Fields.find({ $or: [{ previous_field_id: _id }, { _id: joined_into ?? [] }] }, withoutOutline).frozen()
  const told = new Date(Math.min(...next.map(({ created }) => Number(created))))
  return next.length ? FieldCrops.find({ land_area_id: _id, parent_id: null, created: { $gte: told } }).fetch() : []
}

const isKept = (crop: FieldCrop, ofGroup: FieldCrop) => isOfGroup(crop, ofGroup) && same(sownAs(crop), sownAs(ofGroup))

function noteKeptOf(group: FieldsGroup): void {
  const members = group.land_areas.map(member => member.land_area_id)
  const gone = membersEver(group).flatMap(({ land_area_id: id }) => (members.includes(id) ? [] : id))
  const unnoted = { land_area_id: { $in: gone }, archived: null, parent_id: null, kept_of: null }
  const _id = { $in: FieldCrops.distinct('land_area_id', unnoted) }
  if (!_id.$in.length) return
  const crops = FieldCrops.find({ land_areas_group_id: group._id, archived: null, parent_id: null }).fetch()
  for (const field of Fields.find({ _id, valid_to: { $ne: null } }, withoutOutline).fetch()) {
    const entered = enteredSince(field)
    const open = entered.filter(({ kept_of, archived }) => !kept_of && !archived)
    const grown = open.length ? grownBefore(field, group, crops) : []
    for (const crop of open) {
      const [ofGroup, another] = grown.filter(each => isKept(crop, each))
      // of two that are alike nobody knows which is whose
      if (!ofGroup || another || entered.some(other => other !== crop && isKept(other, ofGroup))) continue
      FieldCrops.direct.update(crop._id, { $set: { kept_of: ofGroup._id } })
    }
  }
}

export function noteKept(): void {
  for (const group of FieldsGroups.find({ former: { $ne: null } }, withoutOutlines).fetch())
    transact(() => noteKeptOf(group))
}
convertFirst(noteKept)
