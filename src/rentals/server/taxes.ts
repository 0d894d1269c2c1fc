import { ownerOfFarm } from '../../accounts/data/farmOwner.ts'
import { type CadastralArea, cadastralArea } from '../../cadastre/data/tables/cadastralAreas.ts'
import { ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import type { TaxBuilding } from '../data/buildingTax.ts'
import type { TaxCadastralArea, TaxLandType } from '../data/landTax.ts'
import { type RealEstate, RealEstates } from '../data/realEstates.ts'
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
import { taxpayerOf } from '../data/taxpayer.ts'
import { taxReturnXml } from './taxXml.ts'

interface Land {
  plat_code?: string | undefined
  land_type?: string | undefined
  part?: string | undefined
  area?: number | undefined
  legal_relationship?: string | undefined
}

/** The fraction that a share names; nothing for a whole. */
function coowner(part: string | undefined) {
  const [above = 1, below = 1] = (part ?? '').split('/').map(Number)
  return above > 0 && below > 0 && above !== below ? { coownerNumerator: above, coownerDenominator: below } : {}
}

/** Land of one kind, of which the taxpayer has the same share, is one entry of the return. */
function landTypesOf(area: CadastralArea, land: readonly Land[], year: number): TaxLandType[] {
  const entries = new Map<string, TaxLandType>()
  for (const { land_type, part, ...parcel } of land) {
    const type = landLetters[land_type ?? ''] ?? 'G'
    const share = coowner(part)
    const key = JSON.stringify([type, share])
    const rate = rateIn(landRates[type]!, year)
    const entry = entries.get(key) ?? {
      ...{ type, ...share, plats: [] },
      landPrice: 'AB'.includes(type) ? area.price : PRICE_OF_WOODS,
      ...('ABCD'.includes(type) ? { taxRateAD: rate, taxRateEG: 0 } : { taxRateAD: 0, taxRateEG: rate }),
      ...(type === 'F' && { sizeCoefficient: coefficientOf(area.inhabitants) }),
    }
    entries.set(key, entry)
    entry.plats.push({
      ...{ plat_code: parcel.plat_code ?? '', overlay_area: parcel.area ?? 0 },
      ...{ legalRelationship: parcel.legal_relationship ?? null, builtArea: null },
      ...{ claimForLiberation: null, claimForLiberationArea: null, claimForLiberationLastYear: null },
    })
  }
  return [...entries.values()].sort((one, other) => (one.type < other.type ? -1 : 1))
}

answer(TaxesApi.getTaxpayer, () => taxpayerOf(ownerOfFarm() ?? {}))

/** What the farm owns in the areas of a tax office. */
function ownedAt(regionOffice: string, isLand: boolean): { area: CadastralArea; estate: RealEstate }[] {
  const found = RealEstates.find(ownedWhere(), { sort: { cadastral_community_code: 1, plat_code: 1 } }).fetch()
  return found
    .filter(({ type }) => (type === realEstateTypes.LAND) === isLand)
    .flatMap(estate => {
      const area = cadastralArea(estate.cadastral_community_code)
      return area?.c_ufo === regionOffice ? [{ area, estate }] : []
    })
}

answer(TaxesApi.getPlatsForTaxReturn, ({ regionOffice, taxPeriod }): TaxCadastralArea[] => {
  const land = new Map<CadastralArea, RealEstate[]>()
  for (const { area, estate } of ownedAt(regionOffice, true)) land.set(area, [...(land.get(area) ?? []), estate])
  return [...land].map(([area, estates]) => ({
    ...{ c_katuz: area.c_katuz, n_katuz: area.n_katuz },
    landTypes: landTypesOf(area, estates, taxPeriod),
  }))
})

answer(TaxesApi.getBuildingsForTaxReturn, ({ regionOffice, taxPeriod: year = new Date().getFullYear() }) =>
  ownedAt(regionOffice, false).map(({ area, estate }): TaxBuilding => {
    const isUnit = estate.type === realEstateTypes.UNIT
    const buildingType = (isUnit ? estate.unit_type : estate.building_type) ?? ''
    const kind = (isUnit ? unitKinds : buildingKinds)[buildingType]
    return {
      ...{ type: estate.type, buildingType, name: estate.name, ...coowner(estate.part) },
      ...{ address_number: estate.address_number ?? '', unit_number: estate.unit_number ?? '' },
      ...{ plat_code: estate.plat_code, area: estate.area, legal_relationship: estate.legal_relationship },
      ...{ year: null, claimForLiberation: null, claimForLiberationLastYear: null },
      ...{ numberOfFloors: 0, areaForBusiness: 0, areaRatio: 0 },
      taxRate: kind ? rateIn(kind.rate, year) : 0,
      floorRate: rateIn(FLOOR, year),
      businessRate: rateIn(BUSINESS_AREA, year),
      ...(isUnit && { unitCoefficient: UNIT_SHARE }),
      ...(kind?.bySize && { coefficient1134: coefficientOf(area.inhabitants) }),
    }
  }),
)

answer(TaxesApi.getTaxReturnForPlat, ({ plat }) => {
  const area = cadastralArea(plat.cadastral_community_code ?? '')
  if (!area) return {}
  const land = { plat_code: plat.plat_code, land_type: plat.land_type, part: plat.part, area: plat.overlay_area }
  return { [area.c_katuz]: { landTypes: landTypesOf(area, [land], new Date().getFullYear()) } }
})

answer(TaxesApi.generateTaxReturn, taxReturnXml)
