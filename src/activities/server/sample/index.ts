/*
 * Fills a sample farm with works, as its farmer and in one transaction. Jobs from jobsSince become
 * drafts in record(), and fieldWork gives them a crew, times, a machine and, for a harvest, a
 * lorry's drive. It yields them one by one, so the caller chooses how they are stored: keepEarlier
 * inserts old seasons directly, while save submits the last years as a user would. Work with
 * animals and two plans for the coming days follow.
 */
import { addDays } from '../../../core/data/dates.ts'
import { round } from '../../../core/data/numbers.ts'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { Units } from '../../../core/data/units.ts'
import { Fields } from '../../../fields/data/fieldRecords.ts'
import { MImplements } from '../../../machines/data/implementRecords.ts'
import { Machines } from '../../../machines/data/machineRecords.ts'
import { ownedWhere } from '../../../platform/data.ts'
import { asUser, sample, samplePerson, settings, transact } from '../../../platform/server.ts'
import { ActivitiesApi, type ActivityDraft } from '../../data/activities.ts'
import { type Crew, workHours } from './calendar.ts'
import { animalWork } from './animals.ts'
import { firstAutumn, keepEarlier } from './earlierSeasons.ts'
import { chance, type Job, jobsSince } from './jobs.ts'
import type { Pass } from './seasons.ts'

/** What the farm has to work with, by the names that tell what a thing is for. */
function machinePark() {
  // The order by name decides which tractor a crew gets, so it must not be left to the database.
  const machines = Machines.find(ownedWhere(), { sort: { name: 1 } }).fetch()
  const implementsOf = MImplements.find(ownedWhere(), { sort: { name: 1 } }).fetch()
  const tractors = machines.filter(machine => machine.type === 'tractor')
  return {
    // A machine whose name fits the pass comes first; otherwise the crews share out the tractors
    // by their number. With three tractors, crew 3 gets the first again. On a farm without
    // tractors the result is undefined.
    machineFor: ({ machine: called }: Pass, crew: number) =>
      (called && machines.find(machine => called.test(machine.name))) ?? tractors[crew % tractors.length],
    implementFor: ({ implement: called }: Pass) => called && implementsOf.find(({ name }) => called.test(name ?? '')),
    lorry: machines.find(machine => machine.type === 'truck'),
  }
}

/** The work as somebody would have written it down in the evening. */
function record({ pass, field, crop, day }: Job, width: number): ActivityDraft {
  const { type, fuel, inputs, yields, hired, tilling } = pass
  const hectares = round(field.size ?? 0, 2)
  // The key has the field and the year but not the day, so passes over a field in one year ask for
  // the same chance. A chance of 0.5 gives a factor of 1, and leaves the yield as the pass has it.
  const good = 0.85 + 0.3 * chance(`${field.name} ${day.getFullYear()}`)
  return {
    activity_type: type,
    application_type: hired ? 'S' : 'V',
    done: true,
    year: day.getFullYear(),
    land_areas: [{ land_area_id: field._id, covered_area: hectares, full_area: hectares }],
    // seed in units is counted, not weighed
    inputs: inputs?.map(input =>
      input.dose_unit === Units.VJ.value ? { ...input, dose: round((input.dose ?? 0) * hectares, 1) } : input,
    ),
    ...(tilling && { activity_data: { tilling_type: tilling } }),
    ...(yields && {
      activity_data: {
        yield: round(yields * good, 2),
        yield_unit: Units.T_HA.value,
        product_name: crop,
        store_item_id: hired ? '-1' : '0',
        ...(!hired && {
          product_quality: { moisture: round(12.5 + 3 * chance(`moisture ${field.name} ${day.getTime()}`), 1) },
        }),
      },
    }),
    ...(fuel && { fuel: { consumed: fuel, unit: Units.L_HA.value, store_item_id: '0' } }),
    // there, up and down the field, and back
    distance: Math.round((hectares * 10_000) / width) + 3_000,
    ...(type === ActivityType.SPRAYING && {
      drift_reduction: 'TRYSKA_50',
      water: { amount: 250, unit: Units.L_HA.value },
    }),
  }
}

/** Grain is carried to the granary while the combine goes on. */
function transport({ field }: Job, from_date: Date, trips: number): ActivityDraft {
  // A trip takes 45 minutes, there and back: three trips make 135 minutes.
  const to_date = new Date(from_date.getTime() + trips * 45 * 60_000)
  return {
    activity_type: ActivityType.TRANSPORT,
    done: true,
    year: from_date.getFullYear(),
    from_date,
    to_date,
    closed: to_date,
    from_location: { name: field.name },
    to_location: { name: 'Sýpka' },
    distance: trips * 2 * Math.round(1_500 + 3_000 * chance(`way ${field.name}`)),
    fuel: { consumed: 28, unit: Units.L_KM.value, store_item_id: '0' },
  }
}

/**
 * Goes the way of a work that a user submits, unlike the direct inserts of keepEarlier.
 */
