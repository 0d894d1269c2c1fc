/*
 * Pins down how the times of a work follow from the facts that somebody tells of it one after
 * another: its beginning, its end and its minutes. Each fact goes through `toldSoFar`, `withFact`
 * and `timesTold`, and the work that comes out carries `told`, so that the next fact builds on the
 * earlier ones. The tables hold chosen cases against a fixed `now`; the fast-check properties
 * further down draw facts, orders and clock times, and state what has to hold for whatever is
 * drawn. Helpers such as `telling` stand below the first tables, which works because the test
 * bodies run after the whole module has been loaded.
 */
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { addDays, dayOf, daysBetween, localInstant, writeDate } from '../../core/data/dates.ts'
import { lengthToldAt, timesTold, toldSoFar, withFact } from './toldTime.ts'
import { endAfter, minutesBetween, minutesWorked } from './workTime.ts'

/** Today's, unless another day stands before the time. */
const at = (text: string) => {
  // Reversed, the time comes first whether or not a day stands before it: "05-03 14:00" gives
  // both, and "08:00" leaves the day to its default. So an expected end without a day lies on the
  // day of `now`, even where the beginning beside it has another day.
  const [time = '', day = '05-04'] = text.split(' ').reverse()
  return localInstant(`2026-${day}`, time)
}
/**
 * The expected times in the tables are worked out from this hour: 2h told of a new work gives
 * 13:00–15:00 because it ends now. Another hour here would make such rows wrong.
 */
const now = at('15:00')

/** The times in the form once all this was told, as in "from 08:00, 2h". */
function timesAfter(said: string, work: Work & Hours, stored?: Stored, others: Hours[] = []): Hours {
  // One form is played through with the same stored work, the same clock and the same other works
  // for all the facts.
  const tell = telling(stored, now, others)
  for (const fact of said.split(', ').filter(Boolean)) {
    // "from 05-03 14:00" is taken apart into "from" and the rest, which is joined again for `at`.
    // "2h" leaves no rest, so that it becomes 120 minutes. An empty `said` has no facts, and the
    // work comes back as it was given.
    const [end, ...day] = fact.split(' ')
    const time = day.join(' ')
    // The work is replaced by each result, as the earlier facts reach the next call by its `told`
    // alone.
    work = tell(work, time ? [end === 'from' ? 'begin' : 'end', at(time)] : ['minutes', parseInt(fact) * 60])
  }
  return work
}

// Two rules explain the less obvious rows. An hour that is still to come belongs to the day before
// if the work is done: "from 22:00" told at 15:00 begins yesterday. And a beginning on another day
// with the 15:00 that the form showed tells the day alone, so that "from 05-03 15:00, 5h" becomes
// 07:00–12:00 of that day.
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
  [
    'the end of an earlier night, and the hour at which that began',
    'to 05-03 05:00, from 05-03 22:00',
    '05-02 22:00–05-03 05:00',
  ],
  ['its hours, and then that it began before midnight', 'from 01:00, to 06:00, from 05-03 22:00', '05-03 22:00–06:00'],
  ['its hours, and then that it was the evening before', 'from 08:00, to 12:00, from 05-03 20:30', '05-03 20:30–00:30'],
  ['its end, and then that it began two days before', 'to 05-03 16:00, from 05-01 07:00', '05-01 07:00–05-03 16:00'],
  ['only that it was yesterday, and its length', 'from 05-03 15:00, 5h', '05-03 07:00–05-03 12:00'],
  ['its length, and only that it was yesterday', '5h, from 05-03 10:00', '05-03 07:00–05-03 12:00'],
  [
    'only the day before yesterday, and that it ended yesterday',
    'from 05-02 15:00, to 05-03 15:00',
    '05-02 07:00–05-03 15:00',
  ],
  [
    'only that it was yesterday, and that it ended before that',
    'from 05-03 15:00, to 05-01 15:00',
    '05-01 15:00–05-01 15:00',
  ],
])('of a new work somebody has told %s', (_, said, times) => {
  // A new work opens with both ends at `now`, which is why 15:00 counts as an hour that was shown
  // and not told.
  const work = { activity_type: 'tilling', done: true, from_date: now, to_date: now }
  // The en dash parts the two ends; the hyphen can't, since days are written with one.
  const [from_date, to_date] = times.split('–').map(at)
  expect(timesAfter(said, work)).toMatchObject({ from_date, to_date })
})

