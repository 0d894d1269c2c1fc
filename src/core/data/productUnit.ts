import { asList, type OneOrMany } from './registry.ts'
import { Units } from './units.ts'

// In what a product is dosed and kept. Works, stores and record books all ask here, or one would print litres of what
// another weighs.

type Share = number | null | undefined

/** What the register of fertilisers says of one. */
export interface FertilizerContents {
  CH_N?: Share
  CH_P?: Share
  CH_K?: Share
  CH_CA?: Share
  organic_substance?: Share
  /** "H" is measured by weight, "O" by volume. */
  TYP_MJ?: string | null | undefined
}

interface Decision {
  POUZITI?: OneOrMany<{ DAVKA?: string | null }>
  UL?: OneOrMany<{ MJ?: string | null }>
}
/** What the register of plant protection says of a product. */
export interface ProtectionProduct {
  OJP?: string | null | undefined
  ROZHODNUTI?: OneOrMany<Decision>
}

/** What people mean who write "30" for manure, "2" for lime, and "200" for saltpetre. */
export function fertilizerDoseUnit(fertilizer: FertilizerContents): string {
  const { CH_N, CH_P, CH_K, CH_CA, organic_substance, TYP_MJ } = fertilizer
  const isLime = !!CH_CA && !CH_N && !CH_P && !CH_K
  if (organic_substance || isLime) return Units.T_HA.value
  return TYP_MJ === 'O' ? Units.L_HA.value : Units.KG_HA.value
}

const DOSE = /\d\s*(ml|l|kg|g)\s*\/\s*ha\b/i
/** Codes of formulations at the end of a product's name: "Glyfosát 360 SL". */
const LIQUID = /\b(AL|CS|DC|EC|EO|ES|EW|FS|LS|ME|OD|SC|SE|SL|SO|UL|ZC|ZE|ZW)\b/
const SOLID = /\b(CB|DP|DS|FG|GB|GR|MG|PA|RB|SG|SP|ST|WG|WP|WS|WT)\b/

/**
 * From the approved dose, then from what the active substance is contained in, then from the formulation in the name.
 * Nothing for a product of which none of these is known.
 */
export function protectionDoseUnit({ OJP, ROZHODNUTI }: ProtectionProduct): string | undefined {
  // the last decision counts
  const { POUZITI, UL } = asList(ROZHODNUTI).at(-1) ?? {}
  const doses = asList(POUZITI).flatMap(({ DAVKA }) => DOSE.exec(DAVKA ?? '')?.[1] ?? [])
  if (doses[0]) return `${doses[0].toLowerCase()}/ha`
  const contained = asList(UL).map(({ MJ }) => MJ?.replaceAll(' ', '').toLowerCase() ?? '')
  if (contained.some(unit => unit.endsWith('/l'))) return Units.L_HA.value
  if (contained.some(unit => unit.endsWith('/kg'))) return Units.KG_HA.value
  if (LIQUID.test(OJP ?? '')) return Units.L_HA.value
  return SOLID.test(OJP ?? '') ? Units.KG_HA.value : undefined
}

/** "90 000" are seeds of maize, not kilograms. Most other seed is weighed. */
export const seedDoseUnit = (crop: string | null | undefined): string | undefined =>
  /^(kukuřice|slunečnice)/i.test(crop ?? '') ? 'ks/ha' : undefined

/** Twenty grams go on a hectare, and a kilogram stands on the shelf. */
export function keptUnit(doseUnit: string): string {
  const unit = Units.getAbsoluteUnit(doseUnit)
  if (unit === Units.G.value) return Units.KG.value
  return unit === Units.ML.value ? Units.L.value : unit
}

/**
 * An amount or dose in the unit that its card is kept in. Between weight and volume by the product's density, in kilograms
 * a litre; nothing where that isn't known.
 */
export function inKeptUnit(from: string, kept: string, value: number, area?: number, density?: Share) {
  const converted = Units.convert(from, kept, value, area)
  if (converted !== undefined || !density || density < 0) return converted
  const { dose, dose_unit } = Units.transformToAbsolute(value, from, area)
  const kilograms = Units.absoluteUnitConversion(dose_unit, Units.KG.value, dose)
  if (kilograms !== undefined) return Units.absoluteUnitConversion(Units.L.value, kept, kilograms / density)
  const litres = Units.absoluteUnitConversion(dose_unit, Units.L.value, dose)
  return litres === undefined ? undefined : Units.absoluteUnitConversion(Units.KG.value, kept, litres * density)
}
