// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { kit } from '../../testing.ts'
import VOrvDatePicker from './VOrvDatePicker.vue'

test.each([
  ['30.02.2027', undefined],
  ['32.01.2027', undefined],
  ['28.02.2027', new Date('2027-02-28')],
])('the typed day %s is handed over as %s', async (typed, day) => {
  const picker = mount(VOrvDatePicker, { props: { date: null }, global: { plugins: [kit()] } })
  await picker.get('input').setValue(typed)
  expect(picker.emitted('update:date')?.at(-1)?.[0]).toEqual(day)
})
