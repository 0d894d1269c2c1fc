import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../eagri/server/index.ts'
import { EagriLandAreas } from '../../eagri/data/landBlockRecords.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { currentUser } from '../../accounts/data/users.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { Activities, ActivityFilters } from '../data/activities.ts'
import { ActivitiesManager } from './statistics.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let driver: Client

const HOUR = 3_600_000
const ago = (days: number, time = '08:00:00') => {
  const day = new Date(Date.now() - days * 24 * HOUR)
  const [hours, minutes, seconds] = time.split(':').map(Number) as [number, number, number]
  return new Date(day.getFullYear(), day.getMonth(), day.getDate(), hours, minutes, seconds)
}
const on = (land_area_id: string, covered_area: number) => ({ land_area_id, covered_area, full_area: 20 })

beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  const { companyId } = await jana.call<{ companyId: string }>('Orvana_User_Me')
  const own = ['activities.view', 'activities.owner.view']
  driver = await server.person('driver@farma.cz', { companyId, roles: { [companyId]: own } })
  const karel = await server.person('karel@statek.cz')

  asUser(karel.userId, () =>
    Activities.insert({ activity_type: 'tilling', from_date: ago(3), to_date: ago(3, '09:00:00'), machine_id: 'M' }),
  )
  asUser(jana.userId, () => {
    const valid_from = new Date(2020, 0, 1)
    const now = { ZKOD: '1', CTVEREC: '650-1110' }
    const blocks = [
      { ...now, VYMERA: '10', PLATNOSTOD: '2015-01-01', PLATNOSTDO: null },
      { ...now, VYMERA: '99', PLATNOSTOD: '2010-01-01', PLATNOSTDO: '2014-12-31' },
    ]
    EagriLandAreas.insert({ land_area: { ...now, VYMERA: '99' }, land_area_hist: blocks })
    Fields.insert({ _id: 'A', user_id: jana.userId, valid_from, size: 30, land_area: { ...now, VYMERA: '99' } })
    Fields.insert({ _id: 'B', user_id: jana.userId, valid_from, size: 5 })
    FieldCrops.insert({ land_area_id: 'B', crop_id: '417', crop_name: 'Hrách', valid_from })

    const tilling = { activity_type: 'tilling', machine_id: 'M', implements: ['plough', 'roller'], distance: 4000 }
    Activities.insert({
      ...tilling,
      from_date: ago(3, '08:00:40'),
      to_date: ago(3, '08:30:10'),
      user_confirmed: true,
      land_areas: [on('A', 12), on('B', 3), { land_area_id: 'a field that is gone', covered_area: 1 }],
    })
    Activities.insert({ ...tilling, from_date: ago(2), to_date: ago(2, '10:00:00'), driver_id: driver.userId })
    Activities.insert({ ...tilling, is_not_confirmed: true, from_date: ago(2), to_date: ago(2, '10:00:00') })
    Activities.insert({ ...tilling, archived: new Date(), from_date: ago(2), to_date: ago(2, '10:00:00') })
    // what is still to be done is no work yet
    const plan = { done: false, planned: true, land_areas: [on('A', 20)] }
    Activities.insert({ ...tilling, ...plan, from_date: ago(1), to_date: ago(1, '10:00:00') })
    Activities.insert({ ...tilling, from_date: ago(400), to_date: ago(400, '10:00:00') })
  })
})
afterAll(() => server.close())

const confirmed = { activityConfirmed: ActivityFilters.CONFIRMED }
const sums = (duration: number, coveredArea: number, distance: number, userConfirmed: number) => [
  { _id: 'tilling', duration, coveredArea, distance, userConfirmed, userNotConfirmed: duration - userConfirmed },
]

test.each([
  ['the last year', confirmed, sums(2.5 * HOUR, 16, 8000, HOUR / 2)],
  [
    'a month, until the year 9999',
    { ...confirmed, from: ago(30), to: new Date('9999-12-31T23:59:59.999Z') },
    sums(2.5 * HOUR, 16, 8000, HOUR / 2),
  ],
  ['fields with peas', { ...confirmed, activityCropNames: ['Hrách'] }, sums(HOUR / 2, 16, 4000, HOUR / 2)],
  ['a crop that nobody grows', { activityCropNames: ['Len'] }, []],
])('sums of %s', async (_, filter, expected) => {
  expect(await jana.call('Kelmora_Activities_GetStatistics', filter)).toEqual(expected)
})

test('a list of what was done to a crop holds the same works as its sums', async () => {
  const peas = { ...confirmed, activityCropNames: ['Hrách'] }
  const { ids, totalItems } = await jana.call<{ ids: string[]; totalItems: number }>('Orvana_Activities_GetPage', peas)
  expect([ids.length, totalItems]).toEqual([1, 1])
  await jana.follow('Orvana_Activities_ListFiltered', peas)
  expect(jana.all('Kelmora.Activities')).toMatchObject([{ _id: ids[0], user_confirmed: true }])
})

test('a driver sees the sums of his own work', async () => {
  expect(await driver.call('Kelmora_Activities_GetStatistics', confirmed)).toEqual(sums(2 * HOUR, 0, 4000, 0))
})

const work = {
  totalDuration: 2.5 * HOUR,
  totalDistance: 8000,
  totalCoveredArea: 16,
  totalFullArea: 41, // where a work has noted nothing else, what was worked
  totalCroppedCoveredArea: 13, // 10 ha of A, as its soil block had no more that day
}
const base = { confirmed: ActivityFilters.CONFIRMED, dateFrom: ago(30) }

test('a machine counts each work once, and its drives also where they were turned down', async () => {
  const _id = { machine_id: 'M', activity_type: 'tilling' }
  expect(await jana.call('Orvana_Activities_GetStatisticsForMachines', base)).toEqual([{ _id, ...work }])
  expect(await jana.call('Orvana_Activities_GetDistanceStatisticsForMachines', base)).toEqual([
    { _id, totalDistance: 12_000 },
  ])
})

test('an implement counts the whole work', async () => {
  const rows = await asUser(jana.userId, () => ActivitiesManager.getStatisticsForImplements(base, currentUser()!))
  expect(rows).toEqual(['plough', 'roller'].map(id => ({ _id: { implements: id, activity_type: 'tilling' }, ...work })))
})
