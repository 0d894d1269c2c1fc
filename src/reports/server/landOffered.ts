/*
 * Lists the fields that can be picked for a report: those with land during the asked period and
 * those already chosen, each with its block as of the period's last day.
 */
import { localInstant } from '../../core/data/dates.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { blockOn } from '../../fields/data/pastLand.ts'
import { landDuring } from '../../fields/data/validity.ts'
import { ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { OfferedLandApi } from '../data/landOffered.ts'
import { periodOf } from '../data/periods.ts'

answer(OfferedLandApi.getLand, ({ chosen, ...asked }) => {
  const { from, to } = periodOf(asked)
  // The last day counts up to its final millisecond, so land that begins on it is included.
  const during = landDuring(localInstant(from), localInstant(to, '23:59:59.999'))
  const fields = { name: 1, valid_to: 1, 'land_area.ZKOD': 1, 'land_area.CTVEREC': 1, former_blocks: 1 } as const
  return Fields.find(ownedWhere({ $and: [{ $or: [during, { _id: { $in: chosen ?? [] } }] }] }), { fields })
    .frozen()
    .map(({ _id, name, valid_to, ...block }) => ({ _id, name, valid_to, land_area: blockOn(block, to) }))
})
