/*
 * Answers the calls by which a farm keeps its enumerations and the values in them. Removal erases
 * nothing: a list gets an `archived` date and a value a `deleted` one, and the queries choose by
 * them. The adapter of a list decides which schema its values follow, so value saves look the list
 * up first. Values leave through `seen`, which takes out what the reader may not have.
 */
import {
  Failure,
  latinise,
  owned,
  ownedAlive,
  ownedWhere,
  t,
  userIsInRoleOrIsCompanyAdmin,
} from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { CustomAttributes } from '../data/customAttributes.ts'
import {
  columnsOf,
  type Enumeration,
  EnumerationForm,
  Enumerations,
  EnumerationsApi,
  type EnumerationValue,
  EnumerationValues,
  EnumerationValuesApi,
} from '../data/enumerations.ts'
import { EnumerationsMap } from '../data/enumerationsMap.ts'
import { valueSchemas } from '../data/schemas/enumerations.ts'
import { known, listed, mustBeNew, refusedAt, save } from './records.ts'

answer(EnumerationsApi.findByFilters, asked => listed(Enumerations.find(ownedWhere({ archived: null })).fetch(), asked))

answer(EnumerationsApi.getById, ({ _id }) => Enumerations.findOne(owned(_id)))

answer(EnumerationsApi.save, enumeration =>
  save(Enumerations, EnumerationForm, enumeration, ({ name, adapter, label }, stored) => {
    // Only lists that aren't archived are compared, so the name of an archived one is free again.
    mustBeNew('name', name, stored?.name, () =>
      Enumerations.find(ownedWhere({ archived: null })).map(({ name }) => name),
    )
    // its values would lack what the other kind asks for
    if (
      stored &&
      adapter !== stored.adapter &&
      EnumerationValues.findOne({ enumeration_id: stored._id, deleted: null })
    )
      throw refusedAt('adapter', 'definitions.enumerations.adapterFixed')
    // A label may use only fields of the adapter's schema. Object.hasOwn turns down inherited
    // names such as `constructor`, which `in` would accept.
    if (label!.some(field => !Object.hasOwn(valueSchemas[adapter!].fields, field)))
      throw refusedAt('label', 'definitions.enumerations.unknownLabel')
  }),
)

answer(EnumerationsApi.remove, ({ _id }) =>
  transact(() => {
    // The attribute and the map are looked through in the same transaction that archives the list,
    // so neither is left pointing to a list that has gone.
    const attribute = CustomAttributes.findOne(ownedWhere({ type_id: _id, type: 'enumeration', archived: null }))
    if (attribute) throw new Failure(409, t('definitions.enumerations.usedByAttribute', { name: attribute.name }))
    if (EnumerationsMap.findOne(ownedWhere({ enumeration_id: _id })))
      throw new Failure(409, 'definitions.enumerations.usedByMap')
    Enumerations.change(ownedAlive(_id), { $set: { archived: new Date() } })
  }),
)

/** Rates of pay are for those who keep the lists. The hash of an imported line would tell them to whoever tries them all. */
function seen({ import_hash: _, rate, ...value }: EnumerationValue): EnumerationValue {
  // A hidden rate is left out as a key, not sent as undefined, since spreading false adds nothing.
  // A rate of 0 is still sent to those who may see it.
  return { ...value, ...(rate !== undefined && userIsInRoleOrIsCompanyAdmin('enumerations.edit') && { rate }) }
}

answer(EnumerationValuesApi.findByFilters, ({ enumeration_id, search, _id, ...asked }) => {
  const enumeration = Enumerations.findOne(owned(enumeration_id))
  if (!enumeration) return { items: [], serverItemsLength: 0 }
  // Values asked for by id are given even when deleted. An empty array of ids counts as asked and
  // finds nothing.
  const wanted = _id ? { _id: { $in: _id } } : { deleted: null }
  // `seen` comes before the search, so a rate that is hidden from the reader can't be matched by
  // his search either.
  const values = EnumerationValues.find({ enumeration_id, ...wanted }).map(seen)
  if (!search) return listed(values, asked)
  const columns = columnsOf(enumeration.adapter)
  const tells = (value: EnumerationValue) =>
    columns.some(({ key }) => latinise(String(value[key] ?? '')).includes(latinise(search)))
  return listed(values.filter(tells), asked)
})

answer(EnumerationValuesApi.getById, ({ _id, enumeration_id }) => {
  const value = known(EnumerationValues, _id)
  if (value.enumeration_id !== enumeration_id) throw new Failure(404, 'common.notFound')
  return seen(value)
})

const alive = (enumeration_id: string): Enumeration => {
  const found = Enumerations.findOne(ownedAlive(enumeration_id))
  if (!found) throw new Failure(404, 'definitions.enumerations.gone')
  return found
}

answer(EnumerationValuesApi.save, ({ _id, enumeration_id, before, ...given }) =>
  transact(() => {
    const schema = valueSchemas[alive(enumeration_id).adapter]
    const value = schema.clean(given)
    // `save` calls this before it writes. A number must be free among the live values of its list;
    // a missing or unchanged one passes, and that of a deleted value may be used again.
    const check = ({ internal_id }: Partial<EnumerationValue>, stored?: EnumerationValue) => {
      if (!internal_id || internal_id === stored?.internal_id) return
      if (EnumerationValues.findOne({ enumeration_id, internal_id, deleted: null }))
        throw refusedAt('internal_id', 'definitions.values.numberTaken')
    }
    if (!_id) return seen(save(EnumerationValues, schema, { ...value, enumeration_id }, check))
    // `save` looks a record up by its id alone, so that the value belongs to this list has to be
    // made sure of here.
    if (!EnumerationValues.findOne(ownedWhere({ _id, enumeration_id, deleted: null })))
      throw new Failure(404, 'common.notFound')
    return seen(save(EnumerationValues, schema, { _id, before, ...value }, check))
  }),
)

answer(EnumerationValuesApi.remove, ({ _id, enumeration_id }) => {
  // The record stays with its import_hash, by which a later import knows that an unchanged line
  // was taken off the list and doesn't bring it back.
  EnumerationValues.change(ownedWhere({ _id, enumeration_id, deleted: null }), { $set: { deleted: new Date() } })
})
