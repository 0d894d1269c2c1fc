import type { Land } from '../../../../core/data/geometry/shapes.ts'
import { freeLand } from '../../../../fields/data/countedTwice.ts'
import { successorsOf } from '../../../../fields/data/endedFields.ts'
import { type Field, Fields } from '../../../../fields/data/fields.ts'
import type { LandArea } from '../../../../fields/data/schemas/fields.ts'
import { alive, overlapping } from '../../../../fields/data/validity.ts'
import { currentCaller, ownedWhere } from '../../../../platform/data.ts'
import {
  besides,
  isWithin,
  type LandOfBlock,
  onBlocks,
  type OwnBlocks,
  reaches,
  tomorrow,
} from '../../landBlocks/landUnder.ts'
import { outlinesOf } from './partOfBlock.ts'
import { landOf, ownLand } from './whoseLand.ts'

// Land on the farm's blocks that none of its fields has, and fields that the farmer has given up there.

/** The farmer has chosen that blocks of this user bring him no new fields. */
export const wantsNoFields = ({ UZIVATEL }: LandArea): boolean =>
  Fields.updateOnlyExisting(UZIVATEL?.IDUZIVATELE ?? '', currentCaller().userId)

/** Of an outline, what is in none of the farm's own fields from tomorrow on. */
export const landInNoField = (outline: Land): Land | undefined =>
  freeLand(outline, outlinesOf(besides(outline, { iddpb: '', customer: false, since: tomorrow() })))

/**
 * Fields that the farmer has ended or archived on a block, and whose place no other has taken. He has decided after the
 * register had given them the block, so their land is no other field's until he or the register says so.
 */
export function endedOn(record: LandArea): Readonly<Field>[] {
  const isOver = { $or: [{ archived: { $ne: null } }, { valid_to: { $ne: null, $lt: tomorrow() } }] }
  // one that was drawn by hand may name no block
  const ended = { 'land_area.IDDPB': { $in: [record.IDDPB!, null] }, ...landOf(record), ...isOver }
  return Fields.find(ownedWhere(ended))
    .frozen()
    .filter(field => !successorsOf(field).length && !isReplaced(field))
}

/** Fields of an outline that the farmer has drawn anew since then, or divided: what these have left to none he has given up. */
export function redrawnOn(outline: Land, since: Date): Readonly<Field>[] {
  // he may have told it weeks later
  return Fields.find(ownedWhere({ ...ownLand, valid_to: { $ne: null } }))
    .frozen()
    .filter(({ polygon }) => polygon && reaches(outline, polygon))
    .filter(field => successorsOf(field).some(({ created }) => created >= since))
}

/** Whether a field has been made since on the land of one that is over; it may have less of that by now. */
function isReplaced({ polygon: land, valid_to, archived, land_area }: Readonly<Field>): boolean {
  const since = new Date(Number(valid_to ?? archived) + 1)
  const later = land ? besides(land, { iddpb: '', customer: !!land_area?.customer, since }) : []
  return later.some(({ polygon }) => isWithin(polygon!, land!) || isWithin(land!, polygon!))
}

/** Of an outline, what is in no field at an instant, by the blocks that have it now. */
export function freeOnBlocks(outline: Land, at: Date, blocks: OwnBlocks): LandOfBlock[] {
  // a field that has ended at this very instant is over
  const others = Fields.find(ownedWhere({ ...alive, ...overlapping(new Date(at.getTime() + 1)) })).frozen()
  const free = freeLand(outline, outlinesOf(others))
  const pieces = free ? onBlocks(free, blocks, outline) : []
  return pieces.flatMap(({ record, polygon }, i) => {
    // a block that couldn't be loaded has land still that its neighbour has by now
    const before = pieces.slice(0, i).filter(other => reaches(polygon, other.polygon))
    const left = freeLand(polygon, outlinesOf(before))
    return left && (left === polygon || reaches(outline, left)) ? [{ record, polygon: left }] : []
  })
}
