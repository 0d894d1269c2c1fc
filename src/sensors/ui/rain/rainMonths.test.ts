/*
 * Checks the twelve months of a period and the table made of them. Czech texts are loaded first,
 * since the names of the months are compared.
 */
import { beforeAll, expect, test } from 'vitest'
import texts from '../../../core/texts/cs.json' with { type: 'json' }
import { addTexts } from '../../../platform/data.ts'
import { rainMonths, rainRows, rainSpan, rainTotal } from './rainMonths.ts'

beforeAll(() => addTexts('cs', texts))

const at = (time: string) => new Date(time)
const rain = (day: string, volumeMm?: number) =>
  ({ date: at(`${day}T00:00`), ...(volumeMm !== undefined && { rain: { volumeMm } }) }) as never

test.each([
  ['last', '2026-06-15T10:00', '2025-07-01T00:00', '2026-06-15T23:59:59.999', 'Červenec 25', 'Červen 26'],
  ['last', '2026-12-31T23:30', '2026-01-01T00:00', '2026-12-31T23:59:59.999', 'Leden 26', 'Prosinec 26'],
  [2019, '2026-06-15T10:00', '2019-01-01T00:00', '2019-12-31T23:59:59.999', 'Leden 19', 'Prosinec 19'],
] as const)('the period %s on %s', (period, now, from, to, first, last) => {
  expect(rainSpan(period, at(now))).toEqual({ from: at(from), to: at(to) })
  const names = rainMonths([], period, at(now)).map(({ name }) => name)
  expect([names.length, names[0], names.at(-1)]).toEqual([12, first, last])
})

test('days without rain differ from days without a measurement', () => {
  const now = at('2026-06-15T10:00')
  // July comes to 12.35 from 12.346 and 0, and the total of 14.85 is that rounded sum plus 2.5.
  const months = rainMonths([rain('2025-07-05', 12.346), rain('2025-07-06', 0), rain('2026-06-05', 2.5)], 'last', now)
  expect([months[0]!.sum, months[1]!.sum, rainTotal(months)]).toEqual([12.35, 0, 14.85])
  const rows = rainRows(months)
  expect(rows).toHaveLength(32)
  // The heading takes index 0, so index 5 is the fifth of each month: measured in the first and
  // the last, unmeasured in the ten between.
  expect(rows[5]).toEqual(['5.', '12,35', ...Array<string>(10).fill('-'), '2,5'])
  expect(rows[6]!.slice(0, 3)).toEqual(['6.', '0', '-'])
})
