import { computed, shallowRef, watch } from 'vue'
import { userId } from '../../../platform/browser.ts'
import { minutesBetween, toMinute } from '../../data/workTime.ts'
import { editedActivity } from '../editedActivity.ts'
import { useDriversDays } from './driversDays.ts'
import { usualStart } from './usualStart.ts'

/**
 * Most work is written down as soon as it is done: then one tap says when it was. Nobody has chosen these times, so they
 * go by whoever turns out to have done it; one that was typed since stays.
 */
export function useUntilNow(isUntimed: () => boolean, moved: (start: Date) => void) {
  const filled = shallowRef<{ from: Date; to: Date }>()
  const isFilledIn = () => {
    const { _id, from_date, to_date } = editedActivity()
    const { from, to } = filled.value ?? {}
    return !_id && !!from && +from === Number(from_date) && Number(to) === Number(to_date)
  }
  const person = () => editedActivity().driver_id || userId()
  const days = useDriversDays(() => (isUntimed() || isFilledIn() ? person() : undefined))
  const works = computed(() => (days.value?.people === person() ? days.value?.works : undefined))
  function put(from: Date, to: Date) {
    Object.assign(editedActivity(), { from_date: from, to_date: to })
    filled.value = { from, to }
  }
  watch(works, known => {
    if (!known || !isFilledIn()) return
    const { from, to } = filled.value!
    const start = usualStart(known, to)
    // whoever was busy all the time is told so beside the button that saves
    if (+start === +from || start >= to) return
    put(start, to)
    moved(start)
  })
  return {
    offered: computed(() => {
      const now = new Date()
      if (!isUntimed()) return undefined
      const start = usualStart(works.value ?? [], now)
      if (minutesBetween(start, now) > 0) return start
      // whoever was busy himself writes down what a colleague did, and names him later
      const earliest = usualStart([], now)
      return !editedActivity().driver_id && minutesBetween(earliest, now) > 0 ? earliest : undefined
    }),
    endNow: (start: Date) => put(start, toMinute(new Date())),
  }
}
