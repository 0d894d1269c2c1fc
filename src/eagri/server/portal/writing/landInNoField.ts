import { startOfDay } from '../../../../core/data/dates.ts'
import type { Land } from '../../../../core/data/geometry/shapes.ts'
import { freeLand } from '../../../../fields/data/countedTwice.ts'
import { type Field, Fields } from '../../../../fields/data/fields.ts'
import { storedHectares } from '../../../../fields/data/outlineCheck.ts'
import type { LandArea } from '../../../../fields/data/schemas/fields.ts'
import { alive, overlapping } from '../../../../fields/data/validity.ts'
import { currentCaller, ownedWhere, t } from '../../../../platform/data.ts'
import { EagriLandAreas } from '../../../data/landBlocks.ts'
import { AppLogsModel } from '../../../data/portal/appLogs.ts'
import type { FieldLeft } from '../../../data/portal/leftOut.ts'
import {
  besides,
  isWithin,
  type LandOfBlock,
  onBlocks,
  type OwnBlocks,
  reaches,
  tomorrow,
} from '../../landBlocks/landUnder.ts'
import type { Choices } from '../writing.ts'
import { type MeasuredBlock, nameOfBlock, shortly } from './blockRecord.ts'
import { calledAs, fieldOnPart, outlinesOf } from './partOfBlock.ts'
import { landOf, ownLand } from './whoseLand.ts'

// Land on the farm's blocks that none of its fields has, and what becomes of it where it is newly leased.

/** The farmer has chosen that blocks of this user bring him no new fields. */
export const wantsNoFields = ({ UZIVATEL }: LandArea): boolean =>
  Fields.updateOnlyExisting(UZIVATEL?.IDUZIVATELE ?? '', currentCaller().userId)

const wantsNoneNow = (record: LandArea, { avoidSyncFields }: Choices) => avoidSyncFields || wantsNoFields(record)

/** Of an outline, what is in none of the farm's own fields from tomorrow on. */
export const landInNoField = (outline: Land): Land | undefined =>
  freeLand(outline, outlinesOf(besides(outline, { iddpb: '', customer: false, since: tomorrow() })))

/**
 * Fields that the farmer has ended or archived on a block, and whose place no other has taken. He has decided after the
 * register had given them the block, so their land is no other field's until he or the register says so.
 */
export function endedOn(record: LandArea): Readonly<Field>[] {
  const isOver = { $or: [{ archived: { $ne: null } }, { valid_to: { $ne: null, $lt: tomorrow() } }] }
  const ended = { 'land_area.IDDPB': record.IDDPB, ...landOf(record), joined_into: null, ...isOver }
  const goesOn = ({ _id }: Readonly<Field>) => !!Fields.findOne(ownedWhere({ previous_field_id: _id }))
  return Fields.find(ownedWhere(ended))
    .frozen()
    .filter(field => !goesOn(field) && !isReplaced(field))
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
  return free ? onBlocks(free, blocks, outline) : []
}

/** More than a strip, which is a matter of measuring. */
function pieceInNoField(outline: Land): Land | undefined {
  const free = landInNoField(outline)
  return free && reaches(outline, free) ? free : undefined
}

/** What the farm has on a block since the registry has joined other land to its own, be it strip by strip. */
export function leasedWith(block: MeasuredBlock, before: Land | undefined, choices: Choices): Land | undefined {
  const { record, polygon } = block
  const iddpb = record.IDDPB!
  if (record.customer) return undefined
  // a new block is told to who wants no field on it, unless he has none at all yet
  const isMissed = () => !before && wantsNoneNow(record, choices) && !!Fields.findOne(ownedWhere(ownLand))
  if (!Fields.findFieldsByIddpb(iddpb).count() && !isMissed()) return undefined
  const others = { ...ownLand, 'land_area.IDDPB': { $ne: iddpb } }
  const had = EagriLandAreas.find(ownedWhere(others), { fields: { polygon: 1 } }).frozen()
  const joined = freeLand(polygon, outlinesOf([...had, { polygon: before }]))
  if (joined && reaches(polygon, joined)) return joined
  const grown = before && pieceInNoField(polygon)
  return grown && !pieceInNoField(before) ? grown : undefined
}

/** Leased land that no field of its block has grown to is a field by itself; who wants no new ones is told of it. */
export function makeFieldsOn(leased: Land, blocks: OwnBlocks, choices: Choices, joined: FieldLeft[]): void {
  for (const { record, polygon } of freeOnBlocks(leased, new Date(), blocks)) {
    const name = nameOfBlock(record)
    if (wantsNoneNow(record, choices)) {
      joined.push(shortly({ name, record }, storedHectares(polygon)))
      continue
    }
    const since = startOfDay(record.PLATNOSTOD ?? new Date())
    Fields.insert({ ...calledAs(record, name), ...fieldOnPart(polygon, record, since) })
    AppLogsModel.noteImport(t('eagri.update.log.newField'), record)
  }
}
