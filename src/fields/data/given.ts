// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import { yearOf } from '../../core/data/clock.ts'
import type { DateLike } from '../../core/data/dates.ts'
import { FieldHelpers } from '../../core/data/fieldHelpers.ts'
import { currentCaller, type Options, owned, securityQueryWrapper, type Selector } from '../../platform/data.ts'
import { during, FieldCrops as theFieldCrops, type ListedCrop, onField, owners } from './cropRecords.ts'
import { countsInReport, seasonOf } from './cropReports.ts'
import { createQueryFromUserFilters, getSearchSubQuery, type UserFilters } from './fieldFilters.ts'
import { customerRule, Fields as theFields, LIGHT_FIELDS } from './fieldRecords.ts'
import { type FieldsGroup, FieldsGroups as theFieldsGroups } from './groupRecords.ts'
import { onKeptLand } from './keptLand.ts'
import { alive, overlapping, validAt } from './validity.ts'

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
    .map(({ _id }) => theFieldCrops.createNew(_id, undefined, yearOf(until)))
}

export const FieldCrops = Object.assign(theFieldCrops, {
  /** Archived crops and groups count too: a season shows what has been. */
  findByLandAreaIdWithGroupsInYear(fieldId: string, from?: DateLike, to?: DateLike, userId?: string, cropId?: string) {
    const conditions = [onField(fieldId, userId, {}), ...during(from, to)]
    return theFieldCrops.find(owners({ ...(cropId && { crop_id: cropId }), $and: conditions }, userId), {
      sort: { valid_to: -1, covered_area: -1, year: -1, valid_from: -1, _id: -1 },
    })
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
    return theFieldCrops.find(owners({ ...alive, parent_id: null, ...others, $and: clashes }, userId))
  },

  findOneByCropNamesAndValidInAndLandAreaIds(
    names: readonly string[] | null | undefined,
    day: Date,
    fieldIds: readonly string[] | null | undefined,
    user?: { _id: string },
  ) {
    if (!names?.length || !fieldIds?.length) return null
    const crop = { crop_name: { $in: [...names] }, land_area_id: { $in: [...fieldIds] } }
    return theFieldCrops.findOne(owners({ ...alive, ...crop, ...validAt(day) }, user?._id)) ?? null
  },

  /** Crops of a range, followed by an empty one for each field that has none. */
  findByValidTo(from: Date, to: Date, userId?: string): ListedCrop[] {
    const during = { ...alive, ...overlapping(from, to), $and: [onKeptLand('land_area_id', { since: from, userId })] }
    const crops = theFieldCrops.find(owners(during, userId)).fetch()
    return [...crops, ...missingCrops(crops, { ...alive, ...overlapping(from, to) }, null, to, userId)]
  },
  /** The same for a record book, where a crop sown in autumn belongs to the year of its harvest. */
  findByValidToForReport(from: Date, to: Date, fieldIds: readonly string[] | null | undefined, userId: string) {
    const fields = fieldIds?.length ? { land_area_id: { $in: [...fieldIds] } } : {}
    const during = {
      ...alive,
      ...fields,
      ...overlapping(from, to),
      $and: [onKeptLand('land_area_id', { since: from, userId })],
    }
    const crops = theFieldCrops
      .find(owners(during, userId))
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
    const crops = theFieldCrops.find(owners({ ...fields, ...range }, userId)).fetch()
    return [...crops, ...missingCrops(crops, {}, fieldIds, to ?? new Date(), userId)]
  },
})

const me = () => currentCaller().userId

function onBlock(code: string, square: string, day: Date | undefined, iddpb?: string): Selector {
  const block = { user_id: me() ?? { $in: [] }, 'land_area.ZKOD': code, 'land_area.CTVEREC': square }
  return { ...block, ...(iddpb && { 'land_area.IDDPB': iddpb }), ...(day && validAt(day)) }
}

export const Fields = Object.assign(theFields, {
  findOneByIdLight(id: string, registryUser?: string, hideCustomers = false) {
    return theFields.findOne({ ...owned(id), ...customerRule(registryUser, hideCustomers) }, { fields: LIGHT_FIELDS })
  },
  findByIdsLight(ids: readonly string[], registryUser?: string, hideCustomers = false) {
    return theFields.find({ ...owned(ids), ...customerRule(registryUser, hideCustomers) }, { fields: LIGHT_FIELDS })
  },
  findFieldByIDPARCELA(parcelId: string) {
    return theFields.findOne({ 'parcel.IDPARCELA': parcelId, user_id: me() ?? { $in: [] } })
  },
  findFieldByCodeSquare(code: string, square: string, day?: Date) {
    return theFields.findOne(onBlock(code, square, day))
  },
  findFieldByIddpbCodeSquare(iddpb: string, code: string, square: string, day?: Date) {
    return theFields.findOne(onBlock(code, square, day, iddpb))
  },
  findByParams(params: Parameters<typeof findByParamsQuery>[0], options: Options = {}) {
    return theFields.find(findByParamsQuery(params), options)
  },
  getAllDistrictsCode(filters: UserFilters, user: { _id: string }): string[] {
    return theFields.distinct('land_area.district.KUKOD', createQueryFromUserFilters(filters, user._id)) as string[]
  },
})

export const FieldsGroups = Object.assign(theFieldsGroups, {
  createFieldsGroup: () => ({ name: '', land_areas: [] as FieldsGroup['land_areas'], covered_area: 0 }),
})

/** What the archive switch of lists chooses between. */
export const FieldFilters = {
  CURRENT: 'field.filter.current',
  HISTORICAL: 'field.filter.historic',
  ARCHIVED: 'activity.filter.archived',
  NOT_ARCHIVED: 'activity.filter.not_archived',
} as const

/** `12,50 ha Lhota "Za humny"`; nothing for a field that is not here. */
export const getFieldLabelById = (id: string | null | undefined): string =>
  FieldHelpers.getName(Fields.findOne(id ?? undefined), true)

interface Params {
  ids?: readonly string[] | undefined
  search?: string | undefined
  /** Null asks for fields of any time. */
  validIn?: Date | null | undefined
  archived?: boolean | undefined
  userId: string | undefined
}

/** The fields found, and those with the given ids whatever their state. */
export function findByParamsQuery({ ids = [], search, validIn = new Date(), archived, userId }: Params): Selector {
  const found: Selector[] = [archived ? { archived: { $ne: null } } : alive]
  if (validIn) found.push(validAt(validIn))
  if (search?.trim()) found.push(getSearchSubQuery(search))
  return securityQueryWrapper({ $or: [{ $and: found }, { _id: { $in: [...ids] } }] }, userId)
}
