import { EnumerationValuesApi } from '../../../definitions/data/enumerations.ts'
import { EnumerationsMapApi } from '../../../definitions/data/enumerationsMap.ts'

const everything = { page: 0, itemsPerPage: 0, sortDesc: [false] }

/** Codes of the farm's accounting by the type of work that they are assigned to; empty for a farm that has assigned none. */
export async function mappedCodes(): Promise<Record<string, string>> {
  const { items: mappings } = await EnumerationsMapApi.findByFilters.call({
    ...everything,
    sortBy: ['_id'],
    context: 'activity',
  })
  // a farm has one accounting, so all are assigned from one list
  const enumeration_id = mappings[0]?.enumeration_id
  if (!enumeration_id) return {}
  const { items: values } = await EnumerationValuesApi.findByFilters.call({
    ...everything,
    enumeration_id,
    _id: mappings.flatMap(mapping => mapping.enumeration_values),
  })
  const codes = new Map(values.map(value => [value._id, value.internal_id]))
  return Object.fromEntries(
    mappings.map(mapping => [
      mapping.context_id,
      mapping.enumeration_values.flatMap(id => codes.get(id) ?? []).join(', '),
    ]),
  )
}
