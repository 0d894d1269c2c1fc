import { ownerOfFarm } from '../../../../accounts/data/farmOwner.ts'
import { type Day, dayOf } from '../../../../core/data/dates.ts'
import type { Land } from '../../../../core/data/geometry/shapes.ts'
import { freeLand } from '../../../../fields/data/countedTwice.ts'
import { type Field, Fields } from '../../../../fields/data/fields.ts'
import { fieldResized } from '../../../../fields/data/hangsOnField.ts'
import { borneOut, storedHectares } from '../../../../fields/data/outlineCheck.ts'
import { otherSince } from '../../../../fields/data/pastLand.ts'
import type { LandArea } from '../../../../fields/data/schemas/fields.ts'
import { boxed, sharedHectares } from '../../../../fields/data/sharedLand.ts'
import { overlapping } from '../../../../fields/data/validity.ts'
import { ownedWhere } from '../../../../platform/data.ts'
import { EagriLandAreas } from '../../../data/landBlocks.ts'
import type { FieldLeft, LostField, Mend } from '../../../data/portal/leftOut.ts'
import { companiesOf, isEagriFilledIn } from '../../../data/portal/portalAccounts.ts'
import {
  followsBlock,
  isWithin,
  type LandOfBlock,
  onBlocks,
  type OwnBlocks,
  reaches,
  tomorrow,
} from '../../landBlocks/landUnder.ts'
import { fieldShortly, hectaresOf } from './blockRecord.ts'
import { givers } from './goingOn.ts'
import { lastDayBefore, lastDayBeforeAll } from './lostBlocks.ts'
import { hasLostLand, lostLands, lostUnder } from './lostLand.ts'
import { outlinesOf } from './partOfBlock.ts'
import { landOf, ownLand } from './whoseLand.ts'

// Fields that no longer fit the farm's blocks, and can't follow them by themselves. Only the farmer knows whether he has given up
// their land, and where in a block each field lies. So he is told of them, and what keeps the field with all that hangs on it.

export function* fieldsOfLostBlocks(blocks: OwnBlocks, lost: LostField[]): Generator<() => void> {
  const there = ownedWhere({ ...ownLand, ...overlapping(tomorrow()) })
  const fields = Fields.find(there, { sort: { name: 1 } }).fetch()
  const about = { blocks, lands: lostLands(), crowded: crowdedBlocks(fields, blocks) }
  for (const field of fields)
    yield () => {
      const land = outlineOf(field)
      const on = land ? onBlocks(land, blocks).sort((one, other) => hectaresIn(other) - hectaresIn(one)) : []
      const mend = mendOf(field, on, about)
      if (!mend) return
      const { isAllThere, gone } = landLost(land, blocks)
      const until = isAllThere ? lastDayBefore(field, blocks) : lastDayWith(gone, field, blocks)
      // one that he has made of a lost field since can't end before it
      const isThen = until && until >= dayOf(field.valid_from)
      lost.push({
        field: field._id,
        ...fieldShortly(field),
        mend,
        ...(on.length && { blocks: on.map(({ record }) => ({ iddpb: record.IDDPB!, code: record.ZKOD! })) }),
        ...(isThen && { until }),
      })
    }
}

const hectaresIn = ({ polygon }: LandOfBlock) => storedHectares(polygon)

/** One whose hectares alone were written down, or whose block the farmer has chosen since, lies somewhere in that. */
function outlineOf(field: Field): Land | undefined {
  const { polygon, land_area = {} } = field
  const isSomewhere = !polygon || (isListed(field) && isLess(hectaresOf(land_area), polygon))
  const block = isSomewhere && land_area.IDDPB ? EagriLandAreas.findEagriLandAreaByIDDPB(land_area.IDDPB) : undefined
  return block?.polygon ?? polygon
}

const isLess = (hectares: number, land: Land) => hectares < storedHectares(land) * (1 - borneOut)

/** Fields that were made in the list of a block have its outline, and fewer hectares: where they lie in it nobody has said. */
const isListed = ({ polygon, size = 0 }: Readonly<Field>): boolean => !polygon || isLess(size, polygon)

/** Blocks that have less land than their fields together. */
function crowdedBlocks(fields: readonly Readonly<Field>[], blocks: OwnBlocks): ReadonlySet<string> {
  const sumOf = (sizes: readonly number[]) => sizes.reduce((sum, size) => sum + size, 0)
  const crowded = [...blocks].filter(([iddpb, block]) => {
    const there = fields.filter(({ land_area }) => land_area?.IDDPB === iddpb)
    const most = hectaresOf(block.record) * (1 + borneOut)
    // one that was drawn across several blocks has only a part of it here
    const partOf = (field: Readonly<Field>) =>
      isListed(field) ? (field.size ?? 0) : sharedHectares(boxed(field.polygon!), block)
    return sumOf(there.map(({ size = 0 }) => size)) > most && sumOf(there.map(partOf)) > most
  })
  return new Set(crowded.map(([iddpb]) => iddpb))
}

