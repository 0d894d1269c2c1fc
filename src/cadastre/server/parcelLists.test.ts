/*
 * Tests the lists of parcels by what a farm does with them: works them under its fields, leases
 * them, owns them or has them watched. Six parcels in a row are laid out once, and jana's records
 * give them different uses, while karel's farm starts empty. Later tests move and add fields and
 * leases without putting them back, so the filters have to be tested first.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../core/server/index.ts'
import { Fields } from '../../fields/data/fields.ts'
import { asUser, transact } from '../../platform/server.ts'
import { type Client, testServer, turnsDuring } from '../../platform/testing.ts'
import { RealEstates } from '../../rentals/data/realEstates.ts'
import { Rentals } from '../../rentals/data/rentals.ts'
import {
  type ListedPlat,
  noPlatsFilter,
  ParcelListsApi,
  type PlatsFilter,
  type WorkedPlat,
} from '../data/parcelLists.ts'
import { type Plat, SamplePlats } from '../data/plats.ts'
import { PlatUserData } from '../data/platUserData.ts'
import './index.ts'

const AREA = '643205'
/** A row of squares of land, one hectare each. */
const land = (from: number, to = from + 1) => {
  // At this latitude 0.00138 degrees of longitude and 0.0009 of latitude are both about 100 m.
  const [west, east, south, north] = [15.9 + from * 0.00138, 15.9 + to * 0.00138, 49.4, 49.4009]
  const ring = [
    [west, south],
    [east, south],
    [east, north],
    [west, north],
    [west, south],
  ]
  return { type: 'Polygon' as const, coordinates: [ring] }
}

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let karel: Client
let lease: string
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  karel = await server.person('karel@statek.cz')
  transact(() => {
    for (let i = 0; i < 6; i++)
      SamplePlats.insert({
        _id: `p${i}`,
        cuzk_id_2: `10${i}`,
        plat_code: `${i + 1}/1`,
        cadastral_area_code: AREA,
        area: 10_000,
        cadastral_area_name: 'Horní Lhota',
        land_type: '2',
        land_type_name: 'Orná půda',
        polygon: land(i),
      })
  })
  asUser(jana.userId, () =>
    transact(() => {
      // Leases and property name a parcel by its number and area, not by its _id: '1/1' is p0 and
      // '5/1' is p4.
      const on = (plat_code: string) => ({ plat_code, cadastral_community_code: AREA })
      // the second field's edge runs a little into the fourth parcel, which it doesn't use
      Fields.insert({ _id: 'dolní', name: 'Dolní', polygon: land(0, 2), size: 2, valid_from: new Date(2020, 0, 1) })
      // 3.05 ends about 5 m inside p3, a twentieth of its width.
      Fields.insert({ _id: 'horní', name: 'Horní', polygon: land(2, 3.05), size: 1, valid_from: new Date(2020, 0, 1) })
      // The spaces in '5 / 1' must not keep it from matching '5/1'.
      lease = Rentals.insert({ contract_number: '1', plats: [on('1/1'), on('5 / 1')] })
      // It ended in 2021, so p1 counts as worked without a lease.
      Rentals.insert({ contract_number: 'old', valid_to: new Date(2021, 0, 1), plats: [on('2/1')] })
      RealEstates.insert({
        name: 'Vlastní',
        type: 'land',
        legal_relationship: 'V',
        land_type: '2',
        area: 10_000,
        ...on('3/1'),
      })
      PlatUserData.insert({ plat_id: 'p5', check_plat_detail_changes: true, plat_detail_changes_date: new Date() })
    }),
  )
})
afterAll(() => server.close())

/**
 * All six parcels fit on one page, and sorted by number they run from p0 to p5, so the ids can be
 * compared as one string.
 */
const asked = { page: 1, itemsPerPage: 10, sortBy: ['plat_code'], sortDesc: [false] }
const listed = async (filter: Partial<PlatsFilter>, who = jana) => {
  const { items, count } = await who.call<{ items: ListedPlat[]; count: number }>('Cuzk_Plats_GetPlats', {
    ...asked,
    ...noPlatsFilter(),
    ...filter,
  })
  expect(count).toBe(items.length)
  return items.map(({ _id }) => _id).join(' ')
}

