import { computed, reactive, type Ref, watch } from 'vue'
import { dayOf } from '../../../core/data/dates.ts'
import { commit, stateOf, userId } from '../../../platform/browser.ts'
import { same } from '../../../platform/data.ts'
import { doersOf } from '../../data/planFollows.ts'
import { timesTold, toldSoFar } from '../../data/toldTime.ts'
import { editedActivity } from '../editedActivity.ts'
import { movedTo } from '../page/newActivitySteps.ts'

type Day = Date | null | undefined
const isSameDay = (one: Day, other: Day) => !!one && !!other && dayOf(one) === dayOf(other)

/**
 * Who is to do a planned work, and by when. It is given to its driver and due on the day that it begins, until somebody
 * chooses otherwise.
 */
export function usePlan(isLoading: () => boolean): {
  toggle: () => void
  assignees: Ref<string[]>
  /** Those whom somebody has given it to, where that isn't just whoever does it. */
  plannedFor: Readonly<Ref<readonly string[] | undefined>>
  deadline: Ref<Date | null>
} {
  const given = () => editedActivity().assignees ?? []
  const due = () => editedActivity().deadline
  const begin = () => editedActivity().from_date
  const doers = computed(() => {
    const named = doersOf(editedActivity())
    return named.length ? named : [userId() ?? ''].filter(Boolean)
  })

  const chosen = reactive({ assignees: false, deadline: false, begin: false })
  let moved: Day
  /** The plan as it was before somebody took it for done, which ends it at once. */
  let left: { assignees?: string[] | undefined; deadline?: Day } | undefined
  /** What stood there while the work was done, before somebody took it for a plan. */
  let unplanned: typeof left
  watch(isLoading, loads => {
    Object.assign(chosen, { assignees: false, deadline: false, begin: false })
    left = unplanned = undefined
    const { _id, done } = editedActivity()
    if (!loads && !_id && done === false && !given().length) editedActivity().assignees = doers.value
  })

  // another record, or one that is gone on with, comes with a plan of its own
  watch([doers, given], ([now, assignees], [former, before]) => {
    const follows = !editedActivity().done && !chosen.assignees && same(assignees, before) && same(assignees, former)
    if (follows) editedActivity().assignees = now
  })
  watch([begin, due, isLoading], ([now, deadline], [former, before, wasLoading]) => {
    if (isLoading() || wasLoading || isSameDay(now, former) || isSameDay(now, moved)) return
    chosen.begin = true
    const follows = !editedActivity().done && !chosen.deadline && same(deadline, before) && isSameDay(deadline, former)
    if (follows) editedActivity().deadline = now ?? undefined
  })

  return {
    toggle() {
      const told = toldSoFar(editedActivity(), stateOf('activitiesStore').began?.stored)
      const wasPlan = !editedActivity().done
      if (wasPlan) {
        // what the form has filled in follows the driver also meanwhile
        const isFilledIn = !chosen.assignees && same(given(), doers.value)
        left = { assignees: isFilledIn ? undefined : given(), deadline: due() }
        // whom it was given to keeps it after a slip, though he stood there as its driver meanwhile
        chosen.assignees ||= !isFilledIn
      } else if (!left) unplanned = { assignees: editedActivity().assignees, deadline: due() }
      commit('activitiesStore/togglePlanned')
      Object.assign(editedActivity(), { told, ...timesTold(told, editedActivity()) })
      if (wasPlan) return void Object.assign(editedActivity(), unplanned)
      editedActivity().assignees = left?.assignees ?? doers.value
      const start = begin()
      // a plan may have had none
      if (left) editedActivity().deadline = left.deadline ?? undefined
      else if (start && start > new Date()) editedActivity().deadline = start
    },
    assignees: computed({
      get: given,
      set(people) {
        // who is chosen first takes the place of whoever writes the plan down, and doesn't join him
        const others = people.filter(id => id !== userId())
        const { _id, driver_id } = editedActivity()
        const isFirst = !chosen.assignees && !_id && !driver_id && others.length === 1
        chosen.assignees = true
        editedActivity().assignees = isFirst ? others : people
      },
    }),
    plannedFor: computed(() => {
      const isFilledIn = !chosen.assignees && same(given(), doers.value)
      const isGiven = editedActivity().done === false && !isFilledIn && given().some(id => id !== userId())
      return isGiven ? given() : undefined
    }),
    deadline: computed({
      get: () => due() ?? null,
      set(day) {
        const follows = !chosen.begin && isSameDay(begin(), due())
        chosen.deadline = true
        editedActivity().deadline = day ?? undefined
        if (!day || !follows) return
        // lists and the calendar show a plan on the day that it begins
        Object.assign(editedActivity(), movedTo(day, editedActivity()))
        moved = begin()
      },
    }),
  }
}