// The last column is the moment since which only the length is known, or undefined where the hours
// count as told. A work that had such a moment keeps it when its length is put right: 12:00 stays,
// although it is 15:00 by now. Telling the beginning ends it.
test.each([
  ['a new work of which he tells the length', '2h', {}, now],
  ['one of which he tells its beginning too', '2h, from 08:00', {}, undefined],
  ['one of yesterday', 'from 05-03 15:00, 2h', {}, now],
  ['a plan for today', '2h', { done: false }, undefined],
  ['animals', '2h', { activity_type: 'pasturing' }, undefined],
  ['a work whose length he puts right', '2h', { from_date: at('09:00'), length_told: at('12:00') }, at('12:00')],
  ['one whose beginning he puts right', 'from 08:00', { from_date: at('09:00'), length_told: at('12:00') }, undefined],
  ['one whose hours he told before', '2h', { from_date: at('09:00') }, undefined],
])('nobody has told the hours of %s', (_, said, given, since) => {
  const work = { activity_type: 'tilling', done: true, from_date: now, to_date: now, ...given }
  // Rows that give a beginning stand for works that are stored already. The others change the kind
  // of work or `done` alone, and remain new.
  const stored = 'from_date' in given ? { done: true } : undefined
  const { told } = timesAfter(said, work, stored) as Work
  // The moment is asked for with the work as it was opened, not with the one that came out of the
  // facts.
  expect(lengthToldAt(told!, work)).toEqual(since)
})

test.each([
  ['2h', '07:00', '09:00'],
  ['10h', '07:00', '17:00'],
])(
  'new work that is written down in the morning for yesterday, and took %s, was done on that day',
  (hours, from, to) => {
    // The form was opened at 09:30 of the day before, and that hour must not count: 2h are
    // 07:00–09:00, not the 07:30–09:30 that would end when it was opened.
    const opened = at('05-03 09:30')
    const work = { activity_type: 'fertilizing', done: true, from_date: opened, to_date: opened }
    const told = withFact(toldSoFar(work, undefined, now), ['minutes', parseInt(hours) * 60], work)
    expect(timesTold(told, work)).toEqual({ from_date: at(`05-03 ${from}`), to_date: at(`05-03 ${to}`) })
  },
)

// A plan at midnight has a day but no hour. Marked as done, it can't lie ahead, so 2h of
// tomorrow's plan end now, while the same plan left undone begins at 07:00 tomorrow. Shortly after
// midnight yesterday's work still runs up to the present: 1h told at 00:40 began at 23:40. Told at
// 05:00, it falls back to 07:00 of yesterday.
test.each([
  ['tomorrow', '05-05 00:00', true, '2h', '13:00–15:00'],
  ['tomorrow', '05-05 00:00', false, '2h', '05-05 07:00–05-05 09:00'],
  ['today', '00:00', true, '2h', '13:00–15:00'],
  ['yesterday', '05-03 00:00', true, '3h', '05-03 07:00–05-03 10:00'],
  ['yesterday, once it is past midnight', '05-03 00:00', true, '1h', '05-03 23:40–00:40', at('00:40')],
  ['the day before that night', '05-02 00:00', true, '1h', '05-02 07:00–05-02 08:00', at('00:40')],
  ['yesterday, early in the morning', '05-03 00:00', true, '1h', '05-03 07:00–05-03 08:00', at('05:00')],
])('hours that are told for a plan of %s', (_, day, done, hours, times, toldAt = now) => {
  const [from_date, to_date] = times.split('–').map(at)
  const plan = { activity_type: 'tilling', done: false, from_date: at(day), to_date: at(day) }
  // The plan is both what the form shows and what is stored; `done` changes only in the call after
  // this, as if it were ticked while the hours are told.
  const told = withFact(toldSoFar(plan, plan, toldAt), ['minutes', parseInt(hours) * 60], plan)
  expect(timesTold(told, { ...plan, done })).toEqual({ from_date, to_date })
})

