// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { kit } from '../../testing.ts'
import DataDateRange from './DataDateRange.vue'
import DatetimePicker from './DatetimePicker.vue'
import VOrvDatePicker from './VOrvDatePicker.vue'
import VOrvMonthPicker from './VOrvMonthPicker.vue'

// An expected undefined is met by no event as well as by one that carries undefined: either way 30
// February must not roll over into March. A date-only ISO string is read as midnight UTC, so that
// is the moment the picker has to hand over.
test.each([
  ['30.02.2027', undefined],
  ['32.01.2027', undefined],
  ['28.02.2027', new Date('2027-02-28')],
  ['28.02.27', new Date('2027-02-28')],
])('the typed day %s is handed over as %s', async (typed, day) => {
  const picker = mount(VOrvDatePicker, { props: { date: null }, global: { plugins: [kit()] } })
  await picker.get('input').setValue(typed)
  await picker.get('input').trigger('change')
  expect(picker.emitted('update:date')?.at(-1)?.[0]).toEqual(day)
})

// 23:00 UTC on 28 February is midnight of 1 March where clocks are one hour ahead, so these rows
// count on such a time zone. The last column says whether a message appears under the field.
test.each([
  ['03.2021', '2021-02-28T23:00Z', false],
  ['0321', '2021-02-28T23:00Z', false],
  ['2021-03', '2021-02-28T23:00Z', false],
  ['13.2021', undefined, true],
  ['03.20', undefined, true],
  ['', null, false],
])('the typed month "%s" begins at %s', async (typed, begin, isTold) => {
  // Noon on 24 December lies in December in every time zone, and no row types that month, so a
  // result can't stem from the start value.
  const props = { date: new Date('2026-12-24T12:00Z'), separator: '.' } as const
  const picker = mount(VOrvMonthPicker, { props, global: { plugins: [kit()] } })
  expect(picker.get('input').element.value).toBe('12.2026')
  await picker.get('input').trigger('focus')
  await picker.get('input').setValue(typed)
  await picker.get('input').trigger('change')
  await picker.get('input').trigger('blur')
  // The && passes undefined and null on as they are: a refused text must yield no date, an emptied
  // field exactly null.
  expect(picker.emitted('update:date')?.at(-1)?.[0]).toEqual(begin && new Date(begin))
  await vi.waitFor(() => expect(picker.find('.v-messages__message').exists()).toBe(isTold))
})

test.each([
  ['01.01.2026', '2026-01-01', false],
  ['01.01.26', '2026-01-01', false],
  ['01.01.2', undefined, true],
  ['30.02.2026', undefined, true],
])('a period that is typed to begin on %s begins on %s', async (typed, from, isTold) => {
  // The default start differs from the typed one, so a range that merely repeated its default
  // would fail.
  const props = { defaultFromDate: '2025-12-01', defaultToDate: '2026-12-31' }
  const range = mount(DataDateRange, { props, global: { plugins: [kit()] } })
  await range.get('input').setValue(typed)
  await range.get('input').trigger('change')
  const told = range.emitted<[{ from: string }]>('date-changed')
  expect([told?.[0]?.[0].from, range.find('[role=alert]').exists()]).toEqual([from, isTold])
})

// Choosing 20 May changes nothing in the value, since that day is marked already, yet it has to
// lead on just like 21 May.
test.each(['20', '21'])('where 20 May is marked, the choice of %s May leads on to the clock', async day => {
  vi.stubGlobal('matchMedia', () => ({ matches: true }))
  const props = { datetime: new Date('2026-05-20T08:30'), locale: 'cs-CZ' }
  // The calendar and the clock are looked up in the whole document, so the picker has to be
  // attached to it.
  const picker = mount(DatetimePicker, { props, global: { plugins: [kit()] }, attachTo: document.body })
  await picker.get('.v-field').trigger('click')
  const found = (name: string) => document.querySelector<HTMLElement>(name)
  await vi.waitFor(() => expect(found('.day-calendar')).toBeTruthy())
  const days = [...document.querySelectorAll<HTMLElement>('.v-date-picker-month__day-btn')]
  days.find(each => each.textContent === day)!.click()
  await vi.waitFor(() => expect(found('.v-time-picker')).toBeTruthy())
  picker.unmount()
})
