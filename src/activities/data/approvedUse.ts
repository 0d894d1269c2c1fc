import { asList } from '../../core/data/registry.ts'
import { Units } from '../../core/data/units.ts'
import {
  type ApprovedUse,
  type Decision,
  EagriPlantsProtections,
  type Product,
} from '../../eagri/data/codeLists/protections.ts'
import { latinise } from '../../platform/data.ts'
import { organismsOf } from '../../reports/data/protections.ts'

/** What stands on the label of a product; the register also keeps entries that say that there is nothing. */
export const labelsOf = ({ UDAJE }: Decision) => asList(UDAJE).filter(({ VYZNAM }) => VYZNAM !== 'Bez označení')

interface RegisteredCrop {
  'lpi:ID'?: string
  'lpi:IDSKUPPLODIN'?: string
  'lpi:NAZEV'?: string
}

/** Land on which any field crop may stand, has stood or is about to: "orná půda", "strniště", "před setím". */
const ANY_FIELD = /\b(orna pud|orne pud|strnis|polni plodin|vsechny plodin|pred (za)?set|pred vysev|pred vysadb)/

/**
 * Whether a use without codes may be meant for the crop. The register has codes for crops alone: arable land and stubble
 * stand there in words, but so do woods and parks.
 */
function isInWordsFor({ PLODINA }: ApprovedUse, crop: RegisteredCrop): boolean {
  const said = latinise(PLODINA ?? '')
  const [name = ''] = latinise(crop['lpi:NAZEV'] ?? '').split(' ')
  return ANY_FIELD.test(said) || (!!name && said.split(/[^a-z]+/).includes(name))
}

/** Whether a product may be used in a crop. What the register says nothing of counts as allowed. */
export function isPORapplicable(product: Product | null | undefined, crop: RegisteredCrop | null | undefined): boolean {
  const uses = asList(product?.ROZHODNUTI).flatMap(({ POUZITI }) => asList(POUZITI))
  if (!crop || !uses.some(({ PLODINY }) => asList(PLODINY).length)) return true
  return uses.some(use => {
    const coded = asList(use.PLODINY)
    return coded.length ? coded.some(isOf(crop)) : isInWordsFor(use, crop)
  })
}

const isOf =
  (crop: RegisteredCrop) =>
  ({ TYP, KOD }: { TYP: string; KOD: string }): boolean =>
    KOD === (TYP === 'PL' ? crop['lpi:ID'] : crop['lpi:IDSKUPPLODIN'])

/** What a work notes of why a product was used: all that it is approved against, and which of that it was. */
export function purposeOf(product: Product, chosen?: string | null) {
  const [only, ...others] = organismsOf(product)
  return {
    reason: EagriPlantsProtections.extractTargetOrganism(product),
    // where it is approved against one thing nobody has to say so
    targetOrganism: chosen || (only && !others.length ? only : null),
  }
}

/** "0,6-0,8 l/ha" */
const DOSE = /^\s*(?:\d+(?:[.,]\d+)?\s*[-–]\s*)?(\d+(?:[.,]\d+)?)\s*(ml|l|kg|g)\s*\/\s*ha\s*$/i

/**
 * The most that the register approves for a hectare of these crops, in the unit asked for. Nothing where any of the uses
 * that may be meant gives its dose in other words, or in a unit that can't be turned into this one.
 */
export function highestDose(
  product: Product | null | undefined,
  crops: readonly (RegisteredCrop | undefined)[],
  unit: string | null | undefined,
): number | undefined {
  if (!unit?.endsWith('/ha')) return undefined
  const uses = asList(product?.ROZHODNUTI).flatMap(({ POUZITI }) => asList(POUZITI))
  const approved = uses.filter(({ PLODINY }) => {
    const named = asList(PLODINY)
    // of a crop that the farm has added itself the register knows nothing: any use may be meant
    return !named.length || !crops.length || crops.some(crop => !crop?.['lpi:IDSKUPPLODIN'] || named.some(isOf(crop)))
  })
  const doses = (approved.length ? approved : uses).map(({ DAVKA }) => {
    const [, amount = '', written = ''] = DOSE.exec(DAVKA ?? '') ?? []
    return amount ? Units.convert(`${written.toLowerCase()}/ha`, unit, Number(amount.replace(',', '.'))) : undefined
  })
  const known = doses.filter(dose => dose !== undefined)
  return known.length && known.length === doses.length ? Math.max(...known) : undefined
}
