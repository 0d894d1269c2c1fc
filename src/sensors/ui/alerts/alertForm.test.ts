import { expect, test } from 'vitest'
import { AlertForm, FROST, newAlert } from './alertForm.ts'

const frost = { ...newAlert('station', 'temp1', '°C'), ...FROST, is_active: true }

test.each([
  ['frost alone', frost, []],
  ['a warning above the danger', { ...frost, hard_min: 3 }, ['hard_min']],
  ['least above most', { ...frost, hard_max: undefined, soft_max: 1 }, ['soft_min']],
  ['the same in a dialog that is switched off', { ...frost, hard_min: 3, is_active: false }, []],
  ['one limit', { ...newAlert('station', 'pressure', 'hPa'), is_active: true, soft_min: 990 }, []],
  ['no limit', { ...newAlert('station', 'pressure', 'hPa'), is_active: true }, ['is_active']],
  ['nobody to tell', { ...frost, send_email: false }, ['is_active']],
])('%s', (_, alert, faulty) => {
  expect(AlertForm.faults(alert).map(({ name }) => name)).toEqual(faulty)
})
