// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { createVuetify } from 'vuetify'
import * as components from 'vuetify/components'
import ListStates from './ListStates.vue'

test('a list that has never come says after a while that it waits for a signal', async () => {
  vi.useFakeTimers()
  // The fake clock has to be in place by now, or a wait begun on mounting would run on the real
  // one.
  const list = mount(ListStates, {
    global: { plugins: [createVuetify({ components })], stubs: { ListEmpty: true } },
    props: { ready: false, count: 0, icon: 'info', empty: 'Nic tu není' },
  })
  expect(list.find('[aria-busy]').exists()).toBe(true)
  vi.runAllTimers()
  // Vue redraws only a tick after the state has changed; without this the checks would still find
  // the busy list.
  await nextTick()
  vi.useRealTimers()
  expect(list.find('[aria-busy]').exists()).toBe(false)
  expect(list.html()).toContain('widgets.list.noSignal')
})
