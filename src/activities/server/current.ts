import { afterCommit, currentCaller, unauthorized } from '../../platform/data.ts'
import { answer, publish } from '../../platform/server.ts'
import { currentUser } from '../../accounts/data/users.ts'
import { theDetection } from '../../machines/data/trackDetection.ts'
import { Activities, ActivitiesApi } from '../data/activities.ts'
import { CurrentActivities, CurrentActivitiesApi, ScoutApi } from '../data/currentActivities.ts'
import { all } from '../data/filterQuery.ts'
import { overlapping } from '../data/finderQueries.ts'
import { mayWrite, visible } from '../data/rights.ts'

const MINUTE = 60_000
const { PUB } = CurrentActivitiesApi

publish(PUB.ALL, id => CurrentActivities.find(visible({ _id: id })))
publish(PUB.ALL_LIST, () => CurrentActivities.find(visible()))
publish(PUB.ALL_TRANSPORTS_FOR_MACHINES, (machines, from, to, minutes = 0) => {
  // ended work stays here for a while
  const theirs = all({ machine_id: { $in: machines }, closed: { $ne: true } }, overlapping(from, to))
  const found = CurrentActivities.find(visible(theirs), { fields: { from_date: 1, to_date: 1 } }).frozen()
  const long = found.filter(({ from_date, to_date }) => to_date!.getTime() - from_date!.getTime() >= minutes * MINUTE)
  return CurrentActivities.find({ _id: { $in: long.map(work => work._id) } })
})

answer(CurrentActivitiesApi.getLastCurrentActivity, () => CurrentActivities.findLast(currentUser()))
answer(CurrentActivitiesApi.getActivity, ({ _id }) => CurrentActivities.findOne(visible({ _id })))

function recompute(id: string, store?: boolean): void {
  const work = Activities.findOne(visible({ _id: id }))
  // the hectares of the record are written anew
  if (!work || !mayWrite(work)) throw unauthorized()
  afterCommit(() => theDetection().recompute(id, store))
}

answer(ScoutApi.recomputeActivityDetails, ({ activityId, store }) => {
  currentCaller().unblock()
  recompute(activityId, store)
  return null
})
answer(ActivitiesApi.scheduleAreaRecalc, id => recompute(id))
