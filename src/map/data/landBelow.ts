import { drawnOutline } from '../../fields/data/schemas/drawnOutline.ts'
import { as, method } from '../../platform/data.ts'

/** A field of the farm on which another outline lies. */
export interface LandBelow {
  name: string | undefined
  /** That both have. */
  hectares: number
}

/** The fields on which a new one would lie, the largest part first: their land would count twice. */
export const getLandBelow = method('Orvana_Map_GetLandBelow', {
  args: [drawnOutline()],
  may: 'fields.edit',
  on: 'server',
  gives: as<LandBelow[]>(),
})
