import { burnedUntil, firstOf } from '../../data/keys.ts'
import type { Filling, Partner, Side } from './sides.ts'

/** Whom a key is given to, and who had it in the row that was opened. */
export interface KeyAssignment {
  selectedId: string
  originalId?: string | undefined
  /** Empty when the key is taken away. */
  selectedKey: string
}
export interface Moved {
  partner: Partner
  gained: number
  lost: number
}

const valuesOf = (side: Side, filling: Filling) => side.kinds.flatMap(kind => filling[kind] || [])

export const isKnown = (side: Side, fillings: readonly Filling[], key: string): boolean =>
  fillings.some(filling => valuesOf(side, filling).includes(key))

/** Whose fillings a choice would take away, and who would get some: each belongs to whoever's key it names. */
export function movedBy(
  side: Side,
  fillings: readonly Filling[],
  partners: readonly Partner[],
  { selectedId, originalId, selectedKey }: KeyAssignment,
): Moved[] {
  const keyOf = ({ _id, key }: Partner) => (_id === selectedId ? selectedKey : _id === originalId ? '' : key)
  const keyed = partners.filter(keyOf)

  const isKept = keptBySold(side, fillings, partners)

  const moved = new Map(partners.map(partner => [partner._id, { partner, gained: 0, lost: 0 }]))
  for (const filling of fillings) {
    if (isKept(filling)) continue
    const values = valuesOf(side, filling)
    const former = moved.get(filling[side.of]?._id ?? '')
    const next = moved.get(firstOf(keyed.filter(partner => values.includes(keyOf(partner))))?._id ?? '')
    const isTouched = [former, next].some(each => each && [selectedId, originalId].includes(each.partner._id))
    if (former === next || !isTouched) continue
    if (former) former.lost++
    if (next) next.gained++
  }
  return [...moved.values()].filter(({ gained, lost }) => gained || lost)
}

/** Whoever gets the chip of a machine that was sold begins where that one has ended. */
function keptBySold({ of }: Side, fillings: readonly Filling[], partners: readonly Partner[]) {
  const sold = new Set(fillings.flatMap(({ machine }) => machine?._id ?? []))
  for (const { _id } of partners) sold.delete(_id)
  const until = new Map([...sold].map(_id => [_id, burnedUntil(fillings, _id)]))
  return ({ machine, trans_date }: Filling): boolean =>
    of === 'machine' && trans_date.getTime() <= (until.get(machine?._id ?? '') ?? 0)
}