test.each(['pasturing', 'stalling'])('days that are chosen for %s are those of the whole stay', activity_type => {
  // The odd 26 seconds show whether an end that nobody touched is kept to the instant, as the
  // first expectation compares `to_date` with this very value.
  const opened = new Date(now.getTime() + 26_000)
  let work: Parameters<typeof timesTold>[1] = { activity_type, done: true, from_date: opened, to_date: opened }
  const tell = (...fact: Parameters<typeof withFact>[1]) => {
    const told = withFact(toldSoFar(work, undefined, opened), fact, work)
    // What was told goes back into the work, since `toldSoFar` gets nothing else from which it
    // could know the earlier facts.
    work = { ...work, told, ...timesTold(told, work) }
  }
  // as the picker gives it, with the hour that stood there
  tell('begin', at('05-01 15:00'))
  // For tilling, a beginning on another day at the 15:00 that was shown would turn into 07:00.
  // Animals keep the hour, and the end stays where it was.
  expect(work).toMatchObject({ from_date: at('05-01 15:00'), to_date: opened })
  tell('end', at('05-03 15:00'))
  expect(work).toMatchObject({ from_date: at('05-01 15:00'), to_date: at('05-03 15:00') })
})

test('a work on a day without an hour, of which only the end is told, has begun in the morning', () => {
  const plan = { activity_type: 'tilling', done: false, from_date: at('00:00'), to_date: at('00:00') }
  // Only the end is told, so the beginning must not remain at the midnight that stands for a day
  // without an hour; the usual 07:00 takes its place.
  const told = withFact(toldSoFar(plan, plan, now), ['end', at('14:30')], plan)
  expect(timesTold(told, { ...plan, done: true })).toEqual({ from_date: at('07:00'), to_date: at('14:30') })
})

// The length decides how far an end is believed. Over a night from 22:00, an end at 23:00 of the
// next day would make 25 hours and is taken for the same evening, while 06:00 of the next day
// stands. Where a morning of four hours is moved to 20:30 of the evening before, it keeps its four
// hours and ends at 00:30. If only the day of the end changes and its hour stays, the day is
// believed, even for 28 hours.
test.each([
  ['a night', 'tilling', '22:00–05-05 02:00', 'to 05-05 23:00', '22:00–23:00'],
  ['a night, which went on until morning', 'tilling', '22:00–05-05 02:00', 'to 05-05 06:00', '22:00–05-05 06:00'],
  ['a night, which began before midnight', 'tilling', '00:30–05:00', 'from 05-03 23:30', '05-03 23:30–05:00'],
  ['a morning, which was an evening', 'tilling', '08:00–12:00', 'from 05-03 20:30', '05-03 20:30–00:30'],
  ['a morning, which ended a day later', 'tilling', '08:00–12:00', 'to 05-05 12:00', '08:00–05-05 12:00'],
  ['a morning on a pasture, which lasted until after now', 'pasturing', '07:00–12:00', '9h', '07:00–16:00'],
  ['two days', 'tilling', '08:00–05-05 17:00', 'to 05-05 18:00', '08:00–05-05 18:00'],
  ['a day on a pasture', 'pasturing', '07:00–14:00', 'to 15:00, from 05-02 07:00', '05-02 07:00–05-02 15:00'],
  [
    'a day on a pasture, which were others, and more of them',
    'pasturing',
    '07:00–14:00',
    'to 05-02 14:00, from 04-30 07:00',
    '04-30 07:00–05-02 14:00',
  ],
])('other hours of a stored work of %s', (_, activity_type, before, said, after) => {
  const [stood, times] = [before, after].map(text => {
    const [from_date, to_date] = text.split('–').map(at) as [Date, Date]
    return { from_date, to_date }
  })
  // The same object is the work in the form and the stored one, as when somebody opens a work and
  // has changed nothing yet.
  const stored = { activity_type, done: true, ...stood! }
  expect(timesAfter(said, stored, stored)).toMatchObject(times!)
})

