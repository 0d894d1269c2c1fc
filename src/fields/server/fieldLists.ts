import { sortedInCzech } from '../../core/data/czech.ts'
import { dayOf } from '../../core/data/dates.ts'
import { FieldHelpers } from '../../core/data/fieldHelpers.ts'
import { answer, inTurns, whenFree } from '../../platform/server.ts'
import { currentCaller, type Options, securityQueryWrapper, type Selector, type Sort } from '../../platform/data.ts'
import { FieldCrops } from '../data/cropRecords.ts'
import { getAllDistrictsCodes } from '../data/districts.ts'
import { createQueryFromUserFilters, type UserFilters } from '../data/fieldFilters.ts'
import { type Field, Fields, FieldsApi } from '../data/fields.ts'
import { FieldsGroups, withoutOutlines } from '../data/groupRecords.ts'
import { fieldOn } from '../data/pastLand.ts'
import { alive } from '../data/validity.ts'
import { cropsCoverages } from './cropsCoverages.ts'

const only = (land: string, ...own: string[]): Options['fields'] =>
  Object.fromEntries([...own, ...land.split(' ').map(key => `land_area.${key}`)].map(path => [path, 1 as const]))

const validity = ['valid_from', 'valid_to'] as const
const PAGED = only(
  'IDDPB ZAKLADNI ZKOD CTVEREC UZIVATEL.OBCHODNIJMENO customer district',
  'name',
  'size',
  'polygon',
  'user_id',
  ...validity,
)
const TABLE = only(
  'ZAKLADNI KULTURAOD VYMERA IDDPB ZKOD CTVEREC PREKRYVKATUZE PLATNOSTOD PLATNOSTDO KULTURA KULTURANAZEV ' +
    'UZIVATEL.IDUZIVATELE UZIVATEL.OBCHODNIJMENO UZIVATEL.IC customer district',
  'name',
  'size',
  'archived',
  'user_id',
  'created',
  'parcel.IDPARCELA',
  ...validity,
)
const DRAWN = { ...TABLE, polygon: 1 } as const
const LIGHT = only('VYMERA IDDPB ZKOD CTVEREC PREKRYVKATUZE', 'name', 'size', 'archived', 'user_id', ...validity)

/** On another day than today a field may have had other hectares: what its registered versions say. */
const MEASURED = { can_update: 1, 'parcel.PARCELAVERZE': 1 } as const
function readOn(day: Date | undefined, query: Selector, options: Options): Field[] {
  if (!day || dayOf(day) === dayOf(new Date())) return Fields.find(query, options).fetch()
  const fields = Fields.find(query, { ...options, fields: { ...options.fields, ...MEASURED } }).fetch()
  return fields.map(field => {
    const then = fieldOn(field, day)
    // lists go over weak signals, and nobody there asks for the versions
    delete then.parcel?.PARCELAVERZE
    return then
  })
}

/** Hundreds with large outlines take long to read: each has its turn. */
async function fieldsOn(day: Date | undefined, query: Selector, options: Options): Promise<Field[]> {
  const fields: Field[] = []
  for await (const { _id } of inTurns(Fields.find(query, { ...options, fields: { _id: 1 } }).frozen()))
    fields.push(...readOn(day, { _id }, { ...options, skip: 0 }))
  return fields
}

const largestFirst: Sort = { size: -1 }
const sortBy = (key: string | undefined): Sort =>
  key === 'landAreaAsc' ? { 'land_area.CTVEREC': 1, 'land_area.ZKOD': 1, size: -1 } : largestFirst

/** Fields with a crop that holds on the day, their own or that of a group. */
function fieldsWithCrop(day: Date, userId: string | undefined, which: Selector = {}): string[] {
  const crops = FieldCrops.growing(day, which, userId, { land_area_id: 1, land_areas_group_id: 1 })
  const groups = new Set(crops.flatMap(crop => (crop.land_area_id ? [] : (crop.land_areas_group_id ?? []))))
  const members = groups.size
    ? FieldsGroups.find(securityQueryWrapper({ ...alive, _id: { $in: [...groups] } }, userId), withoutOutlines).fetch()
    : []
  return [
    ...new Set([
      ...crops.flatMap(crop => crop.land_area_id ?? []),
      ...members.flatMap(group => group.land_areas.map(member => member.land_area_id)),
    ]),
  ]
}

const isYear = (year: unknown): year is number => Number.isInteger(year) && Number(year) > 1900 && Number(year) < 2200

/** Fields that the overview of a season counts with the crop, or with any. */
function fieldsOfSeason(season: number, filters: UserFilters, cropId?: string): string[] {
  const { validIn, customer_cid, cadastral_area, cultures } = filters
  const { crops } = cropsCoverages({ season, validIn, customer_cid, cadastral_area, cultures })
  const counted = crops.filter(crop => !cropId || crop.crop_id === cropId)
  return [...new Set(counted.flatMap(crop => crop.land_areas.map(field => field._id)))]
}

/**
 * The whole question of a list: its filters, its crops, and where crops overlap. With a `season` a crop is looked for in
 * all of it, else on the day.
 */
