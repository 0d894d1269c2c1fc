import { same, t } from '../../../platform/data.ts'
import { type Field, Fields } from '../../../fields/data/fields.ts'
import { MEASURED } from '../../../fields/data/sizeChange.ts'
import { EagriLandAreas } from '../../data/landBlocks.ts'
import { AppLogsModel } from '../../data/portal/appLogs.ts'
import { type FieldLeft, hasLess, type KeptBlock, type LeftOut, type LostField } from '../../data/portal/leftOut.ts'
import { followsBlock, hadBefore, isWithin, ownBlocks } from '../landBlocks/landUnder.ts'
import type { PortalBlock } from './portal.ts'
import { fieldShortly, followNewId, isLeasedAnew, mustBeMeasured, shortly, writeRecord } from './writing/blockRecord.ts'
import { writeCrops } from './writing/declaredCrops.ts'
import { putOnBlocks, takeAgain, writeFields } from './writing/fieldsOfBlock.ts'
import { goOnFromEnded, goOnFromWholes, wholesFor } from './writing/goingOn.ts'
import { withKnown, withVersions } from './writing/knownBefore.ts'
import { bringInLeased, keepLeased } from './writing/leasedLand.ts'
import { archiveLostBlocks, registeredNow, registryUserOf } from './writing/lostBlocks.ts'
import { fieldsOfLostBlocks, fieldsWithLess, hasOtherFirms } from './writing/lostFields.ts'
import { keepLost } from './writing/lostLand.ts'
import { shareStrips } from './writing/measuring.ts'
import { changeHands } from './writing/whoseLand.ts'

// How a farm's land becomes what the land registry says of it. Of each piece holds who has decided last: what the farmer has
// ended, archived or sown himself stays so until the registry changes that very land.
//
// Each block by itself, in `writeBlock`:
// 1. The farm's copy of the block is as the registry has it, under a new number too (blockRecord, knownBefore).
// 2. Fields on its land are put on it, as the farm's own or a customer's (whoseLand). Without any it gets a new one
//    (fieldsOfBlock).
// 3. Fields that follow the block have the land that it has now (measuring).
// 4. What was declared grows there (declaredCrops).
//
// What one block gives to another shows only when both are written. So after the last one, in `afterLastBlock`:
// 5. A field that has given land away ends as it was, and all parts of it go on from there (goingOn).
// 6. Newly leased land becomes fields (leasedLand).
// 7. Blocks that the farm no longer has leave its list (lostBlocks).
// 8. Fields that the farmer has ended, as their blocks were divided, pass on what grows there (goingOn).
// 9. Each field is on the block that has its land now (fieldsOfBlock), with the strips beside it that a new measuring has
//    left in no field (measuring).
// 10. The farmer is told of fields on lost blocks, and of those that have less land (lostFields).
//
// What these steps have to do is read from what is stored: a field that has given land away knows its `whole`, a block the land
// that was `leased`. So the next update makes good what one has left that was broken off, lacked a block, left the fields as they
// are, or was that of another firm of the farm.

export interface Choices {
  /** Leaves the farm's fields as they are, and with them their crops. */
  avoidSyncFields?: boolean | undefined
  avoidSyncCrops?: boolean | undefined
  /** Somebody asks for this land by name: what he had archived of it comes back, and it is whose he says. */
  asked?: boolean | undefined
  /** All blocks that the farm has in the registry now; a field on another one has lost its block. */
  registered?: ReadonlySet<string> | undefined
}

interface WrittenBlock {
  /** A field of another block has the land, which may be smaller once that block has been written too. */
  mayBeFreed: boolean
  /** The block, if it is new and has no field of its own, as the farm has its land in others. */
  kept: KeptBlock | undefined
  /** Its field is new, and so is the land: no field that has ended had it. */
  isAdded: boolean
  /** Fields that have more of the user's land than before, by more than measuring. */
  more: readonly FieldLeft[]
}

/** What the registry says of a block, with what the farm knew of it before. */
function withFormer(given: PortalBlock, { asked, registered }: Choices) {
  const polygon = mustBeMeasured(given.record)
  followNewId(given, polygon, registered)
  const before = EagriLandAreas.findEagriLandAreaByIDDPB(given.record.IDDPB!)
  const block = {
    // only the public register is asked for land by name
    ...(asked ? withKnown(given, before) : withVersions(given, before)),
    polygon,
    since: given.record.PLATNOSTOD,
    sinceBefore: before?.land_area?.PLATNOSTOD,
    isLeasedAnew: isLeasedAnew(polygon, before),
    lost: before?.archived ?? before?.leased?.lost,
  }
  return { block, before }
}

