/** A parcel in a tax return; areas in square metres. Inputs may hold a number as text. */
export interface TaxParcel {
  /** The real estate that it was made of. */
  _id?: string
  plat_code?: string | null
  overlay_area?: number | string | null
  legalRelationship?: string | null
  /** Under buildings that are taxed themselves. */
  builtArea?: number | string | null
  /** Why it is exempt, how much of it, and until when. */
  claimForLiberation?: string | null
  claimForLiberationArea?: number | string | null
  claimForLiberationLastYear?: number | string | null
}

/** Parcels of one kind, in one cadastral area, of which the taxpayer has the same share. */
export interface TaxLandType {
  type: string
  /** Kč for a square metre. */
  landPrice?: number
  /** Per cent. */
  taxRateAD?: number
  /** Kč for a square metre. */
  taxRateEG?: number
  /** The whole tax of building land. */
  coefficientF?: number
  /** The municipality's coefficient, which multiplies the tax of building land. */
  sizeCoefficient?: number
  coownerNumerator?: number
  coownerDenominator?: number
  localCoefficient?: number
  plats: TaxParcel[]
}
export interface TaxCadastralArea {
  c_katuz?: string
  n_katuz?: string
  /** Our list lacks it, so nobody knows its price, its municipality or its tax office. */
  isUnlisted?: boolean
  landTypes: TaxLandType[] | Record<string, TaxLandType>
}
export type LandStructure = TaxCadastralArea[] | Record<string, TaxCadastralArea>

export interface LandTaxFigures {
  totalArea: number
  totalBuiltArea: number
  totalClaimForLiberationArea: number
  totalAreaMinusTotalBuiltArea: number
  taxBaseAD: number
  taxBaseEG: number
  landTax: number
  totalClaimForLiberationPrice: number | string
  totalLandTaxMinusTotalClaimForLiberation: number
  totalLandTaxMinusCoowner: number
  totalLandTax: number
}

export const toNumber = (value: unknown): number => Number.parseFloat(String(value)) || 0
/** To whole crowns or metres; what a binary fraction adds beyond the sixth place doesn't count. */
export const roundedUp = (value: number): number => Math.ceil(Number(value.toFixed(6))) + 0
export const twoDecimals = (value: number): string => (Math.round(Number((value * 100).toFixed(6))) / 100).toFixed(2)

const BY_PRICE = ['A', 'B', 'C', 'D']

function recalculateLandCalculation(
  structure: LandStructure,
  { cadastralAreaIndex, landTypeIndex }: { cadastralAreaIndex: number | string; landTypeIndex: number | string },
): LandTaxFigures {
  const area = (structure as Record<string, TaxCadastralArea>)[cadastralAreaIndex]!
  return landTaxOf((area.landTypes as Record<string, TaxLandType>)[landTypeIndex]!)
}

function landTaxOf(land: TaxLandType): LandTaxFigures {
  const { type, plats, landPrice = 0, taxRateAD = 0, taxRateEG = 0, coefficientF = 0 } = land
  const sum = (key: 'overlay_area' | 'builtArea' | 'claimForLiberationArea') =>
    plats.reduce((total, plat) => total + toNumber(plat[key]), 0)
  const [totalArea, totalBuiltArea, totalClaim] = [sum('overlay_area'), sum('builtArea'), sum('claimForLiberationArea')]
  const taxed = totalArea - totalBuiltArea
  const byPrice = BY_PRICE.includes(type)
  const taxBaseAD = byPrice ? roundedUp(taxed * landPrice) : 0
  const taxBaseEG = byPrice ? 0 : roundedUp(taxed)
  const isBuildingLand = type === 'F'
  const landTax = roundedUp(
    byPrice ? (taxBaseAD * taxRateAD) / 100 : isBuildingLand ? coefficientF : taxBaseEG * taxRateEG,
  )
  const exempt = () => {
    if (byPrice) return (roundedUp(totalClaim * landPrice) * taxRateAD) / 100
    return isBuildingLand ? taxBaseEG && (totalClaim / taxBaseEG) * coefficientF : totalClaim * taxRateEG
  }
  // the exempt part of a rounded tax would leave a crown of land that pays nothing
  const isAllExempt = [totalArea, taxed].some(area => Math.abs(area - totalClaim) < 1e-6)
  const totalClaimForLiberationPrice = isAllExempt ? landTax : twoDecimals(exempt())
  const left = roundedUp(landTax - Number(totalClaimForLiberationPrice))
  const { coownerNumerator = 1, coownerDenominator, localCoefficient } = land
  const ofShare = coownerDenominator ? roundedUp((left * coownerNumerator) / coownerDenominator) : left
  return {
    totalArea,
    totalBuiltArea,
    totalClaimForLiberationArea: totalClaim,
    totalAreaMinusTotalBuiltArea: taxed,
    taxBaseAD,
    taxBaseEG,
    landTax,
    totalClaimForLiberationPrice,
    totalLandTaxMinusTotalClaimForLiberation: left,
    totalLandTaxMinusCoowner: ofShare,
    totalLandTax: localCoefficient ? ofShare * localCoefficient : ofShare,
  }
}

/** The tax of all land of one kind in one cadastral area, step by step as the return shows it. */
export const TaxCalculationHelper = { recalculateLandCalculation }

/** What building land costs in all: its area by the rate and by the municipality's coefficient. */
export function buildingLandTax({ plats, taxRateEG = 0, sizeCoefficient = 1 }: TaxLandType): number {
  const taxed = plats.reduce((total, plat) => total + toNumber(plat.overlay_area) - toNumber(plat.builtArea), 0)
  return roundedUp(taxed) * taxRateEG * sizeCoefficient
}
