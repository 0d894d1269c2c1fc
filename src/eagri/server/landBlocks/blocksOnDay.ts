import { Tangled } from '../../../core/data/geometry/clip.ts'
import { type Day, dayOf, endOfDay, startOfDay } from '../../../core/data/dates.ts'
import { validOn } from '../../../core/data/registry.ts'
import { storedHectares } from '../../../fields/data/outlineCheck.ts'
import { type BoxedLand, boxed, sharedHectares } from '../../../fields/data/sharedLand.ts'
import { MEASURED } from '../../../fields/data/sizeChange.ts'
import { ownedWhere, type Selector } from '../../../platform/data.ts'
import { EagriLandAreas, firstBlocksUntil, type LandBlock } from '../../data/landBlockRecords.ts'

type Block = Readonly<LandBlock>

/** Moves the block to the version of the day. */
export function onDay(block: LandBlock, day: Day): LandBlock {
  const version = block.land_area_hist?.find(record => validOn(record, day))
  return version ? { ...block, land_area: { ...block.land_area, ...version }, size: Number(version.VYMERA) } : block
}

const READ = { fields: { land_area: 1, land_area_hist: 1, polygon: 1, size: 1, archived: 1 } } as const

const wasThere = ({ land_area, land_area_hist: versions }: Block, day: Day): boolean =>
  (versions?.length ? versions : [land_area ?? {}]).some(version => validOn(version, day))

/** The land of those that had on the day what they have now: where the rest of a block has been, nobody knows. */
function landOn(blocks: readonly Block[], day: Day): BoxedLand[] {
  return blocks.flatMap(({ polygon, ...block }) => {
    const [then = 0, now = 0] = [onDay(block, day).size, block.size]
    return polygon && Math.min(then, now) >= MEASURED * Math.max(then, now) ? [boxed(polygon)] : []
  })
}

/** Whether most of an outline is in others. */
function isIn(land: BoxedLand, others: readonly BoxedLand[]): boolean {
  try {
    const shared = others.reduce((sum, other) => sum + sharedHectares(land, other), 0)
    return shared > storedHectares(land.polygon) / 2
  } catch (fault) {
    if (fault instanceof Tangled) return true
    throw fault
  }
}

/**
 * Where the register tells the present alone, a block counts for every day. Not so the farm's own that came after its first ones
 * and begin after the day: their land was other blocks then, or somebody else's.
 */
export function begunBy(day: Day): Selector {
  const until = day < dayOf(new Date()) && firstBlocksUntil()
  if (!until) return {}
  const began = [{ 'land_area.PLATNOSTOD': null }, { 'land_area.PLATNOSTOD': { $lte: day } }]
  const isToldOf = [{ land_area_hist: { $exists: true } }, { 'land_area.customer': 1 }]
  return { $or: [...began, ...isToldOf, { created: { $lt: until } }] }
}

/**
 * Blocks that the farm had on a past day, and has lost since. When the registry divides or joins blocks, an update learns of it
 * weeks later: until then their land was in those that are `listed` for the day.
 */
export function lostSince(day: Day, listed: Selector): string[] {
  if (day >= dayOf(new Date())) return []
  const gone = { archived: { $gt: endOfDay(startOfDay(day)) } }
  const lost = EagriLandAreas.find(ownedWhere(gone), { ...READ, sort: { archived: -1 } })
    .frozen()
    .filter(block => wasThere(block, day))
  if (!lost.length) return []
  const there = landOn(EagriLandAreas.find(listed, READ).frozen(), day)
  return lost.flatMap(block => {
    if (block.polygon && isIn(boxed(block.polygon), there)) return []
    there.push(...landOn([block], day))
    return block._id
  })
}
