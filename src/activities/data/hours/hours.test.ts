/*
 * Checks where work lands in a person's day when only its length is told: first the proposals of
 * `usualStart` and `usualEndOfWork`, then what `makeRoom` moves once such work is stored. Tables
 * hold days as short texts, which `at` and `workOf` turn into dates and `inWords` turns back for
 * comparison. `tellLength` asks for an end and passes the work to `stored`, which merges the moved
 * works into the list, so each step sees what the former ones left. Two property tests run the
 * same path over random days, the second with two devices whose lists meet only at the end.
 */
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { localInstant } from '../../../core/data/dates.ts'
import { formatHour } from '../../../core/data/formatting.ts'
import { endAfter, minutesBetween } from '../workTime.ts'
import type { Hours } from './lengthTold.ts'
import { makeRoom } from './makeRoom.ts'
import { usualEndOfWork } from './usualEnd.ts'
import { usualStart } from './usualStart.ts'

/**
 * Reads "14:20" or "05-03 22:30". Reversing the parts puts the time first, so a missing day falls
 * back to 05-04, the day on which the examples take place.
 */
const at = (text: string) => {
  const [time = '', day = '05-04'] = text.split(' ').reverse()
  return localInstant(`2026-${day}`, time)
}

// The columns are now, the spans already written down, and the expected start. At 05:10 the usual
// 07:00 is still to come and drops out, which leaves now. With 07:00–20:25 written down, 14:20
// lies inside a span, so the answer is now as well.
test.each([
  ['in the morning', '14:20', [], '07:00'],
  ['where the last one has ended', '14:20', ['07:00–09:00', '09:00–11:45'], '11:45'],
  ['before what is still to come', '14:20', ['07:00–11:45', '16:00–18:00'], '11:45'],
  ['before what has no time yet', '14:20', ['07:00–09:00', '13:10–13:10'], '09:00'],
  ['now, for whoever is up early', '05:10', [], '05:10'],
  ['now, for whoever has written down the whole day', '14:20', ['07:00–20:25'], '14:20'],
])('work that has just ended began %s', (_, now, spans, start) => {
  const works = spans.map(span => span.split('–').map(at)).map(([from_date, to_date]) => ({ from_date, to_date }))
  // Stands in every row to show that yesterday's end does not count. At 05:10 it would otherwise
  // be the latest end before now, and the work would begin on 05-03 at 13:00.
  const former = { from_date: localInstant('2026-05-03', '08:00'), to_date: localInstant('2026-05-03', '13:00') }
  expect(usualStart([former, ...(works as (typeof former)[])], at(now))).toEqual(at(start))
})

// In the row with 60 minutes, the search goes back from 15:00 to 11:30, finds only half an hour
// before that, goes on to 09:00, and stops there because 08:00–09:00 is free. With 180 minutes, a
// tenth may overlap: 12:05 is not later than 12:18, so the end stays at 15:00 although the begin,
// 12:00, lies within the last work.
test.each([
  ['now', '15:00', 120, [], '15:00'],
  ['before the one that was written down just now', '15:00', 120, ['11:30–15:00'], '11:30'],
  ['before it, also when that was after midnight', '00:40', 40, ['00:10–00:40'], '00:10'],
  ['in the pause that is long enough', '15:00', 60, ['09:00–11:00', '11:30–15:00', '07:00–08:00'], '09:00'],
  ['now, though its rounded length begins within the last one', '15:00', 180, ['07:00–12:05'], '15:00'],
  ['now, beside what has no time yet', '15:00', 120, ['14:30–14:30'], '15:00'],
  ['now, where today has no room left', '15:00', 240, ['03:00–15:00'], '15:00'],
  ['now, where there is room only on the evening before', '07:46', 180, ['02:00–07:46'], '07:46'],
  ['now, where there is room only in the night', '07:46', 180, ['04:30–07:46'], '07:46'],
  ['now, where yesterday’s work lies behind that', '07:46', 150, ['05-03 22:30–05-03 23:30', '01:30–07:46'], '07:46'],
  ['before a night that lasted until the morning', '07:46', 90, ['05-03 22:00–07:30'], '05-03 22:00'],
  ['before the other half of a night', '06:00', 240, ['01:00–06:00'], '01:00'],
  ['before an evening that lasted until after midnight', '00:30', 60, ['05-03 12:30–00:30'], '05-03 12:30'],
  ['before a whole night of work', '05:52', 90, ['05-03 22:00–00:30', '00:30–05:45'], '05-03 22:00'],
])('work of which only the length is told ended %s', (_, now, minutes, spans, end) => {
  const works = spans.map(span => span.split('–').map(at)).map(([from_date, to_date]) => ({ from_date, to_date }))
  expect(usualEndOfWork(works as { from_date: Date; to_date: Date }[], at(now), minutes)).toEqual(at(end))
})

