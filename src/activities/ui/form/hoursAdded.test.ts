// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { localInstant } from '../../../core/data/dates.ts'
import { startMirror } from '../../../platform/browser.ts'
import { setRoad } from '../../../platform/methods/method.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import { kit } from '../../../widgets/testing.ts'
import activitiesStore from '../../store/activitiesStore.ts'
import { editedActivity } from '../editedActivity.ts'
import FormActivityWork from './FormActivityWork.vue'

/** Today's, unless another day stands before the time. */
const at = (text: string) => {
  const [time = '', day = '05-04'] = text.split(' ').reverse()
  return localInstant(`2026-${day}`, time)
}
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
    'a work that was stored without them earlier lie before that',
    'own',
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
  const form = mount(FormActivityWork, { props: { justTimes: true }, global: { plugins: [kit()] } })
  for (const typed of ['10', '1', '4:00']) await form.get('input[inputmode=numeric]').setValue(typed)
  await flushPromises()
  expect(editedActivity()).toMatchObject({ from_date: at(after[0]!), to_date: at(after[1]!) })
})
