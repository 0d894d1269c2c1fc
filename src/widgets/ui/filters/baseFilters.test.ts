// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { createVuetify } from 'vuetify'
import * as components from 'vuetify/components'
import { createStore } from 'vuex'
import { formatFilterValue } from '../../data/filterLabels.ts'
import type { Filters } from '../../data/filters.ts'
import { getDateByPresetDate } from '../../data/presets.ts'
import VOrvDatePicker from '../dates/VOrvDatePicker.vue'
import BaseFilters from './BaseFilters.vue'

test('dates that were typed take the name of the period away', async () => {
  // Months count from zero, so this is 10 April 2025, both as the start and as the end of the
  // period.
  let filters: Filters = { presetDate: 'today', ...getDateByPresetDate('today', new Date(2025, 3, 10)) }
  const sections = ['customer', 'fields', 'activity_type', 'machines', 'assigned', 'crop', 'planned', 'source']
  const form = mount(BaseFilters, {
    global: { plugins: [createVuetify({ components }), createStore({})] },
    props: {
      modelValue: filters,
      'onUpdate:modelValue': (next: Filters) => (filters = next),
      hiddenFilters: [...sections, 'confirmed', 'archived', 'duration', 'distance', 'covered'] as never,
    },
  })
  // The first picker holds the start of the period; the end is left alone and has to survive.
  const [from] = form.findAllComponents(VOrvDatePicker)
  from!.vm.$emit('update:date', new Date('2025-04-05'))
  // The handler has only stored the new filters in the variable. Handing them back as a prop
  // closes the circle that v-model would.
  await form.setProps({ modelValue: filters })
  const chip = formatFilterValue({ type: 'date_from_to', value: filters })
  // The chip must show the typed dates, which it can't under the name "today".
  expect(filters.presetDate).toBe('custom')
  expect(chip).toBe('05.04.2025 - 10.04.2025')
})
