import { formatHectares } from '../../core/data/formatting.ts'
import {
  collection,
  currentCaller,
  type Doc,
  type DocumentOf,
  Failure,
  method,
  owned,
  ownedAlive,
  publication,
  same,
  t,
  text,
  unchangedSince,
} from '../../platform/data.ts'
import { Fields } from './fieldRecords.ts'
import { SEE_FIELDS } from './permissions.ts'
import { Refusals } from './refusals.ts'
import { FieldsGroupsSchema } from './schemas/fieldsGroups.ts'

type Member = { land_area_id: string; covered_area?: number | undefined }

/** Hectares of the members that belong to the group. A member that does not say how many makes the sum no number. */
const getGroupCoverage = (members: readonly Member[]): number =>
  members.reduce((sum, { covered_area = NaN }) => sum + covered_area, 0)

/** Hectares of the whole fields. */
function getLandAreaSum(fieldIds: readonly string[]): number {
  if (!fieldIds.length) return 0
  const fields = Fields.find({ _id: { $in: [...fieldIds] } }, { fields: { size: 1 } }).frozen()
  return fields.reduce((sum, { size }) => sum + (Number(size) || 0), 0)
}

/** Maps draw a group without its fields, so each member carries the outline and land use of its field. */
export function withOutlines<M extends Member>(members: readonly M[]) {
  const ids = members.map(member => member.land_area_id)
  const fields = new Map(
    Fields.find(owned(ids), { fields: { polygon: 1, 'land_area.KULTURAID': 1 } })
      .frozen()
      .map(field => [field._id, field]),
  )
  return members.map(member => {
    const { polygon, land_area } = fields.get(member.land_area_id) ?? {}
    return polygon ? { ...member, polygon, eagriTypeId: land_area?.KULTURAID } : member
  })
}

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

export const FieldsGroups = collection('Orvana.FieldsGroups', FieldsGroupsSchema, {
  indexes: ['company_id', 'user_id'],
  helpers: {
    getGroupCoverage(): number {
      return getGroupCoverage(this.land_areas)
    },
    completeArea(): number {
      return getLandAreaSum(this.land_areas.map(member => member.land_area_id))
    },
  },
  finders: {
    getGroupCoverage,
    getLandAreaSum,
    createFieldsGroup: () => ({ name: '', land_areas: [] as Member[], covered_area: 0 }),
    /** The caller's own alone, not his colleagues'. */
    findOneById(id: string) {
      return this.findOne({ _id: id, user_id: currentCaller().userId ?? { $in: [] } })
    },
  },
})
export type FieldsGroup = DocumentOf<typeof FieldsGroups>

type Lists = Pick<FieldsGroup, 'land_areas' | 'former'>

/** What the group consisted of on a day, as it was written down then: that is where its crops grew. */
export const membersOn = ({ land_areas, former }: Lists, day: Date): FieldsGroup['land_areas'] =>
  former?.find(({ until }) => until > day)?.land_areas ?? land_areas

/** All that it has ever consisted of. */
export const membersEver = ({ land_areas, former = [] }: Lists): readonly Member[] =>
  [land_areas, ...former.map(then => then.land_areas)].flat()

/** The seasons that it had stay on their land, whoever changes what the group consists of. */
function formerWith({ land_areas, former = [] }: FieldsGroup, members: readonly Member[]): Partial<FieldsGroup> {
  const until = new Date()
  const bare = (list: readonly Member[]) =>
    list.map(({ land_area_id, covered_area }) => ({ land_area_id, covered_area }))
  // a division that is dated ahead has kept its list already
  if (same(bare(land_areas), bare(members)) || former.some(then => then.until > until)) return {}
  return { former: [...former, { until, edited: true, land_areas: bare(land_areas) }] }
}

/**
 * The group with the land that it has on a day. What was archived or has ended stays in its list: it counts in the seasons
 * that it had, and again when it comes back.
 */
export function groupOn<G extends Pick<FieldsGroup, 'land_areas' | 'covered_area' | 'former'>>(
  group: G,
  day = new Date(),
): G {
  const then = group.former?.find(({ until, edited }) => until > day && !edited)
  const members: G['land_areas'] = then?.land_areas ?? group.land_areas
  const gone = fieldsGone(members, day)
  if (!then && !gone.size) return group
  const land_areas = members.filter(member => !gone.has(member.land_area_id))
  return { ...group, land_areas, covered_area: getGroupCoverage(land_areas) }
}

/** Of these members the ids of those that are not the farm's land on the day. */
export function fieldsGone(members: readonly Member[], day = new Date()): Set<string> {
  const ids = members.map(member => member.land_area_id)
  const fields = { archived: 1, valid_from: 1, valid_to: 1 } as const
  return new Set(
    Fields.find({ _id: { $in: ids } }, { fields })
      .frozen()
      .filter(({ archived, valid_from, valid_to }) => archived || valid_from > day || (valid_to && valid_to < day))
      .map(field => field._id),
  )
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
      const members = withOutlines(once(given.land_areas))
      // what a form has no field for, such as the note, stays
      const values = { ...given, land_areas: members, covered_area: getGroupCoverage(members) }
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
