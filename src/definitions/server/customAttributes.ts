/*
 * Answers the calls that list, fetch, save and remove custom attributes. Removing sets a date in
 * archived, so a record that still holds the attribute can be shown with its name. Saving runs in
 * one transaction and checks names, the chosen list and a change of kind in the callback given to
 * save.
 */
import { Failure, ownedAlive, ownedWhere } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { CustomAttributeForm, CustomAttributes, CustomAttributesApi, HELD } from '../data/customAttributes.ts'
import { Enumerations } from '../data/enumerations.ts'
import { TYPE } from '../data/schemas/customAttributes.ts'
import { isFilledIn } from './attributeHolders.ts'
import { known, listed, mustBeNew, refusedAt, save } from './records.ts'

answer(CustomAttributesApi.findByFilters, ({ context, filterable, _id, ...asked }) => {
  // Attributes asked for by id are told even when archived, the others just while they are alive.
  const wanted = {
    ...(_id ? { _id: { $in: _id } } : { archived: null }),
    ...(context && { context: { $in: [context].flat() } }),
    ...(filterable && { filterable }),
  }
  return listed(CustomAttributes.find(ownedWhere(wanted)).fetch(), asked)
})

answer(CustomAttributesApi.getById, ({ _id }) => known(CustomAttributes, _id))

answer(CustomAttributesApi.save, ({ replaces, ...attribute }) =>
  transact(() => {
    // Has to come before the save: the name check looks at live attributes, so the new one may
    // then take over the name.
    if (replaces) giveUp(replaces)
    return save(CustomAttributes, CustomAttributeForm, attribute, (next, stored) => {
      // only those of one kind of records are seen together
      const context = next.context!.filter(each => !stored?.context.includes(each))
      const beside = (kinds: readonly string[]) => () =>
        CustomAttributes.find(ownedWhere({ _id: { $ne: stored?._id }, archived: null, context: { $in: kinds } })).map(
          ({ name }) => name,
        )
      mustBeNew('name', next.name, stored?.name, beside(next.context!))
      // Passing no stored name makes even an unchanged name count, but just against the kinds that
      // were added: an attribute of user that gains machine must not meet its namesake there.
      mustBeNew('name', next.name, undefined, beside(context))
      if (next.type !== TYPE.ENUMERATION) delete next.type_id
      else if (!Enumerations.findOne(ownedAlive(next.type_id!))) throw new Failure(404, 'definitions.enumerations.gone')
      // Null and a field that is absent count as equal, so a text attribute without type_id is not
      // taken for changed.
      const other = (['type', 'type_id'] as const).find(
        name => stored && (stored[name] ?? null) !== (next[name] ?? null),
      )
      if (other && isFilledIn(stored!)) throw refusedAt(other, 'definitions.attributes.held', HELD)
    })
  }),
)

const giveUp = (_id: string) => void CustomAttributes.change(ownedAlive(_id), { $set: { archived: new Date() } })
answer(CustomAttributesApi.remove, ({ _id }) => giveUp(_id))
