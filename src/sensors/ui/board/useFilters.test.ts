import { computed, createApp } from 'vue'
import { expect, test } from 'vitest'
import { useFilters } from './useFilters.ts'

test('what is chosen shows at once', () => {
  createApp({}).runWithContext(() => {
    const { filterOf, shownOf } = useFilters()
    const filter = filterOf('tab')
    const period = computed(() => shownOf('tab').period)
    expect(period.value).toBe('today')
    filter.period = 'current-week'
    expect(period.value).toBe('current-week')
  })
})
