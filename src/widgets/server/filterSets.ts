import { currentCaller, Failure, findUser, owned } from '../../platform/data.ts'
import { answer, publish } from '../../platform/server.ts'
import { withoutPresetDates } from '../data/filters.ts'
import { changeable, FilterSets, FilterSetsApi } from '../data/filterSets.ts'

/** Every list of his colleagues is sent all of them. */
const MOST_OF_PERSON = 100

publish(FilterSetsApi.PUB.ALL, () => FilterSets.find({ deleted: { $in: [null, false] } }))

answer(FilterSetsApi.createOrUpdateFilterSet, given => {
  const { _id, title, type, sub_type, active, table_settings } = given
  const filters = given.filters && withoutPresetDates(given.filters)
  const updated = new Date()
  const values = { title, type, sub_type, active, filters, table_settings }
  if (_id) {
    const found = FilterSets.update(changeable(_id), { $set: { ...values, updated } })
    // a colleague may have deleted it meanwhile
    if (!found) throw new Failure(404, 'packages.ui-vue-components.components.VOrvFiltersSets.gone')
    return { ...values, updated }
  }
  const { userId } = currentCaller()
  if (FilterSets.find({ user_id: userId, deleted: { $in: [null, false] } }).count() >= MOST_OF_PERSON)
    throw new Failure(413, 'packages.ui-vue-components.components.VOrvFiltersSets.tooMany')
  const companyId = findUser(userId)?.companyId
  const set = { ...values, updated, created: updated, user_id: userId, ...(companyId && { company_id: companyId }) }
  return { ...set, _id: FilterSets.insert(set) }
})

answer(FilterSetsApi.findByFilters, asked => {
  const found = FilterSets.findByFilters(asked)
  return { items: found.fetch(), totalItems: found.count() }
})

answer(FilterSetsApi.findById, ({ _id }) => (_id ? FilterSets.findOne(owned(_id)) : undefined))
