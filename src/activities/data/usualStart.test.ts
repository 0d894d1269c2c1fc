/*
 * Checks the hours that are guessed when somebody tells only that work has ended, or only how long
 * it took. The first table asks for the begin; the others ask for the end, once counted back from
 * an instant and once searched forward through an earlier day. Their spans carry no `length_told`,
 * so they stand fixed and the new work has to fit around them.
 */
import { expect, test } from 'vitest'
import { localInstant } from '../../core/data/dates.ts'
import { usualEndOfWork, usualStart } from './usualStart.ts'

const at = (text: string) => {
  // Reversed, the time comes first whether or not a day stands before it: "05-03 22:30" gives
  // both, "22:30" leaves the day at 05-04.
  const [time = '', day = '05-04'] = text.split(' ').reverse()
  return localInstant(`2026-${day}`, time)
}

test.each([
  ['in the morning', '14:20', [], '07:00'],
  ['where the last one has ended', '14:20', ['07:00–09:00', '09:00–11:45'], '11:45'],
  ['before what is still to come', '14:20', ['07:00–11:45', '16:00–18:00'], '11:45'],
  ['before what has no time yet', '14:20', ['07:00–09:00', '13:10–13:10'], '09:00'],
  ['now, for whoever is up early', '05:10', [], '05:10'],
  ['now, for whoever has written down the whole day', '14:20', ['07:00–20:25'], '14:20'],
])('work that has just ended began %s', (_, now, spans, start) => {
  const works = spans.map(span => span.split('–').map(at)).map(([from_date, to_date]) => ({ from_date, to_date }))
  // Yesterday's work must not count. At 05:10 the morning is still to come, so an end taken from
  // yesterday would be the only candidate and would win over now.
  const former = { from_date: localInstant('2026-05-03', '08:00'), to_date: localInstant('2026-05-03', '13:00') }
  expect(usualStart([former, ...(works as (typeof former)[])], at(now))).toEqual(at(start))
})

// With 60 minutes at 15:00, the end moves to 11:30, then to 09:00, as the pause from 11:00 is too
// short; 08:00 to 09:00 is free. A tenth may overlap: 180 minutes need only be clear since 12:18,
// so work until 12:05 is no hindrance.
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
  ['before the other half of a night', '06:00', 240, ['01:00–06:00'], '01:00'],
  ['before an evening that lasted until after midnight', '00:30', 60, ['05-03 12:30–00:30'], '05-03 12:30'],
  ['before a whole night of work', '05:52', 90, ['05-03 22:00–00:30', '00:30–05:45'], '05-03 22:00'],
])('work of which only the length is told ended %s', (_, now, minutes, spans, end) => {
  const works = spans.map(span => span.split('–').map(at)).map(([from_date, to_date]) => ({ from_date, to_date }))
  expect(usualEndOfWork(works as { from_date: Date; to_date: Date }[], at(now), minutes)).toEqual(at(end))
})

// For 120 minutes the search starts at 07:00 and is pushed to 08:00, then 12:00; work from 14:00
// no longer overlaps, so the end is 14:00.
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
  // A day given as text, not a Date, selects the forward search. Without `since`, it starts in the
  // morning.
  expect(usualEndOfWork(works, '2026-05-04', minutes, since ? at(since) : undefined)).toEqual(at(end))
})
