import { startOfDay } from '../../../../core/data/dates.ts'
import { union } from '../../../../core/data/geometry/clip.ts'
import type { Land } from '../../../../core/data/geometry/shapes.ts'
import { freeLand } from '../../../../fields/data/countedTwice.ts'
import { Fields } from '../../../../fields/data/fields.ts'
import { storedHectares } from '../../../../fields/data/outlineCheck.ts'
import type { LandArea } from '../../../../fields/data/schemas/fields.ts'
import { ownedWhere, t } from '../../../../platform/data.ts'
import { EagriLandAreas, type LandBlock } from '../../../data/landBlocks.ts'
import { AppLogsModel } from '../../../data/portal/appLogs.ts'
import type { FieldLeft } from '../../../data/portal/leftOut.ts'
import type { LeasedLand } from '../../../data/schemas/landBlocks.ts'
import { landUnder, type OwnBlocks, reaches } from '../../landBlocks/landUnder.ts'
import type { Choices } from '../writing.ts'
import { type MeasuredBlock, nameOfBlock, shortly } from './blockRecord.ts'
import { writeCrops } from './declaredCrops.ts'
import { wholesFor } from './goingOn.ts'
import { endedOn, freeOnBlocks, landInNoField, wantsNoFields } from './landInNoField.ts'
import { calledAs, fieldOnPart, outlinesOf } from './partOfBlock.ts'
import { isLately, ownLand } from './whoseLand.ts'

// Land that the farm hadn't before is remembered with its block until an update has brought it into fields.

const wantsNoneNow = (record: LandArea, { avoidSyncFields }: Choices) => avoidSyncFields || wantsNoFields(record)

/** More than a strip, which is a matter of measuring. */
function pieceInNoField(outline: Land): Land | undefined {
  const free = landInNoField(outline)
  return free && reaches(outline, free) ? free : undefined
}

/** What the farm has on a block since the registry has joined other land to its own, be it strip by strip. */
function leasedWith(
  { record, polygon, lost }: MeasuredBlock,
  before: Land | undefined,
  choices: Choices,
  isInOthers: boolean,
): Land | undefined {
  const iddpb = record.IDDPB!
  // a new block is told to who wants no field on it, unless he has none at all yet
  const isMissed = () => wantsNoneNow(record, choices) && !!Fields.findOne(ownedWhere(ownLand))
  if (!before && !lost && !isInOthers && !Fields.findFieldsByIddpb(iddpb).count() && !isMissed()) return undefined
  const others = { ...ownLand, 'land_area.IDDPB': { $ne: iddpb } }
  const known = EagriLandAreas.find(ownedWhere(others), { fields: { polygon: 1, lost: 1 } }).frozen()
  // what another block has just lost came from there
  const had = known.flatMap(({ polygon, lost }) => [{ polygon }, ...(lost && isLately(lost.at) ? [lost] : [])])
  const joined = freeLand(polygon, outlinesOf([...had, ...wholesFor(record), { polygon: before }]))
  if (joined && reaches(polygon, joined)) return joined
  const grown = before && pieceInNoField(polygon)
  return grown && !pieceInNoField(before) ? grown : undefined
}

/**
 * Remembers newly leased land, as it becomes fields only after the last block, maybe of a later update, and says whether there
 * is any. The rest of the block may be in fields of others.
 */
export function keepLeased(
  block: MeasuredBlock,
  before: LandBlock | undefined,
  choices: Choices,
  isInOthers: boolean,
): boolean {
  const joined = leasedWith(block, before?.archived ? undefined : before?.polygon, choices, isInOthers)
  if (!joined) return false
  const earlier = before?.leased?.polygon
  const { crops = [], lost } = block
  const leased = { polygon: earlier ? union(earlier, joined) : joined, crops, ...(lost && { lost }) }
  EagriLandAreas.update(ownedWhere({ 'land_area.IDDPB': block.record.IDDPB! }), { $set: { leased } })
  return true
}

/** Whoever wants no fields now may want them with the next update. */
export function* bringInLeased(blocks: OwnBlocks, choices: Choices, joined: FieldLeft[]): Generator<() => void> {
  const waiting = ownedWhere({ ...ownLand, leased: { $ne: null } })
  for (const { _id, leased } of EagriLandAreas.find(waiting, { fields: { leased: 1 } }).fetch())
    yield () => {
      if (!leased!.isTold || !choices.avoidSyncFields) makeFieldsOn(leased!, blocks, choices, joined)
      EagriLandAreas.update(_id, { $set: { leased: choices.avoidSyncFields ? { ...leased!, isTold: true } : null } })
    }
}

/** Leased land that no field of its block has grown to is a field by itself; who wants no new ones is told of it. */
function makeFieldsOn(leased: LeasedLand, blocks: OwnBlocks, choices: Choices, joined: FieldLeft[]): void {
  for (const { record, polygon: free } of freeOnBlocks(leased.polygon, new Date(), blocks)) {
    const began = startOfDay(record.PLATNOSTOD ?? new Date())
    const polygon = freeLand(
      free,
      outlinesOf(endedOn(record).filter(({ valid_to, archived }) => (valid_to ?? archived)! > began)),
    )
    if (!polygon || !reaches(free, polygon)) continue
    const name = nameOfBlock(record)
    if (wantsNoneNow(record, choices)) {
      joined.push(shortly({ name, record }, storedHectares(polygon)))
      continue
    }
    // a field may have had the land for some days after the register gave it to this block
    const since = landUnder(polygon, { iddpb: '', customer: false, since: began }).free
    const made = Fields.insert({ ...calledAs(record, name), ...fieldOnPart(polygon, record, since) })
    if (!choices.avoidSyncCrops) writeCrops(Fields.findOne(made)!, leased.crops ?? [])
    AppLogsModel.noteImport(t('eagri.update.log.newField'), record)
  }
}
