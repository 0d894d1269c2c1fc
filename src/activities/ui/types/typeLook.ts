import { computed, type ComputedRef } from 'vue'
import { subsCache } from '../../../shell/offers.ts'
import { getActivityTypeLabel } from '../../data/typeLooks.ts'
import { typeOfWork } from '../../data/typesOfWork.ts'
import { UserActivities, UserActivitiesApi } from '../../data/userActivities.ts'
import { ownedWhere } from '../../../platform/data.ts'

export interface TypeLook {
  label: string
  /** For the element that shows the label. */
  look: { class: string } | { style: { backgroundColor: string; color: string | undefined } }
}

/** How a kind of work is named and coloured. */
export function typeLook(code: string | null | undefined): TypeLook {
  const { cssClass, backgroundColor, textColor } = typeOfWork(code).theme
  const label = getActivityTypeLabel(code)
  // a type that the farm has just made isn't among the texts yet
  const own = label === code?.toLowerCase() ? UserActivities.findOne(ownedWhere({ type_id: code })) : undefined
  return {
    label: own?.name ?? label,
    look: cssClass ? { class: cssClass } : { style: { backgroundColor, color: textColor } },
  }
}

/** The farm's own kinds of work may arrive after whoever shows them. */
export function useTypeLook(code: () => string | null | undefined): ComputedRef<TypeLook> {
  subsCache.subscribe(UserActivitiesApi.PUB.ALL.name)
  return computed(() => typeLook(code()))
}
