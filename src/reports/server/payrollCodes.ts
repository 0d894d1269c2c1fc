/*
 * Loads the farm's lists, their values, the attributes and the maps once, and answers all lookups
 * from that snapshot; later changes need a new call. Each lookup names an adapter, and a code
 * counts only if its value stands in a list of that adapter.
 */
import { CustomAttributes } from '../../definitions/data/customAttributes.ts'
import { Enumerations, type EnumerationValue, EnumerationValues } from '../../definitions/data/enumerations.ts'
import { EnumerationsMap } from '../../definitions/data/enumerationsMap.ts'
import type { Adapter } from '../../definitions/data/schemas/enumerations.ts'
import { ownedWhere } from '../../platform/data.ts'

type Code = Readonly<EnumerationValue>

/** What people, machines, works and crops are called in the lists that the farm's accounting has exported. */
export function accountingCodes() {
  const alive = ownedWhere({ archived: null })
  const adapters = new Map(
    Enumerations.find(alive)
      .frozen()
      .map(list => [list._id, list.adapter]),
  )
  // Only values of lists that aren't archived are loaded, so a reference to a deleted value or an
  // archived list finds nothing.
  const values = new Map(
    EnumerationValues.find(ownedWhere({ enumeration_id: { $in: [...adapters.keys()] }, deleted: null }))
      .frozen()
      .map(value => [value._id, value]),
  )
  const isFrom = (adapter: Adapter, listId: string | undefined) => adapters.get(listId ?? '') === adapter
  const attributes = CustomAttributes.find(alive).frozen()
  const asks = (adapter: Adapter, context: 'user' | 'machine') =>
    attributes.filter(attribute => attribute.context.includes(context) && isFrom(adapter, attribute.type_id))

  /** The codes of a kind of works or of a crop. */
  function mapped(context: 'activity' | 'crop', adapter: Adapter): ReadonlyMap<string, readonly string[]> {
    // Of three ids, one deleted and one from another adapter's list, a single code is left. A
    // record may thus have an empty list of codes, which differs from having no entry.
    const codes = (ids: readonly string[]) =>
      ids.flatMap(id => {
        const value = values.get(id)
        return value?.internal_id && isFrom(adapter, value.enumeration_id) ? value.internal_id : []
      })
    const rows = EnumerationsMap.find(ownedWhere({ context })).frozen()
    return new Map(rows.map(row => [row.context_id, codes(row.enumeration_values)]))
  }

  return {
    works: mapped('activity', 'ekosoftWorks'),
    divisions: mapped('crop', 'ekosoftInternalDivision'),
    /** Whether the records have a place for a code of the list. */
    isAsked: (adapter: Adapter, context: 'user' | 'machine') => asks(adapter, context).length > 0,
    /** What a record's own attributes say. */
    chosen(adapter: Adapter, context: 'user' | 'machine', given: unknown): Code | undefined {
      const said = (given ?? {}) as Readonly<Record<string, unknown>>
      // An attribute may hold one id or several. One that isn't filled in finds no value and is
      // passed over, and the first fitting value in the order of the attributes wins.
      const ids = asks(adapter, context).flatMap(attribute => said[attribute._id])
      return ids.map(id => values.get(String(id))).find(value => value && isFrom(adapter, value.enumeration_id))
    },
  }
}
export type AccountingCodes = ReturnType<typeof accountingCodes>
