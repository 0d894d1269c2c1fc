import { commit, failureText } from '../../../platform/browser.ts'
import { feedback } from '../../../widgets/offers.ts'
import { Activities, ActivitiesApi } from '../../data/activities.ts'
import { usualKind } from './usualKind.ts'

/** Each gets the kind that is proposed for it; where none is, it stays selected until somebody chooses one. */
export async function confirmMany(ids: readonly string[]): Promise<void> {
  let confirmed = 0
  try {
    for (const id of ids) {
      // all may be selected, also those that the list has not come to
      const work = Activities.findOne(id) ?? (await ActivitiesApi.getById.call(id))
      const activityType = work && usualKind(work)
      if (!activityType) continue
      await ActivitiesApi.changeActivityType.call({ id, activityType })
      commit('activitiesStore/deleteSelected', [[id, true]])
      confirmed++
    }
  } catch (failure) {
    feedback(failureText(failure), 5000)
    return
  }
  const isAll = confirmed === ids.length
  feedback(isAll ? 'activities.proposal.confirmedMany' : 'activities.proposal.kindMissing', 5000, { confirmed })
}
