/*
 * Answers questions about stored works and changes none of them. A question about one work or a
 * count puts its selector through visible() first, so what the caller may not see is answered as
 * if it did not exist. Lists of chosen ids go through chosenWorks with just the fields that the
 * answer needs, and are then reduced here to ids or a yes or no. Counts over a span of days go to
 * countInPortions.
 */
import { currentCaller, owned } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { Machines } from '../../machines/data/machineRecords.ts'
import { Activities, ActivitiesApi, ActivitiesHelpers } from '../data/activities.ts'
import { CurrentActivities } from '../data/currentActivities.ts'
import { all, live, onFields } from '../data/filterQuery.ts'
import { confirmed, notPlanned } from '../data/finderQueries.ts'
import { getLastActivityOfField } from '../data/lastOnField.ts'
import { visible } from '../data/rights.ts'
import { isDoneByOthers } from '../data/dividedWork.ts'
import { chosenWorks, countInPortions } from './activitiesInPortions.ts'

/**
 * With an empty list $in matches nothing, so a question about no works finds none.
 */
const named = (ids: readonly string[]) => visible({ _id: { $in: [...ids] } })

answer(ActivitiesApi.getActivity, ({ _id }) => {
  const activity = Activities.findOne(visible({ _id }))
  if (!activity) return undefined
  return { ...activity, extras: { isFieldActivity: Activities.isFieldActivity(activity.activity_type) } }
})

/** A driver learns with what he worked and how much it burns, not what it has cost. */
const shown = { name: 1, type: 1, registration: 1, fuel_cons: 1, m_implements: 1 } as const

// The machine and the track are looked up with owned(), the work itself with visible(). A track is
// found under the id of the work proposed from it, and is looked for only while the work is not
// confirmed.
answer(ActivitiesApi.getById, id => {
  const activity = Activities.findOne(visible({ _id: id }))
  if (!activity) return undefined
  // If the machine is no longer found, the answer has no machine key at all, and machine_id stays
  // as it is in the work.
  const machine = activity.machine_id ? Machines.findOne(owned(activity.machine_id), { fields: shown }) : undefined
  // what is proposed from a track is shown with what the track tells
  const track = activity.is_not_confirmed ? CurrentActivities.findOne(owned(id)) : undefined
  const { implement_id, land_area_ids, connected, first_record, last_record } = track ?? {}
  return {
    ...activity,
    ...(machine && { machine }),
    ...(track && { implement_id, land_area_ids, connected, first_record, last_record }),
  }
})

answer(ActivitiesApi.isDoneByOthers, isDoneByOthers)

answer(ActivitiesApi.getDistinctLandAreas, async ids => {
  const works = await chosenWorks(ids, { 'land_areas.land_area_id': 1 })
  return [...new Set(works.flatMap(({ land_areas = [] }) => land_areas.map(({ land_area_id }) => land_area_id)))]
})
answer(ActivitiesApi.getCoveredArea, id => computeActivityCompleteArea(Activities.findOne(visible({ _id: id }))))

// True only if the list is not empty and each different id belongs to a work that the caller drove
// or helped with. For the ids a, a and b two works must be his, hence the Set; a work that was not
// found makes the answer false. Without the check of userId, a caller who is not signed in would
// match works that have no driver.
answer(ActivitiesApi.isMy, async ({ ids }) => {
  const { userId } = currentCaller()
  const works = await chosenWorks(ids, { driver_id: 1, coworkers: 1 })
  const mine = works.filter(work => work.driver_id === userId || work.coworkers?.includes(userId!))
  return ids.length > 0 && !!userId && mine.length === new Set(ids).size
})
// One confirmed work among them is enough.
answer(
  ActivitiesApi.isUserConfirmed,
  ({ ids }) => Activities.find(all(named(ids), { user_confirmed: true })).count() > 0,
)

answer(
  ActivitiesApi.getActivitiesByFieldCount,
  ({ land_area_id: field, from_date: from, to_date: to, activityType, showTransports }) => {
    const query = ActivitiesHelpers.genQueryAllByField(field, from, to, activityType, showTransports)
    return countInPortions(visible(query), { from, to })
  },
)
answer(
  ActivitiesApi.getActivitiesByFieldsGroupCount,
  ({ land_areas_group_id: group, from_date: from, to_date: to, activityType, showTransports }) => {
    const query = ActivitiesHelpers.genQueryAllByFieldsGroup(group, from, to, activityType, showTransports)
    return countInPortions(visible(query), { from, to })
  },
)

// The latest by its beginning, not by its end. Null stands for a field without such work.
answer(getLastActivityOfField, fieldId => {
  const worked = all(onFields([fieldId]), live, confirmed, notPlanned, {
    activity_type: { $ne: ActivityType.TRANSPORT },
  })
  const fields = { activity_type: 1, from_date: 1 } as const
  return Activities.findOne(visible(worked), { sort: { from_date: -1 }, fields }) ?? null
})
