import { endOfDay } from '../../../core/data/dates.ts'
import { effortOf, Tangled } from '../../../core/data/geometry/clip.ts'
import type { Land } from '../../../core/data/geometry/shapes.ts'
import { type Field, Fields } from '../../../fields/data/fields.ts'
import { storedHectares } from '../../../fields/data/outlineCheck.ts'
import type { LandArea } from '../../../fields/data/schemas/fields.ts'
import { type BoxedLand, boxed, meet, sharedHectares, sharedLand } from '../../../fields/data/sharedLand.ts'
import { alive, overlapping } from '../../../fields/data/validity.ts'
import { ownedWhere } from '../../../platform/data.ts'
import { EagriLandAreas } from '../../data/landBlocks.ts'

/** What ends today, as a farmer ends a field, makes way for what comes from the registry. */
export const tomorrow = (): Date => new Date(endOfDay(new Date()).getTime() + 1)

const READ = {
  name: 1,
  size: 1,
  polygon: 1,
  valid_to: 1,
  can_update: 1,
  'land_area.IDDPB': 1,
  'land_area.customer': 1,
} as const
/** Of a field's land, a strip along the border is a matter of measuring. */
const STRIP_SHARE = 0.05
/** So is a piece that nobody would work by itself, unless the field is as small. */
const PIECE_HA = 0.1
/** A strip of a field that isn't measured with its neighbour would count twice, and more each year. */
export const DRAWN_STRIP_SHARE = 0.01

/** What a field may gain or lose without being other land. */
function stripOf(land: Land): number {
  const hectares = storedHectares(land)
  return Math.max(hectares * STRIP_SHARE, Math.min(PIECE_HA, hectares / 5))
}

interface Asked {
  iddpb: string
  /** Land that the farm only works on for a customer doesn't stand for its own. */
  customer: boolean
  since: Date
}

/** Everybody waits while a block is written. */
const MOST_CORNERS = 200_000

/** The fields of other blocks, or of none, that may have land in common with an outline. */
export function besides(land: Land, { iddpb, customer, since }: Asked) {
  const whose = customer ? {} : { 'land_area.customer': { $ne: 1 } }
  const others = ownedWhere({ ...alive, 'land_area.IDDPB': { $ne: iddpb }, ...whose, ...overlapping(since) })
  const { box } = boxed(land)
  let effort = 0
  return Fields.find(others, { fields: READ })
    .frozen()
    .filter(({ polygon }) => {
      if (!polygon || !meet(boxed(polygon).box, box)) return false
      effort += effortOf(polygon, land)
      if (effort > MOST_CORNERS) throw new Tangled()
      return true
    })
}

/** The registry measures the field of a block anew; what was drawn, or divided by hand, stays as it is. */
export const followsBlock = ({ can_update, land_area }: Readonly<Partial<Field>>): boolean =>
  !!can_update && !!land_area?.IDDPB

interface LandUnder {
  /** Those that have most of the land from tomorrow on. */
  taken: Readonly<Field>[]
  /** All that keep what they have of it: more than a strip, or one that was drawn there as a field. */
  beside: Readonly<Field>[]
  /** The first instant at which the land is free of fields that have ended. */
  free: Date
}

/** What the farm has on a block's land by fields of other blocks, or of none. */
export function landUnder(outline: Land, about: Asked): LandUnder {
  const { since } = about
  const asked = boxed(outline)
  const whole = storedHectares(outline)
  const all = besides(outline, about).map(field => {
    const shared = field.polygon ? sharedHectares(boxed(field.polygon), asked) : 0
    // fields that were divided in a list all have the outline of their block
    return { field, shared, hectares: Math.min(shared, field.size ?? shared) }
  })
  const isLarge = ({ shared }: (typeof all)[number]) => shared > whole * STRIP_SHARE
  const found = all.filter(isLarge)
  const next = tomorrow()
  const isOver = ({ field }: (typeof all)[number]) => !!field.valid_to && field.valid_to < next
  // where within its outline a field lies that has fewer hectares, nobody knows
  const mostOf = (fields: typeof found) =>
    fields.some(({ shared }) => shared > whole / 2) ||
    fields.reduce((sum, { hectares }) => sum + hectares, 0) > whole / 2
      ? fields.map(({ field }) => field)
      : []
  const ends = mostOf(found.filter(isOver)).map(({ valid_to }) => valid_to!.getTime() + 1)
  const there = all.filter(each => !isOver(each))
  // no update will ever measure it
  const isDrawnHere = ({ field, shared }: (typeof all)[number]) =>
    !followsBlock(field) && !!field.polygon && shared > stripOf(field.polygon)
  return {
    taken: mostOf(there.filter(isLarge)),
    beside: there.filter(each => isLarge(each) || isDrawnHere(each)).map(({ field }) => field),
    free: new Date(Math.max(since.getTime(), ...ends)),
  }
}

