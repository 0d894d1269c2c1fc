import { computed } from 'vue'
import { UsersApi } from '../../accounts/data/usersApi.ts'
import { useAnswer } from '../../platform/browser.ts'
import { t, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { daysAhead, isTooNear } from '../data/inspectionMails.ts'

/** Says beside the day of an inspection that no mail will remind of it, and where that is set. */
export function useInspectionHint(day: () => Date | null | undefined) {
  const me = useAnswer(() => (day() ? UsersApi.me.call() : undefined))
  return computed(() => {
    const [due, person] = [day(), me.value]
    if (!due || !person) return undefined
    if (!userIsInRoleOrIsCompanyAdmin('machines_inspection_notification.view'))
      return t('machines.inspection.notMailed')
    return isTooNear(due, person) ? t('machines.inspection.tooNear', { count: daysAhead(person) }) : undefined
  })
}
