// A farm of 5,000 fields with ten seasons of crops: the first page of its filtered list against the bare database query,
// and what it takes to send all outlines.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import type { Polygon } from 'geojson'
import '../src/accounts/server/index.ts'
import '../src/fields/server/index.ts'
import { FieldCrops } from '../src/fields/data/fieldCrops.ts'
import { type Field, Fields } from '../src/fields/data/fields.ts'
import { fieldLists } from '../src/fields/server/fieldLists.ts'
import { settled, transact } from '../src/platform/server.ts'
import { testServer } from '../src/platform/testing.ts'

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const server = await testServer(folder)
const farmer = await server.person('jana@farma.cz')
const { companyId } = await farmer.call<{ companyId: string }>('Orvana_User_Me')
const owner = { user_id: farmer.userId!, company_id: companyId }

/**
 * Each outline has this many corners, and the ring built from them holds one position more.
 */
const corners = 60
function outline(i: number): Polygon {
  // The fields stand in a grid of 71 columns: field 72 is in column 1 of row 1, at 15.004 east and
  // 49.003 north. An outline is 0.003 by 0.002 degrees and the grid's steps are 0.004 by 0.003, so
  // neighbours never touch.
  const [east, north] = [15 + (i % 71) * 0.004, 49 + Math.floor(i / 71) * 0.003]
  const ring = Array.from({ length: corners }, (_, c) => {
    const angle = (c / corners) * 2 * Math.PI
    return [east + 0.0015 * Math.cos(angle), north + 0.001 * Math.sin(angle)]
  })
  // GeoJSON wants a ring to end at the position it began with, so the first corner is repeated.
  return { type: 'Polygon', coordinates: [[...ring, ring[0]!]] }
}

const cultures = ['R', 'T', 'V', 'U']
transact(() => {
  for (let i = 0; i < 5000; i++) {
    // What the questions below find hangs on these remainders. Village 600004 has the fields with
    // i % 20 = 4; for them i % 4 is 0, so all 250 are arable land.
    const land_area = {
      IDDPB: String(9_000_000 + i),
      ZKOD: `${i % 97}0${i % 13}`,
      CTVEREC: `650-${1100 + (i % 40)}`,
      KULTURA: cultures[i % 4]!,
      district: { KUKOD: String(600_000 + (i % 20)), KUNAZEV: `Lhota ${i % 20}`, KUNAZEV_na: `Lhota ${i % 20}` },
      UZIVATEL: { IC: '12345679', OBCHODNIJMENO: 'Farma Lhota', OBCHODNIJMENO_na: 'Farma Lhota' },
      ZAKLADNI: Array.from({ length: 12 }, (_, k) => ({ KOD: `KOD${k}`, HODNOTAINT: k, PLATNOSTOD: '2015-01-01' })),
    }
    // Sizes run from 0.5 to 40.49 and begin anew at field 4000, so fields 0 and 4000 are equally
    // large. Fields get no valid_to, which is why the condition by hand has to accept its absence.
    const field = { name: `Lán ${i}`, size: 0.5 + (i % 4000) / 100, polygon: outline(i), land_area }
    const land_area_id = Fields.insert({ ...field, ...owner, valid_from: new Date(2015, 0, 1), created: new Date() })
    for (let season = 0; season < 10; season++) {
      // The crop moves on by one each season. 2025 is season 8, so crop 7 then grows where i % 30
      // is 29: on 166 fields.
      const crop_id = String((i + season) % 30)
      const [valid_from, valid_to] = [new Date(2017 + season, 0, 1), new Date(2017 + season, 11, 31)]
      const crop = { land_area_id, crop_id, crop_name: `Plodina ${crop_id}`, valid_from, valid_to }
      FieldCrops.insert({ ...crop, ...owner, created: new Date() })
    }
  }
})

await new Promise<void>(settled)
/**
 * A second connection to the server's own file, opened after the inserts have settled, so both
 * ways are asked about the same documents.
 */
const byHand = new DatabaseSync(join(folder, 'orvana.db'))
/**
 * The first of June, as months count from zero; it lies within exactly one season of each field.
 */
const day = new Date(2025, 5, 1)
// written as the store's indexes are, so that both ways may use them
const at = (path: string) =>
  `json_extract(doc, '$.${path
    .split('.')
    .map(step => `"${step}"`)
    .join('.')}')`
/**
 * The brackets are needed: AND binds more tightly than OR, and without them the conditions that
 * follow would hold for the company's half alone.
 */
const mine = `(${at('user_id')} = '${owner.user_id}' OR ${at('company_id')} = '${owner.company_id}')`
/**
 * Dates lie in the documents as milliseconds under $date, hence the plus sign that turns the day
 * into a number. A missing valid_to is read as NULL and means no end.
 */
