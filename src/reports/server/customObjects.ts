import { Activities } from '../../activities/data/activities.ts'
import { all, live } from '../../activities/data/filterQuery.ts'
import { begunIn, chosen, inOrder } from '../../activities/data/finderQueries.ts'
import { seenWorks } from '../../activities/data/rights.ts'
import { ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { CustomObjectsActivitiesReportApi } from '../data/customObjects.ts'

answer(
  CustomObjectsActivitiesReportApi.getReport,
  ({ from = new Date(0), to, activityType, inputItems, customObjects }) => {
    const objects = customObjects?.length
      ? { 'custom_objects.custom_object_id': { $in: customObjects } }
      : { 'custom_objects.0': { $exists: true } }
    const inputs = inputItems?.flatMap(({ _id }) => (_id ? { _id } : []))
    const query = ownedWhere(all(begunIn(from, to), live, objects, chosen({ activityType, inputs })))
    return Activities.find(query, { sort: inOrder }).fetch().filter(seenWorks())
  },
)
