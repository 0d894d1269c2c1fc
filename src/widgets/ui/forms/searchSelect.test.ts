// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { createVuetify } from 'vuetify'
import { VAutocomplete } from 'vuetify/components'
import type { Choice } from '../../../platform/data.ts'
import SearchSelect from './SearchSelect.vue'

/**
 * Each value is the first letter of its label, so rape is 'Ř'. Both cases play the user by
 * emitting the events of the VAutocomplete inside SearchSelect.
 */
const [wheat, barley, rape] = ['Pšenice', 'Ječmen', 'Řepka'].map(label => ({ label, value: label[0] }))

test('several choices keep their names when a later search finds others', async () => {
  // The search reads this variable when it is called, so assigning it decides what the next
  // opening of the menu finds.
  let answer: Choice[] = []
  const select = mount(SearchSelect, {
    global: { plugins: [createVuetify({ components: { VAutocomplete } })] },
    props: { search: async () => answer, modelValue: [] as unknown, multiple: true } as never,
  })
  const kit = select.findComponent(VAutocomplete)
  const chosen: unknown[] = []
  for (const found of [wheat!, barley!]) {
    answer = [found]
    kit.vm.$emit('update:menu', true)
    await flushPromises()
    chosen.push(found.value)
    // Nothing writes the model back in a bare mount, so the test does it as a parent would. The
    // copy matters: the same array, pushed to, would not count as a changed prop.
    await select.setProps({ modelValue: [...chosen] } as never)
  }
  answer = [rape!]
  kit.vm.$emit('update:menu', true)
  await flushPromises()
  // The new find comes first, then the chosen ones that this search did not return.
  expect(kit.props('items')).toEqual([rape, wheat, barley])
})

test('whoever types and goes on at once gets what he has typed, and nothing of the question before', async () => {
  const select = mount(SearchSelect, {
    global: { plugins: [createVuetify({ components: { VAutocomplete } })] },
    props: { search: async (text: string) => (text === 'repk' ? [rape!] : [wheat!, barley!]) } as never,
  })
  const kit = select.findComponent(VAutocomplete)
  kit.vm.$emit('update:menu', true)
  await flushPromises()
  kit.vm.$emit('update:search', 'repk')
  await flushPromises()
  // Wheat and barley answered the empty text, so they are gone before rape has arrived.
  expect(kit.props('items')).toEqual([])
  // Leaving the field this early must still choose rape, and just once.
  kit.vm.$emit('update:focused', false)
  await flushPromises()
  expect(select.emitted('update:modelValue')).toEqual([['Ř']])
})