// A longer work keeps its beginning if it then ends by now and before the next one; otherwise it
// keeps its end or stops where the next begins. From 13:00, 4h would last until 17:00, so it
// becomes 11:00–15:00. Typing 9h on the way there changes nothing in that. The beginning also
// stays where the work would otherwise start in the night: 8h up to 10:30 would begin at 02:30. A
// beginning that was just told outweighs all this, and 13:00–16:00 passes `now`.
test.each([
  ['there is room behind it', '08:00–10:00', '3h', ['12:00–14:00'], '08:00–11:00'],
  ['it was shorter', '08:00–12:00', '3h', ['12:00–14:00'], '08:00–11:00'],
  ['it would last until after now', '13:00–15:00', '4h', [], '11:00–15:00'],
  ['it would last until after now, though it was typed twice', '13:00–15:00', '9h, 4h', [], '11:00–15:00'],
  ['it would reach into the next one', '09:00–11:00', '3h', ['11:00–14:00'], '08:00–11:00'],
  ['it would have begun the day before', '05:00–09:00', '10h', ['09:30–14:00'], '05:00–15:00'],
  ['it would have begun in the night', '06:00–10:30', '8h', ['11:00–14:30'], '06:00–14:00'],
  ['the next one has been put right before', '09:00–11:00', '3h', ['10:00–14:00'], '07:00–10:00'],
  ['there is no room on either side', '09:00–11:00', '3h', ['07:00–09:00', '11:00–14:00'], '09:00–12:00'],
  ['there is none before it, nor time since', '13:00–15:00', '3h', ['09:00–13:00'], '12:00–15:00'],
  ['it is then moved to the day before', '13:00–15:00', '4h, from 05-03 11:00', [], '05-03 11:00–05-03 15:00'],
  ['somebody has just told when it began', '12:00–14:30', 'from 13:00, 3h', [], '13:00–16:00'],
])('another length of a stored work, where %s', (_, before, said, others, after) => {
  // The first two texts are the stored and the expected times; whatever follows them is the hours
  // of the other works.
  const [stood, times, ...busy] = [before, after, ...others].map(text => {
    const [from_date, to_date] = text.split('–').map(at) as [Date, Date]
    return { from_date, to_date }
  })
  const stored = { activity_type: 'tilling', done: true, ...stood! }
  expect(timesAfter(said, stored, stored, busy)).toMatchObject(times!)
})

// Begun at 10:30, 3h would reach an hour into the later work. Counted back from 12:30 they begin
// at 09:30, inside the earlier one, which is accepted because that one has a `length_told` and so
// no hours of its own that somebody told.
test('a longer work whose hours nobody told stands in the form where it is stored, once an earlier one has made room', () => {
  const hours = { from_date: at('10:30'), to_date: at('12:30'), length_told: at('14:30') }
  const earlier = { from_date: at('09:00'), to_date: at('10:30'), length_told: at('14:29') }
  const later = { from_date: at('12:30'), to_date: at('14:31'), length_told: at('14:31') }
  const work = { activity_type: 'tilling', done: true, ...hours }
  expect(timesAfter('3h', work, work, [earlier, later])).toMatchObject({ from_date: at('09:30'), to_date: at('12:30') })
})

test('a longer work of yesterday begins when it did, and what was told after it makes room', () => {
  const [first, next] = ['07:00–09:00', '09:00–12:00'].map((text, i) => {
    const [from_date, to_date] = text.split('–').map(time => at(`05-03 ${time}`)) as [Date, Date]
    // The index gives the second work a `length_told` one minute after the first, so that their
    // order is certain. Both were told today about yesterday.
    return { from_date, to_date, length_told: at(`09:0${i}`) }
  }) as [Hours & { length_told: Date }, Hours]
  const work = { activity_type: 'tilling', done: true, ...first }
  const hours = { from_date: at('05-03 07:00'), to_date: at('05-03 11:00') }
  // The work grows from 09:00 to 11:00 over the next one, which begins at 09:00, instead of being
  // pushed before 07:00.
  expect(timesAfter('4h', work, work, [next])).toMatchObject(hours)
})

