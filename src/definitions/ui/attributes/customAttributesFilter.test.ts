// @vitest-environment jsdom
import { flushPromises, mount, type VueWrapper } from '@vue/test-utils'
import { beforeEach, expect, test } from 'vitest'
import type { Component } from 'vue'
import { createVuetify } from 'vuetify'
import { VAutocomplete, VChip, VTextField } from 'vuetify/components'
import { setRoad } from '../../../platform/methods/method.ts'
import CustomAttributesFilter from './CustomAttributesFilter.vue'
import CustomAttributesSelectedFilters from './CustomAttributesSelectedFilters.vue'

/**
 * 'cost' comes first so that the first text field found is its own: an autocomplete has a text
 * field inside it, which the same search finds as well.
 */
const attributes = [
  { _id: 'cost', name: 'Zakázka', type: 'text' },
  { _id: 'shift', name: 'Směna', type: 'enumeration', type_id: 'shifts' },
  { _id: 'depth', name: 'Hloubka', type: 'number' },
]
let asked: [name: string, what: unknown][] = []
beforeEach(() => {
  asked = []
  // Only the request for values gets 's1'. Any other call, also one for a list's label, gets the
  // attributes.
  setRoad(async ({ name }, [what]) => {
    asked.push([name, what])
    return { items: name.endsWith('ValuesByFilters') ? [{ _id: 's1' }] : attributes }
  })
})

const global = { plugins: [createVuetify({ components: { VAutocomplete, VChip, VTextField } })] }
/**
 * `update` refers to `shown` before that is assigned, which works as long as nothing is emitted
 * until `mount` has returned.
 */
async function opened(component: Component, values: object, context?: string[]) {
  const update = (next: object) => shown.setProps({ modelValue: next } as never)
  const props = { context, modelValue: values, 'onUpdate:modelValue': update }
  const shown: VueWrapper = mount(component, { global, props } as never)
  await flushPromises()
  return { shown, values: () => shown.props('modelValue' as never) as unknown }
}

test('what is emptied filters nothing any more', async () => {
  const { shown, values } = await opened(CustomAttributesFilter, { shift: 's1' }, ['activity', 'machine'])
  // Relies on the attributes being the first thing asked for.
  expect(asked[0]![1]).toMatchObject({ context: ['activity', 'machine'], filterable: true })
  const shift = shown.findComponent(VAutocomplete)
  // A single stored value is shown as a list of one, yet stays the plain string 's1' in the
  // filters until this input itself changes.
  expect(shift.props('modelValue')).toEqual(['s1'])
  await shown.findAllComponents(VTextField).at(0)!.find('input').setValue('Z-12')
  expect(values()).toEqual({ shift: 's1', cost: 'Z-12' })
  // An emptied list takes its key out altogether; an empty array must not stay behind as a filter.
  shift.vm.$emit('update:modelValue', [])
  await flushPromises()
  expect(values()).toEqual({ cost: 'Z-12' })
})

test('each attribute has a chip that takes away its own filter', async () => {
  // The chips follow the order of these keys, not that of the attributes. Several values are told
  // by their count, 3 here. The number gets a decimal comma, while the text 'Z-1.2' keeps its
  // point.
  const filters = { shift: ['a', 'b', 'c'], cost: 'Z-1.2', depth: '12.5' }
  const { shown, values } = await opened(CustomAttributesSelectedFilters, filters)
  const chips = shown.findAllComponents(VChip)
  expect(chips.map(chip => chip.text())).toEqual(['Směna: 3', 'Zakázka: Z-1.2', 'Hloubka: 12,5'])
  chips[0]!.vm.$emit('click:close')
  await flushPromises()
  expect(values()).toEqual({ cost: 'Z-1.2', depth: '12.5' })
})

test('without filters nothing is asked', async () => {
  await opened(CustomAttributesSelectedFilters, {})
  expect(asked).toEqual([])
})
