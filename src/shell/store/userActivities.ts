import { shallowRef } from 'vue'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { onUserChange } from '../../platform/browser.ts'
import { addTexts, call } from '../../platform/data.ts'

interface Company {
  profile?: { integrations?: { ekosoft?: { enabled?: boolean } } }
}
interface MappingRow {
  context_id: string
  enumeration_id?: string
  enumeration_values?: string[]
}
interface EnumerationValue {
  _id: string
  internal_id: string
  name: string
}

const userActivities = shallowRef<readonly string[]>([])
// another farm has types of its own
onUserChange(() => void (userActivities.value = []))

/** Codes of the built-in activity types and ids of the farm's own. */
export const getAllActivityTypesOptions = (): string[] => [...ActivityType.PLANTS_EXTENDED, ...userActivities.value]

/** Names the farm's own activity types and, with its accounting connected, the codes there. Never fails. */
export async function loadUserActivitiesAsync(): Promise<void> {
  try {
    await loadOwnTypes()
    const company = (await call('Orvana_User_GetMyCompany')) as Company | undefined
    if (company?.profile?.integrations?.ekosoft?.enabled === true) await loadAccountingCodes()
  } catch (failure) {
    // the screens that wait for these names show without them
    console.error('Names of own activity types:', failure)
  }
}

async function loadOwnTypes(): Promise<void> {
  const names = (await call('Orvana_Activities_GetUserActivitieTranslations').catch(() => null)) as Record<
    string,
    string
  > | null
  if (!names) return
  addTexts('cs', names)
  userActivities.value = Object.keys(names)
}

async function loadAccountingCodes(): Promise<void> {
  const every = { itemsPerPage: 0, sortDesc: [false] }
  const { items: rows } = (await call('Orvana_CustomAttributes_FindEnumerationsMapByFilters', {
    ...every,
    page: 0,
    sortBy: ['_id'],
    context: 'activity',
  })) as { items: MappingRow[] }
  const enumeration = rows[0]?.enumeration_id
  if (!enumeration) return
  const { items: values } = (await call('Orvana_CustomAttributes_FindEnumerationValuesByFilters', {
    ...every,
    enumeration_id: enumeration,
    _id: rows.flatMap(row => row.enumeration_values ?? []),
  })) as { items: EnumerationValue[] }
  const labels = new Map(values.map(({ _id, internal_id, name }) => [_id, `${internal_id} - ${name}`]))
  const named = rows.map(({ context_id, enumeration_values = [] }) => {
    return [context_id, enumeration_values.flatMap(id => labels.get(id) ?? []).join(', ')]
  })
  addTexts('cs', Object.fromEntries(named) as Record<string, string>)
}
