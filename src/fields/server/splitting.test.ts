import type { MultiPolygon, Polygon, Position } from 'geojson'
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { testServer } from '../../platform/testing.ts'
import { FieldCrops } from '../data/fieldCrops.ts'
import type { Field } from '../data/fields.ts'
import './index.ts'
import '../../eagri/server/index.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

function rectangle(west: number, south: number, east: number, north: number): Polygon {
  const corners: Position[] = [
    [west, south],
    [east, south],
    [east, north],
    [west, north],
  ]
  return { type: 'Polygon', coordinates: [[...corners, corners[0]!]] }
}
const outline = (...parts: Polygon[]): MultiPolygon => ({
  type: 'MultiPolygon',
  coordinates: parts.map(part => part.coordinates),
})
const valid_from = new Date(2020, 0, 1)

test('what grows on a field grows on its parts, and counts once', async () => {
  const jana = await server.person('osev@farma.cz')
  const polygon = rectangle(15, 49, 15.02, 49.01)
  const id = await jana.call<string>('Orvana_Fields_CreateField', { name: 'Lán', polygon, valid_from })
  const crop = { land_area_id: id, crop_id: '1', valid_from, mixture: false, crops: [] }
  await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', crop)
  const halves = [rectangle(15, 49, 15.01, 49.01), rectangle(15.01, 49, 15.02, 49.01)]
  const parts = await jana.call<Field[]>('Orvana_Fields_CreateNewFieldsFromPolygons', id, halves)
  const grown = parts.map(part => FieldCrops.find({ land_area_id: part._id }).fetch())
  expect(grown).toMatchObject(parts.map(part => [{ crop_id: '1', valid_from: part.valid_from }]))
})

test('the parts of a field take its place with all its land, or nothing changes', async () => {
  const jana = await server.person('jana@farma.cz')
  const { companyId } = await jana.call<{ companyId: string }>('Orvana_User_Me')
  const petr = await server.person('petr@farma.cz', { companyId, roles: { [companyId]: ['fields.view'] } })
  const karel = await server.person('karel@statek.cz')
  await petr.follow('Orvana_Fields_AllListPolygon')
  const mirrored = () => petr.all('Orvana.Fields') as unknown as Field[]

  const whole = outline(rectangle(15, 49, 15.02, 49.01), rectangle(15.03, 49, 15.04, 49.01))
  const land_area = { ZKOD: '4602', CTVEREC: '650-1130' }
  const id = await jana.call<string>('Orvana_Fields_CreateField', {
    name: 'Lán',
    polygon: whole,
    land_area,
    valid_from,
  })
  const split = (who: typeof jana, parts: unknown, field: string | undefined = id) =>
    who.call<Field[]>('Orvana_Fields_CreateNewFieldsFromPolygons', field, parts)

  const west = rectangle(15, 49, 15.01, 49.01)
  const rest = outline(rectangle(15.01, 49, 15.02, 49.01), rectangle(15.03, 49, 15.04, 49.01))
  const line = { type: 'Polygon', coordinates: [[...west.coordinates[0]!.slice(0, 2), west.coordinates[0]![0]]] }
  for (const [parts, error] of [
    [[], 'fields.split.noParts'],
    [[west, line], 'common.outline.tooFewPoints'],
    [[west], 'fields.split.doesNotAddUp'], // land would vanish
    [[west, whole], 'fields.split.doesNotAddUp'], // land would count twice
  ] as const)
    await expect(split(jana, parts)).rejects.toMatchObject({ reason: error })
  await expect(split(karel, [west, rest])).rejects.toMatchObject({ error: 'Parcela nebyla nenalezena' })
  await expect(split(petr, [west, rest])).rejects.toMatchObject({ error: 601 })
  expect(mirrored()).toMatchObject([{ _id: id, polygon: whole }])
  expect(mirrored()[0]!.valid_to).toBeUndefined()

  const parts = await split(jana, [west, rest])
  await petr.until(() => mirrored().length === 3 && !!mirrored().find(field => field._id === id)?.valid_to)
  const end = mirrored().find(field => field._id === id)!.valid_to!
  expect(parts).toMatchObject([
    { name: 'Lán - nová parcela (1)', land_area, previous_field_id: id, can_update: false, valid_from: end },
    { name: 'Lán - nová parcela (2)', polygon: { type: 'MultiPolygon' }, valid_from: end },
  ])
  // at 49° a hundredth of a degree is 731.6 m to the east and 1112.1 m to the north
  expect(parts[0]!.size).toBeCloseTo((731.6 * 1112.1) / 10_000, 1)
  expect(parts[0]!.size! + parts[1]!.size!).toBeCloseTo(3 * parts[0]!.size!, 3)
})

test('an edited outline keeps its parts, and one that is no land is refused in plain words', async () => {
  const jana = await server.person('eva@farma.cz')
  const polygon = outline(rectangle(15, 49, 15.01, 49.01), rectangle(15.03, 49, 15.04, 49.01))
  const _id = await jana.call<string>('Orvana_Fields_CreateField', { name: 'Lán', polygon, valid_from })
  const moved = outline(rectangle(15, 49, 15.01, 49.02), rectangle(15.03, 49, 15.04, 49.01))
  await jana.call('Orvana_Fields_UpdateFieldGeometryPath', { _id, polygon: moved, size: 244.1 })

  const crossing = {
    type: 'Polygon',
    coordinates: [
      [
        [15, 49],
        [15.01, 49.01],
        [15.01, 49],
        [15, 49.01],
        [15, 49],
      ],
    ],
  }
  await expect(
    jana.call('Orvana_Fields_UpdateFieldGeometryPath', { _id, polygon: crossing, size: 1 }),
  ).rejects.toMatchObject({ reason: 'common.outline.crossing' })
  const [corner] = [{ lat: 49, lng: 15.03 }]
  expect(await jana.call('Orvana_Fields_GetById', _id)).toMatchObject({
    polygon: moved,
    geometry: [expect.anything(), [[corner, expect.anything(), expect.anything(), expect.anything(), corner]]],
    size: 244.1,
    can_update: false,
  })
})
