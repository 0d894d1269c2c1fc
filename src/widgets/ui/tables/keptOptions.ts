import { computed, type MaybeRefOrGetter, toValue, type WritableComputedRef } from 'vue'
import { session } from '../../../platform/browser.ts'

/**
 * What a list is asked for, its filters, page and order: whoever comes back from a record finds the list as he left it.
 * `const options = kept<ListOptions>('leases.options', { page: 1, itemsPerPage: 10, sortBy: ['created'], sortDesc: [true] })`
 */
export const kept = <T>(name: MaybeRefOrGetter<string>, start: T): WritableComputedRef<T> =>
  computed({
    get: () => session.get<T>(toValue(name)) ?? start,
    set: chosen => session.set(toValue(name), chosen),
  })
