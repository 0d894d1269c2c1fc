import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { inOrder, typedDay, withCentury } from './typedDay.ts'

beforeEach(() => void vi.useFakeTimers({ now: new Date('2026-07-01') }))
afterEach(() => void vi.useRealTimers())

test.each([
  ['05.03.21', { day: '2021-03-05' }],
  ['05.03.75', { day: '1975-03-05' }],
  ['05.03.20', { fault: 'widgets.date.unfinished' }],
  ['05.03.2', { fault: 'widgets.date.unfinished' }],
  ['31.02.2026', { fault: 'widgets.date.noSuchDay' }],
  ['05.03.1021', { fault: 'widgets.date.noSuchDay' }],
])('%s, typed and left, is %o', (typed, read) => {
  expect(typedDay(withCentury(typed))).toEqual(read)
})

test.each([
  ['a later first day takes the last one along', '2027-02-01', '2026-12-31', 'from', '2026-01-01', '2028-01-31'],
  ['a first day where none was leaves one day', '2027-12-15', '2026-12-31', 'from', '', '2027-12-15'],
  ['a period in order stays', '2026-02-01', '2026-12-31', 'from', '2026-01-01', '2026-12-31'],
  ['an open end stays open', '2027-12-15', '', 'from', '2026-01-01', ''],
] as const)('%s', (_, from, to, changed, before, end) => {
  expect(inOrder({ from, to }, changed, before)).toEqual({ from, to: end })
})

test('a last day before the first one takes it along', () => {
  const ends = { from: '2026-05-01', to: '2025-12-31' }
  expect(inOrder(ends, 'to', '2026-12-31')).toEqual({ from: '2025-12-31', to: '2025-12-31' })
})
