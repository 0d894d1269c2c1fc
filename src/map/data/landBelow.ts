import type { LandBelow } from '../../fields/data/countedTwice.ts'
import { drawnOutline } from '../../fields/data/schemas/drawnOutline.ts'
import { as, date, method, record, text } from '../../platform/data.ts'

/** The fields whose land an outline would count a second time, the largest part first. */
export const getLandBelow = method('Orvana_Map_GetLandBelow', {
  args: [
    drawnOutline(),
    record({
      /** The field whose outline this is to be. */
      field_id: text().optional(),
      /** From when it is to be there. */
      since: date().optional(),
    }).optional(),
  ],
  may: 'fields.edit',
  on: 'reader',
  gives: as<LandBelow[]>(),
})