/** The fields whose land another one would count a second time if it grew from one outline to the other. */
export function grownOver<F extends Pick<Field, 'polygon' | 'size'>>(
  before: Land,
  outline: Land,
  fields: readonly F[],
  share = STRIP_SHARE,
): F[] {
  const [then, now] = [boxed(before), boxed(outline)]
  const strip = storedHectares(outline) * share
  return fields.filter(({ polygon, size }) => {
    if (!polygon) return false
    const land = boxed(polygon)
    const shared = sharedHectares(land, now)
    const more = shared && shared - sharedHectares(land, then)
    return more > Math.min(strip, (size ?? storedHectares(polygon)) / 2)
  })
}

export interface LandOfBlock {
  record: LandArea
  polygon: Land
}

/** The farm's own blocks as the registry has them now, read once for all fields that are compared with them. */
export type OwnBlocks = ReadonlyMap<string, LandOfBlock & BoxedLand>
export function ownBlocks(registered: Iterable<string>): OwnBlocks {
  const own = { ...alive, 'land_area.IDDPB': { $in: [...registered] }, 'land_area.customer': { $ne: 1 } }
  const known = EagriLandAreas.find(ownedWhere(own), { fields: { land_area: 1, polygon: 1 } }).frozen()
  return new Map(
    known.flatMap(({ land_area: record, polygon }) =>
      record && polygon ? [[record.IDDPB!, { record, ...boxed(polygon) }]] : [],
    ),
  )
}

/** The land, maybe only what is left of a field, as the registry divides it now among the farm's blocks. */
export function onBlocks(land: Land, blocks: OwnBlocks, whole = land): LandOfBlock[] {
  const asked = boxed(land)
  const strip = stripOf(whole)
  return [...blocks.values()].flatMap(({ record, ...block }) => {
    const polygon = sharedLand(block, asked)
    return polygon && storedHectares(polygon) > strip ? [{ record, polygon }] : []
  })
}

/** Whether the farm had the land in a field that has ended by now. */
export function hadBefore({ polygon, valid_from }: Readonly<Field>): boolean {
  const ended = { ...alive, valid_to: { $ne: null, $lte: valid_from } }
  const former = Fields.find(ownedWhere(ended), { fields: READ }).frozen()
  return !!polygon && former.some(field => !!field.polygon && isWithin(polygon, field.polygon))
}

/** Whether more of a field than a strip lies in another piece of land. */
export const reaches = (field: Land, other: Land): boolean =>
  sharedHectares(boxed(field), boxed(other)) > stripOf(field)

/** Two outlines have at least this in common if they are the same land: a hand on the map is no surveyor. */
const ALIKE_SHARE = 0.9

/** Whether a piece of land lies in another one. */
export function isWithin(land: Land, whole: Land): boolean {
  const shared = sharedHectares(boxed(land), boxed(whole))
  return shared > 0 && shared >= ALIKE_SHARE * storedHectares(land)
}

/** Whether two outlines are the same piece of land, drawn by two hands. */
export function isSameLand(one: Land, other: Land): boolean {
  const shared = sharedHectares(boxed(one), boxed(other))
  return shared >= ALIKE_SHARE * Math.max(storedHectares(one), storedHectares(other))
}
