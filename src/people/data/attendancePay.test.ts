import { expect, test } from 'vitest'
import { priceAttendance } from './attendancePay.ts'

const year = { valid_from: new Date(2026, 0, 1), valid_to: new Date(2026, 11, 31) }
const march = { valid_from: new Date(2026, 2, 1), valid_to: new Date(2026, 2, 31) }
const rates = [
  { price: 100, ...year },
  { price: 150, activity_type: 'plough', ...march },
  { price: 170, activity_type: 'plough', ...march },
]

test.each([
  ['late on the last day of a rate', 'plough', new Date(2026, 2, 31, 23, 30), 60, 150, 150],
  ['a day after it', 'plough', new Date(2026, 3, 1), 60, 100, 100],
  ['other work', 'sow', new Date(2026, 2, 10), 95, 100, 158],
  ['work without a type', undefined, new Date(2026, 2, 10), 130, 100, 217],
  ['no rate at all', 'sow', new Date(2027, 0, 1), 60, 0, 0],
])('%s', (_, activity_type, from, duration, rate, pay) => {
  const [paid] = priceAttendance([{ from, to: from, duration, activity_type }], rates)
  expect(paid).toMatchObject({ pay_per_hour: rate, pay, isRated: rate > 0 })
})