test.each([
  ['first', ['begin', 'minutes']],
  ['last', ['minutes', 'begin']],
] as const)('a plan that is moved to another day %s has no hour that nobody has told', (_, order) => {
  let plan: Parameters<typeof timesTold>[1] = { activity_type: 'tilling', done: false, from_date: now, to_date: now }
  // The times are worked out once before anything is told, so that the facts below are typed over
  // what a form would show.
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
  // Both orders must end alike. The hour of the opened plan was shown but never told, so the new
  // day starts at 07:00, and the 120 minutes lead to 09:00.
  expect(plan).toMatchObject({ from_date: at('05-05 07:00'), to_date: at('05-05 09:00') })
})

// The break between the parts isn't worked time. Of 3 hours, two fill the first part and the third
// runs from 13:00 to 14:00. Beyond the 4 hours that both parts hold, the last one is prolonged,
// here to 16:00 although it is 15:00.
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
  // Counting back from the new end must give the hours that were told, though `shifts` still holds
  // the old parts.
  expect(minutesWorked({ ...whole, to_date: times.to_date! })).toBe(hours * 60)
})

// Parts that begin and end at one instant hold no time that could be filled, so the length simply
// runs from the first beginning: 120 minutes from 15:00 make 17:00, past the second part's 16:30.
// Over two days the work even ends before its second part.
test.each([
  ['of one day', '05-03 15:00', '05-03 16:30', '05-03 17:00'],
  ['of two days', '05-02 00:00', '05-03 00:00', '05-02 02:00'],
])('a merged work %s whose parts had no hours lasts as long as somebody tells', (_, first, last, end) => {
  const shifts = [first, last].map(time => ({ from_date: at(time), to_date: at(time) }))
  const work = { activity_type: 'tilling', done: true, from_date: at(first), to_date: at(last), shifts }
  const told = withFact(toldSoFar(work, { done: true }, now), ['minutes', 120], work)
  expect(timesTold(told, work)).toEqual({ from_date: at(first), to_date: at(end) })
})

type Work = Parameters<typeof timesTold>[1]
type Stored = Parameters<typeof toldSoFar>[1]
interface Hours {
  from_date: Date
  to_date: Date
}
type Fact = Parameters<typeof withFact>[1]
/**
 * Binds what stays the same while a form is open, and returns the step that tells one fact. The
 * result carries the new `told`, so it has to be passed on to the next step; a step on an older
 * work forgets what was told since.
 */
const telling =
  (stored: Stored, now: Date, others: Hours[] = []) =>
  (work: Work & Hours, fact: Fact) => {
    const told = withFact(toldSoFar(work, stored, now), fact, work)
    return { ...work, told, ...timesTold(told, work, others) } as typeof work
  }
/**
 * Moves by calendar days, so both ends keep their clock times.
 */
const shift = (work: Hours, days: number): Hours => ({
  from_date: addDays(work.from_date, days),
  to_date: addDays(work.to_date, days),
})
/**
 * Exact to the minute and without the year, so that two works compare as text and a failure can be
 * read.
 */
const written = ({ from_date, to_date }: Hours) =>
  [from_date, to_date].map(date => writeDate(date, 'dd.MM. HH:mm')).join('–')

/** Who means these hours looks at those in the form, and tells one thing by which they differ. */
const ways = {
  // Sends the shown hour on the meant day, as a picker does when only the day is changed. With
  // 15:00 shown and 08:05 two days earlier meant, it tells 15:00 of that earlier day. It depends
  // on what is shown at the moment and must be worked out anew at each step.
  day: (meant: Hours, shown: Hours) =>
    ['begin', addDays(shown.from_date, daysBetween(shown.from_date, meant.from_date))] as const,
  begin: (meant: Hours) => ['begin', meant.from_date] as const,
  end: (meant: Hours) => ['end', meant.to_date] as const,
  length: (meant: Hours) => ['minutes', minutesBetween(meant.from_date, meant.to_date)] as const,
}
type Way = keyof typeof ways
/**
 * Clock times for `now` and for typed values; 00:20 matters most, as the evening before is then
 * already yesterday.
 */
