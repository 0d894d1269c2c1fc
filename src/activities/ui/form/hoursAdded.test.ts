// @vitest-environment jsdom
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { localInstant } from '../../../core/data/dates.ts'
import { startMirror, stateOf } from '../../../platform/browser.ts'
import { setRoad } from '../../../platform/methods/method.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import { kit } from '../../../widgets/testing.ts'
import { toMinute } from '../../data/workTime.ts'
import activitiesStore from '../../store/activitiesStore.ts'
import { began } from '../../store/edits.ts'
import { editedActivity } from '../editedActivity.ts'
import FormActivityWork from './FormActivityWork.vue'
import { usePlan } from './plan.ts'

/** Today's, unless another day stands before the time. */
const at = (text: string) => {
  const [time = '', day = '05-04'] = text.split(' ').reverse()
  return localInstant(`2026-${day}`, time)
}
// forms share the work that is edited
enableAutoUnmount(afterEach)
beforeEach(() => {
  vi.stubGlobal('matchMedia', () => ({ matches: true }))
  vi.useFakeTimers({ now: at('15:00'), toFake: ['Date'] })
  return () => void vi.useRealTimers()
})

test.each([
  ['a new work lie before the other', undefined, ['15:00', '15:00'], ['08:00', '12:00']],
  ['a work that was stored without them do too', 'own', ['14:59', '14:59'], ['08:00', '12:00']],
  ['a work that had some begin where it began', 'own', ['13:00', '14:00'], ['13:00', '17:00']],
  [
    'a work that was written down earlier lie before that',
    'own',
    ['04-30 18:30', '04-30 18:30'],
    ['04-30 14:30', '04-30 18:30'],
  ],
  [
    'a plan of an earlier day begin where it began',
    'plan',
    ['04-30 18:30', '04-30 18:30'],
    ['04-30 18:30', '04-30 22:30'],
  ],
  [
    'a plan of an earlier night lie before that',
    'plan',
    ['04-30 21:00', '04-30 21:00'],
    ['04-30 17:00', '04-30 21:00'],
  ],
  ['a plan that was to go on into the night do so', undefined, ['05-03 22:00', '01:00'], ['05-03 22:00', '02:00']],
])('hours that are typed for %s', async (_, _id, before, after) => {
  startMirror()
  freshStores({ activitiesStore })
  setRoad(async () => [{ _id: 'other', driver_id: 'jana', from_date: at('12:00'), to_date: at('15:00') }])
  const [from_date, to_date] = before.map(at)
  Object.assign(editedActivity(), { _id, activity_type: 'tilling', done: true, driver_id: 'jana', from_date, to_date })
  stateOf('activitiesStore').began = _id ? began({ done: _id === 'own', created: from_date }) : undefined
  const form = mount(FormActivityWork, { props: { justTimes: true }, global: { plugins: [kit()] } })
  for (const typed of ['10', '1', '4:00']) await form.get('input[inputmode=numeric]').setValue(typed)
  await flushPromises()
  expect(editedActivity()).toMatchObject({ from_date: at(after[0]!), to_date: at(after[1]!) })
})

test.each([
  ['at once', 20, [], ['13:00', '15:00']],
  ['a while later', 65, [], ['13:01', '15:01']],
  ['and then ticked again', 65, [false], ['15:00', '17:00']],
])('hours that were typed for a plan stay when it is unticked %s', async (_, seconds, again, after) => {
  startMirror()
  freshStores({ activitiesStore })
  setRoad(async () => [])
  const opened = new Date(+at('15:00') + 10_000)
  Object.assign(editedActivity(), { activity_type: 'tilling', done: true, from_date: opened, to_date: opened })
  const form = mount(
    {
      components: { FormActivityWork },
      setup: () => usePlan(() => false),
      template: '<button @click="toggle" /><FormActivityWork just-times />',
    },
    { global: { plugins: [kit()] } },
  )
  await form.get('button').trigger('click')
  await form.get('input[inputmode=numeric]').setValue('2')
  vi.setSystemTime(+opened + seconds * 1000)
  for (const _click of [true, ...again]) await form.get('button').trigger('click')
  await flushPromises()
  const { from_date, to_date } = editedActivity()
  expect([from_date, to_date].map(time => toMinute(time!))).toEqual(after.map(at))
})
