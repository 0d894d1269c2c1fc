// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { h } from 'vue'
import { createVuetify } from 'vuetify'
import * as components from 'vuetify/components'
import { FilterSetsApi } from '../../data/filterSets.ts'
import ExportButton from './ExportButton.vue'
import VOrvExtendedTable from './VOrvExtendedTable.vue'
import VOrvTableViews from './VOrvTableViews.vue'

// jsdom has no layout, and neither of these two globals can be counted on there. The observer
// never reports anything, so no test may wait for a change of size.
vi.stubGlobal('visualViewport', new EventTarget())
vi.stubGlobal(
  'ResizeObserver',
  class {
    observe() {}
    unobserve() {}
    disconnect() {}
  },
)
const global = { plugins: [createVuetify({ components })] }
// Puts back the spied API calls. The stubbed globals stay, as they aren't spies.
afterEach(() => vi.restoreAllMocks())

test('an export among the switches of a toolbar is no switch', async () => {
  const pressed: unknown[] = []
  const toolbar = mount(components.VBtnToggle, {
    global,
    props: { multiple: true, 'onUpdate:modelValue': (values: unknown) => pressed.push(values) },
    slots: { default: () => [h(components.VBtn, { value: 4 }, () => 'Karty'), h(ExportButton, { label: 'Export' })] },
  })
  // Both buttons are pressed, but only the one with value 4 may report. Had the export joined the
  // group, its press would add a second entry.
  for (const button of toolbar.findAll('button')) await button.trigger('click')
  expect(pressed).toEqual([[4]])
})

test("Backspace on a view's tab leaves the farm's shared view alone, Delete removes it", async () => {
  const view = { _id: 'v1', title: 'Sklizeň', type: 'default' }
  vi.spyOn(FilterSetsApi.findByFilters, 'call').mockResolvedValue({ items: [view], totalItems: 1 } as never)
  const removed = vi.spyOn(FilterSetsApi.removeFilterSet, 'call').mockResolvedValue(undefined as never)
  const views = mount(VOrvTableViews, { global })
  // The views arrive through a promise, so their tabs aren't drawn until it has been answered.
  await flushPromises()
  // The answer holds a single view, yet its tab is the second one: the first doesn't come from the
  // answer.
  const tab = views.findAll('[role=tab]')[1]!
  await tab.trigger('keydown', { key: 'Backspace' })
  expect(removed).not.toHaveBeenCalled()
  await tab.trigger('keydown', { key: 'Delete' })
  expect(removed).toHaveBeenCalledWith({ _id: 'v1' })
})

test('a row opens the record that it names, and its buttons stay whatever columns are chosen', async () => {
  const opened = vi.fn()
  // All three columns are known, but only the first two are passed as `headers`, so "Akce" counts
  // as not chosen.
  const columns = [
    { text: 'Název', value: 'name', sortableId: 1 },
    { text: 'Cena', value: 'price', sortableId: 2 },
    { text: 'Akce', value: 'actions', sortableId: 3 },
  ]
  const table = mount(VOrvExtendedTable, {
    global,
    props: { headers: columns.slice(0, 2), defaultHeaders: columns, items: [{ _id: 'c1', price: 5 }] } as never,
    slots: {
      'item.name': () => h('a', { class: 'entry-open', onClick: opened }, 'Odběr pšenice'),
      'item.actions': () => h('button', 'Smazat'),
    } as never,
  })
  // Three presses, two openings: the price cell opens the record through the link in the name
  // slot, the link opens it once and not twice, and the button in the last cell doesn't open it at
  // all.
  for (const cell of ['td:nth-child(2)', 'td:first-child a', 'td:last-child button'])
    await table.get(cell).trigger('click')
  expect(opened).toHaveBeenCalledTimes(2)
  // The column of buttons is drawn without having been chosen, and its heading gets no
  // `sortHandle`.
  expect(table.findAll('.sortHandle').map(heading => heading.text())).toEqual(['Název', 'Cena'])
})