const hours = fc.constantFrom('00:20', '06:30', '13:00', '20:15')
/**
 * The meant beginnings are all at five past, an hour that no opened work shows and `now` never
 * has. So a told beginning can't be confused with a shown hour of which only the day was changed.
 * Late beginnings with up to 9 hours cross midnight.
 */
const meaning = {
  hour: hours,
  daysAway: fc.integer({ min: 0, max: 8 }),
  begin: fc.constantFrom('05:05', '07:05', '08:05', '13:05', '17:05', '20:05', '22:05', '23:05'),
  length: fc.integer({ min: 1, max: 9 }),
}

// After the name come the kind of work, whether it is done, what is stored, and the hours of
// yesterday at which it stands. Without hours it stands at `now`; with a single one it begins and
// ends there.
test.each([
  ['a new work', 'tilling', true],
  ['a new plan', 'tilling', false],
  ['animals in their stall', 'stalling', true],
  ['animals on a pasture', 'pasturing', true],
  ['a plan for yesterday', 'tilling', true, { done: false }, '00:00'],
  ['a plan for an hour of yesterday', 'tilling', true, { done: false }, '13:00'],
  ['work that was written down without its hours', 'tilling', true, 'done', '18:30'],
  ['work that was stored with its hours', 'tilling', true, 'done', '09:00', '13:00'],
] as const)(
  'whatever is told of %s stays as it was told, in whichever order',
  async (...[, activity_type, done, state, from, to = from]) => {
    const isStay = activity_type !== 'tilling'
    // A chosen day with the shown hour is a complete beginning for animals, so for them `day`
    // would tell an hour that nobody meant.
    const names = (Object.keys(ways) as Way[]).filter(name => !isStay || name !== 'day')
    const told = fc.shuffledSubarray(names, { minLength: 1 })
    const law = fc.property(fc.record({ ...meaning, told }), ({ hour, daysAway, begin, length, told }) => {
      const now = at(hour)
      const from_date = localInstant(dayOf(addDays(now, done ? -daysAway : daysAway)), begin)
      const meant = { from_date, to_date: endAfter(from_date, length * 60) }
      // Drops draws that contradict themselves: done work must have ended by now, and a plan must
      // lie ahead. At 06:30, work of 9 hours begun at 05:05 today is thrown out.
      fc.pre(done ? meant.to_date <= now : from_date > now)
      const stood = (time?: string) => (time ? localInstant(dayOf(addDays(now, -1)), time) : now)
      // A stored finished work is given a `created` at its own end. In the row with 18:30 alone,
      // beginning, end and creation are thus the same instant.
      const stored = state === 'done' ? { done, created: stood(to) } : state
      const tell = telling(stored, now)
      let work: Work & Hours = { activity_type, done, from_date: stood(from), to_date: stood(to) }
      const said: Way[] = []
      const has = (...all: Way[]) => all.every(name => said.includes(name))
      for (const name of told) {
        work = tell(work, ways[name](meant, work))
        // Added before the checks, so that they hold for the fact just told as well.
        said.push(name)
        const stands = `${said.join()} at ${hour} of ${written(meant)}: ${written(work)}`
        // A told beginning has to survive all later facts. Length and end are checked only right
        // after they were told, because a later fact may replace them.
        if (has('begin')) expect(work.from_date, stands).toEqual(from_date)
        if (name === 'length') expect(minutesBetween(work.from_date, work.to_date), stands).toBe(length * 60)
        // Only the hour of the end is compared, as its day may still depend on a beginning that
        // has not been told.
        if (name === 'end') expect(writeDate(work.to_date, 'HH:mm'), stands).toBe(writeDate(meant.to_date, 'HH:mm'))
        // A length alone, for a work opened at `now`, ends by now if the work is done and after
        // now if it is planned.
        if (said.join() === 'length' && !from) expect(work.to_date <= now, stands).toBe(done)
        // nothing new
        expect(written(tell(tell(work, ['begin', work.from_date]), ['end', work.to_date])), stands).toBe(written(work))
      }
      // These facts settle both times, whatever their order. End and length suffice only where the
      // work opened at `now` and no day was chosen, since `to` takes the value of `from` and is
      // empty just for those.
      const isTold = has('begin', 'end') || has('begin', 'length') || (has('end', 'length') && !has('day') && !to)
      if (isTold) expect(written(work)).toBe(written(meant))
    })
    await fc.assert(law, { numRuns: 500 })
  },
)

