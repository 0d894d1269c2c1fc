import { Activities, type Activity } from '../../activities/data/activities.ts'
import { all, live } from '../../activities/data/filterQuery.ts'
import { begunIn, chosen, confirmed, inOrder, notPlanned } from '../../activities/data/finderQueries.ts'
import { seenWorks } from '../../activities/data/rights.ts'
import { CustomObjects } from '../../definitions/data/customObjects.ts'
import { owned, ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { CustomObjectsActivitiesReportApi } from '../data/customObjects.ts'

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
