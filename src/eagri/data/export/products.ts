/*
 * Turns one input of a work into the product that is reported, with the dose per hectare, and
 * collects the reasons why it can't be. Both functions first convert the amount by the hectares of
 * the whole work, then fill the product from the register's entry, with the input's own name to
 * fall back on. A product comes back even with faults, so that it can be shown beside them.
 */
import { Units } from '../../../core/data/units.ts'
import { textTable } from '../../../platform/data.ts'
import { type ActivityInput, fertilizerRow } from '../../../reports/data/fertilizerInputs.ts'
import { organismsOf, purposesOf } from '../../../reports/data/protections.ts'
import type { Fertilizer } from '../codeLists/fertilizers.ts'
import { RHN_GHN01D } from '../codeLists/fertilizerService.ts'
import type { Product } from '../codeLists/protections.ts'
import type { PFFertilizer, PFPlantProtection } from './importerApi.ts'

/** Why a product can't be reported. */
const fault = textTable('eagri.export.product.', [
  'dose',
  'fertilizer',
  'organism',
  'own',
  'protection',
  'sample',
  'unit',
])

/**
 * The faults are finished texts that name the product; an empty list means that it can be
 * reported.
 */
export interface Used<P> {
  product: P
  faults: string[]
}

const yes = (is: boolean) => (is ? 'A' : 'N')
/**
 * Asked of the unit after the conversion: 't/ha' passes, while sacks counted as 'ks' do not.
 */
const isMeasured = (unit: string) => Units.WEIGHT_VALUES.includes(unit) || Units.LIQUID_VALUES.includes(unit)

/** Of a work on so many hectares together, as the record books count it. */
export function usedFertilizer(
  input: ActivityInput,
  hectares: number,
  entry: Fertilizer | undefined,
): Used<PFFertilizer> {
  // 0.8 t on 4 hectares comes back as 0.2 and 't/ha'. A dose that can't be worked out becomes 0,
  // which is a fault below.
  const { dose = 0, dose_unit = input.dose_unit ?? '', rates } = fertilizerRow(input, hectares, entry)
  const name = entry?.NAZ ?? input.input_name ?? ''
  // Elements that the row doesn't give are reported as 0, since the product needs a number for
  // each.
  const { N = 0, P = 0, K = 0, Ca = 0, Mg = 0, S = 0 } = rates
  return {
    product: {
      id: entry?.ID ?? '',
      type: RHN_GHN01D.getMDLabel(entry?.MD ?? '') ?? '',
      name,
      dose,
      unit: dose_unit,
      n: N,
      p: P,
      k: K,
      ca: Ca,
      mg: Mg,
      s: S,
      category_n: RHN_GHN01D.getKAT_NLabel(entry?.KAT_N ?? '') ?? '',
      organic: yes(!!entry?.organic_substance),
    },
    faults: [
      ...(entry ? [] : [fault('fertilizer', { name })]),
      ...(entry?.is_sample ? [fault('sample', { name })] : []),
      ...(dose ? [] : [fault('dose', { name })]),
      ...(isMeasured(dose_unit) ? [] : [fault('unit', { name })]),
    ],
  }
}

export function usedProtection(
  input: ActivityInput,
  hectares: number,
  entry: (Product & { _id: string; user_id?: string | undefined; is_sample?: boolean | undefined }) | undefined,
): Used<PFPlantProtection> {
  // A missing dose is taken as 0 and ends as the fault `dose`, the same as a written zero.
  const { dose, dose_unit } = Units.transformToRelative(input.dose ?? 0, input.dose_unit ?? '', hectares)
  const name = entry?.OJP ?? input.input_name ?? ''
  const approved = organismsOf(entry)
  // More than one organism means that nobody has said which was meant, and none at all is as bad:
  // both leave the fields empty and add the fault `organism`.
  const [organism, ...others] = purposesOf(input, approved)
  // Being approved is not asked for here; it decides only whether `target_organism_id` is filled.
  const isKnown = !!organism && !others.length
  return {
    product: {
      id: entry && !entry.user_id ? entry._id : '',
      name,
      dose,
      unit: dose_unit,
      target_organism: isKnown ? organism : '',
      // the register knows organisms by their names
      target_organism_id: isKnown && approved.includes(organism) ? organism : '',
      // unless somebody says otherwise; the form shows it so
      efficient: yes(input.protection?.is_efficient !== false),
    },
    faults: [
      ...(entry ? (entry.user_id ? [fault('own', { name })] : []) : [fault('protection', { name })]),
      ...(entry?.is_sample ? [fault('sample', { name })] : []),
      ...(dose ? [] : [fault('dose', { name })]),
      ...(isMeasured(dose_unit) ? [] : [fault('unit', { name })]),
      ...(isKnown ? [] : [fault('organism', { name })]),
    ],
  }
}
