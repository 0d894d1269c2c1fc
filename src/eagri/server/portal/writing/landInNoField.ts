import { startOfDay } from '../../../../core/data/dates.ts'
import type { Land } from '../../../../core/data/geometry/shapes.ts'
import { freeLand } from '../../../../fields/data/countedTwice.ts'
import { Fields } from '../../../../fields/data/fields.ts'
import { storedHectares } from '../../../../fields/data/outlineCheck.ts'
import type { LandArea } from '../../../../fields/data/schemas/fields.ts'
import { alive, overlapping } from '../../../../fields/data/validity.ts'
import { currentCaller, ownedWhere, t } from '../../../../platform/data.ts'
import { EagriLandAreas } from '../../../data/landBlocks.ts'
import { AppLogsModel } from '../../../data/portal/appLogs.ts'
import type { FieldLeft } from '../../../data/portal/leftOut.ts'
import { besides, type LandOfBlock, onBlocks, type OwnBlocks, reaches, tomorrow } from '../../landBlocks/landUnder.ts'
import type { Choices } from '../writing.ts'
import { type MeasuredBlock, nameOfBlock, shortly } from './blockRecord.ts'
import { calledAs, fieldOnPart, outlinesOf } from './partOfBlock.ts'
import { ownLand } from './whoseLand.ts'

// Land on the farm's blocks that none of its fields has, and what becomes of it where it is newly leased.

/** The farmer has chosen that blocks of this user bring him no new fields. */
export const wantsNoFields = ({ UZIVATEL }: LandArea): boolean =>
  Fields.updateOnlyExisting(UZIVATEL?.IDUZIVATELE ?? '', currentCaller().userId)

const wantsNoneNow = (record: LandArea, { avoidSyncFields }: Choices) => avoidSyncFields || wantsNoFields(record)

/** Of an outline, what is in none of the farm's own fields from tomorrow on. */
export const landInNoField = (outline: Land): Land | undefined =>
  freeLand(outline, outlinesOf(besides(outline, { iddpb: '', customer: false, since: tomorrow() })))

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