const save = (activity: ActivityDraft): void => void ActivitiesApi.submitActivity.here(activity)

interface People {
  farmer: string
  driver: string
}

/** All that was done on the farm's fields between these days. */
function* fieldWork(begin: Date, end: Date, { farmer, driver }: People): Generator<ActivityDraft> {
  const { machineFor, implementFor, lorry } = machinePark()
  const jobs = jobsSince(begin, end)
  // a larger farm has more people, whom the records need not name
  const people = new Set(jobs.map(job => job.field._id)).size / 20
  // One crew for every 20 fields with a job, but at least two: 45 fields make three crews. The
  // first has the driver, the second the farmer, and any further ones work without a name.
  const crews = Array.from({ length: Math.max(2, Math.ceil(people)) }, (_, i): Crew => ({
    driver_id: [driver, farmer][i],
    free: begin,
  }))
  // nobody has looked through the latest yet
  const lookedThrough = addDays(new Date(), -30)

  for (const job of jobs) {
    const { pass, field, day } = job
    const implement = implementFor(pass)
    const activity = record(job, implement?.width || 5)
    // The crew that is free first takes the job, and of two that are free at once the earlier in
    // the list. Hired work gets a crew of its own that is thrown away, so it keeps none of the
    // farm's people busy.
    const crew = pass.hired ? { driver_id: undefined, free: day } : crews.reduce((a, b) => (b.free < a.free ? b : a))
    // The pace is in hectares an hour: 12 ha at a pace of 3 take 4 hours. This call also moves
    // crew.free on, which the choice for the next job goes by.
    const times = workHours(crew, day, (field.size ?? 0) / pass.pace)
    // A job that would end too late is skipped without ending the loop, since a later one of
    // another crew may still fit.
    if (times.to_date > end) continue
    // Hired work has a price in place of machine, driver and implement: 10 ha cost 29,000 if
    // something is harvested and 3,800 otherwise.
    yield {
      ...activity,
      ...times,
      closed: times.to_date,
      ...(!pass.hired && { machine_id: machineFor(pass, crews.indexOf(crew))?._id, driver_id: crew.driver_id }),
      ...(implement && !pass.hired && { implements: [implement._id] }),
      ...(pass.hired && { price: Math.round((field.size ?? 0) * (pass.yields ? 2_900 : 380)), price_vat: 21 }),
      user_confirmed: times.to_date < lookedThrough,
    }
    // The yield is per hectare: 6 t on 10 ha make 60 t, which at 14 t a load are five trips.
    // Without a yield this is 0, and no drive is recorded.
    const tonnes = (activity.activity_data?.yield ?? 0) * (field.size ?? 0)
    const drive = transport(job, times.from_date, Math.ceil(tonnes / 14))
    // The lorry starts together with the harvest, so somebody else must drive it: the farmer if
    // the driver is on the combine, otherwise the driver.
    if (tonnes && !pass.hired && lorry && drive.to_date! < end)
      yield { ...drive, machine_id: lorry._id, driver_id: crew.driver_id === driver ? farmer : driver }
  }
}

function fill(people: People): void {
  const now = new Date()
  // From 1 January two years ago works are submitted. The earlier seasons of a large farm end at
  // that same moment, so no work is made twice.
  const begin = new Date(now.getFullYear() - 2, 0, 1)
  if (settings.sampleSize === 'large') keepEarlier(fieldWork(firstAutumn(now), begin, people))
  for (const activity of fieldWork(begin, now, people)) save(activity)
  for (const activity of animalWork(begin, now)) save(activity)

  // the next things to do
  const due = addDays(now, 5)
  // May find none; the plans then have no machine.
  const tractor = Machines.findOne(ownedWhere({ type: 'tractor' }), { sort: { name: 1 } })
  const arable = ownedWhere({ archived: null, 'land_area.KULTURA': 'R' })
  // The two largest arable fields get a plan that is due in five days. It is not done and has an
  // assignee instead of a driver.
  for (const field of Fields.find(arable, { sort: { size: -1 }, limit: 2 }).fetch())
    save({
      activity_type: ActivityType.TILLING,
      activity_data: { tilling_type: 10 },
      done: false,
      deadline: due,
      from_date: due,
      to_date: due,
      assignees: [people.driver],
      machine_id: tractor?._id,
      note: 'Až oschne',
      land_areas: [{ land_area_id: field._id, covered_area: round(field.size ?? 0, 2) }],
    })
}

// Fields, machines and implements are read while this runs, so they have to be there first. asUser
// stands outside the transaction, so all of it is looked up and submitted as the farmer's.
sample('activities', ['accounts', 'registers', 'fields', 'machines', 'stores'], () => {
  const people = { farmer: samplePerson('farmer'), driver: samplePerson('driver') }
  // one transaction: thousands of them would each wait for the disk
  asUser(people.farmer, () => transact(() => fill(people)))
})
