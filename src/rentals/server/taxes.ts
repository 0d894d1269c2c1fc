/*
 * Answers what a tax return needs from the farm's records: the taxpayer, the land and the
 * buildings under a tax office, and at last the file itself. Land and buildings both come from
 * ownedAt; land is then gathered by cadastral area and inside it by kind and share. The rows go
 * out with empty claims to be filled in. The file is made from the rows as they are sent back, not
 * from the records, so they are checked again before the XML is written.
 */
import { ownerOfFarm } from '../../accounts/data/farmOwner.ts'
import { Failure, ownedWhere } from '../../platform/data.ts'
import { answer, publish } from '../../platform/server.ts'
import type { TaxBuilding } from '../data/buildingTax.ts'
import type { TaxCadastralArea, TaxLandType } from '../data/landTax.ts'
import { type RealEstate, RealEstates, RealEstatesApi } from '../data/realEstates.ts'
import { realEstateTypes } from '../data/tables/kinds.ts'
import {
  BUSINESS_AREA,
  buildingKinds,
  coefficientOf,
  FLOOR,
  landLetters,
  landRates,
  PRICE_OF_WOODS,
  rateIn,
  UNIT_SHARE,
  unitKinds,
} from '../data/tables/taxRates.ts'
import { TaxesApi } from '../data/taxes.ts'
import { areaFaults, countFaults } from '../data/taxFaults.ts'
import { taxpayerOf } from '../data/taxpayer.ts'
import { type TaxArea, taxArea } from './taxAreas.ts'
import { taxReturnXml } from './taxXml.ts'

/**
 * Fits a stored estate as well as the bare values that getTaxReturnForPlat puts together, so
 * everything may be absent; landTypesOf fills the gaps.
 */
interface TaxedLand {
  _id?: string | undefined
  plat_code?: string | undefined
  land_type?: string | undefined
  part?: string | undefined
  area?: number | undefined
  legal_relationship?: string | undefined
}

/** The fraction that a share names; nothing for a whole. */
function coowner(part: string | undefined) {
  // 1/4 gives 1 and 4. An absent share reads as 0, text as no number, and 1 or 12/12 as above
  // equal to below; they all give no fraction, which counts as a whole.
  const [above = 1, below = 1] = (part ?? '').split('/').map(Number)
  return above > 0 && below > 0 && above !== below ? { coownerNumerator: above, coownerDenominator: below } : {}
}

/**
 * Unknown inhabitants give no coefficient, which isn't the same as a place with none.
 */
const sizeOf = ({ inhabitants }: TaxArea) => (inhabitants === undefined ? undefined : coefficientOf(inhabitants))

/** Land of one kind, of which the taxpayer has the same share, is one entry of the return. */
function landTypesOf(area: TaxArea, land: readonly TaxedLand[], year: number): TaxLandType[] {
  const entries = new Map<string, TaxLandType>()
  for (const { land_type, part, ...parcel } of land) {
    // A kind of land that the table doesn't know is taxed as G.
    const type = landLetters[land_type ?? ''] ?? 'G'
    const share = coowner(part)
    // The share counts as it is written, so 1/2 and 2/4 make two entries.
    const key = JSON.stringify([type, share])
    const rate = rateIn(landRates[type]!, year)
    const size = sizeOf(area)
    // Built at the first parcel of its kind and share, and reused for the rest. Only A and B carry
    // the price of the area, with 0 where it isn't known, and the other letters carry
    // PRICE_OF_WOODS. One of the two rates is set and the other is 0, which the XML relies on to
    // choose between them.
    const entry = entries.get(key) ?? {
      type,
      ...share,
      plats: [],
      landPrice: 'AB'.includes(type) ? (area.price ?? 0) : PRICE_OF_WOODS,
      ...('ABCD'.includes(type) ? { taxRateAD: rate, taxRateEG: 0 } : { taxRateAD: 0, taxRateEG: rate }),
      ...(type === 'F' && size && { sizeCoefficient: size }),
    }
    entries.set(key, entry)
    // The claims and the built area aren't in the records, so they go out as null.
    entry.plats.push({
      ...(parcel._id && { _id: parcel._id }),
      plat_code: parcel.plat_code ?? '',
      overlay_area: parcel.area ?? 0,
      legalRelationship: parcel.legal_relationship ?? null,
      builtArea: null,
      claimForLiberation: null,
      claimForLiberationArea: null,
      claimForLiberationLastYear: null,
    })
  }
  return [...entries.values()].sort((one, other) => (one.type < other.type ? -1 : 1))
}

answer(TaxesApi.getTaxpayer, () => taxpayerOf(ownerOfFarm() ?? {}))

