/*
 * Answers the calls that list, store, delete and fill in real estates, reading them through the
 * platform's ownership filters. Submitting and filling know a parcel by the same check of its
 * number within a cadastral area, but differ on a match: submitting throws a failure, while
 * filling skips the parcel. Both look up the known estates and write inside transact, so that the
 * check and the insert belong together.
 */
import { type CadastralOwner, cuzkData } from '../../cadastre/data/cuzkData.ts'
import type { Extract } from '../../cadastre/data/extracts.ts'
import { cadastralArea } from '../../core/data/cadastralAreas.ts'
import { pageOf } from '../../core/data/listRequest.ts'
import { edited, Failure, owned, ownedWhere, t } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { type RealEstate, RealEstateHelper, RealEstates, RealEstatesApi } from '../data/realEstates.ts'
import { readShare } from '../data/sums.ts'
import { realEstateTypes } from '../data/tables/kinds.ts'
import { tidyPlat } from '../data/tidy.ts'

/**
 * The query is built anew for each call, newest first, so areaName and refuseTwice take the most
 * recently created match.
 */
const all = () => RealEstates.find(ownedWhere(), { sort: { created: -1 } })

answer(RealEstatesApi.getRealEstates, page => pageOf(all().fetch(), page))
answer(RealEstatesApi.getRealEstate, ({ _id }) => RealEstates.findOne(owned(_id)))
answer(RealEstatesApi.getOwnRealEstates, () => all().fetch())
answer(RealEstatesApi.getPlatCodesInRealEstates, () =>
  all().map(({ _id, type, name, plat_code, cadastral_community_code }) => ({
    _id,
    type,
    name,
    plat_code,
    cadastral_community_code,
  })),
)

/** Of an area that our list lacks, property sheets have told the name. */
const areaName = (code: string): string | undefined =>
  cadastralArea(code)?.n_katuz ??
  all()
    .fetch()
    .find(estate => estate.cadastral_community_code === code && estate.cadastral_community)?.cadastral_community

type Identity = Pick<
  RealEstate,
  'type' | 'cadastral_community_code' | 'plat_code' | 'address_number' | 'unit_number' | 'name'
>
/** A parcel is one by its number; on it may stand several houses, with several flats in each. */
const isSame = (one: Identity, other: Identity): boolean =>
  one.type === other.type &&
  RealEstateHelper.isOwnRealEstate(one.plat_code, one.cadastral_community_code, [other]) &&
  (one.type === realEstateTypes.LAND ||
    ((one.address_number ?? '') === (other.address_number ?? '') &&
      (one.unit_number ?? '') === (other.unit_number ?? '')))

/** Its tax would be paid twice. */
function refuseTwice(estate: Identity, _id?: string): void {
  // On an edit, _id leaves out the estate itself, which could otherwise match its own stored
  // version. On an insert _id is undefined and no stored estate is left out.
  const known = all()
    .fetch()
    .find(other => other._id !== _id && isSame(estate, other))
  if (!known) return
  const message = t('rentals.estate.known', { name: known.name })
  throw new Failure('rentals.estate.known', message, [{ name: 'plat_code', type: 'known', message }])
}

answer(RealEstatesApi.submitRealEstate, ({ _id, before, ...sent }) =>
  transact(() => {
    const tidy = tidyPlat(sent)
    // The name of the area follows from its code and replaces a name that was sent along.
    const values = { ...tidy, cadastral_community: areaName(tidy.cadastral_community_code) }
    if (!_id) {
      refuseTwice(values)
      return RealEstates.insert(values)
    }
    const stored = RealEstates.findOne(owned(_id))
    if (!stored) throw new Failure(404, 'common.notFound')
    const next = edited(stored, values, before ?? undefined)
    // The check runs only when the identity changes, so an estate that already has a double can
    // still get a new name or size.
    if (!isSame(stored, next)) refuseTwice(next, _id)
    RealEstates.update(_id, { $set: next })
    return _id
  }),
)

answer(RealEstatesApi.deleteRealEstate, ({ _id }) => {
  // A count of 0 means that no estate matched, and becomes a 404 instead of a silent success.
  if (!RealEstates.remove(owned(_id))) throw new Failure(404, 'common.notFound')
})

/** Adds an owner's parcels that the farm doesn't have yet, and gives how many there were. */
export const fillRealEstates = (sheet: Extract, owner: CadastralOwner): number =>
  transact(() => {
    const data = { property_sheet_data: sheet }
    const area = cuzkData.getCadastralAreaCode(data)
    // Parcel numbers repeat between areas, so without the code nothing can be compared, and the
    // call fails before any insert.
    if (!area) throw new Failure(422, 'rentals.estate.noSheet')
    // a house on a parcel isn't the parcel
    const own = all()
      .fetch()
      .filter(({ type }) => type === realEstateTypes.LAND)
    const parcels = [...cuzkData.getPlats(data).values()]
    const added = parcels.filter(parcel => !RealEstateHelper.isOwnRealEstate(cuzkData.getPlatCode(parcel), area, own))
    for (const parcel of added) {
      const code = cuzkData.getPlatCode(parcel)
      // An empty share is left undefined and gives 'V', as does one that reads as 1; another share
      // gives 'S'. A size that isn't a number becomes 0, and a missing land type becomes '14'.
      RealEstates.insert({
        name: t('rentals.estate.parcel', { code }),
        plat_code: code,
        cadastral_community_code: area,
        cadastral_community: cadastralArea(area)?.n_katuz ?? cuzkData.getCadastralAreaName(data),
        part: owner.podil || undefined,
        area: Number(cuzkData.getOverlayArea(parcel)) || 0,
        type: realEstateTypes.LAND,
        legal_relationship: owner.podil && readShare(owner.podil) !== 1 ? 'S' : 'V',
        land_type: cuzkData.getLandType(parcel) ?? '14',
      })
    }
    return added.length
  })
answer(RealEstatesApi.fillFromPropertySheet, (sheet, owner) => fillRealEstates(sheet as Extract, owner))
