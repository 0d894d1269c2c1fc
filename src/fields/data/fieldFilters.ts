import { season } from '../../core/data/schemas/defs.ts'
import {
  type Doc,
  date,
  flag,
  latinise,
  list,
  record,
  securityQueryWrapper,
  type Selector,
  text,
  whole,
} from '../../platform/data.ts'
import { validAt } from './validity.ts'

const ids = () => list(text().max(100)).max(20_000)

/** What screens ask lists of fields for. They send keys of their own along, which nobody reads. */
export const UserFiltersSchema = record({
  archived: flag().optional(),
  validIn: date().optional(),
  search: text().max(200).optional(),
  /** "0" asks for fields without a crop. */
  search_crop_id: text().max(100).optional(),
  /** With a crop: the fields that have it in this season, whatever the day. */
  season: season().optional(),
  /** Only fields where two crops hold at once. */
  crops_overlay: flag().optional(),
  customer_cid: text().max(100).optional(),
  cadastral_area: text().max(100).optional(),
  cultures: ids().optional(),
  /** Shown whether they are valid or not: an activity keeps the fields that it was done on. */
  ids: ids().optional(),
  districts: ids().max(1000).optional(),
  limit: whole().min(-1).optional(),
  skip: whole().min(0).optional(),
}).open()
export type UserFilters = Doc<typeof UserFiltersSchema>

/** "12 ha" finds fields of 11 to 13 ha, and in quotes those of 12 ha alone; anything else is looked for in names. */
export function getSearchSubQuery(search: string): Selector {
  const number = Number.parseFloat(search.replace('ha', '').replace('"', '').replace(',', '.'))
  if (number && /ha["',]?$/.test(search)) {
    const exactly = search.startsWith('"') && search.endsWith('"')
    // exactly as lists show it: to the are
    return { size: exactly ? { $gte: number - 0.005, $lt: number + 0.005 } : { $gte: number - 1, $lte: number + 1 } }
  }
  const typed = search.trim()
  const plain = { $contains: latinise(typed) }
  return {
    $or: [
      { name: { $contains: typed } },
      { name_na: plain },
      { 'land_area.ZKOD': plain },
      { 'land_area.CTVEREC': plain },
      { 'land_area.district.KUNAZEV_na': plain },
      { 'land_area.UZIVATEL.OBCHODNIJMENO_na': plain },
      { 'land_area.UZIVATEL.IC': plain },
    ],
  }
}

/**
 * The fields that a screen asks for, within what the user owns. `orElse` widens the search alone: fields that match it
 * are found like those that match the text. `valid` asks for another time than the day of the filters.
 */
export function createQueryFromUserFilters(
  filters: UserFilters,
  userId: string | undefined,
  orElse?: Selector,
  valid: Selector = validAt(filters.validIn ?? new Date()),
): Selector {
  const { archived, search, customer_cid, cadastral_area, cultures, ids } = filters
  const conditions: Selector[] = []
  if (search?.trim()) {
    const found = search.includes('id:') ? { _id: search.replace('id:', '').trim() } : getSearchSubQuery(search)
    conditions.push(orElse ? { $or: [found, orElse] } : found)
  }
  conditions.push(ids?.length ? { $or: [valid, { _id: { $in: ids } }] } : valid)
  return securityQueryWrapper(
    {
      archived: archived ? { $ne: null } : null,
      ...(customer_cid && { 'land_area.UZIVATEL.IC': customer_cid }),
      ...(cadastral_area && { 'land_area.district.KUKOD': cadastral_area }),
      ...(cultures?.length && { 'land_area.KULTURA': { $in: cultures } }),
      $and: conditions,
    },
    userId,
  )
}