export function listQuery(filters: UserFilters & { season?: unknown }, userId: string | undefined): Selector {
  const { search_crop_id, search, crops_overlay } = filters
  const season = isYear(filters.season) ? filters.season : undefined
  let ids = filters.ids
  const day = filters.validIn ?? new Date()
  const conditions: Selector[] = []
  let named: string[] = []
  if (search_crop_id === '0') {
    const grown = season ? fieldsOfSeason(season, filters) : fieldsWithCrop(day, userId)
    conditions.push({ _id: { $nin: grown } })
  } else if (search_crop_id) {
    const grown = season
      ? fieldsOfSeason(season, filters, search_crop_id)
      : fieldsWithCrop(day, userId, { crop_id: search_crop_id })
    conditions.push({ _id: { $in: grown } })
    // land that was divided or given up during the season had its crop all the same
    if (season) ids = [...(ids ?? []), ...grown]
  } else if (search?.trim()) {
    named = fieldsWithCrop(day, userId, { crop_name: { $contains: search.trim() } })
  }
  if (crops_overlay)
    conditions.push({ _id: { $in: FieldCrops.getFieldCropsOverlay(day, userId).map(crop => crop.land_area_id) } })
  const query = createQueryFromUserFilters(
    { ...filters, ids },
    userId,
    named.length ? { _id: { $in: named } } : undefined,
  )
  return conditions.length ? { $and: [query, ...conditions] } : query
}

/** A field is read whole to find a text in it, and large outlines take long: so many are searched between two turns. */
const SEARCHED_AT_ONCE = 5
/** The same question; one for a text names the fields in which it was found. */
async function searched(filters: UserFilters, userId: string | undefined): Promise<Selector> {
  const query = listQuery(filters, userId)
  if (!filters.search?.trim()) return query
  const ids = (which: Selector) =>
    Fields.find(which, { fields: { _id: 1 } })
      .frozen()
      .map(({ _id }) => _id)
  const all = ids(securityQueryWrapper({}, userId))
  const found: string[] = []
  for (let from = 0; from < all.length; from += SEARCHED_AT_ONCE) {
    await whenFree()
    found.push(...ids({ $and: [{ _id: { $in: all.slice(from, from + SEARCHED_AT_ONCE) } }, query] }))
  }
  return { _id: { $in: found } }
}

/** Stands for the name of the cadastral area where none is known. */
const NOWHERE = ''
export const inDistrict = (name: string): Selector => ({ 'land_area.district.KUNAZEV': name === NOWHERE ? null : name })

export const fieldLists = {
  /** The largest fields first. */
  async getFieldsFilteredList(filters: UserFilters, userId: string | undefined) {
    const query = await searched(filters, userId)
    const page = { sort: largestFirst, skip: filters.skip ?? 0, limit: Math.max(0, filters.limit ?? 0) }
    const fields = await fieldsOn(filters.validIn, query, { ...page, fields: PAGED })
    return { fields, allCount: Fields.find(query).count() }
  },

  async getFieldsFiltered(filters: UserFilters, userId: string | undefined, sort?: string): Promise<Field[]> {
    return fieldsOn(filters.validIn, await searched(filters, userId), { fields: TABLE, sort: sortBy(sort) })
  },

  async getStats(filters: UserFilters, userId: string | undefined) {
    const fields = await fieldLists.getFieldsFiltered(filters, userId)
    return {
      allCount: fields.length,
      detailed: FieldHelpers.createStats(fields, filters.validIn ?? new Date()),
    }
  },

  /** Names of the cadastral areas that the fields lie in; an empty one for land that no area is known of. */
  async getDistricts(filters: UserFilters, userId: string | undefined): Promise<string[]> {
    const query = await searched(filters, userId)
    const names = Fields.distinct('land_area.district.KUNAZEV', query) as string[]
    const elsewhere = Fields.find({ $and: [query, inDistrict(NOWHERE)] }).count() ? [NOWHERE] : []
    return [...sortedInCzech(names, name => name), ...elsewhere]
  },

  async getFieldsForDistrict(
    filters: UserFilters,
    light: boolean | undefined,
    userId: string | undefined,
    sort?: string,
  ) {
    const { districts, limit, skip } = filters
    if (!districts) return undefined
    // to look through all of them for each district would hold up everybody
    const all = Fields.find(await searched(filters, userId), { fields: { 'land_area.district.KUNAZEV': 1 } }).frozen()
    const page = { sort: sortBy(sort), limit: limit === -1 ? 0 : limit || 10, skip: skip ?? 0 }
    const listed: [string, { fields: Field[]; count: number }][] = []
    for await (const name of inTurns(new Set(districts))) {
      const here = all.filter(({ land_area }) => (land_area?.district?.KUNAZEV ?? NOWHERE) === name)
      const these = { _id: { $in: here.map(({ _id }) => _id) } }
      const fields = await fieldsOn(filters.validIn, these, { ...page, fields: light ? LIGHT : DRAWN })
      listed.push([name, { fields, count: Math.max(0, here.length - page.skip) }])
    }
    return { districts: Object.fromEntries(listed) }
  },

  getAllDistrictsCodes,
}

const me = () => currentCaller().userId
answer(FieldsApi.getFieldsFilteredList, filters => fieldLists.getFieldsFilteredList(filters, me()))
answer(FieldsApi.getFieldsFiltered, (filters, sort) => fieldLists.getFieldsFiltered(filters, me(), sort))
answer(FieldsApi.getStats, filters => fieldLists.getStats(filters, me()))
answer(FieldsApi.getDistricts, filters => fieldLists.getDistricts(filters, me()))
answer(FieldsApi.getFieldsForDistrict, (filters, light, sort) =>
  fieldLists.getFieldsForDistrict(filters, light, me(), sort),
)
