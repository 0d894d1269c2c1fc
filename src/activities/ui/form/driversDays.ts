import { computed } from 'vue'
import { addDays, dayOf, endOfDay, localInstant } from '../../../core/data/dates.ts'
import { type Answer, useAnswer } from '../../../platform/browser.ts'
import { ActivitiesApi, type Activity, ActivityFilters } from '../../data/activities.ts'
import { isWithHerd, keepsBusy } from '../../data/workTime.ts'
import { isInForm } from '../../store/waitingWorks.ts'
import { editedActivity } from '../editedActivity.ts'

/** What people have done around the days of the edited work, as far as it is written down. */
export interface DriversDays {
  people: string
  works: Activity[]
}

/**
 * Of these people, as they are listed by commas. Nobody is asked for where nothing stands there. Whoever moves the work by
 * the answer names the moment `before` which it lies: by the times themselves each answer would ask anew.
 */
export function useDriversDays(
  people: () => string | undefined,
  before: () => Date | undefined = () => undefined,
): Answer<DriversDays> {
  // each minute that is typed would ask anew
  const days = computed(() => {
    const { from_date, to_date, activity_type, done } = editedActivity()
    if (!from_date || !to_date || done === false || isWithHerd(activity_type)) return undefined
    // what was begun the evening before may have gone on into this day
    const moment = before()
    return [addDays(moment ?? from_date, -1), moment ?? to_date].map(day => dayOf(day)).join()
  })
  // the answer moves the times of the work, by which the caller decides whom to ask for: it must not ask anew for that
  const named = computed(people)
  return useAnswer(() => {
    const [asked, [from, to] = []] = [named.value, days.value?.split(',')]
    if (!asked || !from || !to) return undefined
    return ActivitiesApi.getTimeline
      .call({
        activityPeople: asked.split(','),
        activityConfirmed: ActivityFilters.CONFIRMED,
        from: localInstant(from),
        to: endOfDay(localInstant(to)),
        showTransportsFilter: true,
        limit: 100,
      })
      .then(found => ({
        people: asked,
        works: found.filter(work => work.done !== false && keepsBusy(work) && !isInForm(work._id)),
      }))
  })
}
