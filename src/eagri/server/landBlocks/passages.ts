import type { Field } from '../../../fields/data/fields.ts'
import { mayBeOtherLand } from '../../../fields/data/sizeChange.ts'

// The steps by which land goes from field to field when the list of a block is saved, as plain values that `updateFields.ts`
// carries out in this order. For example A and B each give 2 ha to a new C: first each becomes its rest and a piece of 2 ha, then
// both pieces become C.

/** Land for the instant in which it passes on: what several fields have together, or one of them gives away. */
export type PassingLand = Pick<Field, 'name' | 'size' | 'land_area'>

/** One field becomes several, several become one, or one ends and nothing takes its place. */
export interface Passage {
  from: readonly (Field | PassingLand)[]
  to: readonly (Field | PassingLand)[]
}

/** New fields that were cut off a former one name it, as does what is left of that. */
export function passagesOf(former: readonly Field[], made: readonly Field[]): Passage[] {
  if (former.length < 2 || made.length < 2) return passagesBetween(former, made)
  const partsOf = ({ _id }: Field) => made.filter(({ previous_field_id }) => previous_field_id === _id)
  const begun = made.filter(({ previous_field_id }) => !previous_field_id)
  const gone = former.filter(field => !partsOf(field).length)
  const divided = former.filter(field => !gone.includes(field))

  /** Hectares that none of its parts has. */
  const lost = (field: Field) => (field.size ?? 0) - hectaresOf(partsOf(field))
  if (!begun.length) return passagesToGrown(gone, divided, partsOf)
  const needed = hectaresOf(begun)
  // by so little two measurings of the same land differ: that is nothing that was given
  const givers = divided.filter(field => lost(field) > 0 && mayBeOtherLand(needed, needed - lost(field)))
  // what is new has land of each that has less now, and of all that are gone
  const isOfSeveral = begun.length > 0 && gone.length + givers.length > 1
  const cutOff = new Map(isOfSeveral ? givers.map(field => [field, together([{ ...field, size: lost(field) }])]) : [])
  const [giver] = isOfSeveral || gone.length ? [] : divided.toSorted((one, other) => lost(other) - lost(one))

  const divisions = divided.map(field => {
    const given = cutOff.get(field)
    return { from: [field], to: [...partsOf(field), ...(given ? [given] : []), ...(field === giver ? begun : [])] }
  })
  return [...divisions, ...passagesBetween([...gone, ...cutOff.values()], begun)]
}

/** What is gone is divided among the fields that have more land now, by how much more each of them has. */
function passagesToGrown(
  gone: readonly Field[],
  divided: readonly Field[],
  partsOf: (field: Field) => readonly Field[],
): Passage[] {
  const gained = (field: Field) => hectaresOf(partsOf(field)) - (field.size ?? 0)
  const grown = divided.filter(field => partsOf(field).length === 1 && gained(field) > 0)
  const taken = grown.reduce((sum, field) => sum + gained(field), 0)
  const takers = grown.filter(field => mayBeOtherLand(taken, taken - gained(field)))

  // they may have got other land too, of which nobody has said what it was
  const all = Math.max(hectaresOf(gone), taken) || 1
  const divisions = gone.map(field => {
    const share = (field.size ?? 0) / all
    return { from: [field], to: takers.map(taker => together([{ ...field, size: gained(taker) * share }])) }
  })
  const passages = divided.map(field => {
    const taker = takers.indexOf(field)
    return { from: [field, ...divisions.flatMap(({ to }) => to[taker] ?? [])], to: partsOf(field) }
  })
  return [...divisions, ...passages]
}

function passagesBetween(given: Passage['from'], begun: readonly Field[]): Passage[] {
  if (!begun.length) return given.map(land => ({ from: [land], to: [] }))
  if (given.length < 2 || begun.length < 2) return given.length ? [{ from: given, to: begun }] : []
  // which of the new ones has whose land, nobody has said: each has a share of all that was given
  const whole = together(given)
  return [
    { from: given, to: [whole] },
    { from: [whole], to: begun },
  ]
}

const hectaresOf = (land: Passage['from']) => land.reduce((sum, { size = 0 }) => sum + size, 0)

const together = (land: Passage['from']): PassingLand => ({
  name: land.map(({ name }) => name).join(' + '),
  size: hectaresOf(land),
  land_area: land[0]?.land_area,
})
