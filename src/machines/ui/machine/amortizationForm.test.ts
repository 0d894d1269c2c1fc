// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { kit } from '../../../widgets/testing.ts'
import { type Amortization, recountDepreciation } from '../../data/depreciation.ts'
import AmortizationForm from './AmortizationForm.vue'

const linear = { depreciation_type: 'linear', first_year_coefficient: 11, next_year_coefficient: 22.25 }
const bought = {
  ...linear,
  purchase_date: new Date('2015-05-01'),
  purchase_price: 100_000,
  increased_coefficient: 22.25,
}

/**
 * The form is given its value from outside, so each update is put back as a prop, as a parent with
 * `v-model` would do. Without that a second entry would start from the old value again.
 */
function open(modelValue: Partial<Amortization>) {
  const form = mount(AmortizationForm, {
    props: {
      modelValue,
      'onUpdate:modelValue': changed => form.setProps({ modelValue: changed! }),
    },
    global: { plugins: [kit()] },
  })
  const type = async (label: string, typed: string) => {
    // A field is found by a part of its text, and the first match wins.
    const field = form.findAllComponents({ name: 'VTextField' }).find(each => each.text().includes(label))
    await field!.get('input').setValue(typed)
  }
  return { form, type }
}

test('an emptied rate is stored as 0, so the schedule outlives the next change', async () => {
  const { form, type } = open({ ...bought, depreciation: recountDepreciation(bought) })
  await type('increasedCoefficient', '')
  await type('purchasePrice', '200000')
  expect(form.props('modelValue')).toMatchObject({ increased_coefficient: 0, purchase_price: 200_000 })
  // 11 in the first year and 22.25 in each of four more make 100, so the price is written off in
  // five years. The emptied rate has no part in that sum.
  expect(form.props('modelValue')?.depreciation).toHaveLength(5)
})

// Each row holds the stored value, the field to type in and what stood there before. The last one
// is stored with an empty schedule although its figures would give years, and that empty schedule
// has to come back too.
test.each<[string, Partial<Amortization>, string, string]>([
  ['an improvement', { ...bought, depreciation: recountDepreciation(bought) }, 'valorizationPrice', ''],
  ['a rate that was never there', linear, 'increasedCoefficient', ''],
  ['a price whose years were worked out otherwise', { ...bought, depreciation: [] }, 'purchasePrice', '100000'],
])('whoever types %s and takes it back has changed nothing', async (_, stored, label, former) => {
  const { form, type } = open(stored)
  await type(label, '5')
  // This proves that the first entry did change something; otherwise the last comparison would
  // also pass if typing had no effect.
  expect(form.props('modelValue')).not.toEqual(stored)
  await type(label, former)
  // `toEqual` passes over fields that are undefined, so a rate that was never there may come back
  // as undefined, but not as 0 or null.
  expect(form.props('modelValue')).toEqual(stored)
})

test('another way of writing off needs rates of its own, and the former one has its back', async () => {
  const stored = { ...bought, depreciation: recountDepreciation(bought) }
  const { form } = open(stored)
  // Setting the value on the component emits its update directly, so no menu has to be opened.
  const choose = (type: string) => form.getComponent({ name: 'VSelect' }).setValue(type)
  await choose('accelerated')
  expect(form.props('modelValue')).toMatchObject({ purchase_price: 100_000, depreciation: [] })
  expect(form.props('modelValue')?.next_year_coefficient).toBeUndefined()
  expect(form.text()).toContain('machines.page.noDepreciation')
  await choose('linear')
  expect(form.props('modelValue')).toEqual(stored)
})

test('an empty schedule says whether something is missing or the rates lead nowhere', async () => {
  const { form, type } = open(bought)
  // With 11 in the first year and 0 in those after it the sum never reaches 100: the figures are
  // all there, yet no schedule can end.
  await type('nextYearCoefficient', '0')
  expect(form.text()).toContain('machines.page.neverWrittenOff')
  // `linear` has neither a date nor a price, so the same empty schedule is now told as one that
  // lacks something.
  await form.setProps({ modelValue: { ...linear, depreciation: [] } })
  expect(form.text()).toContain('machines.page.noDepreciation')
})
