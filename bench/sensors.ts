// A month of a station's raw readings as the server answers them, against the same rows read by SQL and packed by hand.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import '../src/accounts/server/index.ts'
import '../src/sensors/server/index.ts'
import { Users } from '../src/accounts/data/users.ts'
import { encode } from '../src/platform/link/wire.ts'
import { asUser } from '../src/platform/server.ts'
import { testServer } from '../src/platform/testing.ts'
import { MqttRecordsApi } from '../src/sensors/data/measurements.ts'
import { Sensors } from '../src/sensors/data/sensors.ts'
import { Raw } from '../src/sensors/server/records.ts'
import { stations } from '../src/sensors/server/sample/stations.ts'

/**
 * Stores readings of five stations well beyond the month on both sides, then gets one station's
 * month in two ways: through the API as the farmer, and by a prepared statement on the same
 * database file. Both results are encoded for the wire and timed in alternation. The medians of
 * the later rounds give the ratio that decides the exit code.
 */
const MOST = 1.5
const [STATIONS, MINUTE] = [5, 60_000]
const EVERY = 10 * MINUTE
/**
 * Months count from 0, so 4 is May. The last millisecond of the 31st belongs to the range, as
 * BETWEEN includes both ends.
 */
const month = [new Date(2026, 4, 1), new Date(2026, 4, 31, 23, 59, 59, 999)] as const

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const server = await testServer(folder)
const farmer = await server.person('jana@farma.cz')
const company_id = [Users.findOne(farmer.userId)!.companyId!]
const station = stations[0]!
const address = (i: number) => `${station.address}-${i}`
for (let i = 0; i < STATIONS; i++) {
  Sensors.insert({
    name: `Stanice ${i}`,
    address: address(i),
    type: station.type,
    user_id: [farmer.userId!],
    company_id,
  })
  // half a year before and after, so that the month has to be found
  for (let time = month[0].getTime() - 180 * 24 * 60 * MINUTE; time < month[1].getTime() + 1e10; time += EVERY)
    void Raw.add(address(i), time, station.measure(time))
}

/**
 * Asks for one station of the five, so the other stations' rows must be passed over. The spread
 * makes a mutable copy of the readonly pair.
 */
const answered = () => asUser(farmer.userId, () => MqttRecordsApi.getDeltas.call({ [address(2)]: [[...month]] }))
// whatever waits is written now
await answered()
/**
 * A second connection to the server's file, read only, so that measuring can't change the data.
 */
const database = new DatabaseSync(join(folder, 'series.db'), { readOnly: true })
const rows = database.prepare(
  `SELECT time, reading FROM sensorRecords
   WHERE source = (SELECT id FROM sources WHERE name = ?) AND time BETWEEN ? AND ? ORDER BY time`,
)
/**
 * Each reading is stored as JSON text, so it has to be parsed and its properties spread into the
 * row, beside the id and date made from the time.
 */
function byHand() {
  const found = rows.all(address(2), month[0].getTime(), month[1].getTime())
  return found.map(({ time, reading }) => ({
    _id: `${time as number}`,
    addr: address(2),
    date: new Date(time as number),
    ...(JSON.parse(reading as string) as object),
  }))
}

/** As they go to the browser, each in turn, so that both meet the same machine. */
const times: [ours: number, hand: number][] = []
let size = 0
for (let round = 0; round < 60; round++) {
  const began = performance.now()
  size = encode(await answered()).length
  const between = performance.now()
  encode(byHand())
  times.push([between - began, performance.now() - between])
}
/**
 * Drops the first 20 of the 60 rounds as warm-up and takes index 20 of the 40 sorted rest, the
 * upper of the two middle values.
 */
const median = (side: 0 | 1) =>
  times
    .slice(20)
    .map(time => time[side])
    .sort((one, other) => one - other)[20]!
const [ours, hand] = [median(0), median(1)]
console.log(`${byHand().length} readings, ${Math.round(size / 1024)} KB`)
console.log(`by hand     ${hand.toFixed(1)} ms`)
console.log(`the server  ${ours.toFixed(1)} ms (${(ours / hand).toFixed(2)} times, at most ${MOST})`)

database.close()
await server.close()
rmSync(folder, { recursive: true, force: true })
process.exitCode = ours / hand <= MOST ? 0 : 1
