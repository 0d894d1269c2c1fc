/*
 * Runs one farm of three fields through a whole season and compares three record books with sums
 * made by hand. Fields, crops and works are entered first, then the fertilizer, protection and
 * activities reports are asked for the same period. The expected numbers depend on every work
 * entered above them, so a changed dose, area or date has to be counted through all three books.
 */
import { afterAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../activities/server/index.ts'
import { refreshRegisters } from '../../eagri/server/codeLists/files.ts'
import '../../eagri/server/index.ts'
import { Fields } from '../../fields/data/fields.ts'
import '../../fields/server/index.ts'
import { asUser } from '../../platform/server.ts'
import type { LandActivitiesRow } from '../data/activitiesOnLand.ts'
import { withWork } from '../data/commonRows.ts'
import type { FertilizerReportRow } from '../data/fertilizerRows.ts'
import { isInLimit, isOverLimit } from '../data/fertilizerRows.ts'
import type { PlantProtectionRow } from '../data/protections.ts'
import './index.ts'
import { instant, testFarm } from './testFarm.ts'

const { server, jana, newField, grow, work, reap } = await testFarm()
afterAll(() => server.close())

test('a season on sixty hectares stands in the record books as it is counted by hand', async () => {
  // The registers have to be filled before any work names a product or fertilizer from them.
  await refreshRegisters()
  const [wheat, barley, meadow] = [newField('Pšenice', 25), newField('Ječmen', 20), newField('Louka', 15)]
  asUser(jana.userId, () => Fields.update(meadow, { $set: { 'land_area.KULTURA': 'T' } }))
  grow(wheat, 'wheat', '2025-09-25', '2026-12-31')
  grow(barley, 'barley', '2026-03-20', '2026-12-31')
  grow(meadow, 'grass', '2015-01-01')

  // The unit decides what the dose means: kg/ha and l/ha are for each hectare, while t and l are
  // for the whole work.
  const used = (input_type: string, input_id: string, dose: number, dose_unit: string) => ({
    inputs: [{ input_type, input_id, dose, dose_unit, store_item_id: '-1' }],
  })
  work('planting', { [wheat]: 25 }, '2025-09-25', used('crop', '105', 180, 'kg/ha'))
  work('fertilizing', { [barley]: 20 }, '2025-10-20', used('fertilizer', 'u1001', 600, 't')) // 30 t/ha, 60 kg that count
  work('fertilizing', { [wheat]: 25, [barley]: 20 }, '2026-03-10', used('fertilizer', 'nitrate', 200, 'kg/ha')) // 54 kg
  work('fertilizing', { [wheat]: 20 }, '2026-04-20', used('fertilizer', 'nitrate', 2, 't')) // 27 kg on 20 of 25 ha
  work('spraying', { [wheat]: 25, [barley]: 20 }, '2026-04-25', used('protection', 'u5001', 90, 'l'))
  work('spraying', { [wheat]: 25 }, '2026-05-25', used('protection', 'u5002', 0.8, 'l/ha'))
  // 24 livestock units leave 75 t in 60 days, with 3.2 kg of nitrogen in each
  const livestock = { feeding_category_id: 'CZ1/1-10', number: 20, number_unit: 'ks' }
  work('pasturing', { [meadow]: 15 }, '2026-05-01T00:00', {
    to_date: instant('2026-06-29T23:59'),
    inputs: [{ input_type: 'pasture', livestock }],
  })
  reap({ [wheat]: 25 }, '2026-07-25')
  // in the mountains it is late, and what was sprayed shortly before was sprayed on the barley
  work('spraying', { [barley]: 20 }, '2026-09-02', used('protection', 'u5001', 3, 'l/ha'))
  reap({ [barley]: 20 }, '2026-09-08')

  // The period starts before the wheat is sown in September 2025 and ends after the late barley
  // harvest, so all the works fall into it.
  const season = { season: 2026, from: instant('2025-09-01T00:00'), to: instant('2026-09-30T23:59') }
  const ask = <Row>(book: string) => jana.call<Row[]>(`Orvana_Reports_Get${book}`, season)
  const fed = withWork(await ask<FertilizerReportRow>('FieldsFertilizersReport'))
  // Wheat: 54 kg, and 27 kg on 20 of its 25 ha, which is 21.6, make 75.6. Barley: 60 and 54 make
  // 114, over its 90. Grass: 75 t with 3.2 kg are 240 kg, over 15 ha 16.
  expect(
    fed.map(row => [row.crop, Math.round(row.nutrients.N * 10) / 10, row.nitrogenInputLimit, isOverLimit(row)]),
  ).toEqual([
    ['wheat', 75.6, 170, false],
    ['barley', 114, 90, true],
    ['grass', 16, 160, false],
  ])
  expect(fed.map(isInLimit)).toEqual([true, false, true])

  const sprayed = withWork(await ask<PlantProtectionRow>('PlantsProtectionReport'))
  // Hectares times dose gives back the litres used on each crop, which shows that a total was
  // divided rightly among the fields.
  const litres = sprayed.map(row => [
    row.crop,
    row.activities.map(({ coveredAreaHa, inputs }) => coveredAreaHa * inputs[0]!.dose!),
  ])
  // The 90 l over 45 ha are 2 l/ha, so 50 l fall on wheat and 40 l on barley. Then come 0.8 l/ha
  // on 25 ha and 3 l/ha on 20 ha.
  expect(litres).toEqual([
    ['wheat', [50, 20]],
    ['barley', [40, 60]],
  ])
  const worked = withWork(await ask<LandActivitiesRow>('FieldsActivitiesReport'))
  const hectares = worked.map(row => [row.crop, row.activities.reduce((sum, each) => sum + each.coveredAreaHa, 0)])
  // Wheat has five works on all 25 ha and one on 20; barley has five on its 20 ha; the meadow has
  // its grazing alone.
  expect(hectares).toEqual([
    ['wheat', 25 * 5 + 20],
    ['barley', 20 * 5],
    ['grass', 15],
  ])
})
