import { addDays, dayOf, startOfDay } from '../../core/data/dates.ts'
import { formatHectares } from '../../core/data/formatting.ts'
import {
  type Doc,
  Failure,
  method,
  owned,
  ownedAlive,
  ownedWhere,
  publication,
  same,
  type Selector,
  t,
  text,
  unchangedSince,
} from '../../platform/data.ts'
import { type FieldCrop, FieldCrops } from './cropRecords.ts'
import { Fields } from './fieldRecords.ts'
import { type FieldsGroup, FieldsGroups, groupsWith, membersEver, wholeFields, withOutlines } from './groupRecords.ts'
import { SEE_FIELDS } from './permissions.ts'
import { Refusals } from './refusals.ts'
import { FieldsGroupsSchema } from './schemas/fieldsGroups.ts'
import { alive, overlapping } from './validity.ts'

export { type FieldsGroup, FieldsGroups, fieldsGone, groupOn, membersEver } from './groupRecords.ts'

type Member = FieldsGroup['land_areas'][number]

/**
 * Land that the farm doesn't have, or more of a field than there is, would count in the crops of the group. What stood
 * before may stay: the field may have been made smaller since, and whoever renames the group can't help it.
 */
function mustBeLand(members: readonly Member[], before: readonly Member[] = []): void {
  const wanted = new Map<string, number>()
  for (const { land_area_id, covered_area = 0 } of members)
    wanted.set(land_area_id, (wanted.get(land_area_id) ?? 0) + covered_area)
  for (const { land_area_id, covered_area = 0 } of before)
    if (wanted.get(land_area_id) === covered_area) wanted.delete(land_area_id)
  const fields = Fields.find(owned([...wanted.keys()]), { fields: { name: 1, size: 1 } }).frozen()
  if (fields.length < wanted.size) throw new Failure(404, 'common.notFound')
  for (const { _id, name = '', size } of fields)
    // forms show fewer decimals than fields have
    if (size && (wanted.get(_id) ?? 0) > size + 0.01)
      throw new Failure(501, t('fields.group.tooMuch', { name, size: formatHectares(size) }))
}

/** Each field once, with all of its hectares. */
function once<M extends Member>(members: readonly M[]): M[] {
  const known = new Map<string, M>()
  for (const member of members) {
    const { land_area_id: id, covered_area } = member
    const before = known.get(id)
    known.set(id, before ? { ...before, covered_area: (before.covered_area ?? 0) + (covered_area ?? 0) } : member)
  }
  return [...known.values()]
}

/** Lists that a group keeps of one day, whatever was entered between them. */
const MOST_OF_DAY = 20

/**
 * Whether the group has had its present fields only since another change of the same day, and nothing was entered meanwhile that
 * belongs to them: a large group that is put right again and again would keep hundreds of long lists.
 */
function isPassing(group: FieldsGroup, members: readonly Member[], now: Date): boolean {
  const { _id, land_areas, former = [] } = group
  const ofToday = former.filter(({ until, edited }) => edited && dayOf(until) === dayOf(now))
  if (ofToday.length >= MOST_OF_DAY) return true
  const last = former.at(-1)
  if (!last?.edited || dayOf(last.until) !== dayOf(now)) return false
  const known = new Set(membersEver({ land_areas: [...members], former }).map(member => member.land_area_id))
  const since = { $gte: last.until, $lte: now }
  return (
    land_areas.every(member => known.has(member.land_area_id)) &&
    !FieldCrops.find({ land_areas_group_id: _id, $or: [{ created: since }, { valid_from: since }] }).count() &&
    !Fields.find({ _id: { $in: members.map(member => member.land_area_id) }, valid_from: since }).count()
  )
}

/** The seasons that it had stay on their land, whoever changes what the group consists of. */
function formerWith(group: FieldsGroup, members: readonly Member[]): Partial<FieldsGroup> {
  const { land_areas, former = [] } = group
  const until = new Date()
  const bare = (list: readonly Member[]) =>
    list.map(({ land_area_id, covered_area }) => ({ land_area_id, covered_area }))
  // a division that is dated ahead has kept its list already
  if (same(bare(land_areas), bare(members)) || former.some(then => then.until > until)) return {}
  if (isPassing(group, members, until)) return {}
  return { former: [...former, { until, edited: true, land_areas: bare(land_areas) }] }
}

