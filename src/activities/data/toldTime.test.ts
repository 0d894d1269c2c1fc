import { expect, test } from 'vitest'
import { localInstant } from '../../core/data/dates.ts'
import { timesTold, toldSoFar, withFact } from './toldTime.ts'

/** Today's, unless another day stands before the time. */
const at = (text: string) => {
  const [time = '', day = '05-04'] = text.split(' ').reverse()
  return localInstant(`2026-${day}`, time)
}
const now = at('15:00')

test.each([
  ['nothing', '', '15:00–15:00'],
  ['how long it took', '2h', '13:00–15:00'],
  ['its beginning', 'from 08:00', '08:00–08:00'],
  ['its beginning and length', 'from 08:00, 2h', '08:00–10:00'],
  ['its length and beginning', '2h, from 08:00', '08:00–10:00'],
  ['its end and length', 'to 12:00, 2h', '10:00–12:00'],
  ['its length and end', '2h, to 12:00', '10:00–12:00'],
  ['its length, and then both ends', '2h, to 12:00, from 07:00', '07:00–12:00'],
  ['both ends, and then its length', 'from 08:00, to 12:00, 3h', '08:00–11:00'],
  ['another length', '10h, 1h, 3h', '12:00–15:00'],
])('of a new work somebody has told %s', (_, said, times) => {
  let work: Parameters<typeof timesTold>[1] = { activity_type: 'tilling', done: true, from_date: now, to_date: now }
  for (const fact of said.split(', ').filter(Boolean)) {
    const [end, time = ''] = fact.split(' ')
    const told = withFact(
      toldSoFar(work, undefined, now),
      time ? [end === 'from' ? 'begin' : 'end', at(time)] : ['minutes', parseInt(fact) * 60],
      work,
    )
    work = { ...work, told, ...timesTold(told, work) }
  }
  const [from_date, to_date] = times.split('–').map(at)
  expect(work).toMatchObject({ from_date, to_date })
})

test.each([
  ['tomorrow', '05-05 00:00', true, '2h', '13:00–15:00'],
  ['tomorrow', '05-05 00:00', false, '2h', '05-05 07:00–05-05 09:00'],
  ['today', '00:00', true, '2h', '13:00–15:00'],
  ['yesterday', '05-03 00:00', true, '3h', '05-03 07:00–05-03 10:00'],
])('hours that are told for a plan of %s', (_, day, done, hours, times) => {
  const [from_date, to_date] = times.split('–').map(at)
  const plan = { activity_type: 'tilling', done: false, from_date: at(day), to_date: at(day) }
  const told = withFact(toldSoFar(plan, plan, now), ['minutes', parseInt(hours) * 60], plan)
  expect(timesTold(told, { ...plan, done })).toEqual({ from_date, to_date })
})
