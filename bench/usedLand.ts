// Which of 10,000 parcels lie under 500 fields, against reading the parcels and intersecting those alone that meet; and the same again after one
// field has changed.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Polygon } from 'geojson'
import { Plats } from '../src/cadastre/data/plats.ts'
import { usedParcels } from '../src/cadastre/server/usedLand.ts'
import { oturf } from '../src/core/data/geometry/index.ts'
import { settled, transact } from '../src/platform/server.ts'
import { testServer } from '../src/platform/testing.ts'

/**
 * Stores 10,000 parcels in a grid, lays 500 fields over them in memory and times the search for
 * the parcels in use. The measure for it is the bare work: reading all parcels and intersecting
 * the pairs known to meet, which are found beforehand and outside the timing. Then one field is
 * changed 21 times to see what a repeated search costs. The exit code is 0 only if both ratios
 * hold.
 */
const [SIDE, FIELDS] = [100, 500]
/** After a change only one field is looked at anew, but what lies under all of them is put together again. */
const [MOST_OF_INTERSECTING, MOST_OF_FIRST] = [2, 0.05]
const [WEST, SOUTH, STEP] = [15.9, 49.4, 0.001]

/** A square of land with a crooked edge, as land has it. */
function land(x: number, y: number, size: number): Polygon {
  const corner = (dx: number, dy: number) => [WEST + (x + dx) * STEP, SOUTH + (y + dy) * STEP]
  // Every second point of the southern edge is moved 0.02 of a step north, so the boundary isn't a
  // plain rectangle.
  const edge = Array.from({ length: 12 }, (_, i) => corner((i / 12) * size, i % 2 ? 0.02 : 0))
  return { type: 'Polygon', coordinates: [[...edge, corner(size, 0), corner(size, size), corner(0, size), edge[0]!]] }
}

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const server = await testServer(folder)
transact(() => {
  for (let i = 0; i < SIDE ** 2; i++) {
    // A size of 0.98 leaves a gap between neighbours. Parcel 205 lies in column 5, row 2.
    const polygon = land(i % SIDE, Math.floor(i / SIDE), 0.98)
    Plats.insert({
      cuzk_id_2: String(i),
      plat_code: String(i),
      cadastral_area_code: '643205',
      cadastral_area_name: 'Lhota',
      land_type: '2',
      land_type_name: 'Orná půda',
      area: oturf.area(polygon),
      polygon,
    })
  }
})
await new Promise<void>(settled)
/**
 * Twenty rows of 25 fields cover the grid. A field runs from 0.3 to 3.2 steps within its place, so
 * it reaches four parcels each way, 16 in all, which makes 8,000 pairs.
 */
const fields = Array.from({ length: FIELDS }, (_, i) => ({
  _id: `field-${i}`,
  polygon: land((i % 25) * 4 + 0.3, Math.floor(i / 25) * 5 + 0.3, 2.9),
}))

const took = async (work: () => unknown) => {
  const start = performance.now()
  await work()
  return performance.now() - start
}

const readAll = () => Plats.find({}).frozen()
const parcels = readAll()
const meeting = fields.flatMap(({ polygon }) => {
  const [west, south] = polygon.coordinates[0]![0] as [number, number]
  // Compares south-western corners as a cheap choice before the costly intersection. Parcels that
  // meet a field start from 0.3 steps before its corner to 2.7 after it, well within 4.
  const near = ([x, y]: number[]) => Math.abs(x! - west) < 4 * STEP && Math.abs(y! - south) < 4 * STEP
  return parcels
    .filter(plat => near(plat.polygon.coordinates[0]![0]!) && oturf.intersect(plat.polygon, polygon))
    .map(plat => [plat.polygon, polygon] as const)
})
const intersect = () => meeting.forEach(([parcel, field]) => oturf.area(oturf.intersect(parcel, field)))
// An untimed run first, so that compiling doesn't weigh on the bare work.
intersect()
let [bare, first] = [Infinity, Infinity]
for (let i = 0; i < 3; i++) {
  bare = Math.min(bare, (await took(readAll)) + (await took(intersect)))
  // nobody has looked at these yet
  for (const field of fields) field._id = `${i}-${field._id}`
  // The ids are new in each round, field-7 becoming 0-field-7 and then 1-0-field-7, so no result
  // kept under an id can serve.
  first = Math.min(first, await took(() => usedParcels(fields)))
}
const times: number[] = []
for (let size = 0; size < 21; size++) {
  // Only the first field gets another polygon, under the same id. Its size grows from 1 to 2
  // steps, different each time, so no round repeats a shape already seen.
  const changed = fields.map((field, i) => (i ? field : { ...field, polygon: land(0.4, 0.4, 1 + size / 20) }))
  times.push(await took(() => usedParcels(changed)))
}
/**
 * The eleventh of 21 sorted times is the median.
 */
const again = times.sort((one, other) => one - other)[10]!

const ms = (time: number) => `${time.toFixed(1)} ms`
console.log(`${meeting.length} pairs of a parcel and a field`)
console.log(`reading, intersecting    ${ms(bare)}`)
console.log(
  `parcels in use           ${ms(first)} (${(first / bare).toFixed(2)} times, at most ${MOST_OF_INTERSECTING})`,
)
console.log(`after one field changed  ${ms(again)} (${(again / first).toFixed(3)} of that, at most ${MOST_OF_FIRST})`)

await server.close()
rmSync(folder, { recursive: true, force: true })
process.exitCode = first / bare <= MOST_OF_INTERSECTING && again / first <= MOST_OF_FIRST ? 0 : 1
