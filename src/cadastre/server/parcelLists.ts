/*
 * Answers requests for parcel lists: what a farm works, leases or owns, narrowed by filters and a
 * search, and what lies in a map view. Fields, leases and real estates meet as text keys of area
 * and parcel code, which `keyOf` builds and `withKeys` turns back into parcels. Before parcels are
 * looked up by place, number or id, `near`, `numbered` or `known` is awaited for them. `getPlats`
 * intersects the lists of all filters that are on, then searches, pages and adds the caller's own
 * data to the page.
 */
import { cadastralAreas } from '../../core/data/cadastralAreas.ts'
import { getName } from '../../core/data/fieldNames.ts'
import { polygonsOf } from '../../core/data/geometry/shapes.ts'
import { pageOf, pageOptions } from '../../core/data/listRequest.ts'
import { type Field, Fields } from '../../fields/data/fieldRecords.ts'
import { currentLand } from '../../fields/data/validity.ts'
import { currentCaller, Failure, latinise, owned, ownedWhere, type Selector } from '../../platform/data.ts'
import { answer, inTurns, readInTurns, whenFree } from '../../platform/server.ts'
import { RealEstates } from '../../rentals/data/realEstates.ts'
import { alive, Rentals } from '../../rentals/data/rentals.ts'
import { type Bounds, boundsOf } from '../data/mapSquares.ts'
import { areaCode, parcelCode } from '../data/parcelCode.ts'
import { ParcelListsApi, type PlatsFilter, type WorkedPlat } from '../data/parcelLists.ts'
import { type Plat, platId } from '../data/plats.ts'
import { PlatUserData } from '../data/platUserData.ts'
import { ON_ITS_WAY, theParcels } from './land/parcels.ts'
import { usedParcels } from './usedLand.ts'

/**
 * The area code comes first and a space ends it, because `withKeys` cuts there. Keys that are
 * compared must all be built here, or the same parcel could be missed in a set.
 */
const keyOf = (area: Parameters<typeof areaCode>[0], code: Parameters<typeof parcelCode>[0]) =>
  `${areaCode(area)} ${parcelCode(code)}`
const keyOfPlat = ({ cadastral_area_code: area, plat_code: code }: Plat) => keyOf(area, code)

/** The parcels that the farm works, with the fields on them. */
async function worked(): Promise<WorkedPlat[]> {
  currentCaller().unblock()
  const fields: Readonly<Field>[] = []
  for await (const field of readInTurns(Fields.find(currentLand()))) fields.push(field)
  // Awaited before the matching, as `usedParcels` is given nothing but the fields. A field without
  // a polygon adds no bounds here, yet still goes into the matching.
  await theParcels().near(fields.flatMap(({ polygon }) => (polygon ? boundsOf(polygon) : [])))
  const used = await usedParcels(fields)
  return used.map(({ plat, fields: above }) => ({
    ...plat,
    landAreas: above.map(field => ({ _id: field._id, name: field.name || getName(field) })),
  }))
}

/** Parcels in leases that run or are to come. */
async function leasedKeys(where: Selector = {}): Promise<Set<string>> {
  const keys = new Set<string>()
  for await (const lease of readInTurns(Rentals.find(ownedWhere({ ...alive, ...where })))) {
    if (Rentals.getStatus(lease) === Rentals.STATUS.AFTER_VALIDITY) continue
    for (const plat of lease.plats) keys.add(keyOf(plat.cadastral_community_code, plat.plat_code))
  }
  return keys
}
const ownKeys = (): Set<string> =>
  new Set(
    RealEstates.find(ownedWhere())
      .frozen()
      .map(estate => keyOf(estate.cadastral_community_code, estate.plat_code)),
  )

async function withKeys(keys: Iterable<string>): Promise<Plat[]> {
  currentCaller().unblock()
  const numbers = [...keys].map(key => {
    // Only the first space divides: 'A 12 3' gives the area 'A' and the code '12 3', so spaces
    // within a parcel code survive.
    const [cadastral_area_code = '', ...code] = key.split(' ')
    return { cadastral_area_code, plat_code: code.join(' ') }
  })
  const { plats, numbered } = theParcels()
  await numbered(numbers)
  const found: Plat[] = []
  for await (const number of inTurns(numbers)) {
    const plat = plats.findByCode(number.plat_code, number.cadastral_area_code)
    // A key without a parcel drops out, so the result can be shorter than the keys, but it keeps
    // their order.
    if (plat) found.push(plat)
  }
  return found
}

const withoutRental = async (): Promise<WorkedPlat[]> => {
  const leased = await leasedKeys()
  return (await worked()).filter(plat => !leased.has(keyOfPlat(plat)))
}
/**
 * Leased or owned, but not worked: with A worked, A and B leased, B and C owned, the keys B and C
 * remain, each once.
 */