/** Brings the farm's copy of a block, its fields and their crops to what the registry says. What is so already stays. */
export function writeBlock(given: PortalBlock, choices: Choices = {}): WrittenBlock {
  const { avoidSyncFields, avoidSyncCrops, asked } = choices
  const { block, before } = withFormer(given, choices)
  const { polygon } = block

  const recorded = writeRecord(block, before)
  keepLost(block, before)
  if (asked) takeAgain(block)
  const handed = avoidSyncFields ? [] : changeHands(block)
  const fields = avoidSyncFields ? { change: '' } : writeFields(block, choices)
  const { field, taken = [], parts = [], isMade = false } = fields
  const places = avoidSyncCrops ? [] : field ? [field] : parts
  const sown = new Set(places.map(place => writeCrops(place, given.crops ?? [], !field && !followsBlock(place))))
  const now = field && Fields.findOne(field._id)
  const hasAll = !!now && same(now.polygon, polygon)
  const isNew = !before || !!before.archived || !same(before.polygon, polygon)
  const mayBeFreed = taken.some(followsBlock)
  // a field that names a block has got its land from the registry, whoever has drawn it since
  const isInOthers = taken.some(({ land_area }) => !!land_area?.IDDPB)
  const isLeased = isNew && !hasAll && !block.record.customer && keepLeased(block, before, choices, isInOthers)

  const isGrown = !!now && (field.size ?? 0) < MEASURED * (now.size ?? 0)
  const changes = [recorded, handed.length ? t('eagri.update.log.changedHands') : '', fields.change, ...sown]
    .filter(Boolean)
    .join(', ')
  AppLogsModel.noteImport(changes || t('eagri.update.log.unchanged'), block.record)
  return {
    mayBeFreed,
    kept: !before && !field && taken.length && !mayBeFreed && !isLeased ? keptIn(taken, block) : undefined,
    isAdded: isMade && !hadBefore(field!) && !isOfWhole(field!),
    more: isGrown ? [fieldShortly(now)] : handed,
  }
}

/** Whether another field has given the land away just now, which ends as it was only after the last block. */
const isOfWhole = ({ polygon, land_area = {} }: Field): boolean =>
  !!polygon && wholesFor(land_area).some(whole => !!whole.polygon && isWithin(polygon, whole.polygon))

const keptIn = (fields: readonly Readonly<Partial<Field>>[], block: PortalBlock): KeptBlock => ({
  ...shortly(block),
  fields: fields.map(({ _id = '', name = t('fields.list.unnamed') }) => ({ _id, name })),
})

/** What has been found while the blocks were written, one by one. */
export interface WrittenLand {
  /** Of the blocks; some are written twice. */
  ids: string[]
  began: number
  leftOut: LeftOut
}

/** Each step is a transaction of its own; what was done before a restart is found done. */
export function* afterLastBlock(land: WrittenLand, choices: Choices): Generator<() => void> {
  const { ids, leftOut } = land
  const began = new Date(land.began)
  const blocks = ownBlocks(registeredNow(ids))
  const [joined, less, lost]: [FieldLeft[], FieldLeft[], LostField[]] = [[], [], []]

  if (!choices.avoidSyncFields) yield* goOnFromWholes(blocks)
  yield* bringInLeased(blocks, choices, joined)
  // one that has not been read may be a block that the farm knows by an earlier id
  if (!leftOut.missing) {
    const registryUser = registryUserOf(ids)
    if (registryUser) yield* archiveLostBlocks(ids, registryUser)
    if (!choices.avoidSyncFields) {
      yield* goOnFromEnded(blocks, began)
      yield* putOnBlocks(blocks)
      yield* shareStrips(blocks)
      if (registryUser) yield* fieldsOfLostBlocks(blocks, lost)
    }
  }

  const areAllRead = !leftOut.missing && !leftOut.blocks && !leftOut.unbounded && !hasOtherFirms()
  if (!choices.avoidSyncFields) yield* fieldsWithLess(blocks, began, less, areAllRead)

  if (joined.length) leftOut.joined = joined
  if (less.length) leftOut.less = less
  if ((less.length || lost.some(hasLess)) && hasOtherFirms()) leftOut.hasOtherFirms = true
  if (!lost.length) return
  leftOut.lost = lost
  // of these he is told on which blocks they lie now
  const isTold = ({ _id }: { _id: string }) => lost.some(each => each.field === _id && !hasLess(each))
  const kept = leftOut.kept?.filter(({ fields = [] }) => !fields.every(isTold))
  if (kept?.length) leftOut.kept = kept
  else delete leftOut.kept
}
