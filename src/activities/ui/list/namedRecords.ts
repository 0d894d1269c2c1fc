import { computed, inject, type InjectionKey, provide } from 'vue'
import { UsersApi } from '../../../accounts/data/usersApi.ts'
import { FieldsApi } from '../../../fields/data/fields.ts'
import { FieldsGroupsApi } from '../../../fields/data/fieldsGroups.ts'
import { MachinesApi } from '../../../machines/data/machines.ts'
import { SEE_MACHINES } from '../../../machines/data/permissions.ts'
import { useSubscription } from '../../../platform/browser.ts'
import { userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'
import type { Activity } from '../../data/activities.ts'
import { CurrentActivitiesApi } from '../../data/currentActivities.ts'

type Said = () => boolean
const named: InjectionKey<Said> = Symbol('named')
/** Whether the names of the fields around a card have arrived; a card by itself waits for none. */
export const useNamed = (): Said => inject(named, () => () => true, true)

/**
 * Brings what works name by ids, fields, machines and people, and which of the works are still going on. Tells whether
 * the names of their fields are there.
 */
export function useNamedRecords(works: () => readonly Activity[]): Said {
  const fieldIds = computed(() => [
    ...new Set(works().flatMap(({ land_areas }) => (land_areas ?? []).map(area => area.land_area_id))),
  ])
  const hasGroups = computed(() => works().some(({ land_areas_groups }) => land_areas_groups?.length))
  const fields = useSubscription(FieldsApi.PUB.ALL_LIST, () => (fieldIds.value.length ? [fieldIds.value] : undefined))
  const groups = useSubscription(FieldsGroupsApi.PUB.ALL_LIST, () => (hasGroups.value ? [] : undefined))
  useSubscription(MachinesApi.PUB.ALL_LIST, () =>
    SEE_MACHINES.some(role => userIsInRoleOrIsCompanyAdmin(role)) ? [] : undefined,
  )
  useSubscription(UsersApi.PUB.COMPANY_ALL)
  useSubscription(CurrentActivitiesApi.PUB.ALL_LIST)

  const has = (asked: typeof fields) => asked.ready() || !!asked.refused()
  const areNamed = () => (!fieldIds.value.length || has(fields)) && (!hasGroups.value || has(groups))
  provide(named, areNamed)
  return areNamed
}
