import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { addDays, dayOf, daysBetween, localInstant, writeDate } from '../../core/data/dates.ts'
import { timesTold, toldSoFar, withFact } from './toldTime.ts'
import { endAfter, minutesBetween, minutesWorked } from './workTime.ts'

/** Today's, unless another day stands before the time. */
const at = (text: string) => {
  const [time = '', day = '05-04'] = text.split(' ').reverse()
  return localInstant(`2026-${day}`, time)
}
const now = at('15:00')
const spanOf = (times: string) => {
  const [from_date, to_date] = times.split('–').map(at)
  return { from_date: from_date!, to_date: to_date! }
}

type Work = Parameters<typeof timesTold>[1]
/** "from 08:00, 2h" */
function after(begun: Work, said: string, stored?: Parameters<typeof toldSoFar>[1]): Work {
  let work = begun
  for (const fact of said.split(', ').filter(Boolean)) {
    const [end, ...day] = fact.split(' ')
    const time = day.join(' ')
    const told = withFact(
      toldSoFar(work, stored, now),
      time ? [end === 'from' ? 'begin' : 'end', at(time)] : ['minutes', parseInt(fact) * 60],
      work,
    )
    work = { ...work, told, ...timesTold(told, work) }
  }
  return work
}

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
  ['only that it was yesterday, and its length', 'from 05-03 15:00, 5h', '05-03 10:00–05-03 15:00'],
  ['its length, and only that it was yesterday', '5h, from 05-03 10:00', '05-03 10:00–05-03 15:00'],
  ['its beginning, and an end on the day before', 'from 08:00, to 05-03 16:00', '05-03 08:00–05-03 16:00'],
  ['that it went on on the next day', 'from 05-02 08:00, to 05-02 17:00, to 05-03 17:00', '05-02 08:00–05-03 17:00'],
  ['a length for which today has no room', '16h', '05-03 07:00–05-03 23:00'],
  ['the same, and that it was a day earlier', '16h, from 05-02 07:00', '05-02 07:00–05-02 23:00'],
  ['last night, and then a later end', 'from 22:00, to 02:00, to 03:00', '05-03 22:00–03:00'],
  ['last night, and then the one before', 'to 02:00, 4h, to 05-03 02:00', '05-02 22:00–05-03 02:00'],
])('of a new work somebody has told %s', (_, said, times) => {
  expect(after({ activity_type: 'tilling', from_date: now, to_date: now }, said)).toMatchObject(spanOf(times))
})

const [plan, done] = [{ done: false }, (created: string) => ({ done: true, created: at(created) })]
test.each<[string, string, Parameters<typeof toldSoFar>[1], string, string, string?]>([
  ['a plan for an hour', '13:00–13:00', plan, 'to 14:30', '13:00–14:30'],
  ['a plan for an hour that was done before', '13:00–13:00', plan, 'to 11:00', '07:00–11:00'],
  ['work that was written down at noon', '12:00–12:00', done('12:00'), '2h', '10:00–12:00'],
  [
    'a night that was the next morning',
    '05-02 22:00–05-03 02:00',
    done('05-03 02:00'),
    'from 05-03 07:00',
    '05-03 07:00–05-03 11:00',
  ],
  ['a stay since a day', '15:00–15:00', undefined, 'from 04-20 15:00', '04-20 00:00–15:00', 'stalling'],
  ['a stay since an hour', '15:00–15:00', undefined, 'from 04-20 08:00', '04-20 08:00–15:00', 'stalling'],
  [
    'a stay whose end came first',
    '15:00–15:00',
    undefined,
    'to 12:00, from 04-20 08:00',
    '04-20 08:00–12:00',
    'pasturing',
  ],
  [
    'a stay that was longer',
    '05-01 09:00–05-03 13:00',
    done('05-03 13:00'),
    'from 04-20 09:00',
    '04-20 09:00–05-03 13:00',
    'stalling',
  ],
  [
    'a stay that is written down anew',
    '05-02 18:30–05-02 18:30',
    done('05-02 18:30'),
    'from 05-03 18:30',
    '05-03 18:30–05-03 18:30',
    'stalling',
  ],
])('hours that are told of %s', (_, stood, stored, said, times, activity_type = 'tilling') => {
  expect(after({ activity_type, ...spanOf(stood) }, said, stored)).toMatchObject(spanOf(times))
})

