import { as, method, text } from '../../../platform/data.ts'
import { EntryRefusals, type Option } from './entries.ts'
import type { Fertilizer } from './fertilizers.ts'
import type { Product } from './protections.ts'

const reading = { may: 'signedIn', refused: EntryRefusals.search, on: 'server' } as const

/** What the record of a work done asks the registers: whole entries are too large to send them all. */
export const RegisterLookUps = {
  getFertilizer: method('Orvana_EagriNG_GetFertilizerById', {
    args: [text().max(100)],
    ...reading,
    gives: as<Fertilizer | undefined>(),
  }),
  getPlantsProtection: method('Orvana_Eagri_GetPlantsProtection', {
    args: [text().max(100)],
    ...reading,
    gives: as<(Product & { _id: string }) | undefined>(),
  }),
  /** Everything that some product is approved against, by name. */
  getHarmfulOrganismsOptions: method('Orvana_Eagri_GetHarmfulOrganismsOptions', {
    args: [],
    ...reading,
    gives: as<Option[]>(),
  }),
}
