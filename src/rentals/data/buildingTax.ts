import { toNumber, roundedUp, twoDecimals } from './landTax.ts'
import { realEstateTypes } from './tables/kinds.ts'

/** A building or a unit in a tax return. Inputs may hold a number as text. */
export interface TaxBuilding {
  /** The real estate that it was made of, and the cadastral area where it stands. */
  _id?: string
  c_katuz?: string
  n_katuz?: string
  /** As of an area of the return. */
  isUnlisted?: boolean
  type: string
  /** The letter of its kind. */
  buildingType?: string
  name?: string
  address_number?: string | null
  unit_number?: string | null
  plat_code?: string | null
  /** When it was finished. */
  year?: number | string | null
  legal_relationship?: string | null
  /** Square metres. */
  area?: number | string | null
  claimForLiberation?: string | null
  claimForLiberationLastYear?: number | string | null
  unitCoefficient?: number
  /** Further floors, which raise the rate. */
  numberOfFloors?: number | string | null
  /** Kč for a square metre; how much a floor adds, and what a square metre for business costs. */
  taxRate?: number
  floorRate?: number
  businessRate?: number
  coefficient1134?: number
  /** That coefficient goes by the size of the municipality. */
  bySize?: boolean
  areaForBusiness?: number | string | null
  /** The exempt share of its tax, 0 to 1. */
  areaRatio?: number | string | null
  coownerNumerator?: number
  coownerDenominator?: number
  localCoefficient?: number
}

export interface BuildingTaxFigures {
  totalArea: number
  totalUnitArea?: string
  taxBase: number
  increaseTaxBase: number
  resultTaxBase: string
  buildingTax: number
  increaseTaxBaseBusiness: number
  claimForLibaration: string
  totalTaxAfterTaxBaseBusiness: number
  totalTaxAfterCoowner: number
  totalTax: number
}

export function buildingTaxOf(building: TaxBuilding): BuildingTaxFigures {
  const totalArea = toNumber(building.area)
  const totalUnitArea = building.type === realEstateTypes.UNIT ? twoDecimals(totalArea) : undefined
  const taxBase = roundedUp(totalUnitArea ? Number(totalUnitArea) * (building.unitCoefficient ?? 1) : totalArea)
  const { taxRate = 0, floorRate = 0.75, businessRate = 2, coefficient1134, localCoefficient } = building
  const increaseTaxBase = floorRate * toNumber(building.numberOfFloors)
  const resultTaxBase = twoDecimals((increaseTaxBase + taxRate) * (coefficient1134 || 1))
  const buildingTax = roundedUp(Number(resultTaxBase) * taxBase)
  const increaseTaxBaseBusiness = roundedUp(businessRate * toNumber(building.areaForBusiness))
  const claimForLibaration = twoDecimals(buildingTax * toNumber(building.areaRatio))
  const whole = roundedUp(buildingTax + increaseTaxBaseBusiness - Number(claimForLibaration))
  const { coownerNumerator = 1, coownerDenominator } = building
  const ofShare = coownerDenominator ? roundedUp((whole * coownerNumerator) / coownerDenominator) : whole
  return {
    totalArea,
    ...(totalUnitArea && { totalUnitArea }),
    taxBase,
    increaseTaxBase,
    resultTaxBase,
    buildingTax,
    increaseTaxBaseBusiness,
    claimForLibaration,
    totalTaxAfterTaxBaseBusiness: whole,
    totalTaxAfterCoowner: ofShare,
    totalTax: localCoefficient ? ofShare * localCoefficient : ofShare,
  }
}
