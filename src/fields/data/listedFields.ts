// A record's list of fields, as a group's or a plan's, with the hectares of each, once one of them has been divided, joined, measured
// anew, or is there again.

import { round } from '../../core/data/numbers.ts'
import type { Division, Merger, Plot, Return } from './hangsOnField.ts'
import { type Had, shareOf, stillAway } from './landOrigins.ts'
import { ownPart } from './ownPart.ts'
import { mayBeOtherLand } from './sizeChange.ts'

interface Member {
  land_area_id: string
  /** Hectares of the field that are meant. */
  covered_area?: number | undefined
  /** All that the field has, as the record has noted it. */
  full_area?: number | undefined
}

/** The member on other land: what it has noted was of its own field alone. */
const onto = <M extends Member>(member: M, { _id, size }: Plot): M => ({
  ...member,
  land_area_id: _id,
  ...(member.full_area !== undefined && { full_area: size }),
})

/** A record's list of fields with the parts in place of the whole, each with its share of the hectares. */
export function onParts<M extends Member>(members: readonly M[], { field, parts }: Division): M[] {
  const whole = field.size || parts.reduce((sum, { size = 0 }) => sum + size, 0)
  const share = (hectares: number, size: number) =>
    whole ? Math.round((hectares * size * 10_000) / whole) / 10_000 : hectares / parts.length
  return members.flatMap(member => {
    const { covered_area } = member
    if (member.land_area_id !== field._id) return [member]
    return parts.map(part => ({
      ...onto(member, part),
      ...(covered_area !== undefined && { covered_area: share(covered_area, part.size ?? 0) }),
    }))
  })
}

/** The same as `onParts` for what is still to come: it is for its own part, where the hectares tell that. */
export const onOwnParts = <M extends Member>(members: readonly M[], division: Division): M[] =>
  members.flatMap(member => {
    const own = member.land_area_id === division.field._id && ownPart(member.covered_area, division)
    return own ? [{ ...onto(member, own), covered_area: own.size }] : onParts([member], division)
  })

/** A record's list of fields once one of them has other hectares: what was for all of that field still is, or for more than it has. */
export const onResized = <M extends Member>(
  members: readonly M[],
  { field, size }: { field: Plot; size: number },
): M[] =>
  members.map(member => {
    const { land_area_id, covered_area } = member
    if (land_area_id !== field._id) return member
    const isAll = !!field.size && !!covered_area && !mayBeOtherLand(field.size, covered_area)
    const isMore = !!size && !!covered_area && covered_area > size
    return { ...onto(member, { ...field, size }), ...((isAll || isMore) && { covered_area: size }) }
  })

/** A record's list of fields with the merged one in place of those that it is made of, and their hectares together. */
export function onMerged<M extends Member>(members: readonly M[], { fields, made }: Merger): M[] {
  const ids = new Set(fields.map(field => field._id))
  const merged = members.filter(member => ids.has(member.land_area_id))
  if (!merged[0]) return [...members]
  const covered = merged.flatMap(member => member.covered_area ?? [])
  const whole = {
    ...onto(merged[0], made),
    ...(covered.length && { covered_area: covered.reduce((sum, hectares) => sum + hectares, 0) }),
  }
  return members.flatMap(member => (member === merged[0] ? [whole] : ids.has(member.land_area_id) ? [] : [member]))
}

/** Less is left of rounding alone. */
const LEAST_HECTARES = 0.005

/** What is left of a member once another field has taken its `share`. */
function without<M extends Member>(member: M, share: number): M[] {
  const { covered_area } = member
  if (!share) return [member]
  if ((covered_area ?? 1) * (1 - share) < LEAST_HECTARES) return []
  return [covered_area ? { ...member, covered_area: covered_area * (1 - share) } : member]
}

/**
 * A record's list of fields with one that is there again in place of what it had become. The group has 5 ha of K, to which A gave 3 ha
 * and B 2 ha: A has 3 of these again, and 2 wait for B on K. `asBefore` puts right what has been `counted` so.
 */
export function onFieldBack<M extends Member>(
  members: readonly M[],
  { field, parts, meanwhile, origins }: Return,
  had?: Had,
  asBefore = (counted: number) => counted,
): M[] {
  const land = new Set([field, ...parts, ...meanwhile].map(({ _id }) => _id))
  const away = stillAway(field._id, origins)
  const shared = members.map(member => {
    const { land_area_id } = member
    return { member, share: land.has(land_area_id) ? shareOf(field._id, land_area_id, away, had) : 0 }
  })
  const first = shared.find(({ share }) => share)
  if (!first) return [...members]
  const counted = shared.reduce((sum, { member, share }) => sum + (member.covered_area ?? 0) * share, 0)
  const back = { ...onto(first.member, field), ...(counted && { covered_area: asBefore(round(counted, 4)) }) }
  return shared.flatMap(each => [...(each === first ? [back] : []), ...without(each.member, each.share)])
}

/**
 * Hectares of a plan or a group on a field that is back: as many as it `had` there. Where nobody knows that, what was for all that the
 * field had become is for all of it again.
 */
export function hectaresBack(counted: number, { field, parts }: Return, had: number | undefined): number {
  const { size = Infinity } = field
  const land = parts.reduce((sum, part) => sum + (part.size ?? 0), 0)
  return had === undefined && !mayBeOtherLand(land, counted) ? size : Math.min(had ?? counted, size)
}
