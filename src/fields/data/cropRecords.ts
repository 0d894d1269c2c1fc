import {
  addUnder,
  collection,
  currentCaller,
  type Doc,
  Failure,
  type Options,
  securityQueryWrapper,
  type Selector,
} from '../../platform/data.ts'
import { instantAt, yearOf } from '../../core/data/clock.ts'
import { type DateLike, dayOf, toDate } from '../../core/data/dates.ts'
import { mainCrop, standBeside } from '../../crops/data/enteredCrops.ts'
import { type CropOverlay, overlaysOf } from './cropOverlaps.ts'
import { Fields, withoutOutline } from './fieldRecords.ts'
import { FieldsGroups } from './groupRecords.ts'
import { onKeptLand } from './keptLand.ts'
import { FieldCropsSchema } from './schemas/fieldCrops.ts'
import { alive, overlapping, validAt } from './validity.ts'

type Ids = string | readonly string[] | null | undefined

const topLevel = { parent_id: null } as const
/** Crops that never end come after those that do; of equal ones the latest entered is first, on every device. */
const latestEnd = { valid_to: -1, covered_area: -1, valid_from: -1, _id: -1 } as const

/** Of crops that began on one day the larger one names the field; one without hectares of its own has all of it. */
export function byLatestStart(one: FieldCrop, other: FieldCrop): number {
  const end = ({ valid_to }: FieldCrop) => valid_to?.getTime() ?? -Infinity
  const area = ({ covered_area }: FieldCrop) => covered_area || Number.MAX_VALUE
  const apart = other.valid_from.getTime() - one.valid_from.getTime()
  // what is sown may begin with the hour of the work
  const isSameDay = Math.abs(apart) < 86_400_000 && (!apart || dayOf(one.valid_from) === dayOf(other.valid_from))
  return (isSameDay ? 0 : apart) || area(other) - area(one) || end(other) - end(one) || (one._id > other._id ? -1 : 1)
}

/** Of the crops that stand on a field at one time the one that lists, map and page name it by. */
export function namingField(fieldId: string, crops: readonly FieldCrop[]): FieldCrop | undefined {
  const field = crops.length > 1 ? Fields.findOne(fieldId, withoutOutline) : undefined
  return mainCrop([...crops].sort(byLatestStart), field ?? {})
}

export const owners = (query: Selector, userId: string | undefined) =>
  userId ? securityQueryWrapper({ ...query }, userId) : query

/** A field's own crops and those of the groups that it belongs to. */
export function onField(fieldId: string, userId: string | undefined, groups: Selector = alive): Selector {
  const member = owners({ ...groups, 'land_areas.land_area_id': fieldId }, userId ?? currentCaller().userId)
  const found = FieldsGroups.find(member, { fields: { _id: 1 } }).frozen()
  return inGroups(
    fieldId,
    found.map(group => group._id),
  )
}

/** The groups of each field, read once for hundreds of them. */
export function groupsByField(userId: string | undefined): Map<string, string[]> {
  const found = new Map<string, string[]>()
  const all = owners({ ...alive }, userId ?? currentCaller().userId)
  for (const { _id, land_areas } of FieldsGroups.find(all, { fields: { 'land_areas.land_area_id': 1 } }).frozen())
    for (const id of new Set(land_areas.map(member => member.land_area_id))) addUnder(found, id, _id)
  return found
}

export function inGroups(fieldId: string, groupIds: readonly string[]): Selector {
  if (!groupIds.length) return { land_area_id: fieldId }
  return { $or: [{ land_area_id: fieldId }, { land_areas_group_id: { $in: [...groupIds] } }] }
}

/** A crop counts no longer than its land: one without an end would outlive every field. */
const onLand = (since: Date | undefined, userId: string | undefined) => onKeptLand('land_area_id', { since, userId })

export function during(from: DateLike, to: DateLike): Selector[] {
  const [start, end] = [toDate(from), toDate(to)]
  return start && end ? [overlapping(start, end)] : []
}

function listOf(ids: Ids): string[] {
  const listed = typeof ids === 'string' ? [ids] : [...(ids ?? [])]
  if (listed.some(id => typeof id !== 'string')) throw new Failure(501, 'common.badArguments')
  return listed
}

export type FieldCrop = Doc<typeof FieldCropsSchema> & { _id: string }
/** The crop and what it is a mixture of. */
export const withParts = ({ _id }: Pick<FieldCrop, '_id'>): Selector => ({
  _id: { $in: [_id, ...FieldCrops.distinct('_id', { parent_id: _id })] },
})

/** Deletes a crop with what it is a mixture of. */
export const archiveCrop = (crop: Pick<FieldCrop, '_id'>, archived = new Date()) =>
  FieldCrops.update(withParts(crop), { $set: { archived } }, { multi: true })

/** A crop of a list that names every field, also those without a crop. */
export type ListedCrop = Omit<Partial<FieldCrop>, 'crop_id' | 'land_area_id' | 'land_areas_group_id'> & {
  crop_id?: string | null
  land_area_id?: string | null | undefined
  land_areas_group_id?: string | null | undefined
  valid_from: Date
}

