// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { nextTick } from 'vue'
import { expect, test, vi } from 'vitest'
import { addAreas } from '../../../platform/areas/browser/area.ts'
import { openRoad, startMirror } from '../../../platform/browser.ts'
import { connect, standInWith } from '../../../platform/link/browser/link.ts'
import { remember } from '../../../platform/memory/browser/memory.ts'
import { loadStores } from '../../../platform/store/browser/store.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import { Line } from '../../../platform/testing/browser/line.ts'
import { kit } from '../../../widgets/testing.ts'
import { ActivitiesApi } from '../../data/activities.ts'
import activities from '../../index.ts'
import activitiesStore from '../../store/activitiesStore.ts'
import ActivityTypeSelect from './ActivityTypeSelect.vue'

test('a phone without a signal is said to know nothing of the farm only once it was asked', async () => {
  vi.stubGlobal('WebSocket', Line)
  startMirror()
  openRoad()
  addAreas([activities])
  await loadStores(['activitiesStore'])
  connect('ws://farm', async () => {})
  // The line is cut before the component is mounted, so the select never sees a working
  // connection.
  await Line.last.cut()
  const select = mount(ActivityTypeSelect, {
    props: { isAnimals: false, onClickTypeSelect: vi.fn() },
    global: { plugins: [kit()] },
  })
  const says = () => select.text().includes('activities.types.noSignal')
  // A missing signal alone isn't enough for the notice: at this point nothing has yet been said
  // about what the phone itself knows.
  expect(says()).toBe(false)
  // Only this call, with nothing to stand in, may bring the notice; the tick lets the component
  // render it.
  standInWith(undefined)
  await nextTick()
  expect(says()).toBe(true)
})

test('on a line that lets nothing through the kinds of work are there at once, as the phone knows them', async () => {
  vi.stubGlobal('WebSocket', Line)
  freshStores({ activitiesStore })
  const result = [{ value: 'tilling', order: 0 }]
  // An answer is remembered with the method's name, its parameters and its outcome, here a single
  // kind of work.
  await remember({
    at: new Date(),
    subscriptions: {},
    documents: [],
    answers: [[ActivitiesApi.getActivityTypesOptions.name, [true], { result }]],
  })
  connect('ws://farm', async () => {})
  // The line is greeted, but the test sends no answer over it afterwards. The kind that appears
  // can therefore only be the remembered one.
  await Line.last.greet()
  const select = mount(ActivityTypeSelect, {
    props: { isAnimals: false, onClickTypeSelect: vi.fn() },
    global: { plugins: [kit()] },
  })
  // The text key of `tilling` is spelt with one l, so this isn't a slip of the test.
  await vi.waitUntil(() => select.text().includes('activities.tiling'))
})
