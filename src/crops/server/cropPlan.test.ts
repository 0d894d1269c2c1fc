import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../eagri/server/index.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import '../../fields/server/index.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
const since = new Date(2020, 0, 1)

beforeAll(async () => {
  server = await testServer()
  EagriCrops.insert({ _id: 'wheat', 'lpi:ID': 'wheat', 'lpi:NAZEV': 'Pšenice' })
  jana = await server.person('jana@farma.cz')
})
afterAll(() => server.close())

interface Crop {
  _id: string
  crop_id: string
  archived?: Date
}

test('of many crops one that is refused keeps none of the others back', async () => {
  const newField = (name: string) =>
    jana.call<string>('Orvana_Fields_CreateField', { name, size: 10, valid_from: since })
  const [near, far] = [await newField('Za humny'), await newField('Na vrchu')]
  const [valid_from, valid_to] = [new Date(2024, 2, 1), new Date(2024, 7, 31)]
  const sown = (land_area_id: string, crop_id: string) => ({ land_area_id, crop_id, valid_from, valid_to })
  expect(
    await jana.call('Orvana_CropPlan_Save', [
      sown(near, 'no such crop'),
      sown(far, 'wheat'),
      sown('of another farm', 'wheat'),
    ]),
  ).toEqual(['fields.crop.unknown', null, 'common.notFound'])
  const season = () => jana.call<{ fieldId: string; fieldCrop: Crop }[]>('Orvana_CropPlan_OfSeason', [near, far], 2024)
  const [{ fieldId, fieldCrop } = { fieldId: '', fieldCrop: undefined }, ...others] = await season()
  expect([fieldId, fieldCrop?.crop_id, others.length]).toEqual([far, 'wheat', 0])

  const asked = { land_area_id: far, valid_from, valid_to }
  const overlays = await jana.call<(Crop | null)[]>('Orvana_CropPlan_FindOverlays', [
    asked,
    { ...asked, _id: fieldCrop!._id },
    { ...asked, land_area_id: near },
  ])
  expect(overlays.map(crop => crop?.crop_id)).toEqual(['wheat', undefined, undefined])

  expect(await jana.call('Orvana_CropPlan_Remove', ['gone', fieldCrop!._id])).toEqual(['common.notFound', null])
  expect(await season()).toEqual([])
})
