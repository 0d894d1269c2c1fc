import { Activities, type Activity } from '../../activities/data/activities.ts'
import { all, live, picked } from '../../activities/data/filterQuery.ts'
import { begunIn, chosen, confirmed, inOrder, notPlanned } from '../../activities/data/finderQueries.ts'
import { seenWorks } from '../../activities/data/rights.ts'
import { localInstant } from '../../core/data/dates.ts'
import { CustomObjects } from '../../definitions/data/customObjects.ts'
import { owned, ownedWhere, type Selector } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { CustomObjectsActivitiesReportApi } from '../data/customObjects.ts'
import { periodOf } from '../data/periods.ts'
import { chosenWorks, type CropBookFilters, type OnLand } from './cropBook.ts'

answer(
  CustomObjectsActivitiesReportApi.getReport,
  ({ from = new Date(0), to, activityType, inputItems, customObjects }) => {
    const objects = customObjects?.length
      ? { 'custom_objects.custom_object_id': { $in: customObjects } }
      : { 'custom_objects.0': { $exists: true } }
    const inputs = inputItems?.flatMap(({ _id }) => (_id ? { _id } : []))
    const query = ownedWhere(
      all(begunIn(from, to), live, confirmed, notPlanned, objects, chosen({ activityType, inputs })),
    )
    return namedAsNow(Activities.find(query, { sort: inOrder }).fetch().filter(seenWorks()))
  },
)

/**
 * Works of some kind on the farm's own objects. They are on no land of a crop, a district or a customer, and of several firms
 * nobody knows whose they are.
 */
export function worksOnObjects(filters: OnLand<CropBookFilters>, which: Selector): Activity[] {
  const { fieldIds, cropNames, districts, eagriUserId, ofCustomers, customer } = filters
  const isAboutLand = [fieldIds, cropNames, districts, picked(customer)].some(chosen => chosen?.length)
  if (isAboutLand || eagriUserId || ofCustomers) return []
  const { from, to } = periodOf(filters)
  const time = begunIn(localInstant(from), localInstant(to, '23:59:59.999'))
  const onObjects = { 'custom_objects.0': { $exists: true } }
  const query = ownedWhere(all(time, live, confirmed, notPlanned, onObjects, which))
  return namedAsNow(Activities.find(query, { sort: inOrder }).fetch().filter(chosenWorks(filters)))
}

/** A work keeps the name that its object had then: it is what is left once the object itself is gone. */
function namedAsNow(works: Activity[]): Activity[] {
  const ids = works.flatMap(({ custom_objects }) => custom_objects?.flatMap(each => each.custom_object_id ?? []) ?? [])
  const objects = CustomObjects.find(owned([...new Set(ids)])).frozen()
  const names = new Map(objects.map(({ _id, name }) => [_id, name]))
  return works.map(work => ({
    ...work,
    custom_objects: work.custom_objects?.map(each => ({
      ...each,
      name: names.get(each.custom_object_id ?? '') || each.name,
    })),
  }))
}
