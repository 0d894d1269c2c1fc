/*
 * Fills the sample farm with implements, machines, trackers and identification devices, all
 * written in the farmer's name, and gives a neighbour one machine of his own. The persons are
 * looked up by role, which is why the sample names the accounts as its prerequisite. Implements go
 * in before machines, because the first machine refers to a stored implement by its id.
 */
import { Users } from '../../../accounts/data/users.ts'
import { addDays, dayOf, utcMidnight } from '../../../core/data/dates.ts'
import { asUser, sample, samplePerson, settings } from '../../../platform/server.ts'
import { toUtcTime } from '../../../widgets/data/clock.ts'
import { IdDevices } from '../../data/bluetooth.ts'
import { MImplements } from '../../data/implementRecords.ts'
import { Machines } from '../../data/machineRecords.ts'
import { TrackerDevices } from '../../data/trackerDevices.ts'
import { TrackersAssignments } from '../../data/trackersAssignments.ts'
import { DRIVERS_FOB } from './chips.ts'
import { implementsOfFarm, machinesOfFarm, tractorsOfLargeFarm } from './park.ts'

/**
 * The end is earlier than the start, so the span runs past midnight; the days 0 to 6 cover the
 * whole week.
 */
const everyNight = (created: Date) => ({
  from: toUtcTime('22:00', created),
  to: toUtcTime('05:00', created),
  days: [0, 1, 2, 3, 4, 5, 6],
  created,
})

sample('machines', ['accounts'], () => {
  // In 2026, for example, created becomes 1 January 2024, so the current year is the third season.
  const now = new Date()
  // the farm's records go back three seasons
  const created = new Date(now.getFullYear() - 2, 0, 1)
  const [farmer, driver] = [samplePerson('farmer'), samplePerson('driver')]

  asUser(farmer, () => {
    implementsOfFarm.forEach((implement, order) => {
      MImplements.insert({ ...implement, order, created })
      if (implement.tracker_id) IdDevices.insert(IdDevices.createNew(farmer, implement.tracker_id, 'implement'))
    })
    // Can be found only after the loop above has inserted it; the name in the park list has to
    // keep this beginning.
    const fixed = MImplements.findOne({ name: { $startsWith: 'Podmítač' } })
    const park = settings.sampleSize === 'large' ? [...machinesOfFarm, ...tractorsOfLargeFarm] : machinesOfFarm
    park.forEach(({ due, ...machine }, order) => {
      // Compared with undefined, so that 0 would still mean today; -12 gives a date twelve days
      // past.
      const inspection_due_date = due === undefined ? undefined : utcMidnight(dayOf(addDays(now, due)))
      const { tracker_id } = machine
      if (tracker_id) {
        TrackerDevices.insert({ tracker_id, created, ready_to_ship: true })
        TrackersAssignments.insert({ tracker_id, owner_id: farmer, from: created, created })
      }
      // The machine is spread last, so its own fuel_cons replaces the empty list, while one
      // without any keeps it.
      Machines.insert({
        fuel_cons: [],
        m_implements: [],
        order,
        created,
        inspection_due_date,
        ...(order === 0 && { default_implement_id: fixed?._id, default_implement_type: 'soft' }),
        // a farmer who leaves his key fob at home is known all the same
        ...(order === 1 && { default_driver_id: farmer, default_driver_type: 'soft' }),
        ...(tracker_id && { tracker_history: [{ tracker_id, from: created }] }),
        // it stands outside, where anybody could take it
        ...(machine.outdoor_parking && { guard: { active: true, items: [everyNight(now)] } }),
        ...machine,
      })
    })
    // The same fob goes into the profile and the device record, and the two must agree.
    Users.update(driver, { $set: { 'profile.trackerId': DRIVERS_FOB } })
    IdDevices.insert(IdDevices.createNew(driver, DRIVERS_FOB, 'user'))
  })

  asUser(samplePerson('neighbour'), () => {
    Machines.insert({ name: 'Zetor 7745', registration: '1J3 0071', fuel_cons: [], m_implements: [], created })
  })
})
