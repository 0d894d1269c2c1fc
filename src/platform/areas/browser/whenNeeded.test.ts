// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { h } from 'vue'
import { partsNeed, whenNeeded } from './whenNeeded.ts'

test('what is opened shows once its words are there as well', async () => {
  let arrive = () => {}
  const words = new Promise<void>(resolve => (arrive = resolve))
  partsNeed(() => words)
  const Filters = whenNeeded(async () => ({ render: () => 'Filtry' }))
  const part = mount(() => h('div', h(Filters)))
  await flushPromises()
  // The component's own loader has resolved by now, but `whenNeeded` awaits it together with the
  // words, so the text stays empty until `arrive` settles their promise.
  expect(part.text()).toBe('')
  arrive()
  await flushPromises()
  expect(part.text()).toBe('Filtry')
})
