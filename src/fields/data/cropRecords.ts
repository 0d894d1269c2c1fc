import {
  collection,
  currentCaller,
  type Doc,
  Failure,
  type Options,
  securityQueryWrapper,
  type Selector,
} from '../../platform/data.ts'
import { instantAt, yearOf } from '../../core/data/clock.ts'
import { type DateLike, toDate } from '../../core/data/dates.ts'
import { type CropOverlay, overlaysOf } from './cropOverlaps.ts'
import { countsInReport, seasonOf } from './cropReports.ts'
import { Fields } from './fieldRecords.ts'
import { FieldsGroups } from './groupRecords.ts'
import { onKeptLand } from './keptLand.ts'
import { FieldCropsSchema } from './schemas/fieldCrops.ts'
import { alive, overlapping, validAt } from './validity.ts'

type Ids = string | readonly string[] | null | undefined

const topLevel = { parent_id: null } as const
/** Crops that never end come after those that do; of equal ones the latest entered is first, on every device. */
const latestEnd = { valid_to: -1, covered_area: -1, valid_from: -1, _id: -1 } as const
const latestStart = { valid_from: -1, valid_to: -1, covered_area: -1, _id: -1 } as const

/** The same order as `latestStart`. */
function byLatestStart(one: FieldCrop, other: FieldCrop): number {
  const end = ({ valid_to }: FieldCrop) => valid_to?.getTime() ?? -Infinity
  const area = ({ covered_area }: FieldCrop) => covered_area ?? -Infinity
  return (
    other.valid_from.getTime() - one.valid_from.getTime() ||
    end(other) - end(one) ||
    area(other) - area(one) ||
    (one._id > other._id ? -1 : 1)
  )
}

const owners = (query: Selector, userId: string | undefined) =>
  userId ? securityQueryWrapper({ ...query }, userId) : query

/** A field's own crops and those of the groups that it belongs to. */
function onField(fieldId: string, userId: string | undefined, groups: Selector = alive): Selector {
  const member = owners({ ...groups, 'land_areas.land_area_id': fieldId }, userId ?? currentCaller().userId)
  const groupIds = FieldsGroups.find(member, { fields: { _id: 1 } })
    .frozen()
    .map(group => group._id)
  if (!groupIds.length) return { land_area_id: fieldId }
  return { $or: [{ land_area_id: fieldId }, { land_areas_group_id: { $in: groupIds } }] }
}

/** A crop counts no longer than its land: one without an end would outlive every field. */
const onLand = (since: Date | undefined, userId: string | undefined) => onKeptLand('land_area_id', { since, userId })

function during(from: DateLike, to: DateLike): Selector[] {
  const [start, end] = [toDate(from), toDate(to)]
  return start && end ? [overlapping(start, end)] : []
}

function listOf(ids: Ids): string[] {
  const listed = typeof ids === 'string' ? [ids] : [...(ids ?? [])]
  if (listed.some(id => typeof id !== 'string')) throw new Failure(501, 'common.badArguments')
  return listed
}

