// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import { baseSecuredQuery, type Selector } from '../../platform/data.ts'
import { getQueryFromCustomAttributes, type Wanted } from './attributesQuery.ts'
import { type CustomAttribute, CustomAttributes } from './customAttributes.ts'
import type { Context } from './schemas/customAttributes.ts'

/** Only the server has the farm's attributes at hand. */
export const CustomAttributesService = {
  /** Of the attributes that are asked for, those of the user's farm, each with its value. */
  loadAttributes(
    values: Wanted,
    user: { _id: string },
  ): Record<string, { attribute: CustomAttribute; value: unknown }> {
    const asked = { $and: [{ _id: { $in: Object.keys(values ?? {}) } }, baseSecuredQuery(user._id)] }
    const found = CustomAttributes.find(asked).fetch()
    return Object.fromEntries(found.map(attribute => [attribute._id, { attribute, value: values![attribute._id] }]))
  },
}

/** Finds records by the values of the farm's own attributes. */
export const QueryHelper = {
  getQueryFromCustomAttributes,
  /** The same for one kind of records, whose attributes are only some of those that are asked for. */
  getQueryFromCustomAttributesByContext(context: Context, values: Wanted, user: { _id: string }): Selector {
    const known = Object.entries(CustomAttributesService.loadAttributes(values, user))
    const own = known.filter(([, { attribute }]) => attribute.context.includes(context))
    return getQueryFromCustomAttributes(Object.fromEntries(own.map(([id, { value }]) => [id, value])))
  },
}
