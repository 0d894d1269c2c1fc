import { watch } from 'vue'
import { act, stateOf } from '../../../platform/browser.ts'
import { same } from '../../../platform/data.ts'
import type { Activity } from '../../data/activities.ts'
import { shareDone } from '../../data/dividedPlan.ts'
import type { ActivityEdits } from '../../data/saving.ts'
import { typedLand } from '../../store/getters.ts'
import { editedActivity } from '../editedActivity.ts'

type Parts = Record<string, unknown>
const isParts = (value: unknown): value is Parts => typeof value === 'object' && value !== null

/** Numbers that still stand there as they were `before` become what they are `now`. Products are told apart by their ids. */
function follow(typed: Parts, before: Parts, now: Parts): void {
  for (const [key, value] of Object.entries(typed)) {
    const [former, next] = [before, now].map(parts =>
      Array.isArray(parts) && isParts(value) ? (parts as Parts[]).find(({ id }) => id === value.id) : parts[key],
    )
    if (isParts(value) && isParts(former) && isParts(next)) follow(value, former, next)
    else if (typeof next === 'number' && value === former && value !== next) typed[key] = next
  }
}

/** Whoever does a part of a plan reads his share of what was planned for all its land, until he types how much it was. */
export function useShareOfPlan(isLoading: () => boolean): void {
  function planned(): Partial<Activity> | undefined {
    const { began } = stateOf('activitiesStore')
    return !isLoading() && began?.stored.done === false ? began.stored : undefined
  }
  function amounts(): Parts | undefined {
    const { done, land_areas, other_crops } = editedActivity()
    const edits = { done, land_areas: typedLand(land_areas), other_crops } as ActivityEdits
    const plan = planned()
    return plan && { ...plan, ...shareDone(plan, edits) }
  }
  watch(
    [amounts, planned] as const,
    ([now, plan], [before = plan, former = plan]) => {
      // what a colleague has made of the plan is settled by then, and stands in the form as it is to hold
      if (!now || !before || plan !== former || same(before, now)) return
      follow(editedActivity() as Parts, before, now)
      void act('activitiesStore/recomputeNutrients')
    },
    { immediate: true },
  )
}