const valid = `${at('valid_from.$date')} <= ${+day} AND (${at('valid_to.$date')} IS NULL OR ${at('valid_to.$date')} >= ${+day})`
const alive = `${at('archived.$date')} IS NULL`
/**
 * Left open at its end, so that a question can add a condition on the crop before it closes the
 * bracket around it.
 */
const grown = `SELECT ${at('land_area_id')} FROM "Orvana.FieldCrops" WHERE ${mine} AND ${alive} AND ${valid}`

/**
 * Each question comes twice: as filters for the program's list and as SQL that is added to the
 * common conditions. Both must mean the same, or the comparison of counts below throws. The typed
 * name finds fields 12, 120 to 129 and 1200 to 1299, 111 in all; LIKE takes the capital L for a
 * small one.
 */
const questions = {
  'valid fields': [{}, ''],
  'arable land of a village': [
    { cultures: ['R'], cadastral_area: '600004' },
    `AND ${at('land_area.KULTURA')} = 'R' AND ${at('land_area.district.KUKOD')} = '600004'`,
  ],
  'fields with a crop': [{ search_crop_id: '7' }, `AND id IN (${grown} AND ${at('crop_id')} = '7')`],
  'a typed name': [
    { search: 'lán 12' },
    `AND (id IN (${grown} AND lower(${at('crop_name')}) LIKE '%lán 12%') OR ${['name', 'land_area.ZKOD', 'land_area.CTVEREC', 'land_area.district.KUNAZEV_na', 'land_area.UZIVATEL.OBCHODNIJMENO_na', 'land_area.UZIVATEL.IC'].map(path => `${at(path)} LIKE '%lán 12%'`).join(' OR ')})`,
  ],
} as const

/**
 * Sorts the given array itself and takes the upper of two middle values: of ten times the sixth.
 */
const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1]!
const timed = async (work: () => unknown) => {
  const begun = performance.now()
  await work()
  return performance.now() - begun
}

let slow = false
for (const [name, [filters, condition]] of Object.entries(questions)) {
  const where = `FROM "Orvana.Fields" WHERE ${mine} AND ${alive} AND ${valid} ${condition}`
  // Prepared outside the timed function, so the time by hand covers running the statements and
  // parsing, not preparing them.
  const page = byHand.prepare(`SELECT doc ${where} ORDER BY ${at('size')} DESC LIMIT 6`)
  const all = byHand.prepare(`SELECT count(*) AS count ${where}`)
  const hand = () => ({
    fields: page.all().map(row => JSON.parse(row.doc as string) as Field),
    allCount: Number(all.get()!.count),
  })
  const ours = () => fieldLists.getFieldsFilteredList({ ...filters, validIn: day, limit: 6 } as never, owner.user_id)
  // This untimed run of both ways comes first: it shows that they count the same fields, and the
  // first call's extra work stays out of the times.
  const { fields, allCount } = await ours()
  if (allCount !== hand().allCount || fields.length !== 6) throw new Error(`${name}: not the same fields`)
  const times = { ours: [] as number[], hand: [] as number[] }
  for (let round = 0; round < 10; round++) {
    times.ours.push(await timed(ours))
    times.hand.push(await timed(hand))
  }
  const ratio = median(times.ours) / median(times.hand)
  // One question above the limit is enough, and later ones can't take it back; the exit code is
  // set at the very end.
  slow ||= ratio > 2
  console.log(
    `${name} (${allCount}): ${median(times.ours).toFixed(1)} ms, by hand ${median(times.hand).toFixed(1)} ms, ` +
      `ratio ${ratio.toFixed(2)} (at most 2)`,
  )
}

let bytes = 0
let outlines = 0
// Listens before anything is followed, so that no message with outlines is missed.
farmer.socket.on('message', data => {
  const text = (data as Buffer).toString()
  bytes += text.length
  // Splitting gives one part more than there are matches: a message with three outlines falls into
  // four parts.
  outlines += text.split('"coordinates"').length - 1
})
const begun = performance.now()
await farmer.follow('Orvana_Fields_AllListPolygon')
/**
 * The time is that of the first subscription alone, while the sums go on growing during the
 * second.
 */
const took = performance.now() - begun
await farmer.follow('Orvana_Fields_AllPolygon', { validIn: day })
console.log(`all outlines: ${outlines} of 5000 fields, ${(bytes / 1e6).toFixed(1)} MB in ${took.toFixed(0)} ms`)

byHand.close()
await server.close()
rmSync(folder, { recursive: true })
// The count spans both subscriptions, so an outline that is sent twice fails the run just as a
// missing one does.
process.exitCode = slow || outlines !== 5000 ? 1 : 0
