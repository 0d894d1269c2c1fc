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

function addOnce<T>(to: T[], value: T): void {
  if (!to.includes(value)) to.push(value)
}

/**
 * A filling joins the first row that has one of its values; rows are never merged, so their order and that of the
 * fillings decide. A station may give one card to several machines: unless `allowGroupByName`, their names part them.
 */
export function keyRows(
  side: Side,
  fillings: readonly Filling[],
  partners: readonly Partner[],
  filters: PairingFilters,
): KeyRow[] {
  const { allowGroupByName } = filters
  const byId = new Map(partners.map(partner => [partner._id, partner]))
  const rows: KeyRow[] = []
  /** The first row that holds a value. */
  const places = new Map<string, number>()

  for (const filling of fillings) {
    const found = side.kinds.flatMap(kind => (filling[kind] ? [{ kind, value: filling[kind] }] : []))
    if (!found.length) continue
    const name = filling[side.name] ?? undefined
    const partner = byId.get(filling[side.of]?._id ?? '')
    const former = partner ? undefined : filling[side.of]
    const isPaired = !!partner?.key && found.some(({ value }) => value === partner.key)
    const placeOf = ({ kind, value }: (typeof found)[number]) =>
      JSON.stringify([kind, value, ...(allowGroupByName ? [] : [name ?? null])])

    const index = Math.min(rows.length, ...found.map(one => places.get(placeOf(one)) ?? rows.length))
    const row = (rows[index] ??= {
      _id: filling._id,
      refueling: 0,
      refuelingPaired: 0,
      fillings: [],
      activeKeys: [],
      values: {},
      descriptions: [],
      partners: [],
      former: [],
      names: allowGroupByName ? [] : [name],
    })
    row.refueling++
    row.fillings.push(filling._id)
    if (isPaired) {
      row.refuelingPaired++
      addOnce(row.activeKeys, partner.key)
      addOnce(row.partners, partner)
    }
    if (former) {
      row.refuelingPaired++
      addOnce(row.former, former.name ?? '')
    }
    for (const one of found) {
      const values = (row.values[one.kind] ??= [])
      if (!values.some(({ value }) => value === one.value))
        values.push({ value: one.value, isKey: one.value === partner?.key })
      places.set(placeOf(one), Math.min(index, places.get(placeOf(one)) ?? index))
    }
    if (allowGroupByName && name) addOnce(row.names, name)
    const description = filling[side.description]
    if (description) addOnce(row.descriptions, description)
  }

  const nameOf = ({ names }: KeyRow) => (allowGroupByName ? names.join(',') : names[0])
  return rows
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
