/*
 * Checks how much land each crop gets on a field of 10 ha when sowings are written down one after
 * another, some of them late. Each sowing is submitted as an activity, and recordCrops then turns
 * it into crop records, which are read straight from the collection. A table holds cases worked
 * out by hand, and a property test looks for combinations that would give a crop too much land.
 * The last test covers a change that is refused halfway.
 */
import * as fc from 'fast-check'
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../fields/server/index.ts'
import '../../stores/server/index.ts'
import { dayOf, daysBetween } from '../../core/data/dates.ts'
import { type FieldCrop, FieldCrops, FieldCropsApi } from '../../fields/data/fieldCrops.ts'
import { FieldsApi } from '../../fields/data/fields.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { ActivitiesApi, type Activity } from '../data/activities.ts'
import type { CropOfSowing } from '../data/cropsOfSowing.ts'
import { recordingOf } from '../data/recordedCrops.ts'
import { sowingIn } from '../data/sowingIn.ts'
import { recordCrops } from './lifeOfCrops.ts'
import { at, knowSownCrops, sowing, type SownCrop } from './testing.ts'
import './index.ts'

type Sown = [crop: SownCrop, day: string, hectares: number]
const SIZE = 10

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  knowSownCrops()
})
afterAll(() => server.close())

/**
 * Each scenario gets a field of its own, so the 60 random runs can't see each other's crops.
 */
const newField = () =>
  jana.call<string>(FieldsApi.createField.name, { name: 'Na dílech', size: SIZE, valid_from: at('2020-01-01') })
/**
 * recordCrops expects something that calls methods; here they go through jana's client, so they
 * run on the server with her rights.
 */
const farm = { call: (method, ...given) => jana.call(method.name, ...given) } as Parameters<typeof recordCrops>[0]

/**
 * Only submits the sowing and wraps it as the change that recordCrops takes. The last test relies
 * on this, as it records the crop by itself.
 */
async function write(fieldId: string, sown: Sown) {
  return { after: sowingIn(await jana.call<Activity>(ActivitiesApi.submitActivity.name, sowing(fieldId, ...sown))) }
}
async function sow(sown: readonly Sown[]): Promise<FieldCrop[]> {
  const field = await newField()
  // One at a time and in the given order: each sowing has to meet the records that the one before
  // it left.
  for (const each of sown) await recordCrops(farm, await write(field, each))
  return cropsOn(field)
}
const cropsOn = (land_area_id: string) => FieldCrops.find({ archived: null, parent_id: null, land_area_id }).fetch()
/**
 * One line for each record, sorted as text, so the order of inserting doesn't matter. Letters with
 * a háček come after plain ones, which is why Řepka stands below Pšenice in the expected lists.
 */
const inShort = (crops: readonly FieldCrop[]) =>
  crops
    .map(({ crop_name, valid_from, valid_to, covered_area = 'vše' }) =>
      [crop_name, dayOf(valid_from), dayOf(valid_to), covered_area].join(' '),
    )
    .sort()

// Sowings stand in the order of writing, not of their days. In the first case wheat has 6 of 10 ha
// and maize comes on 8: it takes the 4 ha that are free and 4 of the wheat. That wheat therefore
// splits into 4 ha that end the day before the maize, and 2 ha that stay until the end of August.
test.each<[what: string, sown: Sown[], expected: string[]]>([
  [
    'maize is on the land beside the wheat, and on some of that',
    [
      [105, '2025-09-25', 6],
      [433, '2026-04-20', 8],
    ],
    [
      'Kukuřice 2026-04-20 2026-12-31 8',
      'Pšenice ozimá 2025-09-25 2026-04-19 4',
      'Pšenice ozimá 2025-09-25 2026-08-31 2',
    ],
  ],
  [
    'maize is on all of the rape, and none of the land that had lain bare beside it',
    [
      [260, '2025-08-20', 5],
      [105, '2025-10-05', 4],
      [433, '2026-04-22', 5],
    ],
    [
      'Kukuřice 2026-04-22 2026-12-31 5',
      'Pšenice ozimá 2025-10-05 2026-08-31 4',
      'Řepka ozimá 2025-08-20 2026-04-21 vše',
    ],
  ],
  [
    'rape was sown once more on the same land, as is written down last',
    [
      [260, '2025-10-02', 8],
      [417, '2026-03-28', 8],
      [260, '2025-08-25', 6],
    ],
    // all of it had made way
    ['Hrách setý 2026-03-28 2026-12-31 8', 'Řepka ozimá 2025-10-02 2026-03-27 vše'],
  ],
  [
    'the next wheat, which was sown in August, is none of this one',
    [
      [105, '2025-08-25', 6],
      [105, '2026-08-25', 2],
      [96, '2026-03-28', 8],
    ],
    [
      'Ječmen jarní 2026-03-28 2026-08-31 8',
      'Pšenice ozimá 2025-08-25 2026-03-27 4',
      'Pšenice ozimá 2025-08-25 2026-08-31 2',
      'Pšenice ozimá 2026-09-01 2027-08-31 vše',
    ],
  ],
  [
    'barley is on record from its second day on, when maize was sown beside it',
    [
      [96, '2026-03-28', 4],
      [96, '2026-03-20', 6],
      [433, '2026-03-28', 2],
    ],
    ['Ječmen jarní 2026-03-28 2026-12-31 vše', 'Kukuřice 2026-03-28 2026-12-31 2'],
  ],
])('a crop has no more land than it was sown on: %s', async (_, sown, expected) => {
  expect(inShort(await sow(sown))).toEqual(expected)
})

