import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { writeDate } from '../../core/data/dates.ts'
import { toLocalTime, toUtcTime } from './clock.ts'
import { applyMask, fillGroups } from './masks.ts'
import { withEnd, withStart, withStartAlone } from './period.ts'
import { getDateByPresetDate } from './presets.ts'

const local = (date?: unknown) => (date instanceof Date ? writeDate(date, 'dd.MM.yyyy HH:mm:ss') : date)

test.each([
  ['05', false, '05.'],
  ['05.', true, '05'], // Backspace took the month's first digit away
  ['0503x2021', false, '05.03.2021'],
  ['', false, ''],
  ['.', false, ''],
])('"%s" (deleting: %s) is masked as "%s"', (text, deleting, masked) =>
  expect(applyMask(text, '##.##.####', deleting)).toBe(masked),
)

test('a pasted date gets its zeros, anything else stays', () => {
  expect(applyMask(fillGroups('5. 3. 2021', '##.##.####'), '##.##.####')).toBe('05.03.2021')
  expect(fillGroups('2021', '##.##.####')).toBe('2021')
})

test.each([
  ['07:00', '2026-01-15T12:00:00Z', '08:00'],
  ['07:00', '2026-07-15T12:00:00Z', '09:00'],
  ['23:30', '2026-01-15T12:00:00Z', '00:30'],
  ['12:00', '2026-01-14T23:30:00Z', '13:00'], // 00:30 local time
])('%s UTC on the clock of %s is %s', (utc, instant, shown) => {
  expect(toLocalTime(utc, instant)).toBe(shown)
  expect(toUtcTime(shown, instant)).toBe(utc)
})
test('a device that is set to another zone shows the hours of the farm', () => {
  // the zone is that of a whole process
  const shown = `import(${JSON.stringify(import.meta.resolve('./clock.ts'))}).then(({ toLocalTime }) =>
    console.log(new Date('2026-01-15T12:00:00Z').getHours(), toLocalTime('19:00', '2026-01-15T12:00:00Z')))`
  const env = { ...process.env, TZ: 'America/New_York' }
  expect(execFileSync(process.execPath, ['-e', shown], { env, encoding: 'utf8' })).toBe('7 20:00\n')
})
test.each(['99:99', '24:00', '8:00', '12:60', ''])('"%s" is no time', text =>
  expect(toUtcTime(text, new Date())).toBeUndefined(),
)

test.each([
  ['current-week', '2021-03-10T12:00', '08.03.2021 00:00:00', '14.03.2021 23:59:59'],
  ['current-week', '2021-03-14T23:30', '08.03.2021 00:00:00', '14.03.2021 23:59:59'], // a Sunday
  ['current-week', '2021-03-15T00:00', '15.03.2021 00:00:00', '21.03.2021 23:59:59'], // a Monday
  ['previous-month', '2021-03-31T08:00', '01.02.2021 00:00:00', '28.02.2021 23:59:59'],
  ['previous-month', '2021-01-31T08:00', '01.12.2020 00:00:00', '31.12.2020 23:59:59'],
  ['next-year', '2021-01-31T08:00', '01.01.2022 00:00:00', '31.12.2022 23:59:59'],
  ['custom', '2021-01-31T08:00', null, null],
])('%s on %s runs from %s to %s', (preset, now, from, to) => {
  const { dateFrom, dateTo } = getDateByPresetDate(preset, new Date(now))
  expect([local(dateFrom), local(dateTo)]).toEqual([from, to])
})

const march = {
  search: 'Zetor',
  presetDate: 'current-month',
  ...getDateByPresetDate('current-month', new Date(2021, 2, 10)),
}

test('a new first day takes the last day along, over the change to summer time', () => {
  const moved = withStart(march, new Date('2021-03-08T00:00:00Z'))
  expect(local(moved.dateFrom)).toBe('08.03.2021 00:00:00')
  expect(local(moved.dateTo)).toBe('07.04.2021 23:59:59')
  expect(moved).toMatchObject({ search: 'Zetor', presetDate: 'custom' })
})
test('a period that ends before it starts, or has an open end, stays where it ends', () => {
  const dateTo = new Date(2021, 1, 20)
  expect(withStart({ ...march, dateTo }, '2021-03-08').dateTo).toBe(dateTo)
  expect(withStart({ ...march, dateTo: null }, '2021-03-08').dateTo).toBeNull()
  expect(withStart(march, null)).toMatchObject({ dateFrom: null, dateTo: march.dateTo })
})
test.each([
  ['2021-01-01', '31.03.2021 23:59:59'],
  ['2021-03-31', '31.03.2021 23:59:59'],
  ['2021-04-02', '02.05.2021 23:59:59'],
])('from %s alone lasts until %s', (picked, last) => {
  expect(local(withStartAlone(march, picked).dateTo)).toBe(last)
})
test('the last day counts whole', () => {
  expect(local(withEnd(march, new Date('2021-03-20T00:00:00Z')).dateTo)).toBe('20.03.2021 23:59:59')
})
