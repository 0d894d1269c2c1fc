import { as, method, text } from '../../platform/data.ts'
import { Refusals } from '../../fields/data/refusals.ts'

/** Somebody who farms land, as the public register tells everybody. */
export interface RegistryUser {
  IDUZIVATELE: string
  OBCHODNIJMENO: string
  IC?: string
  /** Names of the cadastral areas where his land lies. */
  districts: string
}

const asking = { may: 'fields.edit', refused: Refusals.signIn, on: 'server' } as const

/** The part of the land registry that is open to everybody: customers' land comes from it, without any account. */
export const PublicLpisApi = {
  search: method('Orvana_PublicLpis_Search', { args: [text().max(200)], ...asking, gives: as<RegistryUser[]>() }),
  /** Hectares and number of the blocks that have come, or -1 when none could. */
  importUserLandAreas: method('Orvana_PublicLpis_ImportUserLandAreas', {
    args: [text().max(100)],
    ...asking,
    gives: as<{ number: number; area: number } | -1>(),
  }),
}