test('a day that is chosen for a work moves it as it is', async () => {
  const law = fc.property(
    fc.record({ ...meaning, isStored: fc.boolean() }),
    ({ hour, daysAway, begin, length, isStored }) => {
      const now = at(hour)
      // Two days back leaves room for the longest draw without discarding any: 23:05 and 9 hours
      // end at 08:05 of the day before `now`.
      const from_date = localInstant(dayOf(addDays(now, -2)), begin)
      const hours = { from_date, to_date: endAfter(from_date, length * 60) }
      const tell = telling(isStored ? { done: true } : undefined, now)
      const opened = { activity_type: 'tilling', done: true, from_date: now, to_date: now }
      const work = isStored
        ? { ...opened, ...hours }
        : tell(tell(opened, ['begin', hours.from_date]), ['end', hours.to_date])
      // The hour is the one already shown, so this tells a day alone, and the end has to move
      // along by as many days.
      const moved = tell(work, ['begin', addDays(from_date, -daysAway)])
      expect(written(moved)).toBe(written(shift(hours, -daysAway)))
    },
  )
  await fc.assert(law)
})

test.each(['stalling', 'pasturing'])(
  'of animals that were there for days (%s), neither end moves the other unless it passes that',
  async activity_type => {
    const changed = {
      isBegin: fc.boolean(),
      isStored: fc.boolean(),
      days: fc.integer({ min: -9, max: 9 }),
      time: hours,
    }
    // The end may be moved by 9 days to the day of `now` and to 20:15, which is still to come at
    // 06:30. For animals even that stays as typed.
    const law = fc.property(fc.record(changed), ({ isBegin, isStored, days, time }) => {
      const now = at('06:30')
      const stay = { from_date: at('04-20 08:00'), to_date: at('04-25 17:00') }
      const tell = telling(isStored ? { done: true } : undefined, now)
      const opened = { activity_type, done: true, from_date: now, to_date: now }
      const work = isStored
        ? { ...opened, ...stay }
        : tell(tell(opened, ['begin', stay.from_date]), ['end', stay.to_date])
      const value = localInstant(dayOf(addDays(isBegin ? stay.from_date : stay.to_date, days)), time)
      const { from_date, to_date } = tell(work, [isBegin ? 'begin' : 'end', value])
      expect(isBegin ? from_date : to_date).toEqual(value)
      // If an end is moved past the other, the other has to give way, and the stay must still span
      // at least the five days that it had. Meeting it exactly is not passing it.
      const isPassed = isBegin ? value > stay.to_date : value < stay.from_date
      if (!isPassed) expect(isBegin ? to_date : from_date).toEqual(isBegin ? stay.to_date : stay.from_date)
      else expect(daysBetween(from_date, to_date)).toBeGreaterThanOrEqual(5)
    })
    await fc.assert(law)
  },
)

test.each([
  ['its beginning first', ['begin', 'end']],
  ['its end first', ['end', 'begin']],
] as const)('an evening that is written down after midnight, %s, was the last one', (_, order) => {
  const now = at('00:20')
  const tell = telling(undefined, now)
  let work: Work & Hours = { activity_type: 'tilling', done: true, from_date: now, to_date: now }
  for (const name of order) {
    // The hour is put on the day that is shown at that moment. At 00:20 this first gives 20:00 or
    // 23:30 of the new day, which is still to come and has to be taken for the evening before.
    const [shown, hour] = name === 'begin' ? [work.from_date, '20:00'] : [work.to_date, '23:30']
    work = tell(work, [name, localInstant(dayOf(shown), hour)])
  }
  expect(work).toMatchObject({ from_date: at('05-03 20:00'), to_date: at('05-03 23:30') })
})