// Here the search runs forwards from 07:00, or from `since` if that is later. 600 minutes behind
// 07:00–16:00 end at 02:00 on the next day, which is accepted because the begin still belongs to
// the day. Behind a work that ends on 05-06 not even the begin would, so the morning is taken
// despite the overlap.
test.each([
  ['in the morning', 120, [], '09:00'],
  ['behind what he had begun by then', 120, ['06:00–08:30', '14:00–16:00'], '10:30'],
  ['in the pause that is long enough', 120, ['07:00–08:00', '09:00–12:00', '14:00–16:00'], '14:00'],
  ['behind other work on its field', 120, ['10:00–14:00'], '16:00', '14:00'],
  ['before that, where the evening has no room left', 120, ['10:00–23:00'], '09:00', '23:00'],
  ['into the night, where the day has no room left', 600, ['07:00–16:00'], '05-05 02:00'],
  ['beside a work that somebody has ended days later', 120, ['07:00–05-06 16:00'], '09:00'],
])('work of an earlier day of which only the length is told was done %s', (_, minutes, spans, end, since?: string) => {
  const others = spans.map(span => span.split('–').map(at) as [Date, Date])
  const works = others.map(([from_date, to_date]) => ({ from_date, to_date }))
  // An `undefined` here lets the default of `usualEndOfWork` apply, so that the morning alone
  // bounds the search.
  expect(usualEndOfWork(works, '2026-05-04', minutes, since ? at(since) : undefined)).toEqual(at(end))
})

/**
 * `makeRoom` gives moved works as new objects, so they are found again by name. Names must
 * therefore be unique within a list.
 */
interface Work extends Hours {
  name: string
}
/** "Setí 12:42–16:42 (18:42)" was told at 18:42 by its length alone. */
function workOf(text: string): Work {
  // The span is matched lazily, so a time in brackets goes to `told` and not to the span, which
  // may contain spaces itself when it names a day.
  const [, name = '', span = '', told] = /^(\S+) (.+?)(?: \((.+)\))?$/.exec(text)!
  const [from_date, to_date] = span.split('–').map(at) as [Date, Date]
  // Without brackets `length_told` is left out, and the hours count as told by somebody: other
  // works make way for them, and they never move.
  return { name, from_date, to_date, ...(told && { length_told: at(told) }) }
}
/** Writes one work after another by its length alone, as a form and the server do. */
function tellLength(works: readonly Work[], name: string, now: Date, minutes: number): Work[] {
  // The end is sought among the works as they stand, before any moves. It may lie over works told
  // by length alone if these can still go ahead of it; `stored` then moves them.
  const to_date = usualEndOfWork(works, now, minutes)
  const work = { name, from_date: endAfter(to_date, -minutes), to_date, length_told: now }
  return stored(works, work)
}
/**
 * The new work joins the list before the moved ones are exchanged, since it may have moved itself.
 * Positions stay as they were, so the list keeps the order in which works were stored.
 */
function stored(works: readonly Work[], work: Work): Work[] {
  const moved = makeRoom(work, works)
  return [...works, work].map(each => moved.find(({ name }) => name === each.name) ?? each)
}
const inWords = (works: readonly Work[]) =>
  [...works]
    .sort((one, other) => +one.from_date - +other.from_date)
    .map(({ name, ...span }) => `${name} ${[span.from_date, span.to_date].map(time => formatHour(time)).join('–')}`)

// In the first row Setí, told at 18:43, takes 14:43–18:43 and pushes Vláčení to 11:43–14:43;
// Válení then moves both two hours and a minute ahead. In the last row Orba would have to begin at
// 03:00 to make room, before dawn at 04:00, so it stays and Setí takes the hour before 07:00.
test.each([
  [
    'one after another',
    [],
    ['Vláčení 180 18:42', 'Setí 240 18:43', 'Válení 120 18:44'],
    ['Vláčení 09:44–12:44', 'Setí 12:44–16:44', 'Válení 16:44–18:44'],
  ],
  [
    'beside hours that somebody typed, or a machine told',
    ['Rozvoz 13:00–16:00'],
    ['Orba 120 18:00', 'Setí 90 18:01'],
    ['Orba 11:00–13:00', 'Rozvoz 13:00–16:00', 'Setí 16:31–18:01'],
  ],
  [
    'as soon as each is done',
    [],
    ['Orba 240 12:00', 'Setí 120 15:00', 'Válení 60 16:00'],
    ['Orba 08:00–12:00', 'Setí 13:00–15:00', 'Válení 15:00–16:00'],
  ],
  [
    'where the day has no room for the former before them',
    ['Rozvoz 07:00–14:00'],
    ['Orba 240 18:00', 'Setí 60 18:01'],
    ['Setí 06:00–07:00', 'Rozvoz 07:00–14:00', 'Orba 14:00–18:00'],
  ],
])('works of today of which only the length is told, %s', (_, typed, told, standing) => {
  const works = told.reduce((works, text) => {
    const [name = '', minutes, now = ''] = text.split(' ')
    return tellLength(works, name, at(now), Number(minutes))
  }, typed.map(workOf))
  expect(inWords(works)).toEqual(standing)
})

