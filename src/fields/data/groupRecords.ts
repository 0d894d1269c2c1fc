import type { Position } from 'geojson'
import { type Land, landOf, polygonsOf } from '../../core/data/geometry/shapes.ts'
import { collection, cornersOf, currentCaller, type DocumentOf, owned, ownedWhere } from '../../platform/data.ts'
import { type Field, Fields } from './fieldRecords.ts'
import { hectaresOn, wasAll } from './pastLand.ts'
import { FieldsGroupsSchema } from './schemas/fieldsGroups.ts'
import { mayBeOtherLand, MEASURED } from './sizeChange.ts'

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

/** Outlines are most of a group. */
export const withoutOutlines = { fields: { 'land_areas.polygon': 0 } } as const

/** A group is written as a whole, and everybody waits for it: with more corners it is drawn more simply. */
const MOST_CORNERS = 50_000
/** More than the largest farms have on all their land. */
const MOST_READ = 500_000
const DRAWN = { fields: { polygon: 1, 'land_area.KULTURAID': 1 } } as const

/** The land with every so-many-th corner alone. What is too small for that goes. */
function drawnSimply(land: Land, most: number): Land | undefined {
  const step = Math.ceil(cornersOf(land) / most)
  if (step < 2) return land
  const simple = (ring: Position[]) => ring.slice(0, -1).filter((_, i) => i % step === 0)
  const polygons = polygonsOf(land).flatMap(([outline = [], ...holes]) => {
    const rings = [simple(outline), ...holes.map(simple).filter(({ length }) => length > 2)]
    return rings[0]!.length > 2 ? [rings.map(ring => [...ring, ring[0]!])] : []
  })
  return polygons.length ? landOf(polygons) : undefined
}

/** Maps draw a group without its fields, so each member carries the outline and land use of its field. */
export function withOutlines<M extends Member>(members: readonly M[]) {
  const ids = members.map(member => member.land_area_id)
  const fields = new Map<string, Readonly<Field>>()
  let corners = 0
  for (let next = 0; next < ids.length && corners < MOST_READ; next += 20)
    for (const field of Fields.find(owned(ids.slice(next, next + 20)), DRAWN).frozen()) {
      fields.set(field._id, field)
      corners += cornersOf(field.polygon)
    }
  const most = corners > MOST_CORNERS ? MOST_CORNERS / members.length : Infinity
  // gardens whose borders nobody has drawn have the outline of their whole block, each
  const known = new Set<string>()
  return members.map(member => {
    const { polygon: drawn, land_area } = fields.get(member.land_area_id) ?? {}
    const polygon = drawn && drawnSimply(drawn, most)
    if (!polygon) return member
    const outline = JSON.stringify(polygon)
    const isDrawn = known.has(outline)
    known.add(outline)
    return { ...member, polygon: isDrawn ? undefined : polygon, eagriTypeId: land_area?.KULTURAID }
  })
}

export const FieldsGroups = collection('Orvana.FieldsGroups', FieldsGroupsSchema, {
  // a large group notes all its fields at each change of land
  grows: true,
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

/**
 * The group with the land that it has on a day. What was archived, has ended or has gone from a field with its block stays in
 * its list: it counts in the seasons that it had, and again when it comes back.
 */
export function groupOn<G extends Pick<FieldsGroup, 'land_areas' | 'covered_area' | 'former'>>(
  group: G,
  day = new Date(),
): G {
  const then = group.former?.find(({ until, edited }) => until > day && !edited)
  const members: G['land_areas'] = then?.land_areas ?? group.land_areas
  const gone = fieldsGone(members, day)
  const ids = members.map(member => member.land_area_id)
  const fields = new Map(
    Fields.find({ _id: { $in: ids } }, { fields: { size: 1, parcel: 1, can_update: 1 } })
      .frozen()
      .map(field => [field._id, field]),
  )
  const land_areas = members
    .filter(member => !gone.has(member.land_area_id))
    .map(member => {
      const field = fields.get(member.land_area_id)
      const covered_area = field && hectaresLeft(field, member.covered_area, day)
      return !field || covered_area === member.covered_area ? member : { ...member, covered_area }
    })
  if (!then && !gone.size && land_areas.every((member, i) => member === members[i])) return group
  return { ...group, land_areas, covered_area: getGroupCoverage(land_areas) }
}

/** Of the hectares that were counted of a field, those that it has on a day. All of it is as much as was measured then. */
export function hectaresLeft(field: Readonly<Field>, counted: number | undefined, day: Date): number | undefined {
  const had = hectaresOn(field, day)
  if (!had || !counted) return counted
  const isAll = counted > MEASURED * had && wasAll(field, counted)
  return isAll || had < MEASURED * counted ? had : counted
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

/** A group's crop takes the fields that it has as a whole; on a part of one something else may grow beside it. */
export function wholeFields(members: readonly Member[]): string[] {
  const sizes = new Map(
    Fields.find(owned(members.map(member => member.land_area_id)), { fields: { size: 1 } })
      .frozen()
      .map(({ _id, size = 0 }) => [_id, size]),
  )
  return members.flatMap(({ land_area_id, covered_area }) => {
    const size = sizes.get(land_area_id) ?? 0
    const isWhole = covered_area === undefined || covered_area >= size || !mayBeOtherLand(size, covered_area)
    return isWhole ? land_area_id : []
  })
}

/** Groups that have all of one of these fields: what they grow stands there too. */
export const groupsWith = (fieldIds: readonly string[]): FieldsGroup[] =>
  FieldsGroups.find(ownedWhere({ archived: null, 'land_areas.land_area_id': { $in: [...fieldIds] } }), withoutOutlines)
    .fetch()
    .filter(group => wholeFields(groupOn(group).land_areas).some(id => fieldIds.includes(id)))
