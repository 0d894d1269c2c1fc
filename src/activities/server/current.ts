/*
 * Publishes current activities and answers single reads through the visible filter, so a caller
 * gets what his rights let him see. The two answers for recomputing share one function, which
 * checks the right to write and then hands the id to the track detection.
 */
import { afterCommit, currentCaller, unauthorized } from '../../platform/data.ts'
import { answer, publish } from '../../platform/server.ts'
import { currentUser } from '../../accounts/data/users.ts'
import { theDetection } from '../../machines/data/trackDetection.ts'
import { Activities, ActivitiesApi } from '../data/activities.ts'
import { CurrentActivities, CurrentActivitiesApi, ScoutApi } from '../data/currentActivities.ts'
import { all } from '../data/filterQuery.ts'
import { overlapping } from '../data/finderQueries.ts'
import { mayWrite, visible } from '../data/rights.ts'

const { PUB } = CurrentActivitiesApi

publish(PUB.ALL, id => CurrentActivities.find(visible({ _id: id })))
publish(PUB.ALL_LIST, () => CurrentActivities.find(visible()))
/** Work grows while somebody watches, so the page leaves out what is too short. */
publish(PUB.ALL_TRANSPORTS_FOR_MACHINES, (machines, from, to) =>
  // ended work stays here for a while
  CurrentActivities.find(visible(all({ machine_id: { $in: machines }, closed: { $ne: true } }, overlapping(from, to)))),
)

answer(CurrentActivitiesApi.getLastCurrentActivity, () => CurrentActivities.findLast(currentUser()))
answer(CurrentActivitiesApi.getActivity, ({ _id }) => CurrentActivities.findOne(visible({ _id })))

function recompute(id: string, store?: boolean): void {
  // A record that is missing, hidden from the caller or closed to his writing ends in the same
  // refusal, before anything is handed to afterCommit.
  const work = Activities.findOne(visible({ _id: id }))
  // the hectares of the record are written anew
  if (!work || !mayWrite(work)) throw unauthorized()
  afterCommit(() => theDetection().recompute(id, store))
}

answer(ScoutApi.recomputeActivityDetails, ({ activityId, store }) => {
  currentCaller().unblock()
  recompute(activityId, store)
  // The caller learns that the request was accepted, not what the detection made of it.
  return null
})
// Without store the detection gets undefined for it.
answer(ActivitiesApi.scheduleAreaRecalc, id => recompute(id))
