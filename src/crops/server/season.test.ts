import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import '../../eagri/server/index.ts'
import { EagriLandAreas } from '../../eagri/data/landBlocks.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/fieldCrops.ts'
import { type Field, Fields } from '../../fields/data/fields.ts'
import '../../fields/server/index.ts'
import { knowCrops, strip } from '../../fields/server/testing.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import type { OtherLand } from '../data/cropPlan.ts'
import { cropsOfSeason, grownOnLand } from '../data/seasonCrops.ts'
import './index.ts'

vi.useFakeTimers({ toFake: ['Date'], now: new Date('2027-03-20T09:00Z') })
let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
  knowCrops('barley', 'wheat', 'rape', 'grass')
  jana = await server.person('jana@farma.cz')
})
afterAll(async () => {
  await server.close()
  vi.useRealTimers()
})

type Sown = readonly [crop_id: string, from: string, to?: string, covered_area?: number]

function fieldWith(name: string, west: number, crops: readonly Sown[], land_area?: Field['land_area']): string {
  return asUser(jana.userId, () => {
    const polygon = strip(west, west + 0.01)
    const land_area_id = Fields.insert({ name, size: 10, valid_from: new Date('2015-01-01'), polygon, land_area })
    for (const [crop_id, from, to, covered_area] of crops) {
      const time = { valid_from: new Date(`${from}T00:00`), ...(to && { valid_to: new Date(`${to}T23:59`) }) }
      FieldCrops.insert({ land_area_id, crop_id, crop_name: crop_id, covered_area, ...time, created: time.valid_from })
    }
    return land_area_id
  })
}

/** What the plan shows of a season on each field, by the crop's name and that of the field where it was entered. */
async function plan(fieldIds: string[], year: number) {
  const onField = ({ crop_id, land_area_id }: FieldCrop) => `${crop_id} on ${Fields.findOne(land_area_id)!.name}`
  const season = await jana.call<{ fieldId: string; fieldCrop: FieldCrop }[]>(
    'Orvana_CropPlan_OfSeason',
    fieldIds,
    year,
  )
  const others = await jana.call<OtherLand[]>('Orvana_CropPlan_GetFormerLand', fieldIds)
  return fieldIds.map(id => {
    const other = others.find(({ fieldId }) => fieldId === id)
    const [former = [], later = []] = [other?.former, other?.later].map(land => land?.map(({ _id }) => _id))
    const all = FieldCrops.find({ archived: null, land_area_id: { $in: [id, ...former, ...later] } }).fetch()
    const cells = cropsOfSeason(grownOnLand(all, { former, later }, year), year, Fields.findOne(id)!)
    const shown = cells.map(({ fieldCrop, clashes }) => onField(fieldCrop) + (clashes ? '!' : '')).sort()
    const ticked = season.filter(({ fieldId }) => fieldId === id).map(({ fieldCrop }) => onField(fieldCrop))
    expect(ticked.sort(), 'a season that is ticked as a whole has what the page shows').toEqual(shown)
    return shown
  })
}

test('land that was divided shows what it grew as one field, and what grows on is there once', async () => {
  const whole = fieldWith('Velké', 15, [
    ['rape', '2025-08-20', '2026-07-20', 4],
    ['barley', '2026-03-01', '2026-08-10', 6],
    ['wheat', '2026-09-25', '2027-08-10'],
  ])
  await jana.call('Orvana_Fields_CreateNewFieldsFromPolygons', whole, [strip(15, 15.004), strip(15.004, 15.01)])
  const parts = Fields.find({ previous_field_id: whole }).fetch()
  const ids = parts.map(({ _id }) => _id)
  expect(await plan(ids, 2025)).toEqual(ids.map(() => ['rape on Velké']))
  expect(await plan(ids, 2026)).toEqual(ids.map(() => ['barley on Velké', 'rape on Velké', 'wheat on Velké']))
  expect(await plan(ids, 2027)).toEqual(parts.map(({ name }) => [`wheat on ${name}`]))
  // the plan of last year shows the field of that time, which is not free since
  const rape = { crop_id: 'rape', valid_from: new Date('2027-08-20T00:00'), valid_to: new Date('2028-07-31T23:59') }
  await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { ...rape, land_area_id: ids[0], alone: true })
  const seasons = await Promise.all([2026, 2027, 2028].map(year => plan([whole], year)))
  expect(seasons.flat()).toEqual([
    ['barley on Velké', 'rape on Velké', 'wheat on Velké'],
    [`rape on ${parts[0]!.name}`, 'wheat on Velké'],
    [`rape on ${parts[0]!.name}`],
  ])
})

test('land that was joined shows what grew on each of its fields', async () => {
  const [code, square] = ['2', '660-1120']
  const land_area = { IDDPB: code, ZKOD: code, CTVEREC: square }
  const former = [
    fieldWith('Horní', 15.02, [['rape', '2025-08-20', '2026-07-20'], ['grass', '2026-08-20']], land_area), // prettier-ignore
    fieldWith('Dolní', 15.03, [['barley', '2026-03-01', '2026-08-10']], land_area),
    fieldWith('Úzké', 15.04, [['barley', '2026-03-10', '2026-08-01']], land_area),
  ]
  asUser(jana.userId, () => EagriLandAreas.insert({ land_area, polygon: strip(15.02, 15.05), size: 30 }))
  const fields = [{ name: 'Celé', size: 30 }]
  await jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', { code, square, fields })
  const { joined_into = '' } = Fields.findOne(former[0])!
  expect(await plan([joined_into], 2026)).toEqual([['barley on Dolní', 'grass on Horní', 'rape on Horní']])
  expect(await plan([joined_into], 2027)).toEqual([['grass on Celé']])
})
