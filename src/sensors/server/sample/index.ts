import { Users } from '../../../accounts/data/users.ts'
import { addDays } from '../../../core/data/dates.ts'
import { asUser, atStart, sample, samplePerson, schedule, settings } from '../../../platform/server.ts'
import { Alerts } from '../../data/alerts.ts'
import { Sensors } from '../../data/sensors.ts'
import { type Message, noteNewest, receive } from '../receive.ts'
import { condenseAgain, condenseAll, newest, Raw } from '../records.ts'
import { fillPredictions } from './predictions.ts'
import { round } from './sky.ts'
import { isSilent, type Station, stations } from './stations.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const YEAR = 365 * 24 * HOUR
/** So long ago they reported each quarter of an hour; before that once an hour. */
const FINE_DAYS = 14

/** Two seasons: this year's, and the one before. */
function firstDay({ since }: Station): number {
  const now = new Date()
  return (
    since ? new Date(now.getFullYear(), now.getMonth() - since, 1) : new Date(now.getFullYear() - 1, 2, 1)
  ).getTime()
}

/** All that a station has to say from one moment to another. */
function* messages(station: Station, from: number, to: number): Generator<Message> {
  const fine = Math.floor(addDays(new Date(), -FINE_DAYS).getTime() / HOUR) * HOUR
  const everyAt = (time: number) => (time < fine ? HOUR : 15 * MINUTE)
  for (let time = Math.ceil(from / everyAt(from)) * everyAt(from); time <= to; time += everyAt(time))
    if (!isSilent(station, time)) yield messageAt(station, time, everyAt(time))
}

function messageAt(station: Station, time: number, every: number): Message {
  const { address, battery } = station
  const { data, rain, orig, ...measured } = station.measure(time)
  // a device on the mains tells its period in minutes, others the number that stands for it
  const period = battery ? (every === HOUR ? 6 : 4) : every / MINUTE
  const batt = battery && round(battery.full - (battery.loss * (time - firstDay(station))) / YEAR, 2)
  return {
    address,
    date: new Date(time),
    ...measured,
    data: { ...data, period, ...(batt && { batt }) },
    // who received it matters for the newest ones alone
    ...(orig && every < HOUR && { orig }),
    ...(rain && { rain: { volumeMm: round((rain.volumeMm * every) / HOUR, 2) } }),
  }
}

async function fill(farmer: string): Promise<void> {
  const company = Users.findOne(farmer)!.companyId!
  const now = Date.now()
  for (const station of stations) {
    const { address, name, type, sensors, location, battery } = station
    const first = firstDay(station)
    for (const { address: _, date, ...measured } of messages(station, first, now))
      void Raw.add(address, date.getTime(), measured)
    await condenseAll(address, first, now)
    const _id = Sensors.insert({
      address,
      name,
      type,
      sensors,
      location,
      user_id: [farmer],
      company_id: [company],
      settings: { battery: !!battery, ...(battery && { max_voltage: battery.full }) },
    })
    noteNewest(Sensors.findOne(_id)!)
  }
  const near = Sensors.findOne({ address: stations[0]!.address })!
  Alerts.insert({
    sensor_id: near._id,
    data_type: 'temp1',
    name: 'Mráz',
    is_active: true,
    send_email: true,
    soft_min: 2,
    hard_min: -2,
    soft_max: 32,
    hard_max: 36,
  })
  fillPredictions()
}

sample('sensors', ['accounts'], () => {
  const farmer = samplePerson('farmer')
  return asUser(farmer, () => fill(farmer))
})

/** What was measured while nobody listened comes first, then each message in its time. */
async function report(): Promise<void> {
  for (const station of stations) {
    const last = newest(station.address)
    if (!last) continue
    const late = [...messages(station, last.date.getTime() + 1, Date.now())]
    for (const { address, date, ...measured } of late.slice(0, -1)) void Raw.add(address, date.getTime(), measured)
    if (late.length > 1) condenseAgain(station.address, last.date.getTime(), Date.now())
    if (late.length) await receive(late.at(-1)!)
  }
}

if (settings.sampleFarm)
  atStart(async () => {
    await report()
    fillPredictions()
    setInterval(() => void report().catch(console.error), MINUTE).unref()
    schedule('10 1 * * *', () => fillPredictions())
  })