const unused = async (): Promise<Plat[]> => {
  const used = new Set((await worked()).map(keyOfPlat))
  return withKeys([...new Set([...(await leasedKeys()), ...ownKeys()])].filter(key => !used.has(key)))
}

answer(ParcelListsApi.getUsedPlats, worked)
answer(ParcelListsApi.getPlatsWithoutRental, withoutRental)
answer(ParcelListsApi.getUnusedPlats, unused)

/** The lists that a filter is made of; a parcel has to stand in each. */
function listsOf(filter: PlatsFilter): Promise<Plat[][]> {
  // Gets one flag per call, so that each condition becomes a list of its own; the other two stay
  // undefined.
  const withData = async ({ checkChanges, downloadedPropertySheet, downloadedPlatDetail }: Partial<PlatsFilter>) => {
    const asked = { checkChanges, downloadedPropertySheet, downloadedPlatDetail }
    const ids = PlatUserData.findAllByFilters(asked, currentCaller().userId).map(({ plat_id }) => plat_id)
    const { plats, known } = theParcels()
    await known(ids)
    return plats.find({ _id: { $in: ids } }).fetch()
  }
  const { checkChanges, downloadedPropertySheet, downloadedPlatDetail, rentals, propertySheets } = filter
  // A filter that is off adds no list at all, since an empty one would empty the intersection.
  // `withoutOwnRealEstates` is absent here because it takes parcels away, which `getPlats` does
  // itself.
  return Promise.all([
    ...(checkChanges ? [withData({ checkChanges })] : []),
    ...(downloadedPropertySheet ? [withData({ downloadedPropertySheet })] : []),
    ...(downloadedPlatDetail ? [withData({ downloadedPlatDetail })] : []),
    ...(filter.parcelsWithoutRentals ? [withoutRental()] : []),
    ...(filter.unUsedParcels ? [unused()] : []),
    ...(filter.usedParcels ? [worked()] : []),
    ...(filter.ownRealEstates ? [withKeys(ownKeys())] : []),
    ...(rentals.length ? [leasedKeys(owned(rentals)).then(withKeys)] : []),
    ...(propertySheets.length
      ? [
          withKeys(
            PlatUserData.parcelsOnSheets(propertySheets).map(onSheet =>
              keyOf(onSheet.cadastral_area_code, onSheet.plat_code),
            ),
          ),
        ]
      : []),
  ])
}

/** Whoever types a whole number or id means that parcel, also where nobody has looked yet. */
async function fetchSearched({ search, cadastral_area }: PlatsFilter): Promise<void> {
  const text = search.trim()
  if (cadastral_area && text) await theParcels().numbered([{ plat_code: text, cadastral_area_code: cadastral_area }])
  // Eight digits or more count as an id: '12345678' is asked for, '1234567' isn't. With an area
  // chosen, the same text is asked for as a number too.
  if (/^\d{8,}$/.test(text)) await theParcels().known([platId(text)])
}

/** What somebody types: a parcel's number or id, or its cadastral area. */
function searched({ search, cadastral_area }: PlatsFilter): Selector {
  const text = search.trim()
  // Without the check for text every area would match, as each string includes the empty one.
  const areas = text ? cadastralAreas().filter(({ plain }) => plain.includes(latinise(text))) : []
  const among = { cadastral_area_code: { $in: [text, ...areas.map(({ c_katuz }) => c_katuz)] } }
  const numbered = { plat_code: { $contains: parcelCode(text) } }
  // Empty text sets no `$or`, so the selector then holds the chosen area or nothing. With both
  // given, a parcel has to satisfy both.
  return {
    ...(cadastral_area && { cadastral_area_code: cadastral_area }),
    ...(text && { $or: [{ cuzk_id_2: text }, numbered, among] }),
  }
}

