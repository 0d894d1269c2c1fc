import { mayManagePeople } from '../../accounts/data/colleagues.ts'
import { currentUser, getMachinesFromRoles } from '../../accounts/data/users.ts'
import { isRefuelingEnabled } from '../../accounts/data/companies.ts'
import { endOfDay, startOfDay } from '../../core/data/dates.ts'
import {
  as,
  collection,
  type DocumentOf,
  flag,
  latinise,
  list,
  method,
  record,
  type Selector,
  text,
} from '../../platform/data.ts'
import { DISTRIBUTION_ERROR, DISTRIBUTION_METHOD, PROVIDER, RefuelingSchema, STATUS } from './schemas/refueling.ts'

const names = () => list(text().max(1000)).max(1000).optional()
const RefuelingFilter = record({
  /** Days, "2026-05-15". */
  dateFrom: text().max(10).optional(),
  dateTo: text().max(10).optional(),
  machines: names(),
  machines_types: names(),
  drivers: names(),
  fuel_stations: names(),
  fuel_types: names(),
  show_only_paired: flag().optional(),
  refueling_machine_pairing_key: text().max(200).optional(),
})
export type RefuelingFilter = Partial<ReturnType<typeof RefuelingFilter.clean>>

/** A machine's next filling closes the work since one of these. */
export const closesWork: Selector = {
  fuel_distribution_error: {
    $in: [null, DISTRIBUTION_ERROR.FIRST_TRANSACTION, DISTRIBUTION_ERROR.MISSING_ACTIVITIES],
  },
}
export const PLACES = ['uk_device', 'device_number_plate', 'device_evidence_number'] as const
const ofDevice = (key: string | undefined): Selector => (key ? { $or: PLACES.map(place => ({ [place]: key })) } : {})
const among = (path: string, chosen: readonly string[] | null | undefined): Selector =>
  chosen?.length ? { [path]: { $in: [...chosen] } } : {}

/** Those chosen, of those that the caller may see. Work without a machine is null among them. */
function seenMachines(chosen: readonly string[] | null | undefined): Selector {
  const allowed = getMachinesFromRoles(currentUser())
  if (!allowed.length) return among('machine._id', chosen)
  return { 'machine._id': { $in: chosen?.length ? allowed.filter(id => id && chosen.includes(id)) : allowed } }
}

/** Diesel is one fuel, whatever each station calls it: who asks for it by one of its names is given all of it. */
function ofProducts(
  chosen: readonly string[] | null | undefined,
): (filling: { product_name?: string | undefined }) => boolean {
  const [names, withDiesel] = [new Set(chosen), !!chosen?.some(isDiesel)]
  return ({ product_name: name }) => !names.size || names.has(name ?? '') || (withDiesel && isDiesel(name))
}

/** What the farm's machines have filled up at connected stations. Only the server writes it. */
export const Refueling = Object.assign(
  collection('Orvana.Refueling', RefuelingSchema, {
    grows: true,
    indexes: ['company_id,trans_date', 'company_id,id_trans', 'machine._id,trans_date'],
    finders: {
      /** Newest first, without what the stations' systems sent. */
      filterRefueling({ company_id, filter }: { company_id: string; filter: RefuelingFilter }) {
        const { dateFrom, dateTo } = filter
        const days = {
          ...(dateFrom && { $gte: startOfDay(new Date(dateFrom)) }),
          ...(dateTo && { $lte: endOfDay(new Date(dateTo)) }),
        }
        const conditions: Selector[] = [
          { company_id },
          Object.keys(days).length ? { trans_date: days } : {},
          ofDevice(filter.refueling_machine_pairing_key ?? undefined),
          seenMachines(filter.machines),
          among('machine.type', filter.machines_types),
          among('driver_name', filter.drivers),
          among('merchant_name', filter.fuel_stations),
          filter.show_only_paired ? { status: STATUS.PAIRED, ...closesWork } : {},
        ]
        const options = { sort: { trans_date: -1 }, fields: { parsed_value: 0, raw_data: 0 } } as const
        return this.find({ $and: conditions }, options).fetch().filter(ofProducts(filter.fuel_types))
      },
      /** Each name of the company's fillings once; of one device where its key is given. */
      namesOf(
        path: 'driver_name' | 'merchant_name' | 'product_name',
        { company_id, refueling_machine_pairing_key }: KeyAsked,
      ) {
        const found = this.distinct(path, { $and: [{ company_id }, ofDevice(refueling_machine_pairing_key)] })
        return found.filter((name): name is string => !!name)
      },
      getDrivers(asked: KeyAsked) {
        return this.namesOf('driver_name', asked).sort()
      },
      getFuelStations(asked: KeyAsked) {
        return this.namesOf('merchant_name', asked).sort()
      },
      getFuelTypes(asked: KeyAsked) {
        return this.namesOf('product_name', asked)
      },
      getPairingKeys({ company_id }: { company_id: string }): PairingKeys {
        const keys = PLACES.map(place => [place, this.distinct(place, { company_id }).filter(Boolean)])
        return Object.fromEntries(keys) as PairingKeys
      },
    },
  }),
  { STATUS, DISTRIBUTION_ERROR, DISTRIBUTION_METHOD, PROVIDER, isRefuelingEnabled },
)
export type Refuelling = DocumentOf<typeof Refueling>

