/*
 * Checks the verdict of dangerOf at moments before, within and after a season from May to August.
 * The course grows by ten a day and so crosses the level and the band on known days, which is
 * where the expected dates come from.
 */
import { expect, test } from 'vitest'
import type { Threshold } from '../../data/predictions.ts'
import { dangerOf } from './danger.ts'

const day = (date: number, month = 6) => new Date(2026, month - 1, date)
/**
 * The course comes to 40 on 4 June, so this level dates a danger to that day.
 */
const level: Threshold = { type: 'threshold', value: 40 }
/**
 * Entered at 30 on 3 June and topped at 50 on 5 June; without a level, only the top counts as
 * certain.
 */
const band: Threshold = { type: 'border', from: 30, to: 50 }

/** Ten more each day from 1 June on. */
const course = (days: number) => Array.from({ length: days }, (_, i) => ({ date: day(i + 1), sum: (i + 1) * 10 }))

test.each([
  ['nothing is reckoned before the season', [level], 0, day(1, 4), { state: 'early' }],
  ['nothing has come yet', [level], 0, day(1), { state: 'unknown' }],
  ['far below', [level, band], 2, day(3), { state: 'calm', sum: 20, limit: 30 }],
  ['far below, but the station is silent', [level], 2, day(9), { state: 'silent', since: day(2) }],
  ['within the uncertain band', [level, band], 3, day(4), { state: 'possible', since: day(3) }],
  ['over the level', [level, band], 6, day(7), { state: 'danger', since: day(4) }],
  ['a model that knows only the band', [band], 4, day(5), { state: 'possible', since: day(3) }],
  ['above the whole band', [band], 6, day(7), { state: 'danger', since: day(5) }],
  ['a danger lasts though the station is silent', [level], 5, day(25), { state: 'danger', since: day(4) }],
  ['the season is over', [level], 5, day(1, 9), { state: 'overReached', since: day(4) }],
  ['the season went well', [level], 2, day(1, 9), { state: 'overCalm' }],
  ['no level to compare with', [], 5, day(6), { state: 'unlimited' }],
])('%s', (_, threshold, days, now, danger) => {
  expect(dangerOf({ startDate: day(1, 5), endDate: day(31, 8), threshold }, course(days), now)).toEqual(danger)
})
