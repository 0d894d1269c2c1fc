import { computed } from 'vue'
import { ColleaguesApi } from '../../../accounts/data/colleagues.ts'
import { getUserName } from '../../../accounts/data/userNames.ts'
import { useAnswer } from '../../../platform/browser.ts'
import { t } from '../../../platform/data.ts'

/** The farm's people by their names, and those of the `named` ones who have left it. */
export function usePeople(named: () => readonly string[]) {
  const colleagues = useAnswer(() => ColleaguesApi.inCompany.call(true))
  const left = computed(() => {
    const here = new Set(colleagues.value?.map(({ _id }) => _id))
    // as text, so that the same ones are not asked for anew
    return colleagues.value ? [...new Set(named())].filter(id => !here.has(id)).join() : ''
  })
  const former = useAnswer(() => (left.value ? ColleaguesApi.former.call(left.value.split(',')) : undefined))
  const names = computed(() => {
    const gone = left.value.split(',').filter(Boolean)
    return new Map([
      ...gone.map(id => [id, t('notes.former')] as const),
      ...[...(colleagues.value ?? []), ...(former.value ?? [])].map(one => [one._id, getUserName(one)] as const),
    ])
  })
  return {
    /** Whom a select offers. */
    options: computed(() => [...names.value].map(([value, title]) => ({ value, title }))),
    nameOf: (id: string): string => names.value.get(id) ?? '',
  }
}
