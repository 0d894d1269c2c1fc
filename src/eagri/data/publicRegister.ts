import { as, flag, method, text } from '../../platform/data.ts'
import { Refusals } from '../../fields/data/refusals.ts'
import type { LostField } from './portal/leftOut.ts'

/** Somebody who farms land, as the public register tells everybody. */
export interface RegistryUser {
  IDUZIVATELE: string
  OBCHODNIJMENO: string
  IC?: string
  /** Names of the cadastral areas where his land lies. */
  districts: string
  /** The farm itself, by its number or by the land that it has already. */
  isOwn?: boolean
}

export interface LoadedLand {
  number: number
  area: number
  leftOut: number
  isPartial: boolean
  typed?: string
  lost?: LostField[]
}

const asking = { may: 'fields.edit', refused: Refusals.signIn, on: 'server' } as const

/** The part of the land registry that is open to everybody: land comes from it without any account. */
export const PublicLpisApi = {
  search: method('Orvana_PublicLpis_Search', { args: [text().max(200)], ...asking, gives: as<RegistryUser[]>() }),
  /**
   * Hectares and number of the blocks that have come, and of those whose outline is no field; -1 when none could. In part
   * when the register could not say what lies elsewhere. They are a customer's unless somebody says that they are the
   * farm's own. Fields without an outline are named, as they may be the same land, and so are those whose land it has lost.
   */
  importUserLandAreas: method('Orvana_PublicLpis_ImportUserLandAreas', {
    args: [text().max(100), flag().optional()],
    ...asking,
    gives: as<LoadedLand | -1>(),
  }),
}
