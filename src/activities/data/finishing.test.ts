import { expect, test } from 'vitest'
import { timesOfFinished } from './finishing.ts'

const at = (hour: number, day = 25) => new Date(2026, 11, day, hour)
const now = at(15)

test.each([
  ['next week', { from_date: at(8, 30), to_date: at(12, 30) }, { from_date: now, to_date: now }],
  ['from this morning until tonight', { from_date: at(8), to_date: at(20) }, { to_date: now }],
  [
    'the minute in which it is finished',
    { from_date: new Date(+now + 20), to_date: at(17) },
    { from_date: now, to_date: now },
  ],
  ['yesterday', { from_date: at(8, 24), to_date: at(12, 24) }, {}],
])('work planned for %s was done until now at the latest', (_, planned, times) => {
  expect(timesOfFinished(planned, new Date(+now + 40))).toEqual(times)
})
