/*
 * Sets up a farm for tests, with its administrator and a neighbour, and hands out short functions
 * that take in fillings, add machines and finished work, and read back what came of them. Fillings
 * and work are both placed by hours from midnight UTC on 1 May 2026, so they share one time line.
 */
import { Companies, type Company } from '../../accounts/data/companies.ts'
import { Activities } from '../../activities/data/activities.ts'
import { Machines } from '../../machines/data/machines.ts'
import { Users } from '../../platform/data.ts'
import { asUser } from '../../platform/server.ts'
import { testServer } from '../../platform/testing.ts'
import { Refueling } from '../data/refueling.ts'
import { type Delivered, takeFillings } from './importing.ts'
import './index.ts'

const HOUR = 3_600_000
/** So many hours after the first of May. */
export const at = (hours: number) => new Date(Date.UTC(2026, 4, 1) + hours * HOUR)

/**
 * The total follows from 36 a litre, so 10 litres cost 360; a field in `more` replaces the one set
 * here.
 */
export const filling = (id: string | number, hours: number, litres: number, more: object = {}): Delivered => ({
  filling: {
    id_trans: String(id),
    uk_device: 'chip-1',
    trans_date: at(hours),
    trans_quantity: litres,
    product_name: 'Motorová nafta',
    trans_price_unit_tax: 36,
    trans_price_total_tax: 36 * litres,
    ...more,
  },
})

/** A farm that fills up at stations, and its neighbour. */
export async function fillingFarm() {
  const server = await testServer()
  const jana = await server.person('jana@farma.cz')
  const karel = await server.person('karel@statek.cz')
  const company_id = Users.findOne(jana.userId)!.companyId!
  const company = (): Company => Companies.findOne(company_id)!
  return {
    server,
    jana,
    karel,
    company,
    // Looks the farm up at each call, so a threshold set with `mergeWithin` is seen by the next
    // delivery.
    take: (...delivered: Delivered[]) => takeFillings(company(), 'fuelomat', delivered),
    machine: (key?: string, more: object = {}): string =>
      asUser(jana.userId, () => Machines.insert({ name: 'Zetor', refueling_machine_pairing_key: key, ...more })),
    // The work takes the hour before `ends`: 10 gives 09:00 to 10:00 UTC on the first day. With 0
    // hectares it has no land area at all.
    work(machine_id: string, ends: number, hectares: number, more: object = {}): string {
      const land_areas = hectares ? [{ land_area_id: 'f1', covered_area: hectares }] : []
      const own = { activity_type: 'tilling', done: true, machine_id, from_date: at(ends - 1), to_date: at(ends) }
      return asUser(jana.userId, () => Activities.insert({ ...own, closed: at(ends), land_areas, ...more }))
    },
    mergeWithin: (minutes: number | null) =>
      Companies.update(company_id, { $set: { 'profile.refueling_settings.merge_transactions_threshold': minutes } }),
    told: (id: string | number) => Refueling.findOne({ company_id, id_trans: String(id) }),
  }
}
export type FillingFarm = Awaited<ReturnType<typeof fillingFarm>>

/**
 * Undefined for a missing activity, one without fuel and a consumption of null alike; 0 stays 0.
 */
export const fuelOf = (id: string): number | undefined => Activities.findOne(id)?.fuel?.consumed ?? undefined
