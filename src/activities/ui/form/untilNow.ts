import { computed, shallowRef, watch } from 'vue'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { userId } from '../../../platform/browser.ts'
import { endAfter, minutesBetween, toMinute } from '../../data/workTime.ts'
import { editedActivity } from '../editedActivity.ts'
import { useDriversDays } from './driversDays.ts'
import { usualEnd, usualStart } from './usualStart.ts'

/**
 * Most work is written down as soon as it is done: then one tap says when it was. Nobody has chosen these times, so they
 * go by whoever turns out to have done it; one that was typed since stays.
 */
export function useUntilNow(isUntimed: () => boolean, moved: (start: Date) => void) {
  type Told = { minutes: number; at: Date }
  /** In which record; with its length and when that was typed, where nothing else was told. */
  const filled = shallowRef<{ of: string | undefined; from: Date; to: Date; told?: Told | undefined }>()
  const isFilledIn = () => {
    const { _id, from_date, to_date } = editedActivity()
    const { of, from, to } = filled.value ?? {}
    return _id === of && !!from && +from === Number(from_date) && Number(to) === Number(to_date)
  }
  const counted = () => (isFilledIn() ? filled.value?.told : undefined)
  const person = () => editedActivity().driver_id || userId()
  const days = useDriversDays(
    () => (isUntimed() || isFilledIn() ? person() : undefined),
    () => counted()?.at,
  )
  const works = computed(() => (days.value?.people === person() ? days.value?.works : undefined))
  /** Nothing is carted before it is harvested. */
  function harvestedFrom(): Date | undefined {
    const { activity_type, land_areas = [] } = editedActivity()
    if (activity_type !== ActivityType.MOVING) return undefined
    const fields = new Set(land_areas.map(({ land_area_id }) => land_area_id))
    const harvests = (works.value ?? []).filter(
      work =>
        work.activity_type === ActivityType.HARVESTING &&
        work.land_areas?.some(({ land_area_id }) => fields.has(land_area_id)),
    )
    return harvests.map(({ from_date }) => from_date).sort((one, other) => +one - +other)[0]
  }
  function put(from: Date, to: Date, told?: Told) {
    Object.assign(editedActivity(), { from_date: from, to_date: to })
    filled.value = { of: editedActivity()._id, from, to, told }
  }
  function putLength(minutes: number, at: Date) {
    const end = usualEnd(works.value ?? [], at, minutes, harvestedFrom())
    put(endAfter(end, -minutes), end, { minutes, at })
  }
  watch(works, known => {
    if (!known || !isFilledIn()) return
    const { from, to, told } = filled.value!
    if (told) {
      putLength(told.minutes, told.at)
      if (+filled.value!.from !== +from) moved(filled.value!.from)
      return
    }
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
    /** Whoever tells only how long it took has just done it, or had by the moment that he wrote it down. */
    countBack: (minutes: number, at = new Date()) => putLength(minutes, at),
    isCountedBack: () => !!counted(),
  }
}
