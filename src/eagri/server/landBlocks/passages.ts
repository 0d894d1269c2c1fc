import type { Field } from '../../../fields/data/fields.ts'
import { mayBeOtherLand } from '../../../fields/data/sizeChange.ts'

// The steps by which land goes from field to field when the list of a block is saved, as plain values. `updateFields.ts` carries
// them out one after the other: a piece of land that one step makes is passed on by a later one.

/**
 * Land for the instant in which it passes on: what several fields have together, or one of them gives away. Steps that mean the
 * same piece have the same object, as it has no id.
 */
export type PassingLand = Pick<Field, 'name' | 'size' | 'land_area'>

/** One field becomes several, several become one, or one ends and nothing takes its place. */
export interface Passage {
  from: readonly (Field | PassingLand)[]
  to: readonly (Field | PassingLand)[]
}

/** A former field with what is left of it and the new ones that were cut off it: these name it. */
interface GoingOn {
  field: Field
  parts: readonly Field[]
  /** Hectares that none of the parts has; fewer than none where they have got land. */
  lost: number
}

/** The share by which joined land may have less than its parts had together: each of these was measured by itself. */
const MOST_MISSING_SHARE = 0.1

/**
 * The steps from the former fields to those that the list has made. Where A of 5 ha has got all 4 ha of B, it is one: both become
 * the A of 9 ha. In any other case land passes on in pieces, or to new fields.
 */
export function passagesOf(former: readonly Field[], made: readonly Field[]): Passage[] {
  if (!former.length) return []
  if (former.length === 1 || areJoined(former, made)) return [{ from: former, to: made }]

  const all = former.map(field => {
    const parts = made.filter(({ previous_field_id }) => previous_field_id === field._id)
    return { field, parts, lost: (field.size ?? 0) - hectaresOf(parts) }
  })
  const gone = all.flatMap(({ field, parts }) => (parts.length ? [] : field))
  const goingOn = all.filter(({ parts }) => parts.length)
  const begun = made.filter(({ previous_field_id }) => !previous_field_id)
  if (!begun.length) return passagesToGrown(gone, goingOn)

  const givers = goingOn.filter(({ lost }) => isGiven(lost, hectaresOf(begun)))
  return gone.length + givers.length > 1
    ? passagesFromSeveral(gone, goingOn, givers, begun)
    : passagesFromOne(gone, goingOn, begun)
}

/** Whether several fields are one now. Measuring may take some hectares, but not most of a small field beside a large one. */
function areJoined(former: readonly Field[], made: readonly Field[]): boolean {
  const missing = hectaresOf(former) - hectaresOf(made)
  const smallest = Math.min(...former.map(({ size = 0 }) => size))
  return made.length === 1 && missing <= Math.min(hectaresOf(former) * MOST_MISSING_SHARE, smallest / 2)
}

/**
 * B of 4 ha is gone, and A and C beside it have 2 ha more each: B becomes two pieces, then A becomes the larger A together with
 * one of them, and C with the other. If B has 4 ha less instead, it becomes its rest and these pieces.
 */
function passagesToGrown(gone: readonly Field[], goingOn: readonly GoingOn[]): Passage[] {
  const gained = ({ lost }: GoingOn) => -lost
  const grown = goingOn.filter(each => each.parts.length === 1 && gained(each) > 0)
  const taken = grown.reduce((sum, each) => sum + gained(each), 0)
  const takers = grown.filter(each => isGiven(gained(each), taken))

  // they may have got other land too, of which nobody has said what it was
  const ofGone = Math.min(taken, hectaresOf(gone))
  const smaller = goingOn.filter(({ field, lost }) => isGiven(lost, field.size ?? 0))
  // where several give to several, nobody has said whose land went where
  const isKnown = takers.length === 1 || gone.length + smaller.length === 1
  const givers = [
    ...sharesOf(
      gone.map((field): GoingOn => ({ field, parts: [], lost: field.size ?? 0 })),
      ofGone,
    ),
    ...(isKnown && isGiven(taken - ofGone, taken) ? sharesOf(smaller, taken - ofGone) : []),
  ]

  const divisions = givers.map(({ field, parts, given }) => {
    const pieces = takers.map(taker => pieceOf(field, given * (gained(taker) / taken)))
    return { from: [field], to: [...parts, ...pieces], pieces }
  })
  const passages = goingOn
    .filter(({ field }) => !givers.some(giver => giver.field === field))
    .map(each => {
      const taker = takers.indexOf(each)
      return { from: [each.field, ...divisions.flatMap(({ pieces }) => pieces[taker] ?? [])], to: each.parts }
    })
  return [...divisions, ...passages]
}

/** How much each has `given` of so many hectares that others have got, by what it has lost. */
function sharesOf(givers: readonly GoingOn[], hectares: number): (GoingOn & { given: number })[] {
  const lost = givers.reduce((sum, each) => sum + each.lost, 0)
  return givers.map(each => ({ ...each, given: each.lost * Math.min(1, hectares / lost) }))
}

/** A gives 2 ha to a new C of 3 ha, of which the third lay in no field: A becomes its rest and C. Or B is gone, and becomes C. */
function passagesFromOne(gone: readonly Field[], goingOn: readonly GoingOn[], begun: readonly Field[]): Passage[] {
  const [giver] = gone.length ? [] : goingOn.toSorted((one, other) => other.lost - one.lost)
  return [
    ...goingOn.map(each => ({ from: [each.field], to: each === giver ? [...each.parts, ...begun] : each.parts })),
    ...gone.map(field => ({ from: [field], to: begun })),
  ]
}

/**
 * A and B each give 2 ha to a new C: first each becomes its rest and a piece of 2 ha, then both pieces become C. If there is a new
 * D too, they become one piece of 4 ha before, and that C and D: which of these has whose land, nobody has said.
 */
function passagesFromSeveral(
  gone: readonly Field[],
  goingOn: readonly GoingOn[],
  givers: readonly GoingOn[],
  begun: readonly Field[],
): Passage[] {
  const pieces = new Map(givers.map(giver => [giver, pieceOf(giver.field, giver.lost)]))
  const divisions = goingOn.map(each => {
    const piece = pieces.get(each)
    return { from: [each.field], to: piece ? [...each.parts, piece] : each.parts }
  })
  const given = [...gone, ...pieces.values()]
  if (begun.length === 1) return [...divisions, { from: given, to: begun }]
  const whole = together(given)
  return [...divisions, { from: given, to: [whole] }, { from: [whole], to: begun }]
}

const hectaresOf = (land: Passage['from']) => land.reduce((sum, { size = 0 }) => sum + size, 0)

/** Whether so many hectares `of` some land were given away: it is more than two measurings of the same land differ by. */
const isGiven = (hectares: number, of: number) => hectares > 0 && mayBeOtherLand(of, of - hectares)

const pieceOf = ({ name, land_area }: Field, size: number): PassingLand => ({ name, size, land_area })

const together = (land: Passage['from']): PassingLand => ({
  name: land.map(({ name }) => name).join(' + '),
  size: hectaresOf(land),
  land_area: land[0]?.land_area,
})
