import { getValidityQuery$or } from '../../core/data/schemas/defs.ts'
import { latinise, securityQueryWrapper, type Selector } from '../../platform/data.ts'
import { dayOf } from '../../core/data/dates.ts'

/** What lists of land blocks ask for; their other keys mean nothing here. */
export interface LandBlockFilters {
  search?: string | null | undefined
  validIn?: Date | string | null | undefined
}

/** Texts of the block, and sizes a hectare around a number. */
export function getSearchSubQuery(typed: string): Selector {
  const plain = { $contains: latinise(typed.trim()) }
  const texts = ['ZKOD', 'CTVEREC', 'district.KUNAZEV_na', 'UZIVATEL.OBCHODNIJMENO_na', 'UZIVATEL.IC']
  const size = Number.parseFloat(typed.replace(',', '.'))
  return {
    $or: [
      ...texts.map(path => ({ [`land_area.${path}`]: plain })),
      ...(size ? [{ size: { $gte: size - 1, $lte: size + 1 } }] : []),
    ],
  }
}

/** The block had some version on the day. One whose past nobody knows counts for every day. */
function valid(day: string): Selector {
  const now = getValidityQuery$or(day).map(version =>
    Object.fromEntries(Object.entries(version).map(([key, value]) => [`land_area.${key}`, value])),
  )
  return {
    $or: [
      { land_area_hist: { $elemMatch: { $or: getValidityQuery$or(day) } } },
      { land_area_hist: { $exists: false } },
      ...now,
    ],
  }
}

/** Of the blocks that the farm has lost only those are among them that are named. */
export function createQueryFromUserFilters(
  { search, validIn }: LandBlockFilters,
  userId: string | undefined,
  lost: readonly string[] = [],
): Selector {
  const conditions = [valid(dayOf(validIn ?? new Date())), ...(search?.trim() ? [getSearchSubQuery(search)] : [])]
  const there = lost.length ? { $or: [{ archived: null }, { _id: { $in: [...lost] } }] } : { archived: null }
  return securityQueryWrapper({ $and: [there, ...conditions] }, userId)
}

/** Blocks that a cadastral parcel lies under. */
export function findByKn(
  district: string,
  number: string,
  part: string | null | undefined,
  user: { _id: string } | undefined,
): Selector {
  const parcel = { KUKOD: district, PARCISLO: number, PARPODLOMENI: part || { $in: ['', null] } }
  return securityQueryWrapper({ 'kn.PUDNIBLOK.PREKRYVPARKN': { $elemMatch: parcel } }, user?._id)
}