test.each([
  ['2h', '07:30', '09:30'],
  ['10h', '07:00', '17:00'],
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

type Hours = ReturnType<typeof spanOf>
/** Who means these hours looks at those in the form, and tells the one thing by which they differ. */
const ways = {
  day: (meant: Hours, shown: Hours) =>
    ['begin', addDays(shown.from_date, daysBetween(shown.from_date, meant.from_date))] as const,
  begin: (meant: Hours) => ['begin', meant.from_date] as const,
  end: (meant: Hours) => ['end', meant.to_date] as const,
  length: (meant: Hours) => ['minutes', minutesBetween(meant.from_date, meant.to_date)] as const,
}
/** Minutes. */
const LONGEST_SHIFT = 16 * 60
const names = Object.keys(ways) as (keyof typeof ways)[]
const hourOf = (date: Date) => writeDate(date, 'HH:mm')
const writing = {
  day: fc.constantFrom('05-04', '03-29', '10-25'),
  hour: fc.constantFrom('00:30', '06:00', '07:30', '12:00', '20:00', '23:50'),
  daysAway: fc.integer({ min: 0, max: 8 }),
  begin: fc.constantFrom('05:05', '07:05', '08:05', '13:05', '17:05', '20:05', '22:05', '23:05'),
  hours: fc.integer({ min: 1, max: 9 }),
  told: fc.shuffledSubarray(names, { minLength: 1 }),
}

test.each([
  ['a new work', 'tilling', true],
  ['a new plan', 'tilling', false],
  ['animals in their stall', 'stalling', true],
  ['animals on a pasture', 'pasturing', true],
  ['a plan for yesterday', 'tilling', true, plan, '00:00'],
  ['a plan for an hour of yesterday', 'tilling', true, plan, '13:00'],
  ['work that was written down without its hours', 'tilling', true, 'done', '18:30'],
  ['work that was stored with its hours', 'tilling', true, 'done', '09:00', '13:00'],
] as const)(
  'in whichever order %s is told of, it makes sense',
  async (...[, activity_type, done, state, from, to = from]) => {
    const law = fc.property(fc.record(writing), ({ day, hour, daysAway, begin, hours, told }) => {
      const now = at(`${day} ${hour}`)
      const from_date = localInstant(dayOf(addDays(now, done ? -daysAway : daysAway)), begin)
      const meant = { from_date, to_date: endAfter(from_date, hours * 60) }
      fc.pre(done ? meant.to_date <= now : from_date > now)
      // one night in spring has an hour less, and one in autumn an hour more
      fc.pre(day === '05-04' || dayOf(from_date) === dayOf(meant.to_date))

      const stood = (time?: string) => (time ? localInstant(dayOf(addDays(now, -1)), time) : now)
      const stored = state === 'done' ? { done, created: stood(to) } : state
      let work: Work & Hours = { activity_type, done, from_date: stood(from), to_date: stood(to) }
      const tell = (fact: Parameters<typeof withFact>[1]) => {
        const told = withFact(toldSoFar(work, stored, now), fact, work)
        return { ...work, told, ...timesTold(told, work) } as typeof work
      }
      for (const name of told) {
        work = tell(ways[name](meant, work))
        const { from_date, to_date } = work
        const length = minutesBetween(from_date, to_date)
        const stands = {
          day: dayOf(from_date) === dayOf(meant.from_date),
          begin: Number(from_date) === Number(meant.from_date),
          end: hourOf(to_date) === hourOf(meant.to_date),
          length: length === hours * 60,
        }
        expect(stands).toMatchObject({ [name]: true })
        expect(length).toBeGreaterThanOrEqual(0)
        if (activity_type === 'tilling') expect(length).toBeLessThanOrEqual(LONGEST_SHIFT)
        // stored hours keep their length
        if (done && from === to) expect(Number(to_date)).toBeLessThanOrEqual(Number(now))
        const again = tell(ways[name](work, work))
        expect(again).toMatchObject({ from_date, to_date })
      }
      const has = (...all: typeof names) => all.every(name => told.includes(name))
      const isKnown = has('begin', 'end') || has('begin', 'length') || has('day', 'end', 'length')
      if (isKnown) expect(work).toMatchObject(meant)
    })
    await fc.assert(law, { numRuns: 300 })
  },
)
