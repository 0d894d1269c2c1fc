/*
 * Divides a field through the block's list or on the map, then saves the list again the same day
 * and checks what became of sizes, crops and recorded fertilizing. The tests share one server and
 * one signed-in client, so their blocks have different codes. The path is to insert a block and a
 * field as that user, read the rows with onBlock, divide, read again, and save with the rows just
 * read as the state from which the edit began. The bare imports are there for what loading them
 * does.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../../accounts/server/index.ts'
import '../../../activities/server/index.ts'
import { Activities } from '../../../activities/data/activities.ts'
import { FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { Fields } from '../../../fields/data/fields.ts'
import type { FieldsOnBlock } from '../../../fields/data/fieldsOnBlock.ts'
import { storedHectares } from '../../../fields/data/outlineCheck.ts'
import '../../../fields/server/index.ts'
import { asUser } from '../../../platform/server.ts'
import { type Client, testServer } from '../../../platform/testing.ts'
import '../../../reports/server/index.ts'
import { EagriFertilizersNitro } from '../../data/codeLists/index.ts'
import { EagriLandAreas } from '../../data/landBlocks.ts'
import '../index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  // 300 kg/ha of something with 27 percent of nitrogen brings 81 kg N/ha, the figure from which
  // the balance at the end is derived.
  EagriFertilizersNitro.insert({ _id: 'nitrate', NAZ: 'LAV 27', CH_N: 27, KOEFPREP: 1 })
})
afterAll(() => server.close())

const DAY = 86_400_000
const today = new Date(new Date().setHours(0, 0, 0, 0))
/**
 * Points 2 and 3 of the ring lie on the northern edge, and the fifth repeats the first to close
 * it.
 */
const rectangle = (west: number, east: number) => ({
  type: 'Polygon' as const,
  coordinates: [[west, east, east, west, west].map((x, i) => [x, i === 2 || i === 3 ? 49.003 : 49])],
})
const polygon = rectangle(15, 15.004)
// the registry measures its own way
const size = Math.round(storedHectares(polygon) * 101) / 100

type Listed = FieldsOnBlock['fields']
/**
 * The list is asked for as of the moment of the call, so after a division it holds the parts and
 * no longer the whole.
 */
const onBlock = async (code: string) =>
  (await jana.call<FieldsOnBlock>('Orvana_EagriNG_GetFieldsByIddpb', code, new Date())).fields
const save = (code: string, fields: object[], before: Listed) =>
  jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', {
    code,
    square: '660-1120',
    fields,
    validIn: new Date(),
    before: { fields: before },
  })

/**
 * Both divide the first row of the list. The list states half of the size for either part, while
 * the map hands over two outlines that meet at 15.002 and states no sizes.
 */
const ways = {
  list: (code: string, [whole]: Listed) =>
    save(
      code,
      [
        { ...whole, size: size / 2 },
        { name: 'Díl', size: size / 2, valid_from: today },
      ],
      [whole!],
    ),
  map: (_: string, [whole]: Listed) =>
    jana.call('Orvana_Fields_CreateNewFieldsFromPolygons', whole!._id, [
      rectangle(15, 15.002),
      rectangle(15.002, 15.004),
    ]),
}

test('a part that was made on the map is measured anew the same day', async () => {
  const land_area = { IDDPB: 'anew', ZKOD: 'anew', CTVEREC: '660-1120', VYMERA: String(size) }
  asUser(jana.userId, () => {
    EagriLandAreas.insert({ size, land_area, polygon })
    Fields.insert({ name: 'Lán', size, valid_from: new Date(2020, 0, 1), land_area, polygon })
  })
  await ways.map('', await onBlock('anew'))
  const [part, other] = await onBlock('anew')
  // The two parts are about equal, so the added 0.02 ha makes this one the larger, and it comes
  // last once the sizes are sorted.
  const measured = part!.size + 0.02
  await save('anew', [{ ...part, size: measured }, other!], [part!, other!])
  expect((await onBlock('anew')).map(field => field.size).sort()).toEqual([other!.size, measured])
})

test.each([
  ['list', 'one of them takes the land of the other', ([part]: Listed) => [{ ...part, size }]],
  ['map', 'one of them takes the land of the other', ([part]: Listed) => [{ ...part, size }]],
  ['list', 'the whole is wanted all the same', (_: Listed, whole: Listed) => whole],
  ['map', 'the whole is wanted all the same', (_: Listed, whole: Listed) => whole],
] as const)(
  'parts made in the %s keep their work in the record books when, the same day, %s',
  async (way, how, wanted) => {
    // The cases run on the same data, so way and outcome together make the code of the block
    // unique.
    const code = `${way} ${how}`
    const land_area = { IDDPB: code, ZKOD: code, CTVEREC: '660-1120', KULTURA: 'R', VYMERA: String(size) }
    const _id = asUser(jana.userId, () => {
      EagriLandAreas.insert({ size, land_area, polygon })
      const field = Fields.insert({ name: 'Lán', size, valid_from: new Date(2020, 0, 1), land_area, polygon })
      // clover is fed at any time of the year, and what is spread on wheat in summer is the next crop's
      const crop = { crop_id: '72', crop_name: 'Jetel luční', valid_from: new Date(today.getTime() - 60 * DAY) }
      FieldCrops.insert({ ...crop, land_area_id: field, covered_area: size })
      return field
    })
    const whole = await onBlock(code)
    await ways[way](code, whole)
    const parts = await onBlock(code)
    expect(parts).toHaveLength(2)
    // The work is recorded on the first part alone, over its full size, so about half of the land
    // is fertilized.
    asUser(jana.userId, () =>
      Activities.insert({
        activity_type: 'fertilizing',
        from_date: new Date(),
        to_date: new Date(),
        land_areas: [{ land_area_id: parts[0]!._id!, covered_area: parts[0]!.size }],
        inputs: [{ input_type: 'fertilizer', input_id: 'nitrate', dose: 300, dose_unit: 'kg/ha', store_item_id: '-1' }],
      }),
    )

    // The row sent has the id of a part in one case and that of the whole, already ended, in the
    // other.
    await save(code, wanted(parts, whole), parts)
    const joined = await onBlock(code)
    expect(joined).toMatchObject([{ size }])
    // The joined land is a new field, even where the row sent had the id of the whole.
    expect(joined[0]!._id).not.toBe(_id)
    const crops = FieldCrops.find({ land_area_id: joined[0]!._id, archived: null }).fetch()
    expect(crops).toMatchObject([{ crop_id: '72' }])
    const balance = await jana.call<{ nutrients: { N: number } }>('Orvana_Reports_GetCropFertilizersReport', {
      fieldCropId: crops[0]!._id,
    })
    // 81 kg N/ha on one half makes 40.5 kg/ha over the joined field. Zero digits allow a
    // difference below 0.5, as parts from the map need not be exact halves.
    expect(balance.nutrients.N).toBeCloseTo(81 / 2, 0)
  },
)
