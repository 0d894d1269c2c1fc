// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { h, nextTick } from 'vue'
import { createVuetify } from 'vuetify'
import * as components from 'vuetify/components'
import { commit, startMirror, stateOf } from '../../../platform/browser.ts'
import { setRoad } from '../../../platform/methods/method.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import { noActivityFilters } from '../../../widgets/data/activityFilters.ts'
import { type Filters, selectedFilters } from '../../../widgets/data/filters.ts'
import filterSetsStore from '../../../widgets/store/filterSetsStore.ts'
import { BaseFilters } from '../../../widgets/offers.ts'
import FiltersPanel from './FiltersPanel.vue'
import FiltersSideMenu from './FiltersSideMenu.vue'
import FiltersToolbar from './FiltersToolbar.vue'

// it names the page, and there is none here
vi.mock('../../../shell/offers.ts', () => ({ logAppEvent: vi.fn() }))

// Every test gets fresh stores, because the tests commit filters and machines that would otherwise
// leak into the next one.
beforeEach(() => {
  // Only the two timeout functions are faked. The date stays real, and the first test reads the
  // current year from it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // jsdom has no `visualViewport`, which Vuetify's overlays listen to; a bare event target is
  // enough for them.
  vi.stubGlobal('visualViewport', new EventTarget())
  startMirror()
  setRoad(async () => undefined)
  freshStores({ filterSetsStore })
})
afterEach(() => {
  vi.useRealTimers()
})

const CustomAttributesSelectedFilters = { props: ['modelValue'], emits: ['update:modelValue'], template: '<i />' }
const open = () => ({ plugins: [createVuetify({ components })] })

// Follows the side menu through both of its states: before confirmation changes are only kept,
// afterwards they are gathered for a while and sent together.
test('a record book asks for nothing before its first filters are confirmed, and once for several changes', async () => {
  const searches: Filters[] = []
  const menu = mount(components.VApp, {
    global: open(),
    slots: {
      default: () =>
        h(FiltersSideMenu, {
          activeFilters: ['preset-dates', 'showFieldNames'],
          defaultValues: { presetDate: 'previous-year' },
          onSearch: filters => searches.push(filters),
        }),
    },
  })
  await flushPromises()
  // The panel hands over the whole set of filters, so the change is laid over what it holds now.
  // Waiting a tick lets the new set come back as its prop before the next change builds on it.
  const change = (values: Filters) => {
    const panel = menu.findComponent(BaseFilters)
    panel.vm.$emit('update:modelValue', { ...panel.props('modelValue'), ...values })
    return nextTick()
  }
  await change({ showFieldNames: false })
  // Running the timers shows that the search is truly held back and not merely delayed.
  vi.runAllTimers()
  expect(searches).toEqual([])

  // The last button of the dialog is the one that confirms.
  const buttons = menu.findComponent(components.VDialog).findAllComponents(components.VBtn)
  await buttons.at(-1)!.trigger('click')
  const lastYear = new Date().getFullYear() - 1
  // No timers are run after the click, so the first search goes out at once. It carries the change
  // made earlier and the default period, which begins on 1 January of last year.
  expect(searches).toMatchObject([{ showFieldNames: false, dateFrom: new Date(lastYear, 0, 1) }])

  await change({ showFieldNames: true })
  await change({ season: 2020 })
  vi.runAllTimers()
  // Two changes before the timers run give one more search, and it holds both of them.
  expect(searches.slice(1)).toMatchObject([{ showFieldNames: true, season: 2020 }])
})

test('a closed chip puts its filter back, and of several own attributes only the closed one goes', async () => {
  const filters = {
    ...noActivityFilters(),
    presetDate: 'today',
    dateFrom: new Date(),
    customAttributes: { a: 1, b: 2 },
  }
  // The toolbar is shown its filters by a prop but writes attributes to the store, so the same
  // filters have to be in both places.
  commit('filterSetsStore/filters', filters)
  const bar = mount(FiltersToolbar, {
    global: { ...open(), stubs: { CustomAttributesSelectedFilters } },
    props: { selectedFilters: selectedFilters(filters, noActivityFilters()) },
  })
  bar.findComponent(components.VChip).vm.$emit('click:close')
  // The first chip is that of the period, and closing it names all three filters the period is
  // made of.
  expect(bar.emitted('reset')).toEqual([['presetDate', 'dateFrom', 'dateTo']])

  bar.findComponent(CustomAttributesSelectedFilters).vm.$emit('update:modelValue', { b: 2 })
  await flushPromises()
  // Attribute `a` is gone, `b` and the other filters are as before: the new attributes replace the
  // old ones and nothing else.
  expect(stateOf('filterSetsStore').filters).toEqual({ ...filters, customAttributes: { b: 2 } })
})

test('works without a kind are asked for alone, as the server counts no other kind beside them', async () => {
  const none = 'activity.filter.withour_activity_type'
  const panel = mount(FiltersPanel, {
    global: open(),
    props: {
      activeFilters: ['multipleActivityTypes'] as const,
      modelValue: stateOf('filterSetsStore').filters,
      'onUpdate:modelValue': (filters: Filters) => panel.setProps({ modelValue: filters }),
    },
  })
  // Emits the full list, as the field does, and returns what the panel made of it. The update
  // handler above feeds each result back, so every call starts from the one before.
  const choose = async (...types: string[]) => {
    panel.findComponent(components.VAutocomplete).vm.$emit('update:modelValue', types)
    await nextTick()
    return panel.props('modelValue').multipleActivityTypes
  }
  // What was added last decides. After 'spraying' the code for no kind pushes it out, and
  // 'seeding' then pushes out that code, wherever they stand in the list.
  expect(await choose('spraying')).toEqual(['spraying'])
  expect(await choose('spraying', none)).toEqual([none])
  expect(await choose(none, 'seeding')).toEqual(['seeding'])
})

test('a machine that was deleted and a crop that nobody grows any more can be seen in the panel and taken out', async () => {
  // Only 'm1' is known, so 'gone' is a chosen machine without a choice, and no crops or customers
  // are loaded at all.
  commit('filterSetsStore/machines', [{ label: 'Zetor', value: 'm1' }])
  const usual = noActivityFilters()
  const panel = mount(FiltersPanel, {
    global: open(),
    props: {
      activeFilters: ['machines', 'crops', 'customers'] as const,
      defaultFilters: usual,
      modelValue: { ...usual, machines: ['gone', 'm1'], crops: ['hrách'] },
      'onUpdate:modelValue': (filters: Filters) => panel.setProps({ modelValue: filters }),
    },
  })
  const [machines, crops, ...others] = panel.findAllComponents(components.VAutocomplete)
  // Crops have a field because one is chosen, though none is on offer; customers have neither a
  // choice nor a chosen value and get none.
  expect(others).toEqual([])
  expect(machines!.text()).toContain('widgets.filters.gone')
  expect(crops!.text()).toContain('hrách')
  crops!.vm.$emit('update:modelValue', [])
  await nextTick()
  // The emptied crops equal the usual filters again and drop out, while the deleted machine stays
  // until someone removes it.
  expect(selectedFilters(panel.props('modelValue'), usual)).toEqual({ machines: ['gone', 'm1'] })
})