interface KeyAsked {
  company_id: string
  refueling_machine_pairing_key?: string | undefined
}
export type PairingKeys = Record<(typeof PLACES)[number], string[]>

/** Stations call it "Nafta", "Motorová nafta" or "Diesel". */
export const isDiesel = (product: string | null | undefined): boolean =>
  /\b(nafta|diesel)\b/.test(latinise(product ?? ''))

const KeyMove = record({
  from: text(),
  to: text(),
  key: text().max(100),
  before: record({ from: text().optional(), to: text().optional() }),
})

const seeing = { may: 'machines.view', on: 'reader' } as const
const pairing = { may: 'machines.edit', on: 'server' } as const

export const RefuelingApi = {
  filterRefueling: method('Orvana_Refueling_FilterRefueling', {
    args: [record({ filter: RefuelingFilter })],
    clean: true,
    ...seeing,
    gives: as<Refuelling[]>(),
  }),
  getDrivers: method('Orvana_Refueling_GetDrivers', {
    args: [record({}).optional()],
    ...seeing,
    gives: as<string[]>(),
  }),
  getFuelStations: method('Orvana_Refueling_GetFuelStations', {
    args: [record({}).optional()],
    ...seeing,
    gives: as<string[]>(),
  }),
  getFuelTypes: method('Orvana_Refueling_GetFuelTypes', {
    args: [record({}).optional()],
    ...seeing,
    gives: as<string[]>(),
  }),
  /** The name of diesel at the farm's stations; none before it has filled up any. */
  getDieselName: method('Orvana_Refueling_GetDieselName', { args: [], ...seeing, gives: as<string | undefined>() }),
  /** Machines of which stations have told fillings lately: nobody has to write down their litres. */
  getFilledUp: method('Orvana_Refueling_GetFilledUp', {
    args: [],
    may: 'signedIn',
    on: 'reader',
    gives: as<string[]>(),
  }),
  getPairingKeys: method('Orvana_Refueling_GetPairingKeys', { args: [], ...seeing, gives: as<PairingKeys>() }),

  /** Takes the key from one machine and gives another one its own, both or neither; `before` says what they had. */
  moveKey: method('Orvana_Refueling_MoveKey', { args: [KeyMove], ...pairing }),
  /** The same with the keys of people. */
  moveUserKey: method('Orvana_Refueling_MoveUserKey', { args: [KeyMove], may: mayManagePeople, on: 'server' }),
  /** Takes the fillings away from a machine or a person, until they are paired by their keys again. */
  resetMachineRefueling: method('Orvana_Refueling_ResetMachineRefueling', {
    args: [record({ machine_id: text() })],
    ...pairing,
  }),
  resetUserRefueling: method('Orvana_Refueling_ResetUserRefueling', {
    args: [record({ user_id: text() })],
    ...pairing,
  }),
  /** Pairs by the keys that are stored now, and answers once the work has its litres. */
  processCompanyRefueling: method('Orvana_Refueling_ProcessCompanyRefueling', { args: [], ...pairing }),
  processUserRefueling: method('Orvana_Refueling_ProcessUserRefueling', {
    args: [record({ user_id: text() })],
    ...pairing,
  }),
}
