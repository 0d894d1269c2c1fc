import { Companies } from '../../../accounts/data/companies.ts'
import { Users } from '../../../accounts/data/users.ts'
import { Activities } from '../../../activities/data/activityRecords.ts'
import { addDays, dayOf, localInstant } from '../../../core/data/dates.ts'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { Units } from '../../../core/data/units.ts'
import { Machines } from '../../../machines/data/machineRecords.ts'
import { ownedWhere } from '../../../platform/data.ts'
import { asUser, sample, samplePerson, transact } from '../../../platform/server.ts'
import { takeFillings } from '../importing.ts'
import { devices, drivers, SAMPLE_ACCOUNT } from '../stations/sampleStations.ts'
import { askFor } from '../stations/stations.ts'
import { filledAfter, stationWork } from './past.ts'

/** Days since the field machines fill up there. */
const KNOWN = 120
const HALF_A_YEAR = 183
/** What was driven in the last days is looked through by nobody yet. */
const LATEST = 3

/** The machines that fill up at the station, and what each is known by there. One tractor is left to be paired. */
const known: { name: RegExp; device: { uk_device: string }; key?: string }[] = [
  { name: /Crystal 170$/, device: devices.crystal, key: devices.crystal.device_number_plate },
  { name: /Forterra/, device: devices.forterra },
  { name: /mlátička/, device: devices.combine, key: devices.combine.uk_device },
  { name: /Manitou/, device: devices.loader, key: devices.loader.device_evidence_number },
  { name: /Tatra/, device: devices.lorry, key: devices.lorry.device_number_plate },
  { name: /Yeti/, device: devices.car, key: devices.car.device_number_plate },
  // the many of a large farm
  ...Array.from({ length: 40 }, (_, i) => {
    const uk_device = `0004B${100 + i}`
    return {
      name: new RegExp(`č\\. ${i + 2}$`),
      device: { uk_device, device_name: `Traktor ${i + 2}` },
      key: uk_device,
    }
  }),
]

interface Errand {
  town: string
  metres: number
  from: string
  to: string
  /** Litres in 100 km that people have written down, until a station tells. */
  burns?: number
}
/** By days of the week. The car goes to town for spare parts and to the offices, the lorry for feed and with grain. */
const errandsOf: Readonly<Record<string, ReadonlyMap<number, Errand>>> = {
  car: new Map([
    [2, { town: 'Trutnov', metres: 46_000, from: '08:10', to: '10:40' }],
    [5, { town: 'Hradec Králové', metres: 108_000, from: '12:20', to: '15:50' }],
  ]),
  truck: new Map([
    [3, { town: 'Jičín', metres: 112_000, from: '06:30', to: '10:15', burns: 28 }],
    [4, { town: 'Pardubice', metres: 223_000, from: '06:10', to: '12:40', burns: 28 }],
  ]),
}

function drives(
  machine_id: string,
  driver_id: string | undefined,
  errands: ReadonlyMap<number, Errand>,
  now: Date,
): void {
  for (let day = addDays(now, -HALF_A_YEAR); day < addDays(now, -1); day = addDays(day, 1)) {
    const errand = errands.get(day.getDay())
    if (!errand) continue
    const [from_date, to_date] = [localInstant(dayOf(day), errand.from), localInstant(dayOf(day), errand.to)]
    Activities.direct.insert({
      activity_type: ActivityType.TRANSPORT,
      machine_id,
      ...(driver_id && { driver_id }),
      done: true,
      year: from_date.getFullYear(),
      from_date,
      to_date,
      closed: to_date,
      duration: to_date.getTime() - from_date.getTime(),
      from_location: { name: 'Horní Lhota' },
      to_location: { name: errand.town },
      distance: errand.metres,
      ...(errand.burns && { fuel: { consumed: errand.burns, unit: Units.L_KM.value } }),
    })
  }
}

async function fill(farmer: string, driver: string): Promise<void> {
  const now = new Date()
  const companyId = Users.findOne(farmer)!.companyId!
  Companies.update(companyId, {
    $set: {
      'profile.integrations.fuelomat': { enabled: true, id_partner: SAMPLE_ACCOUNT },
      'profile.refueling_settings.merge_transactions_threshold': 120,
    },
  })
  Users.update(driver, { $set: { 'profile.refueling_user_pairing_key': drivers.driver.uk_driver } })

  const company = Companies.findOne(companyId)!
  await askFor(company, 'fuelomat')
  const machines = Machines.find(ownedWhere()).fetch()
  const [since, until] = [addDays(now, -KNOWN), addDays(now, -LATEST)]
  transact(() => {
    const fillings = known.flatMap(({ name, device, key }) => {
      const machine = machines.find(each => name.test(each.name ?? ''))
      if (!machine) return []
      const errands = errandsOf[machine.type ?? '']
      // the lorry has a driver of its own, whom no record needs to name
      if (errands) drives(machine._id, machine.type === 'car' ? farmer : undefined, errands, now)
      const filled = filledAfter(stationWork(machine._id, since, until), device, driver)
      if (key) Machines.update(machine._id, { $set: { refueling_machine_pairing_key: key } })
      return filled
    })
    takeFillings(company, 'fuelomat', fillings)
  })
}

sample('refueling', ['accounts', 'machines', 'activities'], () => {
  const [farmer, driver] = [samplePerson('farmer'), samplePerson('driver')]
  return asUser(farmer, () => fill(farmer, driver))
})
