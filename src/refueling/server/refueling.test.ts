import { afterAll, beforeAll, expect, test } from 'vitest'
import { Companies, type Company } from '../../accounts/data/companies.ts'
import '../../accounts/server/index.ts'
import { Activities } from '../../activities/data/activities.ts'
import { round } from '../../core/data/numbers.ts'
import { Machines } from '../../machines/data/machines.ts'
import { Users } from '../../platform/data.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { Refueling } from '../data/refueling.ts'
import { type Delivered, takeFillings } from './importing.ts'
import './index.ts'
import { spreadFuel } from './spreading.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client, karel: Client
let company: Company
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  karel = await server.person('karel@statek.cz')
  company = Companies.findOne(Users.findOne(jana.userId)!.companyId)!
})
afterAll(() => server.close())

const HOUR = 3_600_000
const at = (hours: number) => new Date(Date.UTC(2026, 4, 1) + hours * HOUR)
const filling = (id: string | number, hours: number, litres: number, more: object = {}): Delivered => ({
  filling: {
    ...{ id_trans: String(id), uk_device: 'chip-1', trans_date: at(hours), trans_quantity: litres },
    ...{ product_name: 'Motorová nafta', trans_price_unit_tax: 36, trans_price_total_tax: 36 * litres },
    ...more,
  },
})
const take = (...delivered: Delivered[]) => takeFillings(company, 'fuelomat', delivered)
const machine = (key?: string, more: object = {}) =>
  asUser(jana.userId, () => Machines.insert({ name: 'Zetor', refueling_machine_pairing_key: key, ...more } as never))
function work(machine_id: string, ends: number, hectares: number, more: object = {}) {
  const land_areas = hectares ? [{ land_area_id: 'f1', covered_area: hectares }] : []
  const own = { activity_type: 'tilling', done: true, machine_id, from_date: at(ends - 1), to_date: at(ends) }
  return asUser(jana.userId, () => Activities.insert({ ...own, land_areas, ...more } as never))
}
const fuelOf = (id: string) => Activities.findOne(id)?.fuel?.consumed ?? undefined
const errorOf = (id: string | number) =>
  Refueling.findOne({ company_id: company._id, id_trans: String(id) })?.fuel_distribution_error ?? undefined

test('diesel goes into the work since the last filling, and out of it again', async () => {
  const zetor = machine('chip-1')
  const typed = { fuel: { consumed: 12, unit: 'l/ha' } }
  const works = [
    work(zetor, 10, 2, typed),
    work(zetor, 20, 1),
    work(zetor, 21, 0, { activity_type: 'transport', distance: 9000 }),
  ]
  const ownTank = work(zetor, 22, 5, { fuel: { consumed: 7, unit: 'l', store_item_id: 'tank' } })
  const fuel = () => [...works, ownTank].map(fuelOf)
  take(filling('a', 0, 80), filling('b', 30, 100), filling('c', 30.5, 30, { product_name: 'AdBlue' }))
  expect(fuel()).toEqual([66.67, 33.33, undefined, 7])
  expect(['a', 'b', 'c'].map(errorOf)).toEqual(['first_transaction', undefined, 'not_diesel'])
  // the same once more, one that comes late, and one that was never made
  expect(take(filling('b', 30, 100))).toEqual({ added: 0, changed: 0, same: 1 })
  take(filling('late', 15, 40))
  expect(fuel()).toEqual([40, 100, undefined, 7])
  take({ ...filling('late', 15, 40), cancelled: true })
  expect(fuel()).toEqual([66.67, 33.33, undefined, 7])

  // what somebody types since stays, and the others share the rest
  Activities.update(works[0], { $set: { 'fuel.consumed': 80 } })
  expect(fuel()).toEqual([80, 20, undefined, 7])
  Activities.update(works[0], { $set: { 'fuel.consumed': 66.67 } })

  // without its key the machine has filled up nothing, and its work says again what it said
  Machines.update(zetor, { $set: { refueling_machine_pairing_key: '' } })
  expect(fuel()).toEqual([12, undefined, undefined, 7])
  expect(Activities.findOne(works[0])).toMatchObject({ fuel: { unit: 'l/ha' } })
  expect(errorOf('b')).toBe('missing_machine')

  await expect(karel.call('Orvana_Refueling_ResetMachineRefueling', { machine_id: zetor })).rejects.toMatchObject({
    error: 404,
  })
  expect(await karel.call('Orvana_Refueling_FilterRefueling', { filter: {} })).toEqual([])
})

