import { commit, failureText, heldUp, stateOf } from '../../../platform/browser.ts'
import { feedback } from '../../../widgets/offers.ts'
import { Activities, ActivitiesApi } from '../../data/activities.ts'
import { isGone } from '../../data/saving.ts'
import { confirmedTogether } from '../../store/proposals.ts'
import { tellSkipped } from '../../store/takenOver.ts'
import { usualKind } from './usualKind.ts'

/** Each gets the kind that is proposed for it; where none is, it stays selected until somebody chooses one. */
export async function confirmMany(selected: readonly string[]): Promise<void> {
  // all may be selected, also those that the list has not come to: what they are can't be asked without a signal
  const ids = heldUp(true) ? selected.filter(id => Activities.findOne(id)) : selected
  const left = selected.length - ids.length
  if (left) feedback('activities.proposal.notLoaded', 10_000, { left })
  if (!ids.length) return
  // all set out at once: without a signal each of them is on the device before the page could end
  const skipped: string[] = []
  const ended = await Promise.allSettled(ids.map(id => confirmOne(id, skipped)))
  void tellSkipped(skipped).catch(console.error)
  const refused = ended.find(({ status }) => status === 'rejected') as PromiseRejectedResult | undefined
  if (refused) return void feedback(failureText(refused.reason), 5000)
  const confirmed = ended.filter(each => each.status === 'fulfilled' && each.value).length
  const isAll = confirmed + skipped.length === ids.length
  if (!stateOf('activitiesStore').selected.length) commit('activitiesStore/setSelection', false)
  feedback(isAll ? 'activities.proposal.confirmedMany' : 'activities.proposal.kindMissing', 5000, { confirmed })
}

async function confirmOne(id: string, skipped: string[]): Promise<boolean> {
  const work = Activities.findOne(id) ?? (await ActivitiesApi.getById.call(id))
  const activityType = work && usualKind(work)
  if (!activityType) return false
  const confirming = ActivitiesApi.changeActivityType.call({ id, activityType, proposals: [id] })
  commit('activitiesStore/deleteSelected', [[id, true]])
  try {
    await confirming
  } catch (failure) {
    if (isGone(failure)) {
      skipped.push(id)
      return false
    }
    commit('activitiesStore/setSelected', [[id, !!work.closed, true]])
    throw failure
  }
  confirmedTogether.add(id)
  return true
}
