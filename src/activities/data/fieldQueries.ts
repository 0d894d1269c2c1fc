import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { FieldsGroups } from '../../fields/data/fieldsGroups.ts'
import { ownedWhere, type Selector } from '../../platform/data.ts'
import { all, live, onFields, picked } from './filterQuery.ts'
import { confirmed, onGroups } from './finderQueries.ts'

type Ids = string | readonly string[] | null | undefined

const conditions = (from: Date | undefined, to: Date | undefined, types: Ids, transportsToo = false) => [
  confirmed,
  live,
  from && { from_date: { $gte: from } },
  to && { from_date: { $lte: to } },
  picked(types).length > 0 && { activity_type: { $in: [...picked(types)] } },
  !transportsToo && { activity_type: { $ne: ActivityType.TRANSPORT } },
]

/** Work on these fields, directly or as a part of a group; none for no field. */
export function byField(fields: Ids, from?: Date, to?: Date, types?: Ids, transportsToo?: boolean): Selector {
  const ids = picked(fields)
  const groups = FieldsGroups.find(ownedWhere(onFields(ids)), { fields: { _id: 1 } })
    .frozen()
    .map(group => group._id)
  const somewhere = groups.length ? { $or: [onFields(ids), onGroups(groups)] } : onFields(ids)
  return all(somewhere, ...conditions(from, to, types, transportsToo))
}

/** Work on the fields of these groups, or on the groups as such. */
export function byFieldsGroup(groups: Ids, from?: Date, to?: Date, types?: Ids, transportsToo?: boolean): Selector {
  const ids = picked(groups)
  const members = FieldsGroups.find(ownedWhere({ _id: { $in: [...ids] } }), {
    fields: { 'land_areas.land_area_id': 1 },
  })
    .frozen()
    .flatMap(group => group.land_areas.map(member => member.land_area_id))
  return all({ $or: [onFields(members), onGroups(ids)] }, ...conditions(from, to, types, transportsToo))
}
