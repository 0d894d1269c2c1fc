import { afterAll, beforeAll, expect, test } from 'vitest'
import { matcher } from '../../platform/data.ts'
import { closeData, openPlatform } from '../../platform/server.ts'
import { genFilterQuery } from './filterQuery.ts'
import type { ActivityFilter } from './schemas/filters.ts'
import { ActivityFilters as F } from './tables/activityFilters.ts'

// a farm's own types are looked up
beforeAll(() => openPlatform())
afterAll(() => closeData())

const minutes = (count: number) => count * 60_000
const works: Record<string, object> = {
  spraying: { activity_type: 'spraying', done: true, machine_id: 'Zetor', driver_id: 'Jana', duration: minutes(10) },
  sowing: {
    activity_type: 'planting',
    land_areas: [{ land_area_id: 'A' }],
    implements: ['seeder'],
    covered_area: 4,
    coworkers: ['Eva'],
  },
  grazing: { activity_type: 'pasturing', custom_attributes: { a1: 'x' }, duration: minutes(61), user_confirmed: false },
  drive: { activity_type: 'transport', private_track: true, driver_id: 'Petr', distance: 900 },
  proposal: { activity_type: 'scout_undecided', is_not_confirmed: true, proposed_by_scout: true },
  archived: { activity_type: 'spraying', archived: new Date(), land_areas: [{ land_area_id: 'A' }] },
  plan: { activity_type: 'tilling', deadline: new Date(), done: false, assignees: ['Petr'] },
  'done plan': { activity_type: 'tilling', deadline: new Date(), done: true, from_date: new Date(2026, 4, 1) },
}

test.each<[string, ActivityFilter, string]>([
  ['nothing asked for', {}, 'spraying sowing grazing proposal plan, done plan'],
  ['drives too', { showTransportsFilter: true }, 'spraying sowing grazing drive proposal plan, done plan'],
  ['drives alone, whatever type', { activityType: 'spraying', showTransportsFilter: F.ONLY_TRANSPORTS }, 'drive'],
  ['one type', { activityType: 'spraying' }, 'spraying'],
  ['all types, as pickers say it', { activityType: '-1', activityGroup: F.GROUP.ALL, activityFields: ['A'] }, 'sowing'],
  ['no type among others', { activityType: ['planting', F.WITHOUT_ACTIVITY_TYPE] }, 'proposal'],
  ['from GPS', { activityFilter: F.AUTO }, 'proposal'],
  [
    'confirmed, entered by hand',
    { activityFilter: F.MANUAL, activityConfirmed: F.CONFIRMED },
    'spraying sowing grazing plan, done plan',
  ],
  ['not confirmed', { activityConfirmed: F.NOT_CONFIRMED }, 'proposal'],
  ['the archive', { activityArchived: F.ARCHIVED }, 'archived'],
  ['private drives', { privateTrack: F.PRIVATE_TRACK, showTransportsFilter: true }, 'drive'],
  ['no field at all', { activityFields: [] }, ''],
  ['a machine or none', { machines: ['Zetor', F.WITHOUT_MACHINE], activityDriver: 'Jana' }, 'spraying'],
  ['another machine', { machines: ['Fendt'] }, ''],
  ['an implement', { aggregations: ['seeder', 'plough'] }, 'sowing'],
  [
    'a driver or none',
    { activityDriver: ['Petr', F.WITHOUT_DRIVER], showTransportsFilter: F.ONLY_TRANSPORTS },
    'drive',
  ],
  ['work that somebody had a part in', { activityPeople: ['Petr', 'Eva'], showTransportsFilter: true }, 'sowing drive'],
  ['nobody in particular', { activityAssigned: [], activityType: 'tilling' }, 'plan, done plan'],
  ['one who has a task', { activityAssigned: 'Petr' }, 'plan'],
  ['plans', { activityPlanned: F.PLAN.PLANNED }, 'plan, done plan'],
  ['plans that wait', { activityPlanned: F.PLAN.NOT_DONE }, 'plan'],
  ['what was never planned', { activityPlanned: F.PLAN.ALL_NOT_PLANNED }, 'spraying'],
  ['10 minutes to an hour', { activityDurationLo: minutes(10), activityDurationHi: minutes(60) }, 'spraying'],
  ['a distance', { activityDistanceHi: 1000, showTransportsFilter: true }, 'drive'],
  ['hectares', { activityCoveredAreaLo: 3.9 }, 'sowing'],
  ['a period', { from: new Date(2026, 3, 1), to: new Date(2026, 4, 1) }, 'done plan'],
  ['an attribute', { customAttributes: { a1: ['x', 'y'], a2: [], a3: null } }, 'grazing'],
  ['animals', { activityGroup: F.GROUP.ANIMALS }, 'grazing'],
  ['plant work among the types', { activityGroup: F.GROUP.PLANTS, activityType: ['pasturing', 'planting'] }, 'sowing'],
])('%s', (_, filter, expected) => {
  const matches = matcher(genFilterQuery(filter))
  const found = Object.entries(works).filter(([_id, work]) => matches({ _id, ...work }))
  expect(
    found
      .map(([name]) => name)
      .join(' ')
      .replace('plan done plan', 'plan, done plan'),
  ).toBe(expected)
})

test.each<[string, object, string]>([
  ['the first', {}, 'Jana Petr'],
  ['another one who was put in the place of the first', { driver_id: 'Eva' }, 'Eva Petr'],
])('merged work is found by all who drove: %s', (_, changes, found) => {
  const shifts = ['Jana', 'Petr'].map(driver_id => ({ driver_id }))
  const work = { _id: 'a', driver_id: 'Jana', activity_type: 'tilling', shifts, ...changes }
  const finds = (activityDriver: string) => matcher(genFilterQuery({ activityDriver }))(work)
  expect(['Eva', 'Jana', 'Petr'].filter(finds).join(' ')).toBe(found)
})

test('merged work of two days took as long as somebody was at it', () => {
  const work = { _id: 'a', activity_type: 'tilling', duration: minutes(52 * 60), time_worked: minutes(8 * 60) }
  const upTo = (hours: number) => matcher(genFilterQuery({ activityDurationHi: minutes(hours * 60) }))(work)
  expect([7, 10].filter(upTo)).toEqual([10])
})
