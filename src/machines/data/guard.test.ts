/*
 * Checks when a guard's window is open and how its hours are told. The stored hours are UTC as of
 * the window's created date, while the moments in the table carry no zone and are read as local
 * time, so the cases hold in Central European time.
 */
import { expect, test } from 'vitest'
import { activeWindow, guardedHours } from './guard.ts'

const winter = new Date('2026-01-10T12:00:00Z')
/** 22:00 to 06:00 by the winter's clock, on Fridays. */
const night = { from: '21:00', to: '05:00', days: [5], created: winter }

// A start of 23:30 becomes 00:30 by the local clock, before the end at 06:00, so that window no
// longer runs over midnight.
test.each([
  ['Friday evening', night, '2026-01-16T22:30', '2026-01-16'],
  ['just before it begins', night, '2026-01-16T21:59', undefined],
  ['the morning after, which counts by itself', night, '2026-01-17T05:30', '2026-01-17'],
  ['Saturday evening', night, '2026-01-17T22:30', undefined],
  ['Friday evening in summer: the hours are the farmer’s', night, '2026-07-17T22:05', '2026-07-17'],
  ['the same evening an hour earlier', night, '2026-07-17T21:05', undefined],
  [
    'a window from half past midnight belongs to its own day',
    { ...night, from: '23:30' },
    '2026-01-16T01:00',
    '2026-01-16',
  ],
  ['and not to the next', { ...night, from: '23:30' }, '2026-01-17T01:00', undefined],
  ['Saturday’s night reaches into Sunday', { ...night, days: [6] }, '2026-01-18T03:00', '2026-01-18'],
  ['one minute', { ...night, from: '07:00', to: '07:00' }, '2026-01-16T08:00', '2026-01-16'],
  ['a minute later', { ...night, from: '07:00', to: '07:00' }, '2026-01-16T08:01', undefined],
  ['no hours were picked', { days: [5], created: winter }, '2026-01-16T22:30', undefined],
])('%s', (_, window, now, day) => {
  // A key such as true_08:00-08:00_2026-01-16 splits at its underscores into three parts, the last
  // being the day; a closed window gives undefined before the split.
  expect(activeWindow(window, new Date(now))?.key.split('_')[2]).toBe(day)
})

test.each([
  ['a night, set in winter', { active: true, items: [night] }, ['22:00–6:00']],
  ['switched off', { active: false, items: [night] }, []],
  ['on no day', { active: true, items: [{ ...night, days: [] }] }, []],
])('the hours that are told of a guard: %s', (_, guard, hours) => {
  expect(guardedHours(guard)).toEqual(hours)
})
