import { union } from '../../../../core/data/geometry/clip.ts'
import { oturf, partsOf, Tangled } from '../../../../core/data/geometry/index.ts'
import type { Land } from '../../../../core/data/geometry/shapes.ts'
import { freeLand, leastTold, widthOfStrip } from '../../../../fields/data/countedTwice.ts'
import { type Field, Fields } from '../../../../fields/data/fields.ts'
import { fieldCorrected } from '../../../../fields/data/hangsOnField.ts'
import { storedHectares } from '../../../../fields/data/outlineCheck.ts'
import { leavingBlock, withPast } from '../../../../fields/data/pastLand.ts'
import type { LandArea, Parcel } from '../../../../fields/data/schemas/fields.ts'
import { boxed, sharedLand } from '../../../../fields/data/sharedLand.ts'
import { MEASURED } from '../../../../fields/data/sizeChange.ts'
import { overlapping } from '../../../../fields/data/validity.ts'
import { ownedWhere, same, t } from '../../../../platform/data.ts'
import {
  besides,
  DRAWN_STRIP_SHARE,
  followsBlock,
  grownOver,
  type LandOfBlock,
  onBlocks,
  type OwnBlocks,
  ownBlocks,
  reaches,
  tomorrow,
} from '../../landBlocks/landUnder.ts'
import type { Choices } from '../writing.ts'
import { hectaresOf, type MeasuredBlock } from './blockRecord.ts'
import { waitingUnder, wholesFor } from './goingOn.ts'
import { endedOn, landInNoField } from './landInNoField.ts'
import { outlinesOf, partOf } from './partOfBlock.ts'
import { ownLand } from './whoseLand.ts'

// Fields that follow their block get its land as the registry measures it; what was drawn by hand stays as it is.

/** A field has what its block gives it now. Says so in the words of the log, if it didn't have that already. */
function follow(field: Field, values: ReturnType<typeof partOf>): string | undefined {
  if (Object.entries(values).every(([key, value]) => same(field[key as keyof typeof values], value))) return undefined
  const { polygon, size: had = 0, parcel } = field
  const isLess = !!polygon && values.size < MEASURED * had
  const whole = isLess ? { polygon, size: had, parcel } : null
  // what it has given away waits for the other block, while the registry says the same of its own
  const isWaiting = !isLess && !!field.whole && same(field.land_area, values.land_area)
  const changed = !isWaiting && { whole, last_update: new Date() }
  Fields.update(field._id, { $set: { ...values, ...leavingBlock(field, values.land_area), ...changed } })
  // land that went to somebody else was there in past seasons, and is no matter of measuring
  if (values.size !== had && !isLess) fieldCorrected({ field, size: values.size })
  return t('eagri.update.log.changedField')
}

interface Measured {
  change?: string | undefined
  /** Fields that have some of the block's land, which stays theirs. */
  taken: readonly Readonly<Partial<Field>>[]
}

/** The one field of a block has all of it, but for what its neighbours have there. */
export function measureWhole(field: Field, block: MeasuredBlock, parcel: Parcel, choices: Choices): Measured {
  const { record, polygon } = block
  const isRedrawn = !!field.polygon && !same(field.polygon, polygon)
  const { taken, strips } = isRedrawn ? othersOn(field.polygon!, block, choices) : { taken: [], strips: [] }
  if (!taken.length) {
    const known = withPast(parcel, field.parcel)
    const change = follow(field, { land_area: record, polygon, size: hectaresOf(record), parcel: known })
    return { taken, ...(change && { change }) }
  }
  // what a neighbour had is a field by itself, as something else grows there
  const left = freeLand(polygon, outlinesOf([...taken, ...strips]))
  const change = left && follow(field, partOf(field, left, record))
  return { taken, change: change ?? t('eagri.update.log.joined', { fields: namesOf(taken) }) }
}

export const namesOf = (fields: readonly Pick<Field, 'name'>[]) =>
  fields.map(({ name }) => name ?? t('fields.list.unnamed')).join(', ')