/** Numbers that come out the same each time. */
function dice(seed: number) {
  let state = seed
  return (sides: number) => {
    state = (state * 48271) % 2147483647
    return state % sides
  }
}

test.each([1, 2, 3, 4, 5, 6, 7, 8])(
  'whatever happens in whatever order, no litre is lost or doubled (%i)',
  async seed => {
    const roll = dice(seed * 7919)
    const keys = [`x${seed}`, `y${seed}`]
    const machines = [machine(keys[0]), machine(keys[1]), machine(undefined, { type: 'car' })]
    const works = Array.from({ length: 24 }, () =>
      work(machines[roll(3)]!, 1 + roll(400), roll(4), {
        distance: roll(5) * 1000,
        fuel: { consumed: roll(50), unit: 'l' },
      }),
    )
    const first = new Map(works.map(id => [id, fuelOf(id)]))
    const fill = (id: number) =>
      filling(`${seed}-${id}`, roll(400), 1 + roll(900) / 7, {
        uk_device: keys[roll(2)],
        ...(roll(5) === 0 && { product_name: 'Natural 95' }),
      })
    const steps = [
      () => take(fill(roll(14))),
      () => take(fill(roll(14)), fill(14 + roll(5))),
      () => take({ ...fill(roll(14)), cancelled: true }),
      () => jana.call('Orvana_Refueling_ResetMachineRefueling', { machine_id: machines[roll(3)] }),
      () => jana.call('Orvana_Refueling_ProcessCompanyRefueling'),
      () => Machines.update(machines[roll(3)], { $set: { refueling_machine_pairing_key: [...keys, ''][roll(3)] } }),
      () =>
        Companies.update(company._id, {
          $set: { 'profile.refueling_settings': { merge_transactions_threshold: [null, 600, 6000][roll(3)] } },
        }),
      () => Activities.update(works[roll(24)], { $set: { machine_id: machines[roll(3)] } }),
      () => {
        const ends = 1 + roll(400)
        Activities.update(works[roll(24)], { $set: { from_date: at(ends - 1), to_date: at(ends) } })
      },
      () => Activities.update(works[roll(24)], { $set: { archived: roll(2) ? new Date() : null } }),
    ]
    for (let step = 0; step < 40; step++) {
      await steps[roll(steps.length)]!()
      const carried = new Set<string>()
      for (const { activities, merged_trans_quantity, trans_quantity } of Refueling.find({
        id_trans: { $startsWith: `${seed}-` },
      }).fetch()) {
        const shares = (activities ?? []).filter(({ litres }) => litres !== undefined)
        if (!shares.length) continue
        shares.forEach(({ _id }) => carried.add(_id))
        const sum = shares.reduce((litres, { _id }) => litres + fuelOf(_id)!, 0)
        expect(round(sum, 2)).toBe(round(merged_trans_quantity ?? trans_quantity, 2))
      }
      for (const id of works) if (!carried.has(id)) expect(fuelOf(id)).toBe(first.get(id))
      // what is shared step by step is what would be shared at once
      const before = works.map(fuelOf)
      machines.forEach(id => spreadFuel(id))
      expect(works.map(fuelOf)).toEqual(before)
    }
    for (const id of machines) Machines.update(id, { $set: { refueling_machine_pairing_key: null } })
    expect(works.map(fuelOf)).toEqual([...first.values()])
  },
)