// Each row stores one work among others that may overlap it. Typed Válení 16:00–18:00 leaves Orba,
// 180 minutes long, no pause after it, so Orba ends at 16:00. Where Orba would have to begin at
// 23:00 on the day before, nothing moves and the overlap remains.
test.each([
  [
    'what was told before it moves ahead of it',
    ['Orba 15:50–18:50 (18:50)'],
    'Válení 16:52–18:52 (18:52)',
    ['Orba 13:52–16:52', 'Válení 16:52–18:52'],
  ],
  [
    'it moves ahead of what was told later',
    ['Válení 16:52–18:52 (18:52)'],
    'Orba 15:50–18:50 (18:50)',
    ['Orba 13:52–16:52', 'Válení 16:52–18:52'],
  ],
  [
    'typed hours keep theirs',
    ['Orba 15:50–18:50 (18:50)'],
    'Válení 16:00–18:00',
    ['Orba 13:00–16:00', 'Válení 16:00–18:00'],
  ],
  [
    'it moves ahead of typed hours',
    ['Válení 16:00–18:30'],
    'Orba 15:50–18:50 (18:50)',
    ['Orba 13:00–16:00', 'Válení 16:00–18:30'],
  ],
  [
    'hours that a machine has told twice go on standing beside each other',
    ['Orba 08:00–12:00 (12:00)', 'Stroj 08:00–12:00'],
    'Válení 16:00–18:00 (18:00)',
    ['Orba 08:00–12:00', 'Stroj 08:00–12:00', 'Válení 16:00–18:00'],
  ],
  [
    'what was ticked off without its time stands in no way',
    ['Orba 15:00–15:00'],
    'Válení 14:00–16:00 (16:00)',
    ['Válení 14:00–16:00', 'Orba 15:00–15:00'],
  ],
  [
    'it finds a pause, if its length is told on the next day',
    ['Orba 07:00–11:00 (05-05 07:10)', 'Rozvoz 12:00–14:00'],
    'Válení 07:00–09:00 (05-05 07:20)',
    ['Orba 07:00–11:00', 'Rozvoz 12:00–14:00', 'Válení 14:00–16:00'],
  ],
  [
    'what was told on the next day gives its time to typed hours, and keeps its order',
    ['Orba 07:00–11:00 (05-05 07:10)', 'Setí 11:00–12:00 (05-05 07:11)'],
    'Rozvoz 09:00–10:30',
    ['Rozvoz 09:00–10:30', 'Orba 10:30–14:30', 'Setí 14:30–15:30'],
  ],
  [
    'and to what was told on the day itself',
    ['Orba 07:00–11:00 (05-05 07:10)'],
    'Válení 10:00–12:00 (12:00)',
    ['Válení 10:00–12:00', 'Orba 12:00–16:00'],
  ],
  [
    'none moves that has stood beside another before',
    ['Orba 16:30–18:00 (18:00)', 'Setí 17:10–19:10 (19:10)'],
    'Válení 05-05 08:00–05-05 10:00 (05-05 10:00)',
    ['Orba 16:30–18:00', 'Setí 17:10–19:10', 'Válení 08:00–10:00'],
  ],
  [
    'nothing moves where the day has no room',
    ['Orba 05:00–12:00 (12:00)'],
    'Válení 06:00–18:00 (18:00)',
    ['Orba 05:00–12:00', 'Válení 06:00–18:00'],
  ],
])('of works from two phones %s', (_, works, work, standing) => {
  expect(inWords(stored(works.map(workOf), workOf(work)))).toEqual(standing)
})

