import { expect, test } from 'vitest'
import { addDays, localInstant } from '../../core/data/dates.ts'
import { timesTold, toldSoFar, withFact } from './toldTime.ts'
import { minutesWorked } from './workTime.ts'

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
  ['its beginning and end, which is on the next day', 'from 14:00, to 02:00', '14:00–05-05 02:00'],
  ['the same, and then that it began in the morning', 'from 14:00, to 02:00, from 01:00', '01:00–02:00'],
  ['the same, and then that it was a day earlier', 'from 14:00, to 02:00, from 05-03 14:00', '05-03 14:00–02:00'],
  ['the same, and then another hour over the end', 'from 14:00, to 02:00, to 05-05 16:00', '14:00–16:00'],
  ['its beginning, which is still to come, and its end', 'from 22:00, to 02:00', '05-03 22:00–02:00'],
  ['a beginning and an end that are no shift', 'from 08:00, to 07:00', '08:00–07:00'],
  ['its end alone', 'to 12:00', '07:00–12:00'],
  ['its end alone, on the day before', 'to 05-03 16:00', '05-03 07:00–05-03 16:00'],
  ['its end at dawn', 'to 05:30', '05:30–05:30'],
  ['its end, and then that it began two days before', 'to 05-03 16:00, from 05-01 07:00', '05-01 07:00–05-03 16:00'],
  ['only that it was yesterday, and its length', 'from 05-03 15:00, 5h', '05-03 10:00–05-03 15:00'],
  ['its length, and only that it was yesterday', '5h, from 05-03 10:00', '05-03 10:00–05-03 15:00'],
])('of a new work somebody has told %s', (_, said, times) => {
  let work: Parameters<typeof timesTold>[1] = { activity_type: 'tilling', done: true, from_date: now, to_date: now }
  for (const fact of said.split(', ').filter(Boolean)) {
    const [end, ...day] = fact.split(' ')
    const time = day.join(' ')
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
  ['2h', '07:30', '09:30'],
  ['10h', '09:30', '19:30'],
])(
  'new work that is written down in the morning for yesterday, and took %s, was done on that day',
  (hours, from, to) => {
    const opened = at('05-03 09:30')
    const work = { activity_type: 'fertilizing', done: true, from_date: opened, to_date: opened }
    const told = withFact(toldSoFar(work, undefined, now), ['minutes', parseInt(hours) * 60], work)
    expect(timesTold(told, work)).toEqual({ from_date: at(`05-03 ${from}`), to_date: at(`05-03 ${to}`) })
  },
)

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

test.each(['pasturing', 'stalling'])('days that are chosen for %s are those of the whole stay', activity_type => {
  const opened = new Date(now.getTime() + 26_000)
  let work: Parameters<typeof timesTold>[1] = { activity_type, done: true, from_date: opened, to_date: opened }
  const tell = (...fact: Parameters<typeof withFact>[1]) => {
    const told = withFact(toldSoFar(work, undefined, opened), fact, work)
    work = { ...work, told, ...timesTold(told, work) }
  }
  // as the picker gives it, with the hour that stood there
  tell('begin', at('05-01 15:00'))
  expect(work).toMatchObject({ from_date: at('05-01 15:00'), to_date: opened })
  tell('end', at('05-03 15:00'))
  expect(work).toMatchObject({ from_date: at('05-01 15:00'), to_date: at('05-03 15:00') })
})

test('a work on a day without an hour, of which only the end is told, has begun in the morning', () => {
  const plan = { activity_type: 'tilling', done: false, from_date: at('00:00'), to_date: at('00:00') }
  const told = withFact(toldSoFar(plan, plan, now), ['end', at('14:30')], plan)
  expect(timesTold(told, { ...plan, done: true })).toEqual({ from_date: at('07:00'), to_date: at('14:30') })
})

test.each([
  ['a night', '22:00', '05-05 02:00', '05-05 23:00', '23:00'],
  ['a night, which went on until morning', '22:00', '05-05 02:00', '05-05 06:00', '05-05 06:00'],
  ['two days', '08:00', '05-05 17:00', '05-05 18:00', '05-05 18:00'],
])('another end of a stored work of %s', (_, from, to, typed, end) => {
  const stored = { activity_type: 'tilling', done: true, from_date: at(from), to_date: at(to) }
  const told = withFact(toldSoFar(stored, stored, now), ['end', at(typed)], stored)
  expect(timesTold(told, stored)).toEqual({ from_date: at(from), to_date: at(end) })
})

test.each([
  ['first', ['begin', 'minutes']],
  ['last', ['minutes', 'begin']],
] as const)('a plan that is moved to another day %s has no hour that nobody has told', (_, order) => {
  let plan: Parameters<typeof timesTold>[1] = { activity_type: 'tilling', done: false, from_date: now, to_date: now }
  plan = { ...plan, ...timesTold(toldSoFar(plan, undefined, now), plan) }
  for (const name of order) {
    const told = withFact(
      toldSoFar(plan, undefined, now),
      // only the day is typed, and the hour stays as it was shown
      name === 'begin' ? [name, addDays(plan.from_date!, 1)] : [name, 120],
      plan,
    )
    plan = { ...plan, told, ...timesTold(told, plan) }
  }
  expect(plan).toMatchObject({ from_date: at('05-05 07:00'), to_date: at('05-05 09:00') })
})

test.each([
  [1, '09:00'],
  [2, '10:00'],
  [3, '14:00'],
  [4, '15:00'],
  [5, '16:00'],
])('merged work from 8 to 10 and from 13 to 15 that took %d hours ended at %s', (hours, end) => {
  const [first, second] = [
    { from_date: at('08:00'), to_date: at('10:00') },
    { from_date: at('13:00'), to_date: at('15:00') },
  ]
  const whole = {
    activity_type: 'tilling',
    from_date: first.from_date,
    to_date: second.to_date,
    shifts: [first, second],
  }
  const told = withFact(toldSoFar(whole, { done: true }, now), ['minutes', hours * 60], whole)
  const times = timesTold(told, whole)
  expect(times).toEqual({ from_date: at('08:00'), to_date: at(end) })
  expect(minutesWorked({ ...whole, to_date: times.to_date! })).toBe(hours * 60)
})

test.each([
  ['of one day', '05-03 15:00', '05-03 16:30', '05-03 17:00'],
  ['of two days', '05-02 00:00', '05-03 00:00', '05-02 02:00'],
])('a merged work %s whose parts had no hours lasts as long as somebody tells', (_, first, last, end) => {
  const shifts = [first, last].map(time => ({ from_date: at(time), to_date: at(time) }))
  const work = { activity_type: 'tilling', done: true, from_date: at(first), to_date: at(last), shifts }
  const told = withFact(toldSoFar(work, { done: true }, now), ['minutes', 120], work)
  expect(timesTold(told, work)).toEqual({ from_date: at(first), to_date: at(end) })
})
