import type { Field } from './fieldRecords.ts'
import { MADE_OF, relativesOf } from './relatives.ts'

// Whose land is this now? A gave 3 ha to a new K, and B 2 ha, and now somebody takes that back, field by field. What hangs on K is
// shared between A and B by what is worked out here, be it crops, groups or plans.

/** A field that another one was made of. */
export interface Origin {
  _id: string
  size: number
  /** The first instant of the other one, and when that was written down. */
  at: Date
  told: Date
  /** It was there again before, and has its land. */
  isBack: boolean
}

/** By fields, what they were made of; nothing of those that were there first. */
export type Origins = ReadonlyMap<string, readonly Origin[]>

/** What each of these was made of, and what that had been made of before. */
export function originsOf(land: readonly Readonly<Field>[]): Origins {
  const known = [...land, ...relativesOf(land, MADE_OF)]
  return new Map(
    known.map(({ _id: id, previous_field_id, valid_from: at, created: told }) => {
      const joined = known.filter(({ joined_into }) => joined_into === id)
      const former = joined.length ? joined : known.filter(({ _id }) => _id === previous_field_id)
      const isBack = ({ returned }: Readonly<Field>) => !!returned && told <= returned
      return [id, former.map(field => ({ _id: field._id, size: field.size ?? 0, at, told, isBack: isBack(field) }))]
    }),
  )
}

/** Hectares that somebody had on a field when that became others; none where he wasn't there. */
export type Had = (fieldId: string) => number | undefined

/**
 * How much of some land belongs to a field that is `back`: three fifths of K are A's. But all wheat on K is A's if B `had` none. What
 * has come only since is shared like the land.
 */
export function shareOf(back: string, land: string, origins: Origins, had: Had = () => undefined): number {
  const shareOn = onceEach(id => {
    if (id === back) return 1
    const former = origins.get(id) ?? []
    const wasThere = former.some(({ _id }) => had(_id))
    return average(
      former.map(({ _id, size, isBack }) => ({
        hectares: wasThere ? (had(_id) ?? 0) : size,
        share: isBack && _id !== back ? 0 : shareOn(_id),
      })),
    )
  })
  return shareOn(land)
}

/** The same origins once those that were back before have taken their land along: of K only the 2 ha of B are left. */
export function stillAway(back: string, origins: Origins): Origins {
  const isAway = ({ _id, isBack }: Origin) => !isBack || _id === back
  const restOf = onceEach(id => {
    const former = origins.get(id) ?? []
    if (!former.length) return 1
    return average(former.map(each => ({ hectares: each.size, share: isAway(each) ? restOf(each._id) : 0 })))
  })
  const left = (former: readonly Origin[]) =>
    former.filter(isAway).map(each => ({ ...each, size: each.size * restOf(each._id) }))
  return new Map([...origins].map(([id, former]) => [id, left(former)]))
}

function average(all: readonly { hectares: number; share: number }[]): number {
  const whole = all.reduce((sum, { hectares }) => sum + hectares, 0)
  return whole && all.reduce((sum, { hectares, share }) => sum + hectares * share, 0) / whole
}

/** Land that was divided and joined again and again has each of its former fields on many ways. */
function onceEach(work: (id: string) => number): (id: string) => number {
  const known = new Map<string, number>()
  return id => {
    if (!known.has(id)) known.set(id, work(id))
    return known.get(id)!
  }
}
