import { byText, type Filling, isShown, type Kind, type PairingFilters, type Partner, type Side } from './sides.ts'

export interface FoundValue {
  value: string
  /** The newest filling with this value is paired by it. */
  isKey: boolean
}

/** Fillings that name the same device or driver. */
export interface KeyRow {
  /** Of its newest filling. */
  _id: string
  fillings: string[]
  refueling: number
  refuelingPaired: number
  activeKeys: string[]
  values: Partial<Record<Kind, FoundValue[]>>
  /** One, or all of them where names don't part the rows. */
  names: (string | undefined)[]
  descriptions: string[]
  partners: Partner[]
  /** Names of machines that were sold, and of people who have left: what they took stays theirs. */
  former: string[]
}

export const isPartlyPaired = (row: KeyRow): boolean => !!row.refuelingPaired && row.refuelingPaired !== row.refueling

const once = <T>(values: readonly T[]): T[] => [...new Set(values)]

interface Found {
  kind: Kind
  value: string
}
const valuesIn = (filling: Filling, kinds: readonly Kind[]): Found[] =>
  kinds.flatMap(kind => (filling[kind] ? [{ kind, value: filling[kind] }] : []))

/**
 * Which fillings name the same device or driver. Each joins the first group that has one of its values; groups are never
 * merged, so their order and that of the fillings decide. A station may give one card to several machines: unless names are
 * to be joined, they part the groups.
 */
function grouped({ kinds, name }: Side, fillings: readonly Filling[], joinsNames: boolean): Filling[][] {
  const groups: Filling[][] = []
  /** The first group that holds a value. */
  const places = new Map<string, number>()
  for (const filling of fillings) {
    const keys = valuesIn(filling, kinds).map(({ kind, value }) =>
      JSON.stringify([kind, value, ...(joinsNames ? [] : [filling[name] ?? null])]),
    )
    if (!keys.length) continue
    const place = Math.min(groups.length, ...keys.map(key => places.get(key) ?? groups.length))
    ;(groups[place] ??= []).push(filling)
    for (const key of keys) places.set(key, Math.min(place, places.get(key) ?? place))
  }
  return groups
}

/** What the pairing page tells of fillings that name the same device or driver. */
function rowOf(
  side: Side,
  fillings: readonly Filling[],
  partners: ReadonlyMap<string, Partner>,
  joinsNames: boolean,
): KeyRow {
  const each = fillings.map(filling => {
    const found = valuesIn(filling, side.kinds)
    const assigned = filling[side.of]
    const partner = partners.get(assigned?._id ?? '')
    return {
      found: found.map(one => ({ ...one, isKey: one.value === partner?.key })),
      pairedWith: partner?.key && found.some(({ value }) => value === partner.key) ? partner : undefined,
      former: partner ? undefined : assigned,
    }
  })
  const paired = each.flatMap(({ pairedWith }) => pairedWith ?? [])
  const former = each.flatMap(({ former }) => former ?? [])
  const values: KeyRow['values'] = {}
  for (const { kind, value, isKey } of each.flatMap(({ found }) => found)) {
    const ofKind = (values[kind] ??= [])
    if (!ofKind.some(known => known.value === value)) ofKind.push({ value, isKey })
  }
  const names = fillings.map(filling => filling[side.name] ?? undefined)
  return {
    _id: fillings[0]!._id,
    fillings: fillings.map(({ _id }) => _id),
    refueling: fillings.length,
    refuelingPaired: paired.length + former.length,
    activeKeys: once(paired.map(({ key }) => key)),
    values,
    names: joinsNames ? once(names.filter(Boolean)) : [names[0]],
    descriptions: once(fillings.flatMap(filling => filling[side.description] || [])),
    partners: once(paired),
    former: once(former.map(({ name }) => name ?? '')),
  }
}

/** What the fillings are known by, with whom each is paired. Rows that nobody has paired come first. */
export function keyRows(
  side: Side,
  fillings: readonly Filling[],
  partners: readonly Partner[],
  filters: PairingFilters,
): KeyRow[] {
  const { allowGroupByName: joinsNames } = filters
  const byId = new Map(partners.map(partner => [partner._id, partner]))
  const nameOf = ({ names }: KeyRow) => (joinsNames ? names.join(',') : names[0])
  return grouped(side, fillings, joinsNames)
    .map(group => rowOf(side, group, byId, joinsNames))
    .filter(row => isShown(filters, row.refuelingPaired > 0))
    .sort(
      (a, b) =>
        Number(a.refuelingPaired > 0) - Number(b.refuelingPaired > 0) ||
        Number(isPartlyPaired(b)) - Number(isPartlyPaired(a)) ||
        Number(b.names.length > 1) - Number(a.names.length > 1) ||
        b.refueling - a.refueling ||
        byText(nameOf(a), nameOf(b)),
    )
}