/**
 * Fields that have followed their blocks since then, and lost land that no other block of the farm has got. Where a block that
 * has yet to be read may have it, plans wait for that.
 */
export function* fieldsWithLess(
  blocks: OwnBlocks,
  since: Date,
  less: FieldLeft[],
  areAllRead: boolean,
): Generator<() => void> {
  const followed = { ...givers, last_update: { $gte: since }, ...overlapping(tomorrow()) }
  for (const field of Fields.find(ownedWhere(followed), { sort: { name: 1 } }).fetch())
    yield () => {
      if (landLost(field.whole!.polygon, blocks).isAllThere) return
      less.push(fieldShortly(field))
      const before = { ...field, ...field.whole }
      if (areAllRead) fieldResized({ field: before, size: field.size ?? 0, since: otherSince(before, field) ?? since })
    }
}

interface About {
  blocks: OwnBlocks
  lands: ReturnType<typeof lostLands>
  crowded: ReadonlySet<string>
}

/** How the farmer puts a field right that lies on these blocks now; nothing if it is. */
function mendOf(field: Field, on: readonly LandOfBlock[], { blocks, lands, crowded }: About): Mend | undefined {
  const { IDDPB = '', UZIVATEL } = field.land_area ?? {}
  const block = blocks.get(IDDPB)
  // of a block that came from a file nobody knows whose it was
  const isGone = !block && !!IDDPB && !!UZIVATEL?.IDUZIVATELE
  if (isListed(field)) {
    if (!isGone && !(crowded.has(IDDPB) && lostUnder(field, lands).length)) return undefined
    if (!on.length) return 'end'
    return on.every(({ record }) => record === block?.record) ? 'resize' : 'place'
  }
  if (!isGone && (!block || on.length)) {
    if (followsBlock(field)) return undefined
    if (hasLostLand(field, blocks, lands)) return on.length ? 'redraw' : 'end'
    if (!block || !isSplit(field, on, block)) return undefined
    return on.length > 1 ? 'divide' : 'choose'
  }
  if (!on.length) return 'end'
  if (followsBlock(field)) return 'choose'
  if (!landLost(field.polygon, blocks).isAllThere) return 'redraw'
  return on.length > 1 ? 'divide' : 'choose'
}

/**
 * Whether a new block has land of the field's own one since that was drawn. A border that creeps into it is no matter of the field,
 * nor are blocks across which the farmer has drawn it.
 */
function isSplit(field: Field, on: readonly LandOfBlock[], { record: own }: LandOfBlock): boolean {
  const { lost } = EagriLandAreas.findEagriLandAreaByIDDPB(own.IDDPB!) ?? {}
  const [lostSince] = lost ? lostUnder(field, [lost]) : []
  const drawn = field.last_updated ?? field.created
  const isNew = ({ IDDPB = '' }: LandArea) => EagriLandAreas.findEagriLandAreaByIDDPB(IDDPB)!.created > drawn
  return (
    !!lostSince &&
    on.some(({ record, polygon }) => record !== own && isNew(record) && isWithin(polygon, lostSince.polygon))
  )
}

/** What the farm has on no block any more, of a field whose block was maybe only divided. */
function landLost(land: Land | undefined, blocks: OwnBlocks): { isAllThere: boolean; gone?: Land | undefined } {
  const gone = land && freeLand(land, outlinesOf([...blocks.values()]))
  return { isAllThere: !!land && !(gone && reaches(land, gone)), gone }
}

/** Whether several firms of the farm load their land, each with an account of its own: what one has lost another may have. */
export function hasOtherFirms(): boolean {
  const blocks = EagriLandAreas.find(ownedWhere(ownLand), { fields: { 'land_area.UZIVATEL': 1 } }).frozen()
  const users = new Set(blocks.flatMap(({ land_area }) => land_area?.UZIVATEL?.IDUZIVATELE ?? []))
  return users.size > 1 || companiesOf(ownerOfFarm()).filter(({ eagri }) => isEagriFilledIn(eagri)).length > 1
}

/** The last day on which the farm had land that it has lost, be it years after the field's own block was divided. */
function lastDayWith(gone: Land | undefined, field: Field, blocks: OwnBlocks): Day | undefined {
  const iddpb = field.land_area?.IDDPB
  const former = { ...landOf({}), archived: { $ne: null } }
  const last = EagriLandAreas.find(ownedWhere(former), { sort: { archived: -1 } })
    .frozen()
    .find(({ land_area, polygon }) => land_area?.IDDPB === iddpb || (gone && polygon && reaches(gone, polygon)))
  const isOwn = !last || last.land_area?.IDDPB === iddpb
  return (isOwn && lastDayBeforeAll(field, blocks)) || dayOf(last?.archived ?? new Date())
}