answer(ParcelListsApi.getPlats, async ({ page, itemsPerPage, sortBy, sortDesc, ...filter }) => {
  currentCaller().unblock()
  const asked = { page, itemsPerPage, sortBy, sortDesc }
  const [first, ...others] = await listsOf(filter)
  await fetchSearched(filter)
  await whenFree()
  const { plats } = theParcels()
  const selector = searched(filter)
  const own = filter.withoutOwnRealEstates ? ownKeys() : undefined
  const found = (() => {
    // With no list to intersect and nothing to take away, the collection can sort and page by
    // itself. Otherwise the parcels are gathered first and `pageOf` cuts the page.
    if (!first && !own) {
      // A sort led by `plat_code` runs on `place` instead, and further sort columns are dropped
      // with it.
      const byNumber = { ...asked, ...(sortBy?.[0] === 'plat_code' && { sortBy: ['place'] }) }
      const cursor = plats.find(selector, { ...pageOptions(byNumber), fields: { square: 0, bounds: 0, place: 0 } })
      return { items: cursor.fetch() as Plat[], totalItems: cursor.count() }
    }
    const ids = others.map(list => new Set(list.map(({ _id }) => _id)))
    // The lists [a, b, c], [b, c] and [c, d] leave [c]. A single list passes whole, because
    // `every` is true for no sets. Without lists this is undefined, which differs from an empty
    // array.
    const inLists = first?.filter(({ _id }) => ids.every(list => list.has(_id))).map(({ _id }) => _id)
    // An empty `inLists` is truthy, so filters that share no parcel find nothing rather than
    // everything.
    const chosen = plats.find(inLists ? { $and: [selector, { _id: { $in: inLists } }] } : selector).frozen()
    // Own parcels go before the page is cut, so pages stay full and the total counts only what
    // remains.
    return pageOf(own ? chosen.filter(plat => !own.has(keyOfPlat(plat))) : chosen, asked)
  })()
  const ids = found.items.map(({ _id }) => _id)
  const known = new Map(
    PlatUserData.findByUserAndPlatIds(ids, currentCaller().userId)
      .frozen()
      .map(record => [record.plat_id, record]),
  )
  const items = found.items.map(plat => {
    const record = known.get(plat._id)
    if (!record) return plat
    // Only these three values travel with a listed parcel; the extracts in the record stay behind.
    const { check_plat_detail_changes, check_property_sheet_changes, owners_changed } = record
    return { ...plat, platUserData: { check_plat_detail_changes, check_property_sheet_changes, owners_changed } }
  })
  const asksForFields = filter.usedParcels || filter.parcelsWithoutRentals
  // Tells an empty result from a farm without current fields. The fields are queried only when
  // nothing was found and the filter depends on them.
  const lacksFields = !found.totalItems && asksForFields && !Fields.findOne(currentLand())
  return { items, count: found.totalItems, ...(lacksFields && { lacksFields }) }
})

/** More than a screen can tell apart. */
const MOST_IN_VIEW = 5000
/** In degrees; a screen that shows parcels is smaller. */
const isLarge = ({ west, south, east, north }: Bounds) => east - west > 0.06 || north - south > 0.06
answer(ParcelListsApi.getPlatsByBbox, async ({ bbox, atOnce }) => {
  currentCaller().unblock()
  const areas = polygonsOf(bbox).map(coordinates => boundsOf({ type: 'Polygon', coordinates }))
  // Stands before `near`, so a view that is too large asks for nothing. Each area is measured
  // alone: 0.05 by 0.05 degrees passes, 0.07 by 0.01 doesn't.
  if (areas.some(isLarge)) throw new Failure(400, 'cadastre.viewTooLarge')
  const { plats, near } = theParcels()
  // A 503 becomes a value instead of an error, so that parcels already at hand can still be shown.
  // Any other fault ends the request.
  const silence = await near(areas, !!atOnce).then(
    () => undefined,
    (fault: unknown) => {
      if (fault instanceof Failure && fault.error === 503) return fault
      throw fault
    },
  )
  const parts = areas.flatMap(area => plats.inBounds(area))
  // A parcel that lies in two of the areas is listed once, and the limit below counts it once.
  const items = [...new Map(parts.map(plat => [plat._id, plat])).values()]
  if (items.length > MOST_IN_VIEW) throw new Failure(400, 'cadastre.viewTooLarge')
  if (!silence) return { items }
  const isComing = silence.reason === ON_ITS_WAY
  // Parcels on their way give an answer even with no items yet, marked 'coming'. Any other silence
  // is an error if there is nothing to show, else the items go out as 'silent'.
  if (!isComing && !items.length) throw silence
  return { items, missing: isComing ? 'coming' : 'silent' }
})
answer(ParcelListsApi.getPlatsByCodes, ({ plats }) =>
  withKeys(new Set(plats.map(plat => keyOf(plat.cadastral_area_code, plat.plat_code)))),
)

// The `_id` in the answer is the parcel's id, not that of the record.
answer(ParcelListsApi.getPlatUserDataByPlats, ({ plat_ids }) =>
  PlatUserData.findByUserAndPlatIds(plat_ids, currentCaller().userId)
    .fetch()
    .map(({ plat_id, plat_detail_data, property_sheet_data }) => ({
      _id: plat_id,
      plat_detail_data,
      property_sheet_data,
    })),
)

const me = () => ({ _id: currentCaller().userId ?? '' })
answer(ParcelListsApi.getPropertySheets, asked => {
  const { items, totalItems } = PlatUserData.findByFiltersWithPropertySheetData(asked, me())
  // The items are the sheets themselves, without the records around them; an entry without one
  // adds nothing.
  return { items: items.flatMap(entry => entry.property_sheet_data ?? []), totalItems }
})
answer(ParcelListsApi.getPlatDetails, asked => {
  const { items, totalItems } = PlatUserData.findByFiltersWithPlatDetailData(asked, me())
  return { items: items.flatMap(entry => entry.plat_detail_data ?? []), totalItems }
})
