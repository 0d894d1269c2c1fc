import { afterEach, expect, test, vi } from 'vitest'
import { localInstant } from '../../core/data/dates.ts'
import { createActivity } from './createActivity.ts'
import { timesTold, toldSoFar, withFact } from './toldTime.ts'
import { endsWorked, hoursWorked, whenWorked } from './whenWorked.ts'

const at = (day: string, time: string) => localInstant(`2026-${day}`, time)
afterEach(() => void vi.useRealTimers())

test.each([
  ['nothing', [], '02.05.2026', ['', '']],
  // the picker gives the hour that stood there along with the day
  ['its day', [['begin', at('04-20', '06:11')]], '20.04.2026', ['', '']],
  ['when it began', [['begin', at('04-20', '20:30')]], '20.04.2026 20:30', ['20:30', '20:30']],
  [
    'its hours',
    [
      ['begin', at('04-20', '08:00')],
      ['end', at('04-20', '10:00')],
    ],
    '20.04.2026 08:00 - 10:00',
    ['08:00', '10:00'],
  ],
] as const)('of a spraying that is written down later somebody has told %s', (_, facts, written, hours) => {
  // also on the stroke of a minute
  vi.useFakeTimers({ now: at('05-02', '06:11') })
  let work: Parameters<typeof withFact>[2] = createActivity({ activity_type: 'spraying', done: true })
  for (const fact of facts) {
    const told = withFact(toldSoFar(work, undefined), fact, work)
    work = { ...work, told, ...timesTold(told, work) }
  }
  const times = [work.from_date, work.to_date] as const
  expect(whenWorked(...times)).toBe(written)
  expect(hoursWorked(...times)).toEqual(hours)
})

test('a plan for a day that was ticked off has no hour', () => {
  const day = at('04-20', '00:00')
  expect(endsWorked(day, day)).toEqual(['20.04.2026', '20.04.2026'])
})