const hectares = fc.constantFrom(2, 4, 6, 8, SIZE)
const winterCrop = fc.constantFrom<Sown[0]>(105, 260)
/**
 * The days are few and close together, so that random sowings often overlap or follow each other:
 * autumn, the next spring, and the autumn after it.
 */
const anySowing: fc.Arbitrary<Sown> = fc.oneof(
  fc.tuple(winterCrop, fc.constantFrom('2025-08-25', '2025-09-25', '2025-10-02'), hectares),
  fc.tuple(fc.constantFrom<Sown[0]>(96, 417, 433), fc.constantFrom('2026-03-20', '2026-03-28', '2026-04-20'), hectares),
  fc.tuple(winterCrop, fc.constantFrom('2026-08-25', '2026-09-25'), hectares),
)
const sumOf = (parts: readonly number[]) => parts.reduce((sum, part) => sum + part, 0)
/** Nobody sows more than all of a field within a week. */
const isPossible = (sown: readonly Sown[]) =>
  sown.every(([, day]) => {
    // Days that are 7 apart count together, such as 25 September and 2 October; those 8 apart,
    // such as 20 and 28 March, don't. A sowing is in its own group too.
    const together = sown.filter(([, other]) => Math.abs(daysBetween(at(day), at(other))) < 8)
    return sumOf(together.map(([, , part]) => part)) <= SIZE
  })
/**
 * Days compare as text. A sowing of 25 August 2026 and a record that could begin only on 1
 * September both give 2027, so they still find each other.
 */
const harvestOf = (day: string) => (day < '2026-07' ? 2026 : 2027)
/**
 * Slack of 2 % on each limit: 10 ha may come out as 10.2.
 */
const MEASURED = 1.02

test('whatever is sown, crops have no more land than there is, or than they were sown on', async () => {
  // of three that are written down late nobody knows on which land of the others the first one was
  const inOrder = fc
    .tuple(anySowing, anySowing, anySowing)
    .map(sown => sown.sort(([, one], [, other]) => (one < other ? -1 : 1)))
  // Two sowings may be written down in either order, three only by their days.
  const sowings = fc.oneof(fc.tuple(anySowing, anySowing), inOrder).filter(isPossible)
  await fc.assert(
    fc.asyncProperty(sowings, async sown => {
      const crops = await sow(sown)
      // A record without covered_area adds 0; undefined would turn the sum into NaN and fail the
      // comparison.
      const hectaresOf = (some: readonly FieldCrop[]) => sumOf(some.map(({ covered_area = 0 }) => covered_area))
      for (const day of ['2026-05-01', '2026-07-01', '2026-12-01'].map(at)) {
        const standing = crops.filter(({ valid_from, valid_to }) => valid_from <= day && (!valid_to || valid_to > day))
        expect(hectaresOf(standing)).toBeLessThanOrEqual(SIZE * MEASURED)
      }
      for (const { crop_id, valid_from } of crops) {
        // Pieces of one sowing share the crop and the first day, like the 4 and 2 ha of wheat in
        // the table, so they are summed before they are compared. The plus signs make numbers of
        // the dates, as two Date objects are never equal.
        const parts = crops.filter(other => other.crop_id === crop_id && +other.valid_from === +valid_from)
        const works = sown.filter(
          ([crop, day]) => String(crop) === crop_id && harvestOf(day) === harvestOf(dayOf(valid_from)),
        )
        // The same crop sown twice for one harvest, say 8 and 6 ha, still can't have more than the
        // field's 10.
        const most = Math.min(SIZE, sumOf(works.map(([, , part]) => part)))
        expect(hectaresOf(parts)).toBeLessThanOrEqual(most * MEASURED)
      }
    }),
    { numRuns: 60 },
  )
})

test('rape has no other end where the crop that it would make way for is refused', async () => {
  const field = await newField()
  await recordCrops(farm, await write(field, [260, '2025-08-25', SIZE]))
  const barley = await write(field, [96, '2026-03-20', SIZE])
  // The change is worked out now, while only rape is on the field; the maize below makes it out of
  // date before it is saved.
  const [change] = await jana.call<CropOfSowing[]>(ActivitiesApi.getCropsOfSowing.name, barley)
  // a colleague plans something else while the question is open
  const maize = { land_area_id: field, crop_id: '433', valid_from: at('2026-09-10'), valid_to: at('2026-12-31') }
  await jana.call(FieldCropsApi.createOrUpdateFieldsCrop.name, maize)
  // Not awaited here, as the next line expects the promise to be rejected.
  const saved = jana.call(FieldCropsApi.recordForSowing.name, recordingOf(change!, barley))
  await expect(saved).rejects.toMatchObject({ error: 409 })
  // Rape keeps its end in August instead of the eve of the barley, and no barley is there: a
  // refused recording leaves nothing half done.
  expect(inShort(cropsOn(field))).toEqual([
    'Kukuřice 2026-09-10 2026-12-31 vše',
    'Řepka ozimá 2025-08-25 2026-08-31 vše',
  ])
})
