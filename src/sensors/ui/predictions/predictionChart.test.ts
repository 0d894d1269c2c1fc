/*
 * Checks the range of the value axis that follows from a course's sums and its lines.
 */
import { expect, test, vi } from 'vitest'
import { heightsOf } from './predictionChart.ts'

// heightsOf needs nothing of the widgets, so their module is mocked as empty.
vi.mock('../../../widgets/offers.ts', () => ({}))

test.each([
  ['whole tens below, a tenth above the highest line', [37.4, 60], [50, 20, 80], { min: 30, max: 88 }],
  ['lines alone', [], [420], { min: 100, max: 462 }],
  ['lines below a hundred stay in sight', [], [40], { min: 0, max: 44 }],
  ['a model without lines leaves room for its course', [12, 300], [], { min: 10 }],
])('%s', (_, sums, lines, heights) => {
  expect(heightsOf(sums, lines)).toEqual(heights)
})
