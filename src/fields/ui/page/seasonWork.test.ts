// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { upTo } from './seasonWork.ts'

const [spring, autumn, sown, cut, later] = ['2025-04-02', '2025-12-31', '2026-03-15', '2026-08-01', '2026-10-01'].map(
  day => new Date(day),
) as [Date, Date, Date, Date, Date]

test.each([
  ['without a day the season', undefined, { from: sown, to: cut }],
  ['what was done before it', autumn, { to: autumn }],
  ['the same long before it', spring, { to: spring }],
  ['a part of it', new Date('2026-05-01'), { from: sown, to: new Date('2026-05-01') }],
  ['no more than it', later, { from: sown, to: cut }],
])('the list of a field shows %s', (_, chosen, shown) => {
  expect(upTo({ from: sown, to: cut }, chosen)).toEqual(shown)
})