test('whatever somebody tells of his day by lengths alone stands in that order, whole, none over another and none ahead', () => {
  const told = fc.record({ pause: fc.nat(300), minutes: fc.integer({ min: 1, max: 400 }) })
  fc.assert(
    fc.property(fc.array(told, { minLength: 1, maxLength: 8 }), day => {
      // `now` grows by at least a minute for each work, so no two are told at the same time and
      // the order of telling is unambiguous.
      let [works, now, worked]: [Work[], Date, number] = [[], at('07:00'), 0]
      for (const [i, { pause, minutes }] of day.entries()) {
        now = endAfter(now, pause + 1)
        // The sum is held against the minutes since 04:00, the earliest begin that `lastPause`
        // allows on such a day. Beyond that some work would find no room and overlap another.
        worked += minutes
        // until midnight, as long as the time since dawn is enough
        fc.pre(now < at('23:59') && worked <= minutesBetween(at('04:00'), now))
        works = tellLength(works, `${i}`, now, minutes)
        expect(works.map(work => minutesBetween(work.from_date, work.to_date))).toEqual(
          day.slice(0, i + 1).map(each => each.minutes),
        )
        // The works stand in order of telling here, not sorted by time. If the row of begins and
        // ends, closed by now, is already ascending, then no work overlaps another, none has
        // changed places and none ends in the future.
        const order = works.flatMap(({ from_date, to_date }) => [+from_date, +to_date])
        expect([...order, +now]).toEqual([...order, +now].sort((one, other) => one - other))
      }
    }),
  )
})

test('two devices that know nothing of each other tell of an earlier day: each length stays, in that order, and no hour is paid once for two works', () => {
  // Typed works begin every 120 minutes from 07:00 and last 110 at most, so two of them in
  // different slots cannot overlap. An absent `typed` comes as null and means that only the length
  // is told.
  const told = fc.record({
    isOffline: fc.boolean(),
    minutes: fc.integer({ min: 1, max: 110 }),
    typed: fc.option(fc.integer({ min: 0, max: 8 })),
  })
  // Works of the days before and after, which must keep their hours whatever is told of the day
  // between them.
  const neighbours = ['Včera 05-03 13:00–05-03 18:00 (05-03 18:00)', 'Dnes 05-05 05:00–05-05 07:00 (05-05 07:00)'].map(
    workOf,
  )
  fc.assert(
    fc.property(fc.array(told, { minLength: 2, maxLength: 7 }), day => {
      // `works` is the common list, `seen` what the offline device shows, and `waiting` what that
      // device has yet to hand over.
      let [works, seen, waiting]: Work[][] = [neighbours, neighbours, []]
      for (const [i, { isOffline, minutes, typed }] of day.entries()) {
        const length_told = endAfter(at('05-05 07:10'), i)
        const known = isOffline ? seen! : works!
        // nobody types hours over others that he sees
        const begin = typed === null ? undefined : endAfter(at('07:00'), typed * 120)
        // Both devices are searched, so a slot that one of them has already typed is not typed
        // again by the other; that work then tells its length alone.
        const isTyped =
          !!begin && !works!.concat(waiting!).some(work => !work.length_told && +work.from_date === +begin)
        const to_date = isTyped ? endAfter(begin, minutes) : usualEndOfWork(known, '2026-05-04', minutes)
        const work = { name: `${i}`, from_date: endAfter(to_date, -minutes), to_date, ...(!isTyped && { length_told }) }
        // The queue takes the work with the hours it was first given, even if `stored` has moved
        // it in `seen`. The common list has to find its place anew.
        if (isOffline) [seen, waiting] = [stored(seen!, work), [...waiting!, work]]
        else works = stored(works!, work)
      }
      for (const work of waiting!) works = stored(works!, work)
      const stand = inWords(works!).join()
      expect(works!.slice(0, 2)).toEqual(neighbours)
      // Offline works were appended last, so sorting by the number in the name restores the order
      // of telling.
      const own = works!.slice(2).sort((one, other) => +one.name - +other.name)
      expect(own.map(work => minutesBetween(work.from_date, work.to_date))).toEqual(day.map(({ minutes }) => minutes))
      const byBegin = [...own].sort((one, other) => +one.from_date - +other.from_date)
      for (const [i, { to_date }] of byBegin.slice(0, -1).entries())
        expect(to_date <= byBegin[i + 1]!.from_date, stand).toBe(true)
      // Only works told by length alone must keep the order of telling; typed ones may stand
      // anywhere between them.
      const toldAlone = (works: Work[]) => works.filter(work => work.length_told).map(({ name }) => name)
      expect(toldAlone(byBegin), stand).toEqual(toldAlone(own))
      for (const { name, from_date, length_told } of own)
        if (!length_told) expect(from_date).toEqual(endAfter(at('07:00'), day[+name]!.typed! * 120))
    }),
    { numRuns: 500 },
  )
})