// The fields cover p0, p1 and p2. Without p0, which is leased, p1 and p2 remain, and without p2,
// which is owned, only p1. The lease also names p4, which no field covers.
test.each<[string, Partial<PlatsFilter>, string]>([
  ['all', {}, 'p0 p1 p2 p3 p4 p5'],
  ['a number as people type it', { search: '3/1' }, 'p2'],
  ['an area by part of its name', { search: 'horni lh' }, 'p0 p1 p2 p3 p4 p5'],
  ['nothing elsewhere', { cadastral_area: '643211' }, ''],
  ['under fields', { usedParcels: true }, 'p0 p1 p2'],
  ['worked without a lease that stands', { parcelsWithoutRentals: true }, 'p1 p2'],
  ['nor own', { parcelsWithoutRentals: true, withoutOwnRealEstates: true }, 'p1'],
  ['leased and not worked', { unUsedParcels: true }, 'p4'],
  ['own', { ownRealEstates: true }, 'p2'],
  ['watched', { checkChanges: true }, 'p5'],
])('%s', async (_, filter, ids) => expect(await listed(filter)).toBe(ids))

test('a lease names its parcels, and another farm sees nothing of it', async () => {
  expect(await listed({ rentals: [lease] })).toBe('p0 p4')
  // The parcels are the same for both farms. What karel can't reach is jana's lease, so its id
  // gives him nothing.
  expect(await listed({ rentals: [lease] }, karel)).toBe('')
  expect(await karel.call<Plat[]>('Cuzk_Plats_GetUsedPlats')).toEqual([])
})

test('a field that moves takes other parcels', async () => {
  // The parcels under this field were listed before, so an answer remembered from then would still
  // name p2 instead of p5.
  asUser(jana.userId, () => Fields.update('horní', { $set: { polygon: land(5) } }))
  const used = await jana.call<WorkedPlat[]>('Cuzk_Plats_GetUsedPlats')
  expect(used.map(({ _id, landAreas }) => [_id, landAreas.map(field => field._id)])).toEqual([
    ['p0', ['dolní']],
    ['p1', ['dolní']],
    ['p5', ['horní']],
  ])
})

test('others have their turn while many fields are laid over the parcels', async () => {
  asUser(jana.userId, () => {
    for (let i = 0; i < 100; i++) Fields.insert({ name: 'Díl', polygon: land(4), valid_from: new Date(2020, 0, 1) })
  })
  // Called in this process rather than through a client, so asUser() has to say who asks.
  const asking = () => ParcelListsApi.getUsedPlats.call()
  expect(await turnsDuring(() => asUser(jana.userId, asking))).toBeGreaterThan(20)
})

test('others have their turn while the parcels of many leases are looked up', async () => {
  asUser(karel.userId, () =>
    transact(() => {
      // They go to karel, so jana's lists stay as they were, and they name no parcels, so the
      // number of leases alone makes the work.
      for (let i = 0; i < 3000; i++) Rentals.insert({ contract_number: `${i}` })
    }),
  )
  const asking = () => ParcelListsApi.getPlatsWithoutRental.call()
  expect(await turnsDuring(() => asUser(karel.userId, asking))).toBeGreaterThan(10)
})

test('many parcels are watched at once, and what nobody has touched stays', async () => {
  const date = new Date(2027, 0, 1)
  const property_sheet = { active: true, date, period: 'monthly' }
  // p0 has no record yet and gets one, p5 has one that is changed, and 'unknown' is no parcel and
  // is left out. As plat_detail isn't mentioned, the watch that p5 already has must survive.
  await jana.call('Orvana_Cuzk_TrackPlats', { plat_ids: ['p0', 'p5', 'unknown'], property_sheet })
  const kept = PlatUserData.find({}, { sort: { plat_id: 1 } }).fetch()
  const watched = {
    check_property_sheet_changes: true,
    property_sheet_changes_date: date,
    property_sheet_agreed_by: jana.userId,
  }
  // The match also fixes the length, so a third record, such as one for 'unknown', would fail it.
  expect(kept).toMatchObject([
    { plat_id: 'p0', check_plat_detail_changes: false, ...watched },
    { plat_id: 'p5', check_plat_detail_changes: true, ...watched },
  ])
  // A watch that is switched on without a date is refused.
  const withoutDate = { plat_ids: ['p1'], plat_detail: { active: true, period: 'yearly' } }
  await expect(jana.call('Orvana_Cuzk_TrackPlats', withoutDate)).rejects.toBeTruthy()
})
