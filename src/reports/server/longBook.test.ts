/*
 * Checks that the overview of a long book and the report behind it agree. A farm gets two crops
 * with heavy doses and a hundred small fields; then the same server is asked for the overview of
 * two years by month, and for the report of each shorter time. The crops that the added months
 * tell as over the limit must be as many as the rows over it in the report.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../activities/server/index.ts'
import '../../eagri/server/index.ts'
import '../../fields/server/index.ts'
import { type FertilizerReportRow, isOverLimit } from '../data/fertilizerRows.ts'
import { type Overview, together } from '../data/overview.ts'
import './index.ts'
import { testFarm } from './testFarm.ts'

let farm: Awaited<ReturnType<typeof testFarm>>
beforeAll(async () => void (farm = await testFarm()))
afterAll(() => farm.server.close())

type Row = FertilizerReportRow
const ask = <Answer>(what: 'Report' | 'Overview', from: string, to: string) =>
  farm.jana.call<Answer>(`Orvana_Reports_GetFieldsFertilizers${what}`, {
    season: 2025,
    from: new Date(`${from}T00:00`),
    to: new Date(`${to}T23:59:59.999`),
  })

test('a long book has as many crops over the limit in each year and month as it shows once that is opened', async () => {
  const [field, other] = [farm.newField('U lesa'), farm.newField('Za humny')]
  farm.grow(field, 'wheat', '2024-09-20', '2025-07-31')
  farm.grow(other, 'rape', '2025-08-20', '2026-07-20')
  farm.feed({ [field]: 10 }, '2024-10-05', 150)
  farm.feed({ [field]: 10 }, '2025-03-10', 150)
  farm.feed({ [field]: 10 }, '2025-04-10', 150)
  farm.feed({ [other]: 10 }, '2025-09-10', 400)
  // what makes the book too long to be read
  const many = Array.from({ length: 100 }, (_, i) => [farm.newField(`Pole ${i}`), 1] as const)
  // Both months have a 28th day, so no date is invalid: 56 works with 100 fields each.
  for (let day = 1; day <= 28; day++)
    for (const month of ['2024-10', '2025-04'])
      farm.feed(Object.fromEntries(many), `${month}-${String(day).padStart(2, '0')}`, 0.1)

  const { months = [] } = await ask<Overview<Row[]>>('Overview', '2024-01-01', '2025-12-31')
  // The wheat is over in 2024 and in 2025, the rape in 2025. For both years together 2 are
  // expected, not 1 + 2 = 3: a crop that is over in several months counts once.
  const times = [
    ['2024', '2024-01-01', '2024-12-31', 1],
    ['2025', '2025-01-01', '2025-12-31', 2],
    ['2025-03', '2025-03-01', '2025-03-31', 1],
    ['20', '2024-01-01', '2025-12-31', 2],
  ] as const
  for (const [time, from, to, count] of times) {
    const opened = (await ask<Row[]>('Report', from, to)).filter(row => row.activities.length && isOverLimit(row))
    const told = together(months.filter(({ month }) => month.startsWith(time))).sums.overLimit
    expect([time, told?.length, opened.length]).toEqual([time, count, count])
  }
})
