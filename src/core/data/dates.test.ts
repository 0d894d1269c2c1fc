/*
 * Checks that days and times follow the farm's clock in Prague whatever zone the device is in, and
 * how typed days and patterns are read. The last test starts a second Node process under another
 * time zone.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { dayOf, readDate, readDay, writeDate } from './dates.ts'

// Day and month need two digits each, but a day out of range carries over: February 2021 has 28
// days, so its 31st becomes 3 March, and day 00 of March is 28 February.
test.each([
  ['05.03.2021', undefined, '2021-03-05'],
  ['31.02.2021', undefined, '2021-03-03'],
  ['00.03.2021', undefined, '2021-02-28'],
  ['5.3.2021', undefined, undefined],
  ['05.03.21', undefined, undefined],
  ['05.03.', 2026, '2026-03-05'],
])('typed "%s" (year meant: %s) is %s', (text, year, day) => expect(readDay(text, year)).toBe(day))

test('a day handed over as 00:00 UTC is the same day on the farm, in winter and in summer', () => {
  expect(dayOf('2026-01-15T00:00:00Z')).toBe('2026-01-15')
  expect(dayOf('2026-07-15T00:00:00Z')).toBe('2026-07-15')
  expect(dayOf('2026-07-14T22:30:00Z')).toBe('2026-07-15') // half past midnight in Prague
})

test('patterns of both dialects write and read the same instant', () => {
  const text = writeDate('2026-03-05T09:30:00Z', 'DD. MM. YYYY HH:mm')
  expect(text).toBe('05. 03. 2026 10:30')
  expect(readDate(text, 'DD. MM. YYYY HH:mm')?.toISOString()).toBe('2026-03-05T09:30:00.000Z')
  // The pattern must match the whole text, so single digits or a missing time give undefined.
  expect(readDate('5. 3. 2026', 'DD. MM. YYYY HH:mm')).toBeUndefined()
})

test('a device in New York keeps the days of the farm', () => {
  const code = `import(${JSON.stringify(join(import.meta.dirname, 'dates.ts'))}).then(dates => console.log([
    dates.dayOf('2026-07-14T22:30:00Z'), dates.startOfDay('2026-07-15').toISOString(),
    dates.endOfDay(new Date('2026-01-15T12:00:00Z')).toISOString(), dates.writeDate('2026-07-14T22:30:00Z', 'dd.MM. HH:mm'),
  ].join(' ')))`
  // The zone is set for a new process, so it holds from the start. Prague is two hours ahead of
  // UTC in July and one in January, hence 22:00Z and 22:59:59.999Z.
  const env = { ...process.env, TZ: 'America/New_York' }
  expect(execFileSync(process.execPath, ['-e', code], { env, encoding: 'utf8' }).trim()).toBe(
    '2026-07-15 2026-07-14T22:00:00.000Z 2026-01-15T22:59:59.999Z 15.07. 00:30',
  )
})
