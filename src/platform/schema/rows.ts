import type { AnyField } from './fields.ts'
import { isRecord } from './free.ts'

/** Of one list together with the lists in its rows, which multiply. No page sends nearly as many. */
const mostRows = 20_000

/** Whether a list has more rows than anybody means. Asked before they are looked at, as that would hold up everybody. */
export const isHuge = (field: AnyField, value: unknown): boolean =>
  Array.isArray(value) && rowsIn(field, value) > Math.max(Number(field.rules.max ?? 0), mostRows)

function rowsIn(field: AnyField, value: unknown): number {
  let rows = 0
  if (field.kind === 'list' && Array.isArray(value)) {
    const item = field.rules.inner!.$!
    rows = value.length
    if (item.kind === 'list' || listsIn(item).length) for (const entry of value) rows += rowsIn(item, entry)
  } else if (isRecord(value)) for (const [name, member] of listsIn(field)) rows += rowsIn(member, value[name])
  return rows
}

const known = new WeakMap<AnyField, [string, AnyField][]>()

/** A record's members that are lists or hold some. */
function listsIn(field: AnyField): [string, AnyField][] {
  let lists = known.get(field)
  if (!lists) {
    const members = field.kind === 'record' ? Object.entries(field.rules.inner!) : []
    lists = members.filter(([, member]) => member.kind === 'list' || listsIn(member).length)
    known.set(field, lists)
  }
  return lists
}