/** Where a field that joins grows another crop, by itself or in another group, its hectares would count in both. */
function mustHaveRoom(group: FieldsGroup, members: readonly Member[]): void {
  const before = wholeFields(group.land_areas)
  const joining = wholeFields(members).filter(id => !before.includes(id))
  const others = groupsWith(joining).filter(({ _id }) => _id !== group._id)
  const ofOthers = { land_areas_group_id: { $in: others.map(({ _id }) => _id) } }
  const tomorrow = addDays(startOfDay(new Date()), 1)
  const grown = (place: Selector, from: Date, to?: Date | null) =>
    FieldCrops.find(ownedWhere({ ...alive, parent_id: null, ...place, ...overlapping(from, to) })).frozen()
  for (const { valid_from, valid_to } of grown({ land_areas_group_id: group._id }, tomorrow)) {
    const from = valid_from > tomorrow ? valid_from : tomorrow
    const [other] = grown({ $and: [{ $or: [{ land_area_id: { $in: joining } }, ofOthers] }] }, from, valid_to)
    if (!other) continue
    const fields = others.find(({ _id }) => _id === other.land_areas_group_id)?.land_areas ?? []
    const both = fields.find(({ land_area_id }) => joining.includes(land_area_id))
    const { name = '' } = Fields.findOne(other.land_area_id ?? both?.land_area_id) ?? {}
    throw new Failure(409, t('fields.group.hasCrop', { name, crop: other.crop_name ?? '' }))
  }
}

/** What it is only to grow, which goes with a group that is given up; what stands on its fields is theirs then. */
export const plannedCrops = ({ _id }: Pick<FieldsGroup, '_id'>): FieldCrop[] => {
  const planned = { land_areas_group_id: _id, parent_id: null, valid_from: { $gt: new Date() } }
  return FieldCrops.find({ ...alive, ...planned }, { sort: { valid_from: 1 } }).fetch()
}

/** What a form holds of a group, and what that was when editing began. */
const GroupForm = FieldsGroupsSchema.pick('name', 'land_areas', 'note', 'lpis_parcel_id').partial()
type GroupForm = Doc<typeof GroupForm>

function mustBeUnchanged(_id: string, before: GroupForm | null | undefined, wanted: GroupForm): FieldsGroup {
  const group = FieldsGroups.findOne(ownedAlive(_id))
  if (!group) throw new Failure(404, 'common.notFound')
  // lists have the members without their outlines, which change with the fields
  const bare = <G extends GroupForm>(given: G) => ({
    ...given,
    ...(given.land_areas && {
      land_areas: given.land_areas.map(({ land_area_id, covered_area }) => ({ land_area_id, covered_area })),
    }),
  })
  unchangedSince(bare(group), before ? bare(before) : undefined, bare(wanted))
  return group
}

export const FieldsGroupsApi = {
  PUB: {
    /** All groups, or one by its id. */
    ALL: publication('Orvana_FieldsGroups_All', { args: [text().optional()], may: SEE_FIELDS }),
    ALL_LIST: publication('Orvana_FieldsGroups_AllList', { may: SEE_FIELDS }),
    /** Those that were deleted: their crops have grown all the same. */
    FORMER: publication('Orvana_FieldsGroups_Former', { may: SEE_FIELDS }),
  },

  createOrUpdateFieldsGroup: method('Orvana_FieldsGroups_SubmitFieldsGroup', {
    args: [
      FieldsGroupsSchema.pick('_id', 'name', 'land_areas', 'note', 'lpis_parcel_id').extend({
        before: GroupForm.optional(),
      }),
    ],
    may: 'fields.edit',
    refused: Refusals.editGroups,
    run({ _id, before, ...given }) {
      const stored = _id ? mustBeUnchanged(_id, before, given) : undefined
      mustBeLand(given.land_areas, stored?.land_areas)
      if (stored) mustHaveRoom(stored, given.land_areas)
      const members = withOutlines(once(given.land_areas))
      // what a form has no field for, such as the note, stays
      const values = { ...given, land_areas: members, covered_area: FieldsGroups.getGroupCoverage(members) }
      if (stored) FieldsGroups.change(ownedAlive(stored._id), { $set: { ...values, ...formerWith(stored, members) } })
      else FieldsGroups.insert(values)
    },
  }),

  /** What it grows goes on growing on its fields. */
  removeFieldsGroup: method('Orvana_FieldsGroups_RemoveFieldsGroup', {
    args: [FieldsGroupsSchema.pick('_id')],
    may: 'fields.edit',
    refused: Refusals.edit,
    on: 'server',
  }),

  updateName: method('Orvana_FieldsGroups_UpdateName', {
    args: [FieldsGroupsSchema.pick('_id').extend({ name: text().max(200).optional(), before: GroupForm.optional() })],
    may: 'fields.edit',
    refused: Refusals.edit,
    run({ _id, name, before }) {
      if (!_id || !name) return
      mustBeUnchanged(_id, before, { name })
      FieldsGroups.change(ownedAlive(_id), { $set: { name } })
    },
  }),
}
