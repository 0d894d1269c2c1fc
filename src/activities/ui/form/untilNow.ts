import { computed, effectScope, nextTick, onScopeDispose, shallowRef, watch } from 'vue'
import { toDate } from '../../../core/data/dates.ts'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { connected, stateOf, userId } from '../../../platform/browser.ts'
import { same } from '../../../platform/data.ts'
import { asHoursOf } from '../../data/hours/freeToMove.ts'
import { usualStart } from '../../data/hours/usualStart.ts'
import { doneBy, factsOf, isOtherLength, timesTold, toldSoFar, type ToldTime, withFact } from '../../data/toldTime.ts'
import { isWithHerd, minutesBetween, toMinute } from '../../data/workTime.ts'
import { editedActivity } from '../editedActivity.ts'
import { useDriversDays } from './driversDays.ts'

/** A device that has just lost its signal takes a moment to look up what it remembers. */
const LOOKING_UP_MS = 3000

/**
 * Most work is written down as soon as it is done: then one tap says that it ended now, or somebody tells its length alone. Nobody
 * has chosen the hours that follow from that, so they move beside the other works of whoever turns out to have done it, and `moved`
 * is called with the new start. What was typed stays.
 */
export function useUntilNow(isUntimed: () => boolean, moved: (start: Date) => void) {
  /** The times that the one tap has filled in, and `of` which record. */
  const filled = shallowRef<{ of: string | undefined; from: Date; to: Date }>()
  const isFilledIn = () => {
    const { _id, from_date, to_date } = editedActivity()
    const { of, from, to } = filled.value ?? {}
    return _id === of && !!from && +from === Number(from_date) && Number(to) === Number(to_date)
  }
  /**
   * Where the length alone is told, the moment or the day by which the work was done: the other works around that say which hours
   * are free.
   */
  const countedBack = () => {
    const { told, ...work } = editedActivity()
    // nobody is kept busy by a herd
    if (isWithHerd(work.activity_type)) return undefined
    return told && (isOtherLength(told, work) ? told.came.to_date! : doneBy(told, work))
  }
  const person = () => editedActivity().driver_id || userId()
  const days = useDriversDays(
    () => (isUntimed() || isFilledIn() || countedBack() ? person() : undefined),
    () => toDate(countedBack()),
  )
  /** The other works of the same person around that day; nothing until they are known. */
  const works = computed(() => {
    const { people, works } = days.value ?? {}
    const { _id: own, land_areas } = editedActivity()
    return people === person()
      ? works?.filter(({ _id }) => !own || _id !== own).map(asHoursOf(people, { land_areas }))
      : undefined
  })
  /** When the same person's other works on these fields had ended. What is told later was mostly done later, but for a harvest. */
  function fieldsFreeFrom(): Date | undefined {
    const { activity_type, land_areas = [] } = editedActivity()
    if (activity_type === ActivityType.HARVESTING) return undefined
    const fields = new Set(land_areas.map(({ land_area_id }) => land_area_id))
    const onFields = works.value?.filter(work => work.land_areas?.some(({ land_area_id }) => fields.has(land_area_id)))
    return onFields?.map(({ to_date }) => to_date).sort((one, other) => +other - +one)[0]
  }
  /** Writes down what is told of the time of the work, with the times that follow from it. */
  function writeTimes(told: ToldTime) {
    const work = editedActivity()
    const inDay = asHoursOf(person(), work)(work)
    Object.assign(work, { told, ...timesTold(told, inDay, works.value, fieldsFreeFrom()) })
  }
  /** Beginning, end and length, as far as somebody has told them. */
  const factsTold = () => factsOf(editedActivity().told ?? { facts: [] })
  /** Writes down what the one tap says: the work ended then, and most likely began at `start`. */
  function fillIn(end: Date, start: Date) {
    // nobody has told that beginning: it counts like a planned one, until somebody tells another
    writeTimes({ came: { from_date: start, to_date: end }, as: 'planned', at: end, facts: [['end', end]] })
    filled.value = { of: editedActivity()._id, from: start, to: end }
  }
  /** The person whose work is being stored: its times stay as they are shown. */
  let savingFor: string | undefined
  /** Somebody tells one thing of the time of the work. */
  function tell(...fact: Parameters<typeof withFact>[1]) {
    const work = editedActivity()
    // the same once more says nothing new, though it is later by now
    if (work.told?.facts.some(known => same(known, fact))) return
    savingFor = undefined
    writeTimes(withFact(toldSoFar(work, stateOf('activitiesStore').began?.stored), fact, work))
  }
  // Once the other works are known, or somebody else has done this one, its times move beside them. That doesn't ask for other
  // works again: whose are wanted, and of which days, goes by what was told or filled in, and that says the same as before.
  watch(works, others => {
    const { told, from_date: before } = editedActivity()
    // whoever names another driver after a refusal, and the first one again, has that one's times again too
    if (savingFor !== person()) savingFor = undefined
    if (!others || !told || savingFor) return
    if (countedBack()) writeTimes(told)
    else if (isFilledIn()) {
      const { from, to } = filled.value!
      const start = usualStart(others, to)
      // whoever was busy all the time is told so beside the button that saves
      if (+start !== +from && start < to) fillIn(to, start)
    }
    const { from_date: start } = editedActivity()
    if (start && +start !== Number(before)) moved(start)
  })
  /** Ends the waiting in `placed`, also for whoever goes to another page. */
  let leave = () => {}
  onScopeDispose(() => leave())
  return {
    /** When the work most likely began, for the one tap that says that it ended now; nothing where that can't be offered. */
    offered: computed(() => {
      const now = new Date()
      if (!isUntimed()) return undefined
      const { begin, end } = factsTold()
      if (begin || end) return begin && !end && minutesBetween(begin, now) > 0 ? begin : undefined
      const start = usualStart(works.value ?? [], now)
      if (minutesBetween(start, now) > 0) return start
      // whoever was busy himself writes down what a colleague did, and names him later
      const earliest = usualStart([], now)
      return !editedActivity().driver_id && minutesBetween(earliest, now) > 0 ? earliest : undefined
    }),
    endNow(start: Date) {
      const now = toMinute(new Date())
      if (factsTold().begin) tell('end', now)
      else fillIn(now, start)
    },
    tell,
    /**
     * Ends once the work lies beside the others, or soon where nobody can tell of them. From then on its times stay as they are
     * shown, for they are being stored.
     */
    async placed() {
      const isPlaced = () => !countedBack() || !!works.value || !!days.state.failure
      if (!isPlaced()) {
        const waiting = effectScope(true)
        await new Promise<void>(done => {
          leave = done
          waiting.run(() => {
            watch(isPlaced, () => done())
            // a line that has just gone silent still counts as one
            watch(connected, isThere => void (isThere || setTimeout(done, LOOKING_UP_MS)), { immediate: true })
          })
          // a phone that puts the page aside may end it
          document.addEventListener('visibilitychange', leave)
        })
        waiting.stop()
        document.removeEventListener('visibilitychange', leave)
        await nextTick()
      }
      savingFor = person()
    },
  }
}
