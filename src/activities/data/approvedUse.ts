import { asList } from '../../core/data/registry.ts'
import type { Decision, Product } from '../../eagri/data/codeLists/protections.ts'

/** What stands on the label of a product; the register also keeps entries that say that there is nothing. */
export const labelsOf = ({ UDAJE }: Decision) => asList(UDAJE).filter(({ VYZNAM }) => VYZNAM !== 'Bez označení')

interface RegisteredCrop {
  'lpi:ID'?: string
  'lpi:IDSKUPPLODIN'?: string
}

/** Whether a product may be used in a crop. What the register says nothing of counts as allowed. */
export function isPORapplicable(product: Product | null | undefined, crop: RegisteredCrop | null | undefined): boolean {
  const decisions = asList(product?.ROZHODNUTI)
  if (!crop || !decisions.length) return true
  const crops = decisions.flatMap(({ POUZITI }) => asList(POUZITI)).flatMap(({ PLODINY }) => asList(PLODINY))
  if (!crops.length) return true
  return crops.some(({ TYP, KOD }) => KOD === (TYP === 'PL' ? crop['lpi:ID'] : crop['lpi:IDSKUPPLODIN']))
}
