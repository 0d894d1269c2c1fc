import { dayOf } from '../../../core/data/dates.ts'
import { formatDateShort, formatHectares } from '../../../core/data/formatting.ts'
import { namesOfLand } from '../../../fields/data/countedTwice.ts'
import { type Field, Fields } from '../../../fields/data/fields.ts'
import { borneOut } from '../../../fields/data/outlineCheck.ts'
import { alive } from '../../../fields/data/validity.ts'
import { Failure, ownedWhere, t } from '../../../platform/data.ts'
import type { LandBlock } from '../../data/landBlocks.ts'
import { isAlike } from '../portal/writing/partOfBlock.ts'
import { onDay } from './blocksOnDay.ts'
import { outlineIn } from './outlines.ts'

export type FieldOfBlock = Pick<Field, '_id' | 'name' | 'size' | 'valid_from' | 'valid_to'>

/** All fields that a block has, had and will have. */
export const fieldsEver = (code: string, square: string): FieldOfBlock[] =>
  Fields.find(ownedWhere({ ...alive, 'land_area.ZKOD': code, 'land_area.CTVEREC': square }), {
    fields: { name: 1, size: 1, valid_from: 1, valid_to: 1 },
  }).fetch()

// parts that were made on the map begin at the last instant of the whole
const thereAt = (fields: readonly FieldOfBlock[], at: Date) =>
  fields.filter(({ valid_from, valid_to }) => valid_from <= at && (!valid_to || valid_to > at))
const hectaresAt = (fields: readonly FieldOfBlock[], at: Date) =>
  thereAt(fields, at).reduce((sum, { size }) => sum + (size ?? 0), 0)

const hectaresOn = (block: LandBlock, day: Date) => Number(onDay(block, dayOf(day)).land_area?.VYMERA) || block.size

/** The field is its whole block, as the registry draws and measures it. Joined of parts, it has corners that the block lacks. */
export function isAllOf(block: LandBlock | undefined, day: Date, { polygon, size }: Pick<Field, 'polygon' | 'size'>) {
  if (!block || !polygon || Math.abs((size ?? 0) - (hectaresOn(block, day) ?? 0)) >= 0.005) return false
  return [block.polygon, outlineIn(block.land_area)].some(outline => !!outline && isAlike(outline, polygon))
}

interface TooMuch {
  at: Date
  covered: number
  whole: number
}

/**
 * When a change gives the fields more land than their block has, be it on a day to come. What was too much before may
 * stay: the registry may have made the block smaller, and whoever only renames a field can't help it.
 */
export function tooMuchOn(
  block: LandBlock,
  before: readonly FieldOfBlock[],
  after: readonly FieldOfBlock[],
): TooMuch | undefined {
  const ends = before.flatMap(({ valid_to }) => (valid_to ? new Date(valid_to.getTime() + 1) : []))
  const changes = [...after.map(({ valid_from }) => valid_from), ...ends].sort((one, other) => +one - +other)
  for (const at of changes) {
    const [covered, whole] = [hectaresAt(after, at), hectaresOn(block, at)]
    if (!whole || covered <= whole * (1 + borneOut) || covered <= hectaresAt(before, at) + 0.0001) continue
    return { at, covered, whole }
  }
  return undefined
}

export function mustFit(...change: Parameters<typeof tooMuchOn>): void {
  const found = tooMuchOn(...change)
  if (!found) return
  // of those that have ended since, a list of the present fields shows nothing
  const there = thereAt(change[2], found.at).map(({ name, size = 0 }) => ({ name, hectares: size }))
  const [fields, land] = [found.covered, found.whole].map(formatHectares)
  throw new Failure(
    409,
    t('eagri.blocks.tooMuch', { date: formatDateShort(found.at), fields, land, names: namesOfLand(there) }),
  )
}