/** A crop that nobody has chosen yet: for editors, and in place of the crop that a field lacks. */
const createNew = (land_area_id?: string | null, land_areas_group_id?: string | null, year = yearOf()) => ({
  land_area_id,
  land_areas_group_id,
  crop_id: null as string | null,
  valid_from: instantAt(year, 1),
  valid_to: instantAt(year, 12, 31),
  mixture: false,
  nitro: {},
  crops: [] as Record<string, unknown>[],
  varieties: [] as { variety?: string; share?: number }[],
})

export const FieldCrops = collection('Orvana.FieldCrops', FieldCropsSchema, {
  grows: true,
  indexes: ['company_id,valid_to', 'user_id,valid_to', 'land_area_id', 'land_areas_group_id'],
  references: ['parent_id', 'kept_of'],
  finders: {
    createNew,

    /** What grows at a place at any time of a range, the latest end first. */
    growingAt(place: Selector, from?: DateLike, to?: DateLike, userId?: string) {
      const conditions = [place, ...during(from, to)]
      return this.find(owners({ ...alive, ...topLevel, $and: conditions }, userId), { sort: latestEnd })
    },
    findByLandAreaIdWithGroups(fieldId: string, from?: DateLike, to?: DateLike, userId?: string) {
      return this.growingAt(onField(fieldId, userId), from, to, userId)
    },
    /** The crop that a field is named by at the moment. */
    findOneByLandAreaIdWithGroups(fieldId: string, from?: DateLike, to = from, userId?: string) {
      const conditions = [onField(fieldId, userId), ...during(from, to)]
      return namingField(fieldId, this.find(owners({ ...alive, ...topLevel, $and: conditions }, userId)).fetch())
    },

    /** What grows on a day, in no order. Asked in two parts, an index spares reading all former seasons. */
    growing(day: Date, which: Selector = {}, userId?: string, fields?: Options['fields']): FieldCrop[] {
      const ends = [{ valid_to: { $gte: day } }, { valid_to: null }]
      const $and = [onLand(day, userId)]
      return ends.flatMap(end =>
        this.find(owners({ ...alive, ...which, ...end, valid_from: { $lte: day }, $and }, userId), { fields }).fetch(),
      )
    },

    /** The same for each field, by the fields' ids: for maps and lists. */
    currentCrops(day: Date, userId?: string): Map<string, FieldCrop> {
      const owner = userId ?? currentCaller().userId
      const members = new Map(
        FieldsGroups.find(owners({ ...alive }, owner), { fields: { 'land_areas.land_area_id': 1 } })
          .frozen()
          .map(group => [group._id, group.land_areas.map(member => member.land_area_id)]),
      )
      const onFields = new Map<string, FieldCrop[]>()
      for (const crop of this.growing(day, topLevel, userId))
        for (const field of [crop.land_area_id, ...(members.get(crop.land_areas_group_id ?? '') ?? [])])
          if (field) addUnder(onFields, field, crop)
      return new Map([...onFields].map(([field, crops]) => [field, namingField(field, crops)!]))
    },

    /** Crops of the day that share their field and a part of their time with others. */
    getFieldCropsOverlay(day: Date, userId?: string): CropOverlay[] {
      const fields = { land_area_id: 1, crop_id: 1, covered_area: 1, valid_from: 1, valid_to: 1 } as const
      const held = this.growing(day, topLevel, userId, fields)
      const places = { land_area_id: { $in: [...new Set(held.flatMap(crop => crop.land_area_id ?? []))] } }
      const all = this.find(owners({ ...alive, ...topLevel, ...places }, userId), { fields }).frozen()
      return overlaysOf(held, all, (crop, other) =>
        standBeside(crop, other, Fields.findOne(crop.land_area_id, withoutOutline) ?? {}),
      )
    },

    findByFields(fieldIds: Ids, groupIds?: Ids, day?: Date | null, options: Options = {}, userId?: string) {
      const [fields, groups] = [listOf(fieldIds), listOf(groupIds)]
      if (day && !(day instanceof Date)) throw new Failure(501, 'common.badArguments')
      const places: Selector[] = []
      if (fields.length) places.push({ land_area_id: { $in: fields } })
      if (groups.length) {
        const members = FieldsGroups.distinct('land_areas.land_area_id', owners({ _id: { $in: groups } }, userId))
        places.push({ land_areas_group_id: { $in: groups } }, { land_area_id: { $in: members } })
      }
      const conditions = [places.length ? { $or: places } : onLand(day ?? undefined, userId), day ? validAt(day) : {}]
      return this.find(owners({ ...alive, $and: conditions }, userId), options)
    },
  },
})

/** A new crop like this one, with the crops that it is a mixture of. */
export function growToo({ _id, ...same }: FieldCrop, changes: Partial<FieldCrop>): void {
  const said = { created: new Date(), ...changes }
  const parent_id = FieldCrops.insert({ ...same, on_each_part: undefined, was_on_part: undefined, ...said })
  for (const { _id: _, ...part } of FieldCrops.find({ parent_id: _id }).fetch())
    FieldCrops.insert({ ...part, ...said, covered_area: part.covered_area, parent_id })
}
