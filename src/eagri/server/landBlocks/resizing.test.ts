import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../../accounts/server/index.ts'
import { Activities } from '../../../activities/data/activities.ts'
import '../../../activities/server/index.ts'
import { addDays } from '../../../core/data/dates.ts'
import { type CropsCoverages, FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { Fields } from '../../../fields/data/fields.ts'
import { FieldsGroups } from '../../../fields/data/fieldsGroups.ts'
import type { FieldsOnBlock } from '../../../fields/data/fieldsOnBlock.ts'
import '../../../fields/server/index.ts'
import { asUser } from '../../../platform/server.ts'
import { type Client, testServer } from '../../../platform/testing.ts'
import '../../../reports/server/index.ts'
import { EagriFertilizersNitro } from '../../data/codeLists/index.ts'
import { EagriCrops } from '../../data/codeLists/crops.ts'
import { EagriLandAreas } from '../../data/landBlocks.ts'
import '../index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  EagriFertilizersNitro.insert({ _id: 'nitrate', NAZ: 'LAV 27', CH_N: 27, KOEFPREP: 1 })
  EagriCrops.insert({ _id: 'wheat', 'lpi:ID': 'wheat', 'lpi:NAZEV': 'Pšenice' })
})
afterAll(() => server.close())

// the year whose third day is over
const year = addDays(new Date(), -3).getFullYear()
const polygon = {
  type: 'Polygon' as const,
  coordinates: [[15, 15.01, 15.01, 15, 15].map((x, i) => [x, i === 2 || i === 3 ? 49.003 : 49])],
}
const half = {
  type: 'Polygon' as const,
  coordinates: [[15, 15.005, 15.005, 15, 15].map((x, i) => [x, i === 2 || i === 3 ? 49.003 : 49])],
}
const size = 24.3

/** A field of three years, fertilised in each; the last time this year, after the day from which it is smaller. */
async function farmed(code: string) {
  const land_area = { IDDPB: code, ZKOD: code, CTVEREC: '660-1120', KULTURA: 'R', VYMERA: String(size) }
  const valid_from = new Date(year - 2, 0, 1)
  asUser(jana.userId, () => {
    EagriLandAreas.insert({ size, land_area, polygon })
    const _id = Fields.insert({ name: code, size, valid_from, land_area, polygon })
    for (const season of [year - 2, year - 1, year]) {
      const period = { valid_from: new Date(season, 0, 1), valid_to: new Date(season, 11, 31, 23, 59) }
      FieldCrops.insert({ crop_id: 'wheat', crop_name: 'Pšenice', land_area_id: _id, covered_area: size, ...period })
      const day = new Date(season, 0, 3)
      Activities.insert({
        activity_type: 'fertilizing',
        from_date: day,
        to_date: day,
        land_areas: [{ land_area_id: _id, covered_area: size, full_area: size }],
        inputs: [{ input_type: 'fertilizer', input_id: 'nitrate', dose: 300, dose_unit: 'kg/ha', store_item_id: '-1' }],
      })
    }
  })
  return jana.call<FieldsOnBlock>('Orvana_EagriNG_GetFieldsByIddpb', code, new Date())
}

interface BookRow {
  code: string
  crop_to: Date
  activities: { fieldAreaHa: number; coveredAreaHa: number }[]
}

/** What the books say of this field up to the end of a year: its crops with their hectares, what was spread, the work. */
async function booksOf(code: string, season: number) {
  const { crops } = await jana.call<CropsCoverages>('Orvana_FieldCrops_GetCropsCoverages', { season })
  const ask = async (book: string) => {
    const rows = await jana.call<BookRow[]>(`Orvana_Reports_GetFields${book}Report`, { season })
    return rows.filter(row => row.code === code && row.crop_to.getFullYear() <= season)
  }
  return {
    crops: crops.flatMap(crop => crop.land_areas.filter(({ name }) => name === code)),
    spread: await ask('Fertilizers'),
    work: await ask('Activities'),
  }
}

const since = new Date(year, 0, 2)
const ways = {
  list: ({ code, square, fields }: FieldsOnBlock) =>
    jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', {
      code,
      square,
      fields: [{ ...fields[0], size: size / 2 }],
      before: { fields },
      validIn: new Date(),
      resizedSince: since,
    }),
  map: ({ fields }: FieldsOnBlock) =>
    jana.call('Orvana_Fields_ReshapeField', { _id: fields[0]!._id, polygon: half, since, before: { polygon } }),
}

test.each(['list', 'map'] as const)('a field made smaller in the %s keeps the books of past years', async way => {
  const code = `U Studánky ${way}`
  const began = await farmed(code)
  const before = await booksOf(code, year - 1)
  expect([before.crops.length, before.spread.length, before.work.length]).toEqual([1, 2, 2])
  await ways[way](began)
  expect(await booksOf(code, year - 1)).toEqual(before)

  const { fields } = await jana.call<FieldsOnBlock>('Orvana_EagriNG_GetFieldsByIddpb', code, new Date())
  expect(fields).toMatchObject([{ name: code, size: expect.closeTo(size / 2, 0) as number, valid_from: since }])
  // what was done this year before anybody wrote down that there is less land
  const { work } = await booksOf(code, year)
  expect(work.at(-1)!.activities).toMatchObject([{ coveredAreaHa: size }])
})

test('a correction is one for all years, and a day before the field began is refused', async () => {
  const { code, square, fields } = await farmed('Oprava')
  const save = (more: object) =>
    jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', {
      code,
      square,
      fields: [{ ...fields[0], size: 24 }],
      ...more,
    })
  const member = { land_area_id: fields[0]!._id!, covered_area: size, full_area: size }
  const group = asUser(jana.userId, () =>
    FieldsGroups.insert({ name: 'Západ', land_areas: [member], covered_area: size }),
  )
  await expect(save({ resizedSince: fields[0]!.valid_from })).rejects.toMatchObject({ reason: 'fields.size.notThen' })
  await save({})
  // whose crop is that of the field
  expect(FieldsGroups.findOne(group)).toMatchObject({ land_areas: [{ covered_area: 24 }], covered_area: 24 })
  const corrected = await jana.call<FieldsOnBlock>('Orvana_EagriNG_GetFieldsByIddpb', 'Oprava', new Date(year - 1, 5))
  expect(corrected.fields).toMatchObject([{ _id: fields[0]!._id, size: 24 }])
})
