import { addDays, dayOf, daysBetween, localInstant } from '../../../core/data/dates.ts'
import { round } from '../../../core/data/numbers.ts'
import { getsSamples } from '../../../platform/server.ts'
import type { Delivered } from '../importing.ts'
import type { StationSystem, Stations } from './stations.ts'

/** What the sample farm is called at the sample stations. Any other farm is told that nothing connects it yet. */
export const SAMPLE_ACCOUNT = 'UKAZKA'

export const DIESEL = { uk_product: '10', product_name: 'Motorová nafta' }
const ADBLUE = { uk_product: '31', product_name: 'AdBlue' }
const prices = new Map([
  [DIESEL, 34.9],
  [ADBLUE, 17.5],
])
const PUMP = { uk_merchant: '4', merchant_name: 'Čerpací stanice Horní Lhota' }
const TOWN = { uk_merchant: '7', merchant_name: 'Čerpací stanice Trutnov' }

/** Chips and cards that the stations have given out to the sample farm. */
export const devices = {
  crystal: { uk_device: '0004A1F0', device_name: 'Crystal 170', device_number_plate: '2J4 1093' },
  forterra: { uk_device: '0004A1F1', device_name: 'Traktor 135', device_number_plate: '2J1 5520' },
  combine: { uk_device: '0004A1F2', device_name: 'Mlátička', device_evidence_number: '30' },
  loader: { uk_device: '0004A1F3', device_name: 'Manipulátor', device_evidence_number: '41' },
  lorry: { uk_device: '0004A1F4', device_name: 'Tatra', device_number_plate: '3J2 8814' },
  car: { uk_device: '0004A1F5', device_name: 'Osobní auto', device_number_plate: '4J7 3302' },
  canister: { uk_device: '0004A1FF', device_name: 'Kanystr dílna', device_description: 'Karta visí v dílně' },
}
export const drivers = {
  farmer: { uk_driver: '700101', driver_evidence_number: '1001', driver_name: 'Novotná J.' },
  driver: { uk_driver: '700102', driver_evidence_number: '1002', driver_name: 'Dvořák T.' },
  helper: { uk_driver: '700190', driver_name: 'Brigádník' },
}

interface Sold {
  device: { uk_device: string }
  driver?: { uk_driver: string } | undefined
  litres: number
  product?: typeof DIESEL
  merchant?: typeof PUMP
}

/** A filling as a station bills it, with a tax of 21 %. */
export function sale(trans_date: Date, { device, driver, litres, product = DIESEL, merchant = PUMP }: Sold): Delivered {
  const taxed = prices.get(product)!
  const bare = taxed / 1.21
  return {
    filling: {
      id_trans: `${device.uk_device}-${trans_date.getTime() / 60_000}`,
      trans_date,
      trans_quantity: litres,
      trans_price_unit: round(bare, 2),
      trans_price_unit_tax: taxed,
      trans_price_total: round(bare * litres, 2),
      trans_price_total_tax: round(taxed * litres, 2),
      ...device,
      ...driver,
      ...product,
      ...merchant,
    },
  }
}

/** What the farm fills up whatever grows: every so many days, beginning with which. */
const habits: (Sold & { every: number; first: number; at: string; cancelled?: boolean })[] = [
  { every: 14, first: 2, at: '07:40', device: devices.car, driver: drivers.farmer, litres: 21.34, merchant: TOWN },
  // and a canister for the saw, at one go
  { every: 28, first: 2, at: '07:46', device: devices.car, driver: drivers.farmer, litres: 5, merchant: TOWN },
  { every: 14, first: 5, at: '05:50', device: devices.lorry, driver: drivers.driver, litres: 187.6 },
  { every: 28, first: 5, at: '05:58', device: devices.lorry, driver: drivers.driver, litres: 28.5, product: ADBLUE },
  { every: 21, first: 9, at: '06:15', device: devices.loader, driver: drivers.driver, litres: 92.18 },
  // the nozzle was taken out and hung up again
  { every: 42, first: 9, at: '06:11', device: devices.loader, driver: drivers.driver, litres: 0 },
  { every: 14, first: 13, at: '13:25', device: devices.canister, driver: drivers.helper, litres: 20 },
  // paid twice, and taken back
  { every: 56, first: 13, at: '13:26', device: devices.canister, driver: drivers.helper, litres: 20, cancelled: true },
]

/** Stations settle their accounts before they tell of them. */
const SETTLING = 3
const BEGINNING = new Date(2020, 0, 1)

function soldSince(since: Date, now: Date): Delivered[] {
  const sold: Delivered[] = []
  const last = addDays(now, -SETTLING)
  for (let day = since; day <= last; day = addDays(day, 1)) {
    const number = daysBetween(BEGINNING, day)
    for (const { every, first, at, cancelled, ...what } of habits)
      if (number % every === first) sold.push({ ...sale(localInstant(dayOf(day), at), what), cancelled })
  }
  return sold
}

/** Sells to the sample farm alone: nobody else's books may get what was never filled up. */
export function sampleStations(system: StationSystem): Stations<{ id_partner?: string; branch_id?: string }> {
  return {
    async fillings({ id_partner, branch_id }, since) {
      if ((id_partner ?? branch_id) !== SAMPLE_ACCOUNT || !getsSamples())
        throw new Error(`${system} isn't reached from here: only the sample farm is answered`)
      return soldSince(since, new Date())
    },
  }
}
