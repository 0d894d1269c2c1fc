import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'

interface Seed {
  input_type: string
  input_id?: string | undefined
  seed?: { varieties?: FieldCrop['varieties'] } | undefined
}
export interface Sowing {
  inputs?: readonly Seed[] | undefined
}

/** The codes of the crops whose seed a work has sown. */
export const seedsOf = ({ inputs = [] }: Sowing): string[] =>
  inputs.flatMap(input => (input.input_type === 'crop' && input.input_id ? input.input_id : []))

/** Whether a crop was entered as what this seed gives, or as a mixture with that. */
export const isEnteredAs = ({ crop_id, crops }: Readonly<FieldCrop>, seed: string): boolean =>
  crop_id === seed || !!crops?.some(part => part.crop_id === seed)

/** Whether a sowing that names this seed may have been that of the crop. */
export const isSownWith = (crop: Readonly<FieldCrop>, seed: string): boolean =>
  isEnteredAs(crop, seed) || isSameKind(nameOfSeed(seed), crop.crop_name)

export const nameOfSeed = (seed: string): string | undefined => EagriCrops.findOne(seed)?.['lpi:NAZEV']

/** The varieties of a crop as its sowing tells them, else as somebody has entered them with the crop. */
export function varietiesOf(crop: Readonly<FieldCrop>, { inputs = [] }: Sowing = {}): string[] {
  const sown = inputs.filter(({ input_id }) => !!input_id && isSownWith(crop, input_id))
  const named = (varieties: FieldCrop['varieties'] = []) => varieties.flatMap(({ variety }) => variety || [])
  const ofSeed = sown.flatMap(({ seed }) => named(seed?.varieties))
  return ofSeed.length ? [...new Set(ofSeed)] : named(crop.varieties)
}

/** Maize is often sown for grain and written down for silage; winter wheat is no spring wheat. */
export function isSameKind(one = '', other = ''): boolean {
  const kindOf = (name: string) => name.toLowerCase().split(' ', 1)[0]
  const [sown, grown] = [one, other].map(name => /ozim|jarn/i.exec(name)?.[0].toLowerCase())
  return !!one && kindOf(one) === kindOf(other) && (!sown || !grown || sown === grown)
}

/**
 * Days between a sowing and the beginning of its crop's entry: rape of August is entered from January on, and barley of early
 * March from September, where the entry of the wheat that froze there goes on.
 */
export const ENTERED_WITHIN = 200
