import { computed, type ComputedRef } from 'vue'
import { subsCache } from '../../../shell/offers.ts'
import { getActivityTypeLabel } from '../../data/typeLooks.ts'
import { typeOfWork } from '../../data/typesOfWork.ts'
import { UserActivitiesApi } from '../../data/userActivities.ts'

export interface TypeLook {
  label: string
  /** For the element that shows the label. */
  look: { class: string } | { style: { backgroundColor: string; color: string | undefined } }
}

/** How a kind of work is named and coloured. */
export function typeLook(code: string | null | undefined): TypeLook {
  const { cssClass, backgroundColor, textColor } = typeOfWork(code).theme
  return {
    label: getActivityTypeLabel(code),
    look: cssClass ? { class: cssClass } : { style: { backgroundColor, color: textColor } },
  }
}

/** The farm's own kinds of work may arrive after whoever shows them. */
export function useTypeLook(code: () => string | null | undefined): ComputedRef<TypeLook> {
  subsCache.subscribe(UserActivitiesApi.PUB.ALL.name)
  return computed(() => typeLook(code()))
}