export type FieldCrop = Doc<typeof FieldCropsSchema> & { _id: string }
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
  indexes: ['company_id,valid_to', 'user_id,valid_to', 'land_area_id', 'land_areas_group_id'],
  finders: {
    createNew,

    findByLandAreaIdWithGroups(fieldId: string, from?: DateLike, to?: DateLike, userId?: string) {
      const conditions = [onField(fieldId, userId), ...during(from, to)]
      return this.find(owners({ ...alive, ...topLevel, $and: conditions }, userId), { sort: latestEnd })
    },
    /** Archived crops and groups count too: a season shows what has been. */
    findByLandAreaIdWithGroupsInYear(
      fieldId: string,
      from?: DateLike,
      to?: DateLike,
      userId?: string,
      cropId?: string,
    ) {
      const conditions = [onField(fieldId, userId, {}), ...during(from, to)]
      const { valid_to } = latestEnd
      return this.find(owners({ ...(cropId && { crop_id: cropId }), $and: conditions }, userId), {
        sort: { valid_to, covered_area: -1, year: -1, valid_from: -1, _id: -1 },
      })
    },
    /** The crop that a field has at the moment: the one that began last. */
    findOneByLandAreaIdWithGroups(fieldId: string, from?: DateLike, to = from, userId?: string) {
      const conditions = [onField(fieldId, userId), ...during(from, to)]
      return this.findOne(owners({ ...alive, ...topLevel, $and: conditions }, userId), { sort: latestStart })
    },

    /** What grows on a day, in no order. Asked in two parts, an index spares reading all former seasons. */
    growing(day: Date, which: Selector = {}, userId?: string, fields?: Options['fields']): FieldCrop[] {
      const ends = [{ valid_to: { $gte: day } }, { valid_to: null }]
      const $and = [onLand(day, userId)]
      return ends.flatMap(end =>
        this.find(owners({ ...alive, ...which, ...end, valid_from: { $lte: day }, $and }, userId), { fields }).fetch(),
      )
    },

    /** The crop that each field has at the moment, by the fields' ids: for maps and lists. */
    currentCrops(day: Date, userId?: string): Map<string, FieldCrop> {
      const owner = userId ?? currentCaller().userId
      const members = new Map(
        FieldsGroups.find(owners({ ...alive }, owner), { fields: { 'land_areas.land_area_id': 1 } })
          .frozen()
          .map(group => [group._id, group.land_areas.map(member => member.land_area_id)]),
      )
      const current = new Map<string, FieldCrop>()
      const crops = this.growing(day, topLevel, userId)
      for (const crop of crops.sort(byLatestStart)) {
        const places = [crop.land_area_id, ...(members.get(crop.land_areas_group_id ?? '') ?? [])]
        for (const field of places) if (field && !current.has(field)) current.set(field, crop)
      }
      return current
    },

    /** Other crops of the same field that hold at the same time as this one. */
    findOverlayByFieldCrop(
      crop: { _id?: string; land_area_id?: string | null; valid_from: Date; valid_to?: Date | null },
      from: Date,
      to: Date,
      userId?: string,
    ) {
      const { _id, land_area_id, valid_from, valid_to } = crop
      const others = { land_area_id: land_area_id ?? { $in: [] }, ...(_id && { _id: { $ne: _id } }) }
      const clashes = [overlapping(valid_from, valid_to), overlapping(from, to)]
      return this.find(owners({ ...alive, ...topLevel, ...others, $and: clashes }, userId))
    },

    /** Crops of the day that share their field and a part of their time with others. */
    getFieldCropsOverlay(day: Date, userId?: string): CropOverlay[] {
      const fields = { land_area_id: 1, valid_from: 1, valid_to: 1 } as const
      const held = this.growing(day, topLevel, userId, fields)
      const places = { land_area_id: { $in: [...new Set(held.flatMap(crop => crop.land_area_id ?? []))] } }
      return overlaysOf(held, this.find(owners({ ...alive, ...topLevel, ...places }, userId), { fields }).frozen())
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

    findOneByCropNamesAndValidInAndLandAreaIds(
      names: readonly string[] | null | undefined,
      day: Date,
      fieldIds: readonly string[] | null | undefined,
      user?: { _id: string },
    ) {
      if (!names?.length || !fieldIds?.length) return null
      const crop = { crop_name: { $in: [...names] }, land_area_id: { $in: [...fieldIds] } }
      return this.findOne(owners({ ...alive, ...crop, ...validAt(day) }, user?._id)) ?? null
    },

    /** Crops of a range, followed by an empty one for each field that has none. */
    findByValidTo(from: Date, to: Date, userId?: string): ListedCrop[] {
      const during = { ...alive, ...overlapping(from, to), $and: [onLand(from, userId)] }
      const crops = this.find(owners(during, userId)).fetch()
      return [...crops, ...missingCrops(crops, { ...alive, ...overlapping(from, to) }, null, to, userId)]
    },
    /** The same for a record book, where a crop sown in autumn belongs to the year of its harvest. */
    findByValidToForReport(from: Date, to: Date, fieldIds: readonly string[] | null | undefined, userId: string) {
      const fields = fieldIds?.length ? { land_area_id: { $in: [...fieldIds] } } : {}
      const during = { ...alive, ...fields, ...overlapping(from, to), $and: [onLand(from, userId)] }
      const crops = this.find(owners(during, userId))
        .fetch()
        .filter(crop => countsInReport(crop, from, to))
        .map((crop): ListedCrop => Object.assign(crop, seasonOf(crop)))
      return [...crops, ...missingCrops(crops, { ...alive, ...overlapping(from, to) }, fieldIds, to, userId)]
    },
    /** Without a range crops of any time, archived ones too. */
    findByValidityRangeIncl(
      from?: Date | null,
      to?: Date | null,
      fieldIds?: readonly string[] | null,
      userId?: string,
    ): ListedCrop[] {
      const fields = fieldIds?.length ? { land_area_id: { $in: [...fieldIds] } } : {}
      const range = from && to ? { ...alive, ...overlapping(from, to) } : {}
      const crops = this.find(owners({ ...fields, ...range }, userId)).fetch()
      return [...crops, ...missingCrops(crops, {}, fieldIds, to ?? new Date(), userId)]
    },
  },
})

function missingCrops(
  crops: readonly { land_area_id?: string | null }[],
  which: Selector,
  fieldIds: readonly string[] | null | undefined,
  until: Date,
  userId: string | undefined,
): ListedCrop[] {
  const grown = new Set(crops.map(crop => crop.land_area_id))
  const listed = fieldIds?.length ? { _id: { $in: [...fieldIds] } } : {}
  return Fields.find(owners({ ...which, ...listed, 'land_area.customer': { $ne: 1 } }, userId), { fields: { _id: 1 } })
    .frozen()
    .filter(({ _id }) => !grown.has(_id))
    .map(({ _id }) => createNew(_id, undefined, yearOf(until)))
}