/**
 * A new work has no hours here: undefined makes it open at `now` and leaves `stored` empty as
 * well.
 */
const opened = {
  'a new work': () => undefined,
  'work of a day': () => ({ from_date: at('05-02 08:00'), to_date: at('05-02 16:00') }),
  'work of a night': () => ({ from_date: at('05-01 22:00'), to_date: at('05-02 02:00') }),
}
const name = fc.constantFrom('begin' as const, 'end' as const)
/**
 * Each step changes one thing over what is shown: an hour, a day or the length. The steps are told
 * apart later by which of these keys they have.
 */
const typed = fc.oneof(
  fc.record({ name, hour: fc.constantFrom('02:00', '06:00', '12:00', '14:00', '22:00') }),
  fc.record({ name, daysAgo: fc.integer({ min: 1, max: 6 }) }),
  fc.record({ name: fc.constant('minutes' as const), minutes: fc.constantFrom(60, 180, 480) }),
)
test.each(['tilling', 'pasturing', 'stalling'])(
  'whatever is typed over the times that stand there holds, and nobody gets hours by it that he never told (%s)',
  async activity_type => {
    const told = {
      state: fc.constantFrom(...(Object.keys(opened) as (keyof typeof opened)[])),
      hour: hours,
      steps: fc.array(typed, { minLength: 1, maxLength: 3 }),
    }
    const law = fc.property(fc.record(told), ({ state, hour, steps }) => {
      const now = at(hour)
      const stored = opened[state]()
      const tell = telling(stored && { done: true }, now)
      let work: Work & Hours = { activity_type, done: true, ...(stored ?? { from_date: now, to_date: now }) }
      // A stored work counts as having both ends and an hour told from the start. The limits at
      // the end of the loop are therefore checked only for new works, and only until both ends
      // have been typed.
      const said = new Set<string>(stored && ['begin', 'end', 'hour'])
      for (const step of steps) {
        const field = step.name === 'begin' ? 'from_date' : 'to_date'
        const shown = work[field]
        // An hour keeps the shown day, and a day keeps the shown hour. For a length the value is
        // not used.
        const value =
          'hour' in step
            ? localInstant(dayOf(shown), step.hour)
            : 'daysAgo' in step
              ? addDays(shown, daysBetween(shown, addDays(now, -step.daysAgo)))
              : shown
        const before = written(work)
        work = 'minutes' in step ? tell(work, ['minutes', step.minutes]) : tell(work, [step.name, value])
        // The keys are added beside the name, so that `hour` tells later whether any clock time
        // was typed at all.
        for (const each of [step.name, ...Object.keys(step)]) said.add(each)
        const length = minutesBetween(work.from_date, work.to_date)
        const stands = `${JSON.stringify(step)} over ${before} at ${hour}: ${written(work)}`
        if ('minutes' in step) expect(length, stands).toBe(step.minutes)
        // an evening that is still to come was the last, so that an hour has its day from that
        else if ('hour' in step) expect(writeDate(work[field], 'HH:mm'), stands).toBe(step.hour)
        else expect(dayOf(work[field]), stands).toBe(dayOf(value))

        // Typing again what stands there must change nothing. A length is repeated only if it is
        // above zero, as an end may stand at or before its beginning.
        const again = [tell(work, ['begin', work.from_date]), tell(work, ['end', work.to_date])]
        if (length > 0) again.push(tell(work, ['minutes', length]))
        expect(again.map(written), stands).toEqual(again.map(() => written(work)))

        // the form sends back both ends that he has told himself and that can't be true
        if (said.has('begin') && said.has('end')) continue
        // Whoever has typed no hour can't have meant one that is still to come, so the work ends
        // by now.
        if (!said.has('hour')) expect(work.to_date <= now, stands).toBe(true)
        expect(length, stands).toBeGreaterThanOrEqual(0)
        // Hours that were filled in around a single told end may not make tilling longer than 16
        // hours; animals may stay for days.
        if (activity_type === 'tilling') expect(length, stands).toBeLessThanOrEqual(16 * 60)
      }
    })
    await fc.assert(law, { numRuns: 500 })
  },
)