/** What the farm owns in the areas of a tax office, and in those of which nobody knows the office. */
function ownedAt(regionOffice: string, year: number, isLand: boolean): { area: TaxArea; estate: RealEstate }[] {
  const found = RealEstates.find(ownedWhere(), { sort: { cadastral_community_code: 1, plat_code: 1 } }).fetch()
  // Without isLand this gives whatever isn't land, so buildings and units come together. An area
  // whose office isn't known passes for the office asked about, so its estates turn up under any
  // office.
  return found
    .filter(({ type }) => (type === realEstateTypes.LAND) === isLand)
    .map(estate => {
      const { cadastral_community_code: code, cadastral_community: name } = estate
      return { area: taxArea(code, year, name), estate }
    })
    .filter(({ area }) => (area.c_ufo ?? regionOffice) === regionOffice)
}

answer(TaxesApi.getPlatsForTaxReturn, ({ regionOffice, taxPeriod }): TaxCadastralArea[] => {
  // The map keeps the order in which areas first appear, so the order of the query reaches the
  // return.
  const land = new Map<string, { area: TaxArea; estates: RealEstate[] }>()
  for (const { area, estate } of ownedAt(regionOffice, taxPeriod, true)) {
    const known = land.get(area.c_katuz) ?? { area, estates: [] }
    // somebody may have left out the name at one of the parcels
    if (!known.area.n_katuz) known.area = area
    known.estates.push(estate)
    land.set(area.c_katuz, known)
  }
  return [...land.values()].map(({ area, estates }) => ({
    c_katuz: area.c_katuz,
    n_katuz: area.n_katuz,
    ...(!area.c_ufo && { isUnlisted: true }),
    landTypes: landTypesOf(area, estates, taxPeriod),
  }))
})

// Unlike for land, the period may be absent here; the rates are then those of the current year.
answer(TaxesApi.getBuildingsForTaxReturn, ({ regionOffice, taxPeriod: year = new Date().getFullYear() }) =>
  ownedAt(regionOffice, year, false).map(({ area, estate }): TaxBuilding => {
    const isUnit = estate.type === realEstateTypes.UNIT
    const buildingType = (isUnit ? estate.unit_type : estate.building_type) ?? ''
    // An unknown kind isn't refused: it gives no entry here, and the rate below becomes 0.
    const kind = (isUnit ? unitKinds : buildingKinds)[buildingType]
    const size = sizeOf(area)
    // coefficient1134 is added only for kinds marked bySize, and only if the inhabitants are
    // known. The XML takes its presence as the sign to write the basic rate.
    return {
      _id: estate._id,
      c_katuz: area.c_katuz,
      n_katuz: area.n_katuz,
      ...(!area.c_ufo && { isUnlisted: true }),
      type: estate.type,
      buildingType,
      name: estate.name,
      ...coowner(estate.part),
      address_number: estate.address_number ?? '',
      unit_number: estate.unit_number ?? '',
      plat_code: estate.plat_code,
      area: estate.area,
      legal_relationship: estate.legal_relationship,
      year: null,
      claimForLiberation: null,
      claimForLiberationLastYear: null,
      numberOfFloors: 0,
      areaForBusiness: 0,
      areaRatio: 0,
      taxRate: kind ? rateIn(kind.rate, year) : 0,
      floorRate: rateIn(FLOOR, year),
      businessRate: rateIn(BUSINESS_AREA, year),
      ...(isUnit && { unitCoefficient: UNIT_SHARE }),
      ...(kind?.bySize && { bySize: true, ...(size && { coefficient1134: size }) }),
    }
  }),
)

answer(TaxesApi.getTaxReturnForPlat, ({ plat }) => {
  const year = new Date().getFullYear()
  const area = taxArea(plat.cadastral_community_code ?? '', year)
  // The plat calls its size overlay_area, while landTypesOf reads area.
  const land = { plat_code: plat.plat_code, land_type: plat.land_type, part: plat.part, area: plat.overlay_area }
  const landTypes = landTypesOf(area, [land], year)
  // without its price the land would seem to cost nothing
  return Object.keys(areaFaults({ landTypes }, [])).length ? {} : { [area.c_katuz]: { landTypes } }
})

answer(TaxesApi.generateTaxReturn, sent => {
  // Looked at before the faults are counted, because what follows walks through landTypes of each
  // area. A null or an area without them is refused as a bad argument.
  if (sent.plats.some(area => !(area as Partial<TaxCadastralArea> | null)?.landTypes))
    throw new Failure(501, 'common.badArguments')
  // The page may have changed any row, so the faults are counted here on what was sent.
  if (countFaults(sent.plats, sent.buildings, sent.taxReturn.taxPeriod)) throw new Failure(422, 'rentals.tax.wrong')
  return taxReturnXml(sent)
})

publish(RealEstatesApi.PUB.LATEST, () =>
  RealEstates.find({}, { sort: { updated: -1 }, limit: 1, fields: { updated: 1 } }),
)