/**
 * Whose land the field would take over if it followed its block: who has it, had it until now or has yet to pass it on. Of what
 * was drawn by hand `strips` are too small to keep the field from following, but once it is cut they would count twice.
 */
function othersOn(before: Land, { record, polygon }: MeasuredBlock, { registered }: Choices) {
  const beside = besides(polygon, { iddpb: record.IDDPB!, customer: !!record.customer, since: tomorrow() })
  // what follows a block that is gone has none to be measured with
  const isMeasured = (field: Readonly<Field>) =>
    followsBlock(field) && (!registered || registered.has(field.land_area!.IDDPB!))
  const drawn = beside.filter(field => !isMeasured(field))
  const following = beside.filter(isMeasured)
  const waiting = registered ? waitingUnder(before, polygon, registered) : []
  // those will be measured too, these stay where they are
  const hectares = storedHectares(polygon)
  return {
    taken: [
      ...grownOver(before, polygon, [...following, ...wholesFor(record)]),
      ...grownOver(before, polygon, drawn, DRAWN_STRIP_SHARE),
      ...waiting,
    ],
    strips: grownOver(before, polygon, drawn, leastTold(hectares) / hectares),
  }
}

/** Of several fields on a block each keeps what it has there, unless the farmer has drawn it himself. */
export function measurePart(field: Field, record: LandArea): string | undefined {
  const [left] = field.can_update && field.polygon ? onBlocks(field.polygon, ownBlocks([record.IDDPB!])) : []
  return left && follow(field, partOf(field, left.polygon, record))
}

/** Only once all blocks are written has each field given up what is another block's. */
export function* shareStrips(blocks: OwnBlocks): Generator<() => void> {
  for (const block of blocks.values())
    yield () => {
      try {
        shareStripsOf(block)
      } catch (fault) {
        // the log has named it already, as it couldn't be written either
        if (!(fault instanceof Tangled)) throw fault
      }
    }
}

/** What a new measuring has given to a block with several fields, and is in none yet, is in those beside it. */
function shareStripsOf({ record, polygon }: LandOfBlock): void {
  const there = { ...ownLand, 'land_area.IDDPB': record.IDDPB!, ...overlapping(tomorrow()) }
  const fields = Fields.find(ownedWhere(there), { fields: { polygon: 1, can_update: 1 }, sort: { size: -1 } }).frozen()
  const following = fields.filter(({ can_update }) => can_update)
  if (!following.length || following.some(field => same(field.polygon, polygon))) return
  const inNone = landInNoField(polygon)
  const free = inNone && freeLand(inNone, outlinesOf(endedOn(record)))
  if (!free || reaches(polygon, free)) return
  // what lies along a field that the farmer has drawn he may have left out of it, so that is nobody's
  const drawn = fields.filter(({ can_update }) => !can_update)
  for (const strip of partsOf(free))
    for (const { _id, more } of sharesOf(strip, [...drawn, ...following])) {
      const field = Fields.findOne(_id)!
      if (field.can_update) follow(field, partOf(field, union(field.polygon, more), record))
    }
}

/** Corners of a strip are farther from the field than its sides. */
const REACH_IN_WIDTHS = 1.5

/** Which field gets what of a strip: each what lies along it, the last one all that is left. */
function* sharesOf(strip: Land, fields: readonly Readonly<Pick<Field, '_id' | 'polygon'>>[]) {
  const reach = widthOfStrip(strip) * REACH_IN_WIDTHS
  const near = fields.flatMap(({ _id, polygon }) => {
    const reached = polygon && oturf.buffer(polygon, reach, { units: 'meters' })?.geometry
    const beside = reached && sharedLand(boxed(reached), boxed(strip))
    return beside ? [{ _id, beside }] : []
  })
  let left: Land | undefined = strip
  for (const [i, { _id, beside }] of near.entries()) {
    const more: Land | undefined = i === near.length - 1 ? left : left && sharedLand(boxed(left), boxed(beside))
    if (!left || !more) continue
    yield { _id, more }
    left = freeLand(left, [{ polygon: more }])
  }
}
