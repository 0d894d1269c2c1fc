/*
 * Answers what stands on one land block on a given day: the fields listed there, those that begin
 * later, and current fields that takenOnBlock finds on its outline. Code and square come from the
 * block, or else from a field that names it.
 */
import { transformFieldByDate } from '../../core/data/landBlocks.ts'
import { EagriLandAreas } from '../../eagri/data/landBlocks.ts'
import { ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { takenOnBlock } from '../data/countedTwice.ts'
import { Fields } from '../data/fields.ts'
import { getFieldsByIddpb, listedOnBlock, momentOf } from '../data/fieldsOnBlock.ts'
import type { LandArea } from '../data/schemas/fields.ts'
import { alive, currentLand } from '../data/validity.ts'

answer(getFieldsByIddpb, (iddpb, asked) => {
  const day = momentOf(asked)
  const found = EagriLandAreas.findEagriLandAreaByIDDPB(iddpb)
  const block = found && (transformFieldByDate(found as object, day) as { land_area: LandArea })
  const fields = listedOnBlock(iddpb, day)
  const begins = { 'land_area.IDDPB': iddpb, valid_from: { $gt: day } }
  const later = Fields.find(ownedWhere({ ...alive, ...begins }), { sort: { valid_from: 1, name: 1 } }).map(
    ({ _id, name = '', size = 0, valid_from }) => ({ _id, name, size, valid_from }),
  )
  // Sizes of 6 and 4 on a block with VYMERA 10 give 10 >= 10, so the search for taken land is
  // skipped. Without a block Number(undefined) is NaN and the comparison false.
  const isFull = fields.reduce((sum, { size }) => sum + size, 0) >= Number(block?.land_area.VYMERA)
  // An entry without an _id becomes an empty list here and drops out of the set.
  const own = new Set(fields.flatMap(({ _id }) => _id ?? []))
  // one whose end is planned makes way for what comes then
  const staying = { $and: [currentLand(day)], valid_to: null }
  const taken =
    found?.polygon && !isFull
      ? takenOnBlock(found.polygon, own, Fields.find(staying, { fields: { name: 1, size: 1, polygon: 1 } }).frozen())
      : []
  // an imported field names its block, whether the farm has loaded that or not
  const { ZKOD = '', CTVEREC = '' } = (block ?? Fields.findFieldByIDDPB(iddpb))?.land_area ?? {}
  const eagriLandArea = block && { land_area: block.land_area }
  return { code: ZKOD, square: CTVEREC, fields, later, taken, ...(eagriLandArea && { eagriLandArea }) }
})
